/*
 * Drives the editor for job and page index variables through its real widgets, then checks the
 * form scripts, the job definition and the page data that come out of it. A test first calls
 * open(), which builds the editor and loads one of the two scripts of the fixture's job. Changes
 * go through edit(), which waits for the dialog that a button brings up, and save() writes the
 * script and derives the job's definition from it. These helpers share `page` and `name`, so
 * edit() and save() need an open() before them.
 */
#include "gui/job-pages/variables/index_form.h"
#include "gui/job-pages/variables/tvk_index.h"
#include "gui/script/exec.h"
#include "gui/toolkit/widget.h"
#include "img-list/img_store.h"
#include "img-list/page_index.h"
#include "img-name/image_info.h"
#include "img-name/name.h"
#include "page_test.h"

#include <gmock/gmock.h>
#include <regex>

using namespace ktl::test;
using testing::HasSubstr;
using testing::Not;

namespace {

// Holds the editor under test and the name of the script that it was loaded from. Both stay empty
// until open() has run, and a second open() replaces them without destroying the earlier page.
class Variables : public page_test {
protected:
    // The type and the list are handed to the page before it reads the script, because the read
    // depends on which of the two forms it has before it. The function returns void since
    // ASSERT_EQ needs that. A failed read ends open() only, and the test goes on.
    void open(int index_typ) {
        name = index_typ == INDEX_TYP_PAGE ? "page-index-script" : "job-index-script";
        page = tvk_index_new();
        tvk_index_set_index_typ(page, index_typ);
        tvk_index_set_index_list(page, index_list());
        show_page(page);
        ASSERT_EQ(tvk_index_read_templ_file(page, job.dir, name), 1);
    }
    // The handler has to be in place before the click, since the editor opens and closes within
    // it. When edit() returns the dialog is over, and its effect on the page can be checked.
    void edit(cstr button, std::function<void(GtkWidget *)> act) {
        when_shown("TvkIndexEdit", std::move(act));
        click(page, button);
    }
    // Uses EXPECT because ASSERT cannot stand in a function that returns a value. The definition
    // is read back from the folder after the write, so that job.save() works from the new
    // variables and not from those that the job had before. The result is the text of the form
    // script.
    std::string save() {
        EXPECT_EQ(tvk_index_write_templ_file(page, job.dir, name), 1);
        job.definition = job_definition_read(job.dir).value();
        job.save();
        return files()[name];
    }
    // For an editor with changes that still stands open: its Cancel button asks first, so the
    // answer is arranged before the click.
    static void discard(GtkWidget *editor) {
        when_shown("TvkYesNo", [](GtkWidget *box) { click(box, "Yes"); });
        click(editor, "Cancel");
    }

