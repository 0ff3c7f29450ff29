#include "base/core/format.h"
#include "base/text/lingo.h"
#include "common/ktl_env.h"
#include "gui/dialog/small_dialogs.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"

void tvk_about(GtkWidget *parent) {
    // KTL_ENV may be null; the version compiled in is then used.
    const char *version = KTL_ENV ? KTL_ENV->version.c_str() : KTL_VERSION;
    // __DATE__ has the form "Mmm dd yyyy", so the year starts at index 7. It is the year of
    // compiling, not the current one.
    const char *year = &__DATE__[7];
    GtkWidget *product = gtk_label_new(ktl::format("Ketterly Version %s", version).c_str());
    gtk_widget_set_name(product, "heading");
    GtkWidget *box = ktl::notice_new(
        "About",
        {product, gtk_label_new(__DATE__ " " __TIME__),
         gtk_label_new(
             ktl::format("© %s Trelvik. %s", year, lingo_get_string("about", "All rights reserved."))
                 .c_str()),
         gtk_label_new("Trelvik"), ktl::link_button("https://www.trelvik.example", "www.trelvik.example"),
         ktl::link_button("https://support.trelvik.example", "support.trelvik.example"),
         gtk_label_new(lingo_get_string("about", "Development: Trelvik software team")),
         gtk_label_new(lingo_get_string("about", "Documentation: Trelvik documentation team"))});
    ktl::set_min_width(box, 400);
    ktl::set_decorations(box, GDK_DECOR_BORDER);
    ktl::run_notice(box, parent);
}
