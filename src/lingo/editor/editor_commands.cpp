/*
 * Carries out the window's commands on the loaded source. Those that need a source start with
 * begin_command, which brings pending edits from the table into source_ and ends the command when
 * there is no table. Both ways of saving end in write, which uses stored_ and stored_at_ to notice
 * that the file has been saved by another since, and then joins the two sets of changes. The
 * commands share changed_: import and settings set it, write clears it, and open and exit ask
 * before they give up a changed source.
 */
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/tvk_time.h"
#include "base/files/path.h"
#include "base/process/tvk_execute.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "lingo/editor/define.h"
#include "lingo/editor/editor.h"
#include "lingo/editor/tvk_tab_edit.h"
#include "lingo/export.h"
#include "lingo/source_writer.h"

namespace ktl {

void lingo_window::tell(cstr text) {
    LogPrint(1, "lingo_msg_box: entry ->%s<-\n", text.c_str());
    tvk_status_msg(widget(), nullptr, text);
    LogPrint(1, "lingo_msg_box: exit\n");
}

void lingo_window::tell(cstr status, cstr text) {
    set_status(status);
    tell(text);
}

bool lingo_window::begin_command() {
    if (table_)
        tvk_tab_edit_update(table_.get());
    else
        tell(lingo_get_string("common", "Nothing to do"), lingo_get_string("status", "Nothing to do"));
    return bool(table_);
}

bool lingo_window::may_discard() {
    return !changed_ || tvk_yes_no(widget(), lingo_get_string("common", "Discard changes ?"));
}

void lingo_window::open() {
    if (!may_discard())
        return;
    const std::optional<std::string> file =
        file_sel_read(widget(), lingo_get_string("common", "open file"), lingo_global.source_dir, nullptr);
    if (file && !load(*file)) {
        LogPrint(1, "ERROR: alloc group\n");
        set_status(lingo_get_string("common", "ERROR: Load file"));
    }
}

// The overload with an error_code does not throw; for a missing file it returns
// file_time_type::min(). That differs from the time of an existing file, so write then tries to
// read the file, and writes source_ alone if it gets null.
std::filesystem::file_time_type lingo_window::file_time() const {
    std::error_code missing;
    return std::filesystem::last_write_time(file_, missing);
}

void lingo_window::write(const std::string &file) {
    // Others who translate may have saved the file meanwhile.
    const bool is_own = file == file_;
    // stored_ and stored_at_ describe file_, so a file under another name is not compared. With an
    // equal time the file is not read again.
    const auto theirs = is_own && file_time() != stored_at_ ? lingo_read_file(file) : nullptr;
    // What changed from stored_ to source_ is repeated on theirs. If texts come back, nothing is
    // written and changed_ stays set, so the translator's work remains in source_.
    if (theirs)
        if (const auto texts = lingo_repeat_changes(stored_, *source_, *theirs); !texts.empty())
            return ktl::tell_changed_meanwhile(widget(), texts);
    if (lingo_write_file(file, theirs ? *theirs : *source_) != 0)
        return tell(lingo_get_string("status", "Error write file"));
    changed_ = false;
    // The file now holds theirs with our changes, which source_ does not, so it is loaded again.
    if (theirs) {
        load(file);
        return tell(lingo_get_string("status",
                                     "Somebody else has saved this file meanwhile. It now holds the "
                                     "changes of both."));
    }
    // Without the new copy and time, the next save would take this one for somebody else's. A copy
    // under another name leaves both alone, as they still describe file_.
    if (is_own) {
        stored_ = *source_;
        stored_at_ = file_time();
    }
    tell(lingo_get_string("status", "Write file successfull"));
}

void lingo_window::save() {
    if (begin_command())
        write(file_);
}

void lingo_window::save_as() {
    if (!begin_command())
        return;
    if (auto file = file_sel_write_ext(widget(), lingo_get_string("common", "Save as (*.lingo-src)"),
                                       lingo_global.source_dir, tvk_split_file_part(file_), "lingo-src"))
        write(*file);
}

// A file for each translator: the first language and theirs.
void lingo_window::save_selected_languages() {
    if (!begin_command())
        return;
    const std::string first = misc_select_edit_lingo(*source_)[0];
    if (first.empty())
        return tell(lingo_get_string("common", "Please select first language"),
                    lingo_get_string("status", "Please select first language"));
    const std::optional<std::string> folder = dir_sel(
        widget(), lingo_get_string("define", "Browse destination directory"), lingo_global.source_dir);
    if (!folder)
        return;
    const std::string now = sprintf_date("%Y-%m-%d-%H-%M", std::time(nullptr));
    std::optional<bool> written; // none while there is no second language
    for (const lingo_t &other : source_->languages) {
        if (other.language.empty() || other.language == first)
            continue;
        const std::string name =
            format("%s-%s-%s-out.lingo-src", now.c_str(), first.c_str(), other.language.c_str());
        // A separator in a language's name would lead into another folder, so that language counts
        // as failed and no file is written for it.
        const bool done =
            name.find_first_of(path_separators) == name.npos
            && lingo_write_file(gen_path({folder, name}), *source_, {.selected = {{first, other.language}}})
                   == 0;
        // One failure decides the result, but the later languages are still tried: done as true,
        // false, true makes written true, false, false.
        written = done && written.value_or(true);
    }
    tell(written.value_or(false) ? lingo_get_string("status", "Write file/s successfull")
                                 : lingo_get_string("status", "Error write file/s"));
}

void lingo_window::export_catalogues() {
    if (!begin_command())
        return;
    // The choice stays in ini_, so the next export does not ask again. A cancelled dialog leaves
    // it empty, which ends the command below.
    if (!ini_.dst_dir)
        ini_.dst_dir = dir_sel(widget(), lingo_get_string("split", "Destination path"), nullptr);
    if (!ini_.dst_dir) {
        const char *text = lingo_get_string("common", "ERROR: No destination directory");
        return tell(text, text);
    }
    show_export_path();
    if (split_file(*source_, ini_.dst_dir) != 0) {
        const char *text = lingo_get_string("status", "ERROR: writing language files");
        return tell(text, text);
    }
    const char *done = lingo_get_string("status", "Writing language files successfull");
    std::printf("%s\npath: >%s<\n", done, ini_.dst_dir->c_str());
    tell(lingo_get_string("common", "Writing language files successfull"),
         format("Path: %s\n%s\n%s", ini_.dst_dir->c_str(), done,
                lingo_get_string("status",
                                 "Please select \"[your language]-edit\" in ktl-config or restart KTL")));
}

void lingo_window::import_catalogue() {
    // The panes must be taken back before the import. Otherwise the refresh at the end, which
    // clears the selection, would write their old text over what was imported.
    if (!begin_command())
        return;
    const std::optional<std::string> file =
        file_sel_read(widget(), lingo_get_string("common", "read file"), lingo_global.source_dir, nullptr);
    if (!file)
        return;
    if (check_file_exist_read(file) != 0)
        return tell(lingo_get_string("common", "ERROR: Load file"),
                    lingo_get_string("status", "ERROR: Load file"));
    const std::unique_ptr<lingo_catalogue_t> catalogue = lingo_new(file, true);
    if (!catalogue->language)
        catalogue->language = tvk_del_cmp_file_ext(tvk_split_file_part(file), "lingo");
    if (lingo_import(*source_, *catalogue) != 0)
        return tell(lingo_get_string("common", "ERROR: Import file"),
                    lingo_get_string("status", "ERROR: Import file"));
    changed_ = true;
    tvk_tab_edit_refresh(table_.get());
}

void lingo_window::settings() {
    if (!begin_command())
        return;
    const std::vector<lingo_t> languages = source_->languages;
    // The lambda keeps the languages it showed last, and fills the table anew only when they
    // differ. It is passed by reference so that the call after the dialog knows what was shown
    // during it; that reference is good only until settings returns.
    auto show = [this, shown = languages]() mutable {
        if (!table_)
            return;
        if (std::exchange(shown, source_->languages) != source_->languages) // it goes to the first item
            tvk_tab_edit_refresh(table_.get());
        show_export_path();
    };
    const std::uint32_t whatsnew = source_->whatsnew;
    define_open(widget(), *source_, ini_, std::ref(show));
    changed_ |= source_->languages != languages || source_->whatsnew != whatsnew;
    show();
}

void lingo_window::help() {
    const std::string manual = gen_path({lingo_global.doc_dir, "lingo.pdf"});
    // The viewer may fail after the window has closed, so the weak pointer is tested before tell.
    // The callback goes through the main thread because GTK widgets may be used only there.
    auto failed = [this, window = window_] {
        if (window)
            tell(lingo_get_string("common", "Error starting PDF viewer."));
    };
    LogPrint(1, "cb_help: >%s< >%s<\n", lingo_global.doc_dir.c_str(), manual.c_str());
    if (check_file_exist_read(manual) != 0)
        tell(lingo_get_string("common", "Error: Manual not found."));
    else if (tvk_execute({"xpdf", manual}, [failed] { post_to_main_thread(failed); }) != 0
             && !glade_util_url_show(manual))
        failed();
}

void lingo_window::exit() {
    // The window is tested after the question, as it may have gone while that was open.
    if (may_discard() && window_)
        gtk_widget_destroy(widget());
}

} // namespace ktl
