// The special entries and the field for script text.
#include "gui/dialog/key_entries.h"
#include "gui/dialog/source_view.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/dialog/tvk_index_entry.h"
#include "gui/dialog/tvk_index_text.h"
#include "img-name/index/index_string.h"
#include "test-gui/gui_test.h"

#include <random>

using namespace ktl::test;

namespace {

// Drives the single-line entries and the script text field with real windows, and checks the C
// colouring on bare text buffers as well. type() sends key strokes through xdotool and reads back
// what an entry let through. colours() turns a buffer into a string with one letter per character,
// so that a whole colouring is compared at once. Each test builds its own widgets and takes
// nothing from the one before.
class Entries : public gui_test {
protected:
    // Real keys. The digit that follows them shows that all have arrived.
    static std::string type(GtkWidget *entry, std::vector<std::string> keys) {
        gtk_entry_set_text(GTK_ENTRY(entry), "");
        real_click(entry);
        keys.insert(keys.begin(), "key");
        // The wait below ends at the first text whose last character is 0, so the entry must
        // accept digits and the given keys must not bring a 0 of their own. On a timeout the test
        // fails and the text so far is returned.
        keys.push_back("0");
        xdotool(keys);
        std::string text;
        EXPECT_TRUE(wait_until([&] { return (text = gtk_entry_get_text(GTK_ENTRY(entry))).ends_with('0'); }));
        return text;
    }
};

TEST_F(Entries, TheNumberEntryFiltersKeysWhenToldTo) {
    GtkWidget *entry = show(tvk_int_str_entry_new(), 200, 30);
    // The 7 is taken back by BackSpace and shows in neither result. Under the digits policy a,
    // minus and space are dropped, while both slashes pass.
    const std::vector<std::string> keys = {"1",     "a", "minus",     "slash",
                                           "space", "7", "BackSpace", "backslash"};
    tvk_int_str_entry_set_policy(TVK_INT_STR_ENTRY(entry), TVK_INT_STR_ENTRY_DIGITS);
    EXPECT_EQ(type(entry, keys), "1/\\0");
    tvk_int_str_entry_clr_policy(TVK_INT_STR_ENTRY(entry), TVK_INT_STR_ENTRY_DIGITS);
    EXPECT_EQ(type(entry, keys), "1a-/ \\0");
}

TEST_F(Entries, ReturnInANameEntryGoesNowhere) {
    GtkWidget *dialog = tvk_dialog_new(), *entry = tvk_name_entry_new();
    tvk_dialog_clr_policy(TVK_DIALOG(dialog), TVK_DIALOG_NO_RETURN);
    gtk_container_add(GTK_CONTAINER(dialog), entry);
    ktl::connect(entry, "activate", nullptr, [] { ADD_FAILURE(); });
    gtk_widget_show_all(dialog);
    EXPECT_EQ(type(entry, {"a", "Return", "KP_Enter", "b"}), "ab0");
}

TEST_F(Entries, TheIndexEntryNormalisesAndChecks) {
    TvkIndexEntry *entry = TVK_INDEX_ENTRY(show(tvk_index_entry_new()));
    auto list = std::make_shared<index_list_t>();
    tvk_index_list_append(*list,
                          {.wise = INDEX_FOR_IMAGE_NAME, .data_typ = INDEX_DATA_STRING, .var = "job_name"});
    tvk_index_entry_set_index_list(entry, list);
    tvk_index_entry_set_policy(entry, TVK_INDEX_ENTRY_PATH | TVK_INDEX_ENTRY_CHECK);

    tvk_index_entry_set_text(entry, "  out\\%s(job_name)\t");
    // The entry itself keeps the blanks and only turns the backslash round; they are trimmed when
    // the text is read through tvk_index_entry_get_text.
    EXPECT_STREQ(gtk_entry_get_text(GTK_ENTRY(entry)), "  out/%s(job_name)\t");
    EXPECT_EQ(tvk_index_entry_get_text(entry), "out/%s(job_name)");
    EXPECT_FALSE(entry->m.error);
    // job_name is listed for image names alone, so the text that was fine above fails as a trace
    // postfix. An empty optional means no error.
    std::string error =
        tvk_index_entry_changed(entry, list.get(), INDEX_FOR_TRACE_POSTFIX, "Postfix", 0).value_or("");
    EXPECT_TRUE(error.starts_with("Postfix: ERROR: at pos 1:") && error.ends_with("unknown variable"))
        << error;

    tvk_index_entry_set_text(entry, "%s(job_name");
    EXPECT_TRUE(entry->m.error);
    tvk_index_entry_set_text(entry, nullptr);
    EXPECT_FALSE(entry->m.error);
    EXPECT_EQ(tvk_index_entry_get_text(entry), std::nullopt);
    EXPECT_FALSE(tvk_index_entry_changed(entry, list.get(), INDEX_WISE_ANY, "Name", 0));
    EXPECT_TRUE(tvk_index_entry_changed(entry, list.get(), INDEX_WISE_ANY, "Name", INDEX_SPLIT_REQUIRED));
}

// The first letter of each character's tag.
std::string colours(GtkTextBuffer *buffer) {
    std::string letters;
    GtkTextIter place;
    for (gtk_text_buffer_get_start_iter(buffer, &place); !gtk_text_iter_is_end(&place);
         gtk_text_iter_forward_char(&place)) {
        // The list is freed here, the tags in it are not ours. A character without a tag gives a
        // dot.
        g_autoptr(GSList) tags = gtk_text_iter_get_tags(&place);
        letters += tags ? GTK_TEXT_TAG(tags->data)->name[0] : '.';
    }
    return letters;
}

TEST_F(Entries, TheTextFieldTellsChangesPositionAndColours) {
    TvkIndexText *field = TVK_INDEX_TEXT(show(tvk_index_text_new(), 500, 200));
    int changes = 0;
    ktl::connect(field, "changed", field, [&] { changes++; });
    tvk_index_text_insert_at_cursor(field, "äbc");
    // The position counts characters from 1, not bytes: ä takes two bytes in UTF-8 but moves the
    // cursor by one.
    EXPECT_EQ(visible_texts(GTK_WIDGET(field)), "Line: 1 Char: 4\n");
    EXPECT_EQ(changes, 1);

    const char *code = "if (ä1 > 2.5) /* a\nb */ iffy = \"x\\\"/*\"; // if\nreturn";
    tvk_index_text_set_text(field, code);
    EXPECT_EQ(changes, 3);
    EXPECT_EQ(tvk_index_text_get_text(field), code);
    EXPECT_EQ(colours(field->m.text_buffer), "kk.......nnn..ccccccccc........sssssss..ccccc.kkkkkk");
    keep_screenshot(top(), "index-text");
}

TEST_F(Entries, AnyEditLeavesTheColoursOfAFreshText) {
    auto new_buffer = [] {
        auto buffer = ktl::ref<GtkTextBuffer>::adopt(gtk_text_buffer_new(nullptr));
        ktl::highlight_as_c(buffer.get());
        return buffer;
    };
    const char *pieces[] = {"/*", "*/", "\n", "\n\n", "\"", "\\", "if", " ", "é", "1", "//", "*", "/\nx"};
    std::mt19937 random(1);
    auto edited = new_buffer();
    for (int step = 0; step < 600; step++) {
        int size = gtk_text_buffer_get_char_count(edited.get()), at = random() % (size + 1);
        GtkTextIter from, to;
        gtk_text_buffer_get_iter_at_offset(edited.get(), &from, at);
        // GTK takes an offset past the end as the end, so up to seven characters go, fewer near
        // the end.
        gtk_text_buffer_get_iter_at_offset(edited.get(), &to, at + random() % 8);
        // The longest piece has three characters, so the text never grows beyond 63.
        if (size > 60)
            gtk_text_buffer_delete(edited.get(), &from, &to);
        else
            gtk_text_buffer_insert(edited.get(), &from, pieces[random() % std::size(pieces)], -1);
        // The reference gets the whole text in one insertion, so colours left over from earlier
        // edits show up as a difference.
        auto fresh = new_buffer();
        gtk_text_buffer_set_text(fresh.get(), ktl::text_of(edited.get()).c_str(), -1);
        ASSERT_EQ(colours(edited.get()), colours(fresh.get())) << ktl::text_of(edited.get());
    }
}

} // namespace
