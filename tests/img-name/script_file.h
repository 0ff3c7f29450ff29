// A numbering script compiled from a file of its own, as programs do it.
#pragma once

#include "img-name/name.h"
#include "test-support/temp_dir.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace ktl::test {

class script_file {
public:
    explicit script_file(std::string_view text) {
        write_file(dir / "num-script", text);
        name = name_new(dir / "num-script");
    }

    int run(const char *function = "exec") { return name_exec_script(name.get(), 0, function); }
    int number(const char *key) const { return name_sym_get_int(*name, key).value(); }
    std::string text(const char *key) const { return name_sym_get_str(*name, key).value(); }
    std::string errors() const { return name_get_error_str(name.get(), nullptr); }

    temp_dir dir;
    std::shared_ptr<name_t> name;
};

// Statements that have run, with the variables i, j, s, t and p and the folder `dir` at hand.
class statements : public script_file {
public:
    explicit statements(const std::string &code)
        : script_file("init { int i; int j; string s; string t; string dir; ptr p; }\nexec {\n" + code
                      + "\n}\n") {
        name_sym_put_val(*name, "dir", dir.path());
        result = run();
    }

    int result;
};

} // namespace ktl::test
