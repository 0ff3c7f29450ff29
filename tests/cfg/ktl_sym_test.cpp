/*
 * Tests a store of named values: expanding $(name) references, locking its file and writing it
 * back. A failed open of a real path still gives an object, whose error field holds the code; a
 * write then returns that code and leaves the file alone. Opening with 255 takes a lock that lasts
 * as long as its holder, so several tests open one path twice to have the second refused.
 */
#include "cfg/ktl_sym.h"
#include "test-support/temp_dir.h"

#include <gtest/gtest.h>

using ktl::test::read_file;
using ktl::test::write_file;

class KtlSym : public testing::Test {
protected:
    ktl::test::temp_dir dir;
    std::string path = dir / "ktl.sym";
};

TEST_F(KtlSym, ExpandsReferences) {
    auto sym = ktl_sym_new();
    // Port names Base before Base is set, which works because references are expanded on reading
    // and not on setting. The first entry is spelled as a pair to give the list its element type.
    for (auto [name, value] : {std::pair("Log", "$(KTL_HOME)/log"),
                               {"Dos", "a\\b"},
                               {"Price", "5 $"},
                               {"Label", "$(Price) each"},
                               {"Port", "$(Base)1"},
                               {"Base", "80"},
                               {"Empty", ""},
                               {"Gap", "a$(Empty)b"}})
        EXPECT_EQ(ktl_sym_set(sym.get(), SYM_STRING, name, value), 0);
    // An unknown name stays in the text as it was written, and resolves once it is set.
    EXPECT_EQ(ktl_sym_get(sym.get(), "Log"), "$(KTL_HOME)/log");
    EXPECT_EQ(ktl_sym_volatile_set(sym.get(), SYM_PATH, "KTL_HOME", "/data"), 0);
    // The second set returns 1 and the first value, /data, stays in force.
    EXPECT_EQ(ktl_sym_volatile_set(sym.get(), SYM_PATH, "KTL_HOME", "/other"), 1);
    EXPECT_EQ(ktl_sym_get(sym.get(), "Log"), "/data/log");
    // The raw value is not expanded, and the lookup ignores case.
    EXPECT_EQ(ktl_sym_get_raw(sym.get(), "log"), "$(KTL_HOME)/log");
    EXPECT_EQ(ktl_sym_get(ktl_sym_dup(sym.get()).get(), "Log"), "/data/log");
    EXPECT_EQ(ktl_sym_get(sym.get(), "Dos"), "a/b");
    EXPECT_EQ(ktl_sym_get(sym.get(), "Price"), "5 $");
    EXPECT_EQ(ktl_sym_get(sym.get(), "Label"), "5 $ each");
    // An empty value reads like a missing one, but inside another value it is replaced by nothing,
    // so Gap gives "ab".
    EXPECT_EQ(ktl_sym_get(sym.get(), "Empty"), std::nullopt);
    EXPECT_EQ(ktl_sym_get(sym.get(), "Missing"), std::nullopt);
    EXPECT_EQ(ktl_sym_get(sym.get(), "Gap"), "ab");
    // Expansion works on text before the number is read: 80 followed by 1 is 801.
    EXPECT_EQ(ktl_sym_get_int(sym.get(), "Port", 7), 801);
    EXPECT_EQ(ktl_sym_get_int(sym.get(), "Missing", 7), 7);
    EXPECT_EQ(ktl_sym_get_int(nullptr, "Port", 7), 7);
}

TEST_F(KtlSym, EndsAtSymbolsThatNameThemselves) {
    auto sym = ktl_sym_new();
    // Each level doubles the references, so 17 levels would already make 131072. The test accepts
    // any result below the bound, or none, as long as the expansion ends.
    ktl_sym_set(sym.get(), SYM_STRING, "A", "$(B)$(B)");
    ktl_sym_set(sym.get(), SYM_STRING, "B", "$(A)$(A)");
    EXPECT_LT(ktl_sym_get(sym.get(), "A").value_or("").size(), 100000u);
}