    GtkWidget *page = nullptr;
    std::string name;
};

// A round trip through both kinds of form: variables become fields, fields a script, the script is
// read back into fields, and at last it is run to give widgets.
TEST_F(Variables, EveryElementGivesAFormThatBuildsAScriptThatCompilesAndReadsBack) {
    skip_window_checks();
    for (int index_typ : {INDEX_TYP_JOB, INDEX_TYP_PAGE}) {
        const bool of_pages = index_typ == INDEX_TYP_PAGE;
        const std::string file = job.dir + (of_pages ? "/page-index-script" : "/job-index-script");
        std::vector<index_variable_t> variables;
        index_fields_t fields;
        for (const index_element_t &element : index_elements())
            for (int data_typ : {INDEX_DATA_INT, INDEX_DATA_STRING}) {
                // An element without a data type of its own is tried with both, one that has a
                // type only with that. The page form leaves out elements that are for jobs alone,
                // and the job form those not meant for jobs. An element flagged for neither is
                // thus tried on the page form only.
                if ((element.data_typ && element.data_typ != data_typ)
                    || (of_pages ? element.for_job && !element.for_page : !element.for_job))
                    continue;
                // Quotes, a trailing backslash and %s would break the script or its reading if
                // they were written unescaped or used as a format. The name takes the number of
                // fields so far, giving j0, j1 and so on for the job and p0, p1 for the pages, so
                // that no two are alike within a form.
                variables.push_back({.element = element.id,
                                     .data_typ = data_typ,
                                     .storage_class = INDEX_STORAGE_LOCAL,
                                     .group = "mine",
                                     .label = element.name.text + std::string(" \"%s\\"),
                                     .var = (of_pages ? "p" : "j") + std::to_string(fields.size()),
                                     .default_value = "008\"\\",
                                     .start = -G_MAXINT,
                                     .steps = -2,
                                     .choices = {{"Ein\"s", "1"}, {"Zwei", "-2"}}});
                // Grows in step with `variables`, which is what lets the comparison below pair the
                // two by position.
                fields.push_back(index_field_of_variable(variables.back(), index_typ));
            }
        ASSERT_TRUE(index_form_write(fields, file, index_typ));
        // Compares two truth values: the job form must contain this line and the page form must
        // not.
        EXPECT_EQ(read_file(file).find("disable_create_button = 1;") != std::string::npos, !of_pages);

        const index_fields_t stored = index_form_read(file, index_typ).value();
        ASSERT_EQ(stored.size(), variables.size());
        for (std::size_t at = 0; at < stored.size(); at++) {
            const index_variable_t read = index_variable_of_field(*stored[at], index_typ),
                                   &given = variables[at];
            // Ties of references, so the four members are compared in one go without copies.
            EXPECT_EQ(std::tie(read.element, read.data_typ, read.label, read.group),
                      std::tie(given.element, given.data_typ, given.label, given.group));
            // Every variable was given the same two choices, but only elements whose settings are
            // choices are expected to bring them back.
            if (index_element(given.element).settings == index_settings::choices) {
                EXPECT_EQ(read.choices, given.choices);
            }
        }

        // Reading back the fields does not show that the script runs, so it is loaded and executed
        // too. The root item has a different name in each kind of form.
        std::unique_ptr<ktl_script_t> form = ktl_script_load_from_file(file);
        GtkWidget *built = ktl_script_exec(*form, of_pages ? "img_event_vbox" : "job_usr_var_vbox", top());
        ASSERT_TRUE(built);
        keep_screenshot(gtk_widget_get_toplevel(show(built)), of_pages ? "page-form" : "job-form");
        gtk_widget_destroy(built);
    }
    // Stands after the loop because the definition takes in both scripts, which have been replaced
    // by then. An empty text means that the check found nothing to report.
    EXPECT_EQ(job_definition_check(job_definition_read(job.dir).value()), "");
}

TEST_F(Variables, TheShippedFormsBuild) {
    // The first pair fixes the element type of the inner list, which is why the second one can do
    // with plain braces.
    for (std::string id : {"default", "book"})
        for (auto [file, root] :
             {std::pair("job-index-script", "job_usr_var_vbox"), {"page-index-script", "img_event_vbox"}}) {
            std::unique_ptr<ktl_script_t> form =
                ktl_script_load_from_file(ktl::job_template_path(id).value() + "/" + file);
            GtkWidget *built = ktl_script_exec(*form, root, top());
            ASSERT_TRUE(built);
            keep_screenshot(gtk_widget_get_toplevel(show(built, 600, 160)), id + "-" + file);
            // Only the job form has a field for the job name. The wrap in cstr matters, as == on
            // two plain char pointers would compare addresses.
            EXPECT_EQ(find(built, "Job name") != nullptr, cstr(file) == "job-index-script");
            gtk_widget_destroy(built);
        }
}

// Three levels are open when the window goes: the page, the variable editor and its list of
// choices. The destruction happens inside the innermost handler, so both dialogs have to unwind
// with their parent gone.
TEST_F(Variables, TheWindowMayGoWhileAnEditorIsOpen) {
    open(INDEX_TYP_JOB);
    edit("New", [this](GtkWidget *editor) {
        choose(editor, "element", "Radio Box");
        when_shown("TvkIndexComboEntry", [this](GtkWidget *) { gtk_widget_destroy(top()); });
        click(editor, "Add/Edit entrys");
    });
    // Counts what is left after the unwinding. A reference held by one of the dialogs would keep
    // it above zero. `page` must not be used from here on.
    EXPECT_EQ(ktl::live_widgets, 0);
}

// Loads each form and writes it without an edit in between. The comparison takes in the other
// files of the job too, not just the script that was written.
TEST_F(Variables, OpeningAndSavingChangesNoFile) {
    const auto before = files();
    for (int index_typ : {INDEX_TYP_JOB, INDEX_TYP_PAGE}) {
        open(index_typ);
        EXPECT_EQ(tvk_index_write_templ_file(page, job.dir, name), 1);
        // Destroys what surrounds the page and the page with it, since open() makes a new one for
        // the next form.
        gtk_widget_destroy(gtk_widget_get_parent(page));
    }
    EXPECT_EQ(files(), before);
}

TEST_F(Variables, ANewCounterCountsPages) {
    open(INDEX_TYP_PAGE);
    // The page index has no Add button; its predefined variables are reached through the popup
    // menu of the list.
    EXPECT_FALSE(find(page, "Add"));
    edit("New", [](GtkWidget *editor) {
        choose(editor, "element", "Counter (Cont.)");
        // Ok without a label only brings this message. The editor stays open, so the same handler
        // can go on to fill in the fields.
        expect_message("INFO: no label name");
        click(editor, "Ok");
        type(editor, "label", "Leaf");
        // Neither a leading space nor a digit can begin a name. The space is dropped and an
        // underscore put in front, which makes it _1st, as the lookups below expect.
        type(editor, "variable", " 1st");
        type(editor, "spin:Start value", "10");
        type(editor, "spin:Step width", "5");
        keep_screenshot(editor, "variable-editor");
        click(editor, "Ok");
    });
    EXPECT_TRUE(tvk_index_is_changed(page));
    EXPECT_THAT(save(), HasSubstr("group =  \"evolving\";"));
    EXPECT_FALSE(tvk_index_is_changed(page));

    std::shared_ptr<name_t> script = name_new(job.dir + "/num-script");
    // The symbol is the stored name _1st between two underscores and _on__, hence the three
    // underscores at its start. It is set before the script runs.
    name_sym_put_val(*script, "___1st_on__", 1);
    for (int pos : {0, 1, 2}) {
        ASSERT_EQ(name_exec_script(script.get(), NAME_EXEC_PAGE, "__func_page_indexe__", {.pos = pos}), 0);
        // Start value 10 and step width 5 give 10, 15 and 20 for the positions 0, 1 and 2.
        EXPECT_EQ(name_sym_get_int(*script, "_1st"), 10 + 5 * pos);
    }
}

TEST_F(Variables, NamesAreCheckedWhileTheyAreTyped) {
    // The presence of a file with this name is what makes accession a job counter, even though it
    // is empty. It has to exist before the editor checks the name.
    write_file(KTL_ENV->path_cfg_job_counter + "/accession", "");
    open(INDEX_TYP_JOB);
    edit("New", [](GtkWidget *editor) {
        // TITLE is refused although the list has it as title, so a difference in case does not
        // make a name new. The texts with arrows quote the character that is not allowed.
        for (auto [name, error] : {std::pair("TITLE", "already defined"),
                                   {"xmp_meta_data", "already defined"},
                                   {"if", "Reserved word"},
                                   {"strlen", "Reserved word"},
                                   {"format", "Reserved word"},
                                   {"__func_image_path__", "Reserved word"},
                                   {"a b", "-> <-"},
                                   {"it's", "->'<-"},
                                   {"a^b", "->^<-"},
                                   {"accession", "is a job counter"}}) {
            type(editor, "variable", name);
            // No button is pressed between typing and checking: the message and the barred Ok come
            // from the typing alone.
            EXPECT_THAT(visible_texts(editor), HasSubstr(error)) << name;
            EXPECT_FALSE(is_sensitive(editor, "Ok")) << name;
        }
        // The field still holds accession. The name that was an error for a text is only worth a
        // notice for a job counter, which may share an existing count.
        choose(editor, "element", "Job counter");
        EXPECT_THAT(visible_texts(editor), HasSubstr("INFO: Counter exist"));
        EXPECT_TRUE(is_sensitive(editor, "Ok"));
        type(editor, "variable", "sunday");
        EXPECT_TRUE(is_sensitive(editor, "Ok"));
        discard(editor);
    });
    // The job starts with three variables: job_name, author and title. A discarded editor adds
    // none.
    EXPECT_EQ(tvk_index_get_if_index_present(page), 3);
}

TEST_F(Variables, ReturnInTheNameConfirms) {
    open(INDEX_TYP_JOB);
    edit("New", [](GtkWidget *editor) {
        type(editor, "label", "Shelf");
        // xdotool sends its keys to whatever has the focus, so a real click puts it into the name
        // field first. Return then has to do the work of Ok, which is not pressed here.
        real_click(find(editor, "variable"));
        xdotool({"type", "shelf"});
        xdotool({"key", "Return"});
    });
    EXPECT_THAT(save(), HasSubstr("shelf"));
}

TEST_F(Variables, AVariableThatWouldBreakTheScriptIsRefused) {
    open(INDEX_TYP_JOB);
    edit("New", [](GtkWidget *editor) {
        choose(editor, "element", "Spin button");
        type(editor, "label", "Resolution");
        type(editor, "variable", "single_page_pdf_dpi"); // a text of the PDF format
        // The name passes the check made while typing, and only Ok finds that the script would not
        // compile with it. The editor then stays open and has to be discarded.
        expect_message("would not compile");
        click(editor, "Ok");
        discard(editor);
    });
    EXPECT_EQ(tvk_index_get_if_index_present(page), 3);
}

TEST_F(Variables, OneThatIsInUseKeepsItsNameAndStays) {
    // Makes author a variable in use. The path is saved before the page opens, since the page
    // reads the job from its folder.
    job.definition.image_path = "%s(finalize_path)/%s(author)";
    job.save();
    open(INDEX_TYP_JOB);
    select_row(page, "list", "job_name");
    EXPECT_FALSE(is_sensitive(page, "Edit"));
    select_row(page, "list", "author");
    edit("Edit", [](GtkWidget *editor) {
        // The path refers to the variable by name, so name and element are locked while the label
        // can still be changed.
        EXPECT_FALSE(is_sensitive(editor, "variable") || is_sensitive(editor, "element"));
        type(editor, "label", "Writer");
        click(editor, "Ok");
    });
    EXPECT_FALSE(is_sensitive(page, "Remove"));
    keep_screenshot(top(), "variables");

    // No path uses title, so it can be removed, and after saving neither its name nor its row is
    // left.
    select_row(page, "list", "title");
    click(page, "Remove");
    EXPECT_THAT(save(), testing::AllOf(HasSubstr("\"Writer\""), Not(HasSubstr("\"title\""))));
}

// Five rows are added and the first is removed. The others keep their numbers, so the texts go to
// rows 2, 3 and 5. Row 4 stays empty and is dropped on saving, which leaves three choices.
TEST_F(Variables, ChoicesAreEditedInAListOfTheirOwn) {
    open(INDEX_TYP_JOB);
    edit("New", [](GtkWidget *editor) {
        choose(editor, "element", "Combo Box");
        type(editor, "label", "Binding");
        type(editor, "variable", "binding");
        when_shown("TvkIndexComboEntry", [](GtkWidget *list) {
            for (int row = 0; row < 5; row++)
                click(list, "Add");
            type(list, "label-1", "Gone");
            click(list, "Remove");
            // A row with only a label takes it as its value, and one with only a value takes that
            // as its label, with the surrounding spaces cut off.
            type(list, "label-2", "Cloth");
            type(list, "value-3", " paper ");
            std::string umlauts;
            // The letter takes two bytes in UTF-8, so the loop ends at 200 letters in 400 bytes.
            while (umlauts.size() < 400)
                umlauts += "ä";
            type(list, "value-5", umlauts);
            keep_screenshot(list, "choices");
            click(list, "Ok");
        });
        click(editor, "Add/Edit entrys");
        click(editor, "Ok");
    });
    save();
    // The new variable is the last field of the form. Its choices are taken by value because the
    // form and the variable are temporaries that end with this statement.
    auto choices =
        index_variable_of_field(*index_form_read(job.dir + "/" + name, INDEX_TYP_JOB)->back(), INDEX_TYP_JOB)
            .choices;
    ASSERT_EQ(choices.size(), 3U);
    EXPECT_EQ(choices[0], (index_combo_entry_t{"Cloth", "Cloth"}));
    EXPECT_EQ(choices[1], (index_combo_entry_t{"paper", "paper"}));
    // The long text is cut to 131 whole letters, which is 262 bytes. A cut counted in bytes could
    // split a letter.
    EXPECT_EQ(choices[2].value.size(), 2U * 131);
}

TEST_F(Variables, PredefinedOnesAreOfferedOnce) {
    open(INDEX_TYP_JOB);
    when_shown("TvkIndexBrowser", [](GtkWidget *browser) {
        // The job already has job_name, so the browser does not list it again, while isbn is still
        // on offer.
        EXPECT_FALSE(select_row(browser, "variables", "job_name"));
        EXPECT_TRUE(select_row(browser, "variables", "isbn"));
        keep_screenshot(browser, "variable-browser");
        click(browser, "Select");
    });
    click(page, "Add");
    EXPECT_THAT(save(), HasSubstr("\"isbn\""));
    EXPECT_EQ(job.definition.job_index.back().data_typ, INDEX_DATA_STRING);
}

TEST_F(Variables, APredefinedOneOfThePageIndexGetsWhatIsTypedOnAPage) {
    open(INDEX_TYP_PAGE);
    gboolean opened = FALSE;
    // Emits the signal that the menu key gives, then waits until the menu has the grab, since its
    // items can be clicked only when it is up.
    g_signal_emit_by_name(find(page, "list"), "popup-menu", &opened);
    ASSERT_TRUE(wait_until([] { return GTK_IS_MENU(gtk_grab_get_current()); }));
    when_shown("TvkIndexBrowser", [](GtkWidget *browser) {
        EXPECT_TRUE(select_row(browser, "variables", "xmp_title"));
        click(browser, "Select");
    });
    GtkWidget *menu = gtk_grab_get_current();
    click(menu, "Add");
    gtk_menu_popdown(GTK_MENU(menu));
    const std::string form = save();
    EXPECT_THAT(form, HasSubstr("group =  \"persistent\";"));
    // As older versions stored it.
    write_file(job.dir + "/" + name, std::regex_replace(form, std::regex(" *(group|init) = .*\n"), ""));
    // Reads the form without its group and init lines. Saving it again must put both back.
    ASSERT_EQ(tvk_index_read_templ_file(page, job.dir, name), 1);
    EXPECT_THAT(save(), testing::AllOf(HasSubstr("group =  \"persistent\";"), HasSubstr("init = ")));

    job.add_pages(3);
    job.set_value("title", "Tides");
    // One declaration with two results: a reference to the capture path and an array of strings.
    // The & belongs to `capture` alone.
    const std::string &capture = job.place.capture_path, ids[] = {"0000/0000", "0000/0001", "0000/0002"};
    // The first page gets an empty title, which counts as none, the second one of its own, and the
    // third no entry at all.
    for (auto [id, title] : {std::pair{0, ""}, {1, "Chapter 1"}})
        ASSERT_TRUE(page_index_edit(capture, "book", ids[id], [title](ktl_cfg_t &values) {
            ktl_cfg_id_set_str(&values.item, "book.persistent.xmp_title", title);
        }));
    std::shared_ptr<name_t> script;
    ASSERT_EQ(name_init_script(job.dir + "/num-script", "", capture, "book", script), 0);
    // Here the pages are stepped through in order. Each call gets the id of the page before it,
    // empty for the first, and a number that starts at 1.
    for (int page = 0; page < 3; page++)
        EXPECT_TRUE(page_index_step(*script, page ? ids[page - 1] : "", ids[page], page + 1));
    // In any order: the first one has no title of its own, and the third one that of the second.
    for (auto [page, title] : {std::pair{0, "Tides"}, {2, "Chapter 1"}, {1, "Chapter 1"}, {0, "Tides"}}) {
        ASSERT_EQ(name_get_image_info(*script, ids[page], "job"), 0);
        page_indexe_read_result(*script, "book", ids[page]);
        EXPECT_EQ(name_sym_get_str(*script, "xmp_title"), title) << page;
    }
}

TEST_F(Variables, PagesKeepWhatWasTypedUnlessTheOperatorLetsItGo) {
    open(INDEX_TYP_PAGE);
    edit("New", [](GtkWidget *editor) {
        // Sets the text directly instead of through type(), with the same word for label and name.
        for (const char *field : {"label", "variable"})
            gtk_entry_set_text(GTK_ENTRY(find(editor, field)), "plate");
        click(editor, "Ok");
    });
    save();
    const std::string &capture = job.place.capture_path, image = env.home / "image";
    write_file(image, "a page");
    job.add_pages(2, image);
    ASSERT_TRUE(img_store::open(capture, nullptr, true)); // makes the list of the pages
    // Gives the second page a value that is no number and so does not fit a spin button.
    ASSERT_TRUE(page_index_edit(capture, "book", "0000/0001", [](ktl_cfg_t &values) {
        ktl_cfg_id_set_str(&values.item, "book.persistent.plate", "12a");
    }));
    // From here on the editor knows the pages of the job and can look for values that a change
    // would lose.
    tvk_index_set_job(page, capture);
    // After No the editor stays open with its changes and is discarded, so the variable is still a
    // text when the second round starts. After Yes the editor closes with the new element.
    for (const char *answer : {"No", "Yes"})
        edit("Edit", [&](GtkWidget *editor) {
            EXPECT_FALSE(is_sensitive(editor, "variable"));
            choose(editor, "element", "Spin button");
            when_shown("TvkYesNo", [&](GtkWidget *box) {
                EXPECT_THAT(visible_texts(box), HasSubstr(": 12a"));
                click(box, answer);
            });
            click(editor, "Ok");
            if (cstr(answer) == "No")
                discard(editor);
        });
    // The dot stands for the quote before the name in the script.
    EXPECT_THAT(save(), testing::ContainsRegex("cfg_spin +.plate"));
}

TEST_F(Variables, FailuresLoseNothing) {
    open(INDEX_TYP_JOB);
    EXPECT_FALSE(tvk_index_is_changed(page));
    edit("New", [](GtkWidget *editor) {
        for (const char *field : {"label", "variable"})
            gtk_entry_set_text(GTK_ENTRY(find(editor, field)), "shelf");
        click(editor, "Ok");
    });
    expect_message("could not be saved");
    // A write to a folder that does not exist returns 0, and the page stays marked as changed, so
    // the new variable can still be saved.
    EXPECT_EQ(tvk_index_write_templ_file(page, job.dir + "/missing", name), 0);
    EXPECT_TRUE(tvk_index_is_changed(page));

    // A script that breaks off in the middle cannot be read. The page then keeps its four
    // variables, the three of the job and shelf, but refuses to write them over the file.
    write_file(job.dir + "/" + name, "item vbox = {");
    EXPECT_EQ(tvk_index_read_templ_file(page, job.dir, name), 0);
    EXPECT_EQ(tvk_index_get_if_index_present(page), 4);
    expect_message("could not be saved");
    EXPECT_EQ(tvk_index_write_templ_file(page, job.dir, name), 0);

    // Clearing the page lifts that refusal. With no variables left the write succeeds by removing
    // the script.
    tvk_index_clr(page);
    EXPECT_EQ(tvk_index_write_templ_file(page, job.dir, name), 1);
    EXPECT_FALSE(file_exists(job.dir + "/" + name));
}

TEST_F(Variables, RowsAreReorderedWithThePointer) {
    open(INDEX_TYP_JOB);
    // Saved first so that the page counts as unchanged. Otherwise the wait below could not tell
    // whether the drag had arrived.
    save();
    // Two rows down from the top of three is the end of the list, hence job_name comes last in the
    // saved definition.
    drag_first_row_down(page, 2);
    ASSERT_TRUE(wait_until([&] { return tvk_index_is_changed(page); }));
    save();
    EXPECT_EQ(job.definition.job_index.size(), 3U);
    EXPECT_EQ(job.definition.job_index.back().var, "job_name");
}

} // namespace
