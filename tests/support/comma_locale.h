// Numbers as a German desktop writes them: "1,5" for printf, strtod and everybody else who follows the
// locale.
#pragma once

#include "test-support/temp_dir.h"

namespace ktl::test {

// In force for the whole process as long as it lives. Needs no installed locale: it compiles its own.
class comma_locale {
public:
    comma_locale();
    ~comma_locale();

private:
    temp_dir folder_;
};

} // namespace ktl::test
