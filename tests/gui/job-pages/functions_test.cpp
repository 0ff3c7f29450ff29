/*
 * Works a job's functions page and the editors it opens, then checks what ends up in the job's
 * directory. A test that needs functions to begin with calls `store` before `open`, because `open`
 * reads them from disk and hands the page an index list made from the definition at that moment.
 * `edit` sets up a handler for the editor window and then clicks the button that opens it. `saved`
 * writes the page out and parses the result again, so the expectations apply to the stored form
 * and not to the page's memory. The last two tests need no job and work small dialogs on their
 * own.
 */
#include "common/global_prop.h"
#include "gui/job-pages/functions/small_editors.h"
#include "gui/job-pages/functions/tvk_function.h"
#include "page_test.h"

#include <gmock/gmock.h>

using namespace ktl::test;
using testing::HasSubstr;

namespace {

class Functions : public page_test {
protected:
    void open(bool as_maker = false) {
        // The mode is global, so it is written for both values; an ordinary `open` does not
        // inherit what an earlier one set.
        global_prop.tvk_mode = as_maker ? 0x40 : 0;
        page = show_page(tvk_function_new());
        // The list is a snapshot: a test that needs other formats or page variables has to change
        // `job.definition` before `open`.
        tvk_function_set_index_list(page, index_list());
        ASSERT_EQ(tvk_function_read_file(page, job.dir), 1);
    }
    // Save leaves the editor open, which is how a test can save twice in one go, so Close is
    // clicked here after `act`. The handler has to be in place before the click that opens the
    // window.
    void edit(cstr button, std::function<void(GtkWidget *)> act) {
        when_shown("TvkFunctionEdit", [act](GtkWidget *editor) {
            act(editor);
            click(editor, "Close");
        });
        click(page, button);
    }
    // Both places are needed: the page reads the functions from the file, while `index_list` takes
    // them from the definition.
    void store(const job_functions_t &functions) {
        job.definition.functions = functions;
        ASSERT_EQ(job_functions_write(functions, job.dir), 0);
        job.save();
    }
    job_functions_t saved() {
        EXPECT_EQ(tvk_function_write_file(page, job.dir), 1);
        return job_functions_read(job.dir).value();
    }

