// A job made from a shipped template, and short ways to work the pages that define it.
#pragma once

#include "test-gui/gui_test.h"
#include "test-job/sample_job.h"

#include <map>

namespace ktl::test {

class page_test : public gui_test {
protected:
    explicit page_test(const std::string &templ_id = "book");

    GtkWidget *show_page(GtkWidget *page);
    // Of the definition as it is in `job` now.
    std::shared_ptr<index_list_t> index_list() const;
    // The contents of the definition's files, by name; not the script, which holds a new UUID each time.
    std::map<std::string, std::string> files() const;

    sample_job job;
    std::string told; // what code without windows has said to the operator
};

void type(GtkWidget *root, cstr field, cstr text);
std::string typed(GtkWidget *root, cstr field);
void choose(GtkWidget *root, cstr combo, cstr text);
bool is_sensitive(GtkWidget *root, cstr name);
// Selects the first row of that tree view that has a cell with this text; false when there is none.
bool select_row(GtkWidget *root, cstr view, cstr text);
// With the pointer, past that many rows of the page's list.
void drag_first_row_down(GtkWidget *page, int rows);
// Closes the next message box, which must say this.
void expect_message(const std::string &text);

} // namespace ktl::test
