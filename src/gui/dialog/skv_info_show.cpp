/*
 * Writes a report on a scanner to a file and shows it. The scanner's own data goes into a C
 * comment at the top, followed by the two groups of settings if there are any. ask_scanner() uses
 * a new session for this, and the report is shown only once it has been committed.
 */
#include "gui/dialog/skv_info_show.h"

#include "base/files/atomic_file.h"
#include "base/text/lingo.h"
#include "gui/dialog/scanner_wait.h"
#include "gui/dialog/tvk_show_file.h"
#include "skv-client/session/skv.h"

namespace {

// What the session knows afterwards; little when the scanner did not answer.
skv_info_t ask_scanner(GtkWidget *parent, cstr host, cstr proxy) {
    std::shared_ptr<tvk_skv_t> session = skv_new_req();
    skv_set_host(session.get(), host);
    if (!proxy.empty())
        skv_set_proxy(session.get(), proxy);
    // The result is not needed: after a cancelled wait the worker has ended too, so info can be
    // read with whatever it holds.
    ktl::wait_for_scanner(parent, *session, [&session] { skv_info(session.get()); });
    return session->info;
}

void print_settings(std::FILE *report, const skv_par_t &set, const char *title, const char *query,
                    unsigned mode) {
    std::fprintf(report,
                 "/*\n *\n * %s\n *\n"
                 " * SCANNER_ADDRESS/cgi/skvopen\n"
                 " * SCANNER_ADDRESS/cgi/get?ID+%s\n"
                 " * SCANNER_ADDRESS/cgi/skvclose?ID\n *\n */\n",
                 title, query);
    skv_par_print_file(&set, report, mode);
}

} // namespace

int skv_info_show(GtkWidget *parent, std::shared_ptr<skv_par_t> skv_par, cstr file, cstr host, cstr proxy) {
    if (file.none() || host.none())
        return 1;
    const std::string path = file.str(); // its owner may go while the scanner is asked
    atomic_file report(path);
    std::FILE *out = report.stream();
    if (!out)
        return 2;
    // Opens the comment that skv_print_info() fills; the line after that call closes it.
    std::fputs("/*\n *\n", out);
    skv_print_info(out, ask_scanner(parent, host, proxy), nullptr);
    std::fputs(" *\n */\n", out);
    if (skv_par) {
        print_settings(out, *skv_par, "Scan settings", "settings", 1);
        print_settings(out, *skv_par, "Image settings (Rescan)", "image_settings", 2);
    }
    std::fputs("/* EOF */\n", out);
    // The file has to be in place under its name before it is shown.
    if (report.commit(false))
        return 2;
    tvk_show_file(path, lingo_get_string("setting", "Scanner Settings"), 0);
    return 0;
}