    GtkWidget *page = nullptr;
    const index_list_entry_t stem{
        .wise = INDEX_WISE_DEFAULT, .call_typ = INDEX_CALL_KOMPLETTE, .id = "stem", .body = "%s(job_name)"};
};

TEST_F(Functions, ANewOneIsSavedOnlyWithAGoodNameAndBody) {
    open();
    const auto before = files();
    // Saving a page without functions must not leave an empty file behind, so the directory is
    // compared as a whole.
    saved();
    EXPECT_EQ(files(), before);

    edit("New", [](GtkWidget *editor) {
        // Each pair has one fault: no name, no body, a name that differs from init_script only in
        // case, and a body with an unknown variable.
        for (auto [name, body] :
             {std::pair("", "x"), {"good", ""}, {"Init_Script", "x"}, {"good", "%s(nothing)"}}) {
            type(editor, "name", name);
            type(editor, "body", body);
            EXPECT_FALSE(is_sensitive(editor, "Save")) << name << ' ' << body;
        }
        type(editor, "body", "p");
        type(editor, "name", "first");
        click(editor, "Save");
        // The blank is dropped and an underscore put before the digit, so the function is stored
        // as `_1st`. Saving under another name adds a second function and does not rename `first`,
        // hence the size of 2 below.
        type(editor, "name", " 1st");
        select_row(editor, "variables", "page_number");
        click(editor, "Insert");
        keep_screenshot(editor, "function-editor");
        // These keys travel through the X server and arrive some time later, so the result is
        // waited for and not checked at once.
        xdotool(pointer_to(editor, 5, 5));
        xdotool({"key", "ctrl+s"});
        EXPECT_TRUE(wait_until([editor] { return typed(editor, "name") == "_1st"; }));
    });
    EXPECT_TRUE(tvk_function_is_changed(page));
    const job_functions_t functions = saved();
    ASSERT_EQ(functions.size(), 2U);
    EXPECT_EQ(functions[1].id, "_1st");
    EXPECT_EQ(functions[1].body, "p%d(page_number)");
    EXPECT_EQ(functions[1].wise, 0x219070U);
}

TEST_F(Functions, CodeIsCompiledBeforeItIsTaken) {
    open(true);
    edit("New", [](GtkWidget *editor) {
        choose(editor, "type", "Function");
        choose(editor, "kind", "Numbering order");
        EXPECT_FALSE(is_sensitive(editor, "Use for File names"));
        type(editor, "name", "evens");
        type(editor, "prompt", "Even pages");
        // The number after the name is the line in the operator's own text: the first body has its
        // fault in the second line, so 2 is expected, and the one-line bodies give 1. Save brings
        // up the message box, so `expect_message` has to come before the click.
        for (auto [body, place] : {std::pair("side = 1;\npage_number = ;", "function:evens:2:"),
                                   {"nothing();", "function:evens:1:"},
                                   {"}", "function:evens:1:"}}) {
            type(editor, "body", body);
            expect_message(place);
            click(editor, "Save");
        }
        // The body ends inside a comment without a line feed. Anything put directly behind it in
        // the source would become part of that comment, so this must still compile.
        type(editor, "body", "page_number = image_pos * 2; // no line feed");
        keep_screenshot(editor, "function-editor-code");
        click(editor, "Save");
    });
    // The definition has to get the saved functions first, since `index_list` is built from it.
    // The order is then listed under its prompt, not its name.
    job.definition.functions = saved();
    EXPECT_EQ(tvk_job_numbering_orders(*index_list()).back().name, "Even pages");
}

TEST_F(Functions, CodeThatNoNameUsesNeedsNoBodyAndSeesWhatExistsBeforeTheFirstPage) {
    job.definition.page_index = {{.wise = 0x219c12, .typ = INDEX_TYP_PAGE, .var = "chapter"}};
    store({{.id = "init_script", .init = "string xmp_rights = \"\";"}});
    open();
    select_row(page, "list", "init_script");
    edit("Edit", [](GtkWidget *editor) {
        EXPECT_TRUE(select_row(editor, "variables", "job_name"));
        // Initial code runs before the first page, when these have no value yet, so they are not
        // offered, while `job_name` is.
        for (const char *later : {"image_path", "image_name", "chapter"})
            EXPECT_FALSE(select_row(editor, "variables", later)) << later;
        type(editor, "init", "");
        EXPECT_FALSE(is_sensitive(editor, "Save"));
        type(editor, "init", "string xmp_rights = \"CC0\";");
        click(editor, "Save");
    });
    EXPECT_THAT(saved().at(0).init, HasSubstr("CC0"));
}

TEST_F(Functions, OneThatIsNeededCannotBeRemoved) {
    // This use in a file name is what makes `stem` needed: its name is fixed and it cannot be
    // removed, though its body may still change.
    job.definition.formats[0].name = "%s(stem())";
    store({stem,
           {.call_typ = INDEX_CALL_KOMPLETTE, .id = "helper", .body = "x"},
           {.id = "caller", .body = "helper();"},
           {.locked = 1, .id = "sealed", .body = "\n"}});
    open();
    select_row(page, "list", "stem");
    edit("Edit", [](GtkWidget *editor) {
        EXPECT_FALSE(is_sensitive(editor, "name"));
        // A function may not use itself. It is missing from its own list of variables, and typing
        // the call by hand is refused too, even with a different case.
        EXPECT_FALSE(select_row(editor, "variables", "stem"));
        type(editor, "body", "%s(Stem())");
        EXPECT_FALSE(is_sensitive(editor, "Save"));
        type(editor, "body", "%s(title)");
        click(editor, "Save");
    });
    select_row(page, "list", "sealed");
    EXPECT_FALSE(is_sensitive(page, "Edit") || is_sensitive(page, "Remove"));
    select_row(page, "list", "stem");
    EXPECT_FALSE(is_sensitive(page, "Remove"));
    keep_screenshot(top(), "functions");

    // The call to `helper` is inside the code of `caller`, so Remove is not disabled beforehand;
    // the click is answered with a compile error. Once `caller` is gone, `helper` can go too,
    // which is why the loop has this order.
    select_row(page, "list", "helper");
    expect_message("would not compile");
    click(page, "Remove");
    for (const char *name : {"caller", "helper"}) {
        select_row(page, "list", name);
        click(page, "Remove");
    }
    const job_functions_t functions = saved();
    ASSERT_EQ(functions.size(), 2U);
    EXPECT_EQ(functions[0].body, "%s(title)");
    EXPECT_EQ(functions[1].locked, 1);
}

TEST_F(Functions, OneCannotBeDraggedBelowTheCodeThatCallsIt) {
    store({{.id = "helper", .body = "\n"}, stem, {.id = "caller", .body = "helper();"}});
    open();
    // Reads the order from the page, not from the file, with a blank after each name.
    auto order = [this] {
        std::string ids;
        for (const index_list_entry_t &function : tvk_function_get_functions(page))
            ids += function.id + ' ';
        return ids;
    };
    // The drop is handled only when its events arrive, so a flag tells when the box has come;
    // without the wait, the unchanged order would prove nothing.
    bool refused = false;
    when_shown("TvkMsg", [&](GtkWidget *box) {
        EXPECT_THAT(visible_texts(box), HasSubstr("would not compile"));
        refused = true;
        close_window(box);
    });
    // Two rows down would put `helper` behind `caller`, which calls it. One row down only passes
    // `stem`, and that is allowed.
    drag_first_row_down(page, 2);
    ASSERT_TRUE(wait_until([&] { return refused; }));
    EXPECT_EQ(order(), "helper stem caller ");
    EXPECT_FALSE(tvk_function_is_changed(page));

    drag_first_row_down(page, 1);
    ASSERT_TRUE(wait_until([&] { return tvk_function_is_changed(page); }));
    EXPECT_EQ(order(), "stem helper caller ");
}

TEST_F(Functions, AnImportCannotTakeANameThatExists) {
    store({stem});
    open(true);
    select_row(page, "list", "stem");
    expect_message("Export succesfull");
    click(page, "Export");

    choose_when_asked(KTL_ENV->path_functions + "/stem.ktl-function");
    // The import opens the same editor as New and Edit, with the clash already reported, and can
    // be saved once the name differs.
    edit("Import", [](GtkWidget *editor) {
        EXPECT_THAT(visible_texts(editor), HasSubstr("already defined"));
        type(editor, "name", "stem2");
        click(editor, "Save");
    });
    const job_functions_t functions = saved();
    ASSERT_EQ(functions.size(), 2U);
    EXPECT_EQ(functions[1].body, stem.body);
}

TEST_F(Functions, ADamagedFileIsNotReplaced) {
    open();
    // The file is damaged after a good read. The second read fails, and from then on the page
    // refuses to write, so the text on disk stays as it was.
    write_file(job.dir + "/functions", "group FunctionList { = }");
    EXPECT_EQ(tvk_function_read_file(page, job.dir), 0);
    EXPECT_THAT(told, HasSubstr("ERROR: open functions file"));
    expect_message("ERROR: open functions file");
    EXPECT_EQ(tvk_function_write_file(page, job.dir), 0);
    EXPECT_EQ(files()["functions"], "group FunctionList { = }");
}

TEST_F(Functions, TheWiseBoxesAndTheirNumberFollowEachOther) {
    GtkWidget *editor = show(tvk_wise_edit_new());
    // 3 is 1 + 2. The click clears the box worth 1, and 2 remains.
    type(editor, "mask", "3");
    click(editor, "INDEX_FOR_IMAGE_PATH");
    EXPECT_EQ(typed(editor, "mask"), "2");
    type(editor, "mask", std::to_string(0x10000002));
    EXPECT_EQ(typed(editor, "mask"), std::to_string(0x10000002));
    // 0x10000000 was kept beside 2 just above, but together with 0x8000000 it is dropped. Clearing
    // the box for the rest then leaves the field empty, not at 0.
    type(editor, "mask", std::to_string(0x18000000));
    EXPECT_EQ(typed(editor, "mask"), std::to_string(0x8000000));
    keep_screenshot(top(), "wise");
    click(editor, "INDEX_COMBO_TESS_MPAGE_META_DATA_SET");
    EXPECT_EQ(typed(editor, "mask"), "");
}

TEST_F(Functions, TheSmallDialogsEnd) {
    when_shown("TvkDateEdit", [](GtkWidget *dialog) {
        type(dialog, "variable", " 1st ");
        EXPECT_EQ(typed(dialog, "variable"), "_1st");
        type(dialog, "variable", "");
        // With real keys the underscore comes in while the operator is still typing, so the cursor
        // has to end up behind it for `s` and `t` to follow the `1`.
        real_click(find(dialog, "variable"));
        xdotool({"type", "1st"});
        EXPECT_TRUE(wait_until([&] { return typed(dialog, "variable") == "_1st"; }));
        keep_screenshot(dialog, "date");
        click(dialog, "Save");
        click(dialog, "Close");
    });
    // The run returns only when the dialog has ended, so the handler is set up first. Close counts
    // as cancel, even after a Save.
    EXPECT_EQ(tvk_dialog_run_with_toplevel(TVK_DIALOG(tvk_date_edit_new()), top(), true), TVK_DIALOG_CANCEL);
    when_shown("TvkExternalEdit", [](GtkWidget *dialog) {
        keep_screenshot(dialog, "external");
        click(dialog, "Ok");
    });
    EXPECT_EQ(tvk_dialog_run_with_toplevel(TVK_DIALOG(tvk_external_edit_new()), top(), true), TVK_DIALOG_OK);
}

} // namespace
