// A workstation with the shipped templates, for the tests of the job windows.
#pragma once

#include "base/files/dir.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/copy_dir.h"
#include "common/last_job.h"
#include "gui/jobs/quick_create.h"
#include "gui/jobs/register.h"
#include "job/job_files.h"
#include "test-gui/list_rows.h"

#include <gmock/gmock.h>

namespace ktl::test {

// Sets up settings and folders before each test, then lets the test make a job and read back what
// landed on disk. A job_place carries the id, job file and capture folder from the making to the
// checks. The readers turn an absent value into a marker, so a failed lookup shows up in a
// comparison instead of ending the test.
class jobs_test : public gui_test {
protected:
    // The templates are copied so that a test may edit or rename them without touching the source
    // tree. The capture root is created here, but the finalize path is only set: a test that needs
    // that folder makes it.
    jobs_test() {
        register_jobs();
        ui_port.message = [this](cstr text, unsigned) { messages.push_back(text.str()); };
        EXPECT_EQ(cre_dir(nullptr, KTL_ENV->path_job_templates), 0);
        EXPECT_EQ(copy_dir(KTL_ROOT_DIR "/job-templates", KTL_ENV->path_job_templates, 0), 0);
        EXPECT_EQ(cre_dir(nullptr, capture_root), 0);
        ktl_env_cfg_set_str(nullptr, "KtlProperties.CapturePath", capture_root);
        ktl_env_cfg_set_str(nullptr, "KtlProperties.FinalizePath", out);
    }

    // Without a question.
    job_place make_job(cstr templ_id = "book") {
        EXPECT_EQ(tvk_job_create_job_quick(nullptr, templ_id, 1), 0);
        return last_made();
    }
    static job_place last_made() { return place_of(last_job(last_made_quickly).value_or("")); }

    static job_place place_of(const std::string &job_file) {
        return {ktl_job_split_job_id(job_file).value_or(""), job_file,
                job_capture_path(job_file).value_or("")};
    }

    static std::string definition_of(const job_place &job) {
        return ktl_cfg_gen_job_files_path(job.capture_path).value_or("");
    }

    static std::string text_in(cstr dir, cstr file, cstr id) {
        return ktl_cfg_get_str_from_file(dir, file, id, "(missing)").value_or("(unreadable)");
    }

    // Gives -1 both for a file that does not open and for an id that is not in it.
    static int number_in(cstr dir, cstr file, cstr id) {
        std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open_read(gen_path({dir, file}));
        return cfg ? ktl_cfg_id_get_int(&cfg->item, id, -1) : -1;
    }

    // A folder that cannot be listed counts as empty, so IsEmpty does not prove that it exists.
    static std::vector<std::string> names_in(cstr dir) {
        return dir_list(dir).value_or(std::vector<std::string>());
    }

    // In the order of the layout.
    static std::vector<GtkWidget *> widgets(GtkWidget *root, GType type) {
        std::vector<GtkWidget *> found;
        // A match ends the descent, so a widget of the type nested inside another one is not
        // listed.
        if (G_TYPE_CHECK_INSTANCE_TYPE(root, type))
            return {root};
        if (GTK_IS_CONTAINER(root)) {
            // The list belongs to the caller and is freed here, while the widgets in it stay with
            // their container.
            g_autoptr(GList) children = gtk_container_get_children(GTK_CONTAINER(root));
            for (GList *child = children; child; child = child->next)
                std::ranges::copy(widgets(GTK_WIDGET(child->data), type), std::back_inserter(found));
        }
        return found;
    }

    static std::vector<GtkWidget *> entries(GtkWidget *root) { return widgets(root, GTK_TYPE_ENTRY); }

    static void type(GtkWidget *entry, cstr text) { gtk_entry_set_text(GTK_ENTRY(entry), text.c_str()); }

    // Initialised before the constructor body, which already uses both paths.
    std::string capture_root = gen_path({KTL_ENV->home, "scans"}), out = gen_path({KTL_ENV->home, "out"});
    std::vector<std::string> messages; // of code without windows
};

} // namespace ktl::test
