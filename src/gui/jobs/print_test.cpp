/*
 * Prints one page with an image, shrunk to the printable area if need be, and keeps the print
 * settings in a file between runs. print_test() loads the settings and runs the print dialog; GTK
 * calls draw_page() through "draw-page" while that run is under way. What draw_page() cannot do it
 * only prints to stdout, and the result of print_test() does not show it.
 */
#include "base/files/path.h"
#include "common/ktl_env.h"
#include "gui/jobs/job_main.h"
#include "gui/toolkit/widget.h"

namespace {

// Asked only when the image has to shrink, so no quality line appears for one that fits. The
// default case covers normal quality and whatever value has no case of its own.
GdkInterpType interpolation_for(GtkPrintSettings *settings) {
    auto chosen = [](const char *quality, GdkInterpType interpolation) {
        std::printf("scale quality %s\n", quality);
        return interpolation;
    };
    switch (gtk_print_settings_get_quality(settings)) {
    case GTK_PRINT_QUALITY_HIGH:
        return chosen("high", GDK_INTERP_HYPER);
    case GTK_PRINT_QUALITY_LOW:
        return chosen("low", GDK_INTERP_NEAREST);
    case GTK_PRINT_QUALITY_DRAFT:
        return chosen("draft", GDK_INTERP_BILINEAR);
    default:
        return chosen("normal", GDK_INTERP_BILINEAR);
    }
}

void draw_page(GtkPrintOperation *operation, GtkPrintContext *context) {
    cairo_t *cairo = gtk_print_context_get_cairo_context(context);
    GtkPageSetup *setup = gtk_print_context_get_page_setup(context);
    GtkPrintSettings *settings = gtk_print_operation_get_print_settings(operation);
    // GTK hands out a paper size that the caller has to free. Without settings the pointer is
    // null, and the deleter is then not called.
    std::unique_ptr<GtkPaperSize, decltype(&gtk_paper_size_free)> paper(
        settings ? gtk_print_settings_get_paper_size(settings) : nullptr, gtk_paper_size_free);
    // Names the first thing that is missing. Settings are tested before the paper, since the paper
    // is read from them and would be missing as well.
    if (const char *missing = !cairo      ? "cairo context"
                              : !setup    ? "page_setup"
                              : !settings ? "settings"
                              : !paper    ? "paper_size"
                                          : nullptr) {
        std::printf("ERROR: %s\n", missing);
        return;
    }
    auto inches = [&paper](gdouble (*measure)(GtkPaperSize *, GtkUnit)) {
        return measure(paper.get(), GTK_UNIT_INCH);
    };
    double left = inches(gtk_paper_size_get_default_left_margin),
           right = inches(gtk_paper_size_get_default_right_margin);
    double top = inches(gtk_paper_size_get_default_top_margin),
           bottom = inches(gtk_paper_size_get_default_bottom_margin);
    double paper_width = inches(gtk_paper_size_get_width), paper_height = inches(gtk_paper_size_get_height);
    double width = paper_width - left - right, height = paper_height - top - bottom;
    double dpi_x = gtk_print_context_get_dpi_x(context), dpi_y = gtk_print_context_get_dpi_y(context);
    std::printf("paper %f x %f, margins %f %f %f %f, printable %f x %f, dpi %f x %f\n", paper_width,
                paper_height, left, right, top, bottom, width, height, dpi_x, dpi_y);

    auto image = ktl::ref<GdkPixbuf>::adopt(gdk_pixbuf_new_from_file("c:\\tmp\\image.jpg", nullptr));
    if (!image) {
        std::puts("ERROR: open image");
        return;
    }
    // Inches times dots per inch: 8 inches at 300 dpi give 2400 dots. The paper's size is that of
    // the upright sheet, so a landscape page needs the two swapped.
    double dots_x = int(dpi_x) * width, dots_y = int(dpi_y) * height;
    GtkPageOrientation orientation = gtk_page_setup_get_orientation(setup);
    bool landscape = orientation == GTK_PAGE_ORIENTATION_LANDSCAPE
                     || orientation == GTK_PAGE_ORIENTATION_REVERSE_LANDSCAPE;
    std::printf("orientation %s\n", landscape ? "landscape" : "portrait");
    if (landscape)
        std::swap(dots_x, dots_y);

    int pixels_x = gdk_pixbuf_get_width(image.get()), pixels_y = gdk_pixbuf_get_height(image.get());
    // The smaller ratio makes both sides fit and keeps the proportions. With 2400 x 3000 dots, an
    // image of 4800 x 3000 has the ratios 0.5 and 1 and becomes 2400 x 1500. At least one pixel
    // remains each way, as GdkPixbuf cannot scale to a size of 0. A smaller image is not enlarged.
    if (double scale = std::min(dots_x / pixels_x, dots_y / pixels_y); scale < 1)
        image = ktl::ref<GdkPixbuf>::adopt(
            gdk_pixbuf_scale_simple(image.get(), std::max(1, int(pixels_x * scale)),
                                    std::max(1, int(pixels_y * scale)), interpolation_for(settings)));
    else
        std::puts("scale none");
    gdk_cairo_set_source_pixbuf(cairo, image.get(), 0, 0);
    cairo_paint(cairo);
}

} // namespace

int print_test() {
    std::string file = gen_path({KTL_ENV->path_user_cfg, "printer-settings"});
    auto settings = ktl::ref<GtkPrintSettings>::adopt(gtk_print_settings_new());
    // Without a readable file the run goes on with the empty settings made above.
    if (!gtk_print_settings_load_file(settings.get(), file.c_str(), nullptr))
        std::puts("settings new from file");
    auto owner = ktl::ref<GtkPrintOperation>::adopt(gtk_print_operation_new());
    GtkPrintOperation *operation = owner.get();
    gtk_print_operation_set_print_settings(operation, settings.get());
    gtk_print_operation_set_n_pages(operation, 1);
    // The handler holds a plain pointer; `owner` keeps the operation alive until the run has
    // returned.
    ktl::connect(operation, "draw-page", nullptr,
                 [operation](GtkPrintContext *context) { draw_page(operation, context); });
    // Only a print that was applied reaches the save, so a cancelled dialog leaves the stored
    // settings alone.
    if (gtk_print_operation_run(operation, GTK_PRINT_OPERATION_ACTION_PRINT_DIALOG, nullptr, nullptr)
        != GTK_PRINT_OPERATION_RESULT_APPLY)
        return 0;
    return !gtk_print_settings_to_file(gtk_print_operation_get_print_settings(operation), file.c_str(),
                                       nullptr);
}