TEST_F(KtlSym, LocksWhatItWillWriteBack) {
    EXPECT_EQ(ktl_sym_open(nullptr, 0), nullptr);
    EXPECT_EQ(ktl_sym_open("", 0), nullptr);
    EXPECT_EQ(ktl_sym_open(path, 0)->error, 0);
    auto missing = ktl_sym_open(path, 255);
    EXPECT_EQ(missing->error, LOCK_ERR_FILE_NO_EXIST);
    EXPECT_STREQ(ktl_sym_get_err_str(missing->error), "ERROR: file does not exist");
    EXPECT_EQ(missing->info.entry->msg, "ERROR: locking symbol file");

    write_file(path, "version 1\nint Port = 80\n");
    // The two are initialised from left to right, so holder gets the lock and second is refused
    // without any content.
    auto holder = ktl_sym_open(path, 255), second = ktl_sym_open(path, 255);
    EXPECT_EQ(second->error, LOCK_ERR_LOCKED);
    EXPECT_EQ(ktl_sym_get_raw(second.get(), "Port"), std::nullopt);
    EXPECT_EQ(ktl_sym_get_int(holder.get(), "Port", 0), 80);
    EXPECT_EQ(ktl_sym_set(holder.get(), SYM_INT, "Port", "81"), 0);
    EXPECT_EQ(ktl_sym_write(holder.get()), 0);
    // Gives up the lock. The temporary store on the next line can then take it, and releases it at
    // the end of its statement, so no lock file remains.
    ktl_sym_close(std::move(holder));
    EXPECT_EQ(ktl_sym_get_int(ktl_sym_open(path, 255).get(), "Port", 0), 81);
    EXPECT_FALSE(ktl::test::file_exists(path + "-lock"));
}

// Reading a folder fails as reading from a failing disk or server does: the file may be sound.
TEST_F(KtlSym, WhatCannotBeReadIsNotOpenedForWriting) {
    auto sym = ktl_sym_open(dir.path(), 255);
    EXPECT_STREQ(ktl_sym_get_err_str(sym->error), "ERROR: open symbol file");
    EXPECT_EQ(sym->info.entry->msg, "ERROR: open symbol file");
    // With no file name kept, there is nothing a later write could replace.
    EXPECT_EQ(sym->file, "");
}

TEST_F(KtlSym, AFailedWriteIsReported) {
    auto sym = ktl_sym_new();
    ktl_sym_set(sym.get(), SYM_INT, "Port", "80");
    EXPECT_NE(ktl_sym_write_file(sym.get(), dir / "no/folder"), 0);
    EXPECT_NE(ktl_sym_write_file(sym.get(), dir.path()), 0);
    EXPECT_EQ(ktl_sym_write(nullptr), 1000);
}

TEST_F(KtlSym, AStoreThatWasNotReadIsNeverWritten) {
    auto fresh = ktl_sym_open(path, 0);
    EXPECT_EQ(fresh->error, 0);
    ktl_sym_set(fresh.get(), SYM_STRING, "Old", "kept");
    EXPECT_EQ(ktl_sym_write(fresh.get()), 0);
    // Taken before the refused writes, to prove at the end that neither changed the file.
    const std::string stored = read_file(path);

    auto holder = ktl_sym_open(path, 255), locked = ktl_sym_open(path, 255);
    EXPECT_EQ(ktl_sym_write(locked.get()), LOCK_ERR_LOCKED);
    auto unreadable = ktl_sym_open(dir.path(), 0); // permissions would not stop the superuser
    EXPECT_EQ(unreadable->error, 16);
    // The target is a good path, but the store behind it was never read, so the error from opening
    // still blocks the write.
    EXPECT_EQ(ktl_sym_write_file(unreadable.get(), path), 16);
    EXPECT_EQ(read_file(path), stored);
}
