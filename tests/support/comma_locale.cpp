/*
 * Compiles a small locale with localedef in a temporary folder and switches the number format of
 * the process to it. Both source files must exist before localedef runs, and LOCPATH must point to
 * the folder before setlocale looks for "comma".
 */
#include "test-support/comma_locale.h"

#include "base/process/child.h"

#include <clocale>
#include <cstdlib>
#include <gtest/gtest.h>

namespace ktl::test {

comma_locale::comma_locale() {
    write_file(folder_ / "source", "LC_NUMERIC\n"
                                   "decimal_point \",\"\n"
                                   "thousands_sep \".\"\n"
                                   "grouping 3;3\n"
                                   "END LC_NUMERIC\n");
    write_file(folder_ / "charmap", "<code_set_name> ASCII\n"
                                    "CHARMAP\n"
                                    "<U002C> /x2c COMMA\n"
                                    "<U002E> /x2e FULL STOP\n"
                                    "END CHARMAP\n");
    // It complains about all that the locale lacks, and makes it.
    run_child({"localedef", "-c", "-f", folder_ / "charmap", "-i", folder_ / "source", folder_ / "comma"});
    ::setenv("LOCPATH", folder_.path().c_str(), 1);
    // A null result means that the locale was not found, for example because localedef is missing.
    EXPECT_TRUE(std::setlocale(LC_NUMERIC, "comma"));
    EXPECT_STREQ(std::localeconv()->decimal_point, ",");
}

comma_locale::~comma_locale() {
    // Goes back to "C", whatever was in force before.
    std::setlocale(LC_NUMERIC, "C");
    ::unsetenv("LOCPATH");
}

} // namespace ktl::test
