// What the job window, the name dialog and quick creation have in common.
#pragma once

#include "base/core/cstr.h"
#include "cfg/ktl_cfg.h"
#include "gui/toolkit/widget.h"

#include <gtk/gtk.h>
#include <memory>
#include <string>

namespace ktl {

// Shows an error and waits; always 1.
int job_error(GtkWidget *parent, cstr text);

// Whether a job may be made in the folder of all captures. Asks when its disk or share seems to be off.
[[nodiscard]] bool may_capture_in(GtkWidget *parent, cstr capture_root);

// The values of the two index forms of a definition. A missing file counts as empty.
struct index_values {
    std::shared_ptr<ktl_cfg_t> job, page;

    // Both false after a message over `parent`.
    [[nodiscard]] bool open(GtkWidget *parent, cstr dir);
    [[nodiscard]] bool write(GtkWidget *parent) const;
};

// The name that a job index form gives its job: the variable job_name, else all values in a row.
std::string job_name_of(GtkWidget *job_index_form);
// Both in line with the rows of a dialog; the second is for the values that a job's pages start with.
GtkWidget *job_index_form_new();
GtkWidget *page_index_form_new(GtkWidget *window);
// Adds the row "Numbering start" to a box; the spin button.
GtkWidget *add_numbering_start(GtkWidget *box);

// Destroys a dialog when it goes. Until then the dialog's state stays, whatever happens to its window.
class scoped_dialog {
public:
    explicit scoped_dialog(GtkWidget *dialog) : dialog_(dialog) {}
    scoped_dialog(const scoped_dialog &) = delete;
    ~scoped_dialog() { gtk_widget_destroy(get()); }

    GtkWidget *get() const { return dialog_.get(); }
    // Modal over the window of `parent`; hidden afterwards.
    int run(GtkWidget *parent) const;

private:
    ref<GtkWidget> dialog_;
};

// Return emits the window's signal, unless the key means something to the widget that has the focus.
void emit_on_return(GtkWidget *window, const char *signal);

} // namespace ktl
