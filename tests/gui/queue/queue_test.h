// What the tests of the queue's windows share.
#pragma once

#include "gui/dialog/register.h"
#include "gui/fields/register.h"
#include "gui/script/register.h"
#include "gui/signals/register.h"
#include "gui/toolkit/register.h"
#include "test-finalize/scanned_job.h"
#include "test-gui/gui_test.h"

#include <gmock/gmock.h>

namespace ktl::test {

struct queue_test : gui_test {
    queue_test() {
        register_toolkit();
        register_signals();
        register_script();
        register_dialog();
        register_fields();
    }

    // The next window of that class has to say `text`, and gets this button pressed.
    static void answer(const char *window, const std::string &text, const char *button) {
        when_shown(window, [=](GtkWidget *box) {
            EXPECT_THAT(visible_texts(box), testing::HasSubstr(text));
            click(box, button);
        });
    }

    // Those of a class below `parent`, in their order.
    static std::vector<GtkWidget *> widgets_of(GtkWidget *parent, GType type) {
        std::vector<GtkWidget *> found;
        if (G_TYPE_CHECK_INSTANCE_TYPE(parent, type))
            return {parent};
        GList *children =
            GTK_IS_CONTAINER(parent) ? gtk_container_get_children(GTK_CONTAINER(parent)) : nullptr;
        for (GList *child = children; child; child = child->next)
            std::ranges::copy(widgets_of(GTK_WIDGET(child->data), type), std::back_inserter(found));
        g_list_free(children);
        return found;
    }

    temp_dir root{"/dev/shm"};
    scanned_job job{root.path(), 3};
};

} // namespace ktl::test
