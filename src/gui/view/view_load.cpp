// From files to the picture: the preview first, then as much of the image as the zoom asks for.
#include "base/files/misc_io.h"
#include "base/text/lingo.h"
#include "gui/toolkit/main_thread.h"
#include "gui/view/view_parts.h"
#include "image/tvk_img_check.h"

#include <unistd.h>

namespace {

// Whoever pages quickly wants no large file decoded, and no flicker between two pages.
constexpr unsigned patience_ms = 150;

// What the loader's thread hands to the main thread. A picture of width 0 means failure, and only
// then do `error` and `is_gone` matter. `load` tells whose result it is.
struct loaded_t {
    std::shared_ptr<tvk_img_load_t> load;
    pyramid picture;
    // In pixels of the full image, even if the picture is a small preview: one of 500 pixels for
    // an image of 5000 gives 5000.
    int page_width = 0, page_height = 0;
    double dpi = 0;
    int error = 0;
    bool is_gone = false;
};

const char *error_text(const loaded_t &loaded) {
    // Asked first, because a missing file also brings some error of the loader, which would say
    // less.
    if (loaded.is_gone)
        return lingo_get_string("viewer", "The image file is missing");
    switch (loaded.error) {
    case TVK_IMG_LOAD_ERR_OPEN:
        return lingo_get_string("viewer", "The image file cannot be opened");
    case TVK_IMG_LOAD_ERR_MEMORY:
        return lingo_get_string("viewer", "The image is too large to be shown");
    case TVK_IMG_LOAD_ERR_PDF:
        return lingo_get_string("viewer", "PDF files cannot be shown here");
    case TVK_IMG_LOAD_ERR_FORMAT:
        return lingo_get_string("viewer", "Images of this format cannot be shown");
    // Only loads without a picture get here, so this means that the decoder gave nothing and named
    // no reason.
    case TVK_IMG_LOAD_OK:
        return lingo_get_string("viewer", "The image is damaged, or of a kind that cannot be shown");
    default:
        return lingo_get_string("viewer", "The image file is damaged");
    }
}

// On the loader's thread: all that takes time or waits for the disk.
loaded_t prepare(tvk_img_load_t &load, const view_page_t &page) {
    const decoded_t &result = load.result;
    // Holding the load keeps its address from being used again, so the comparison of pointers in
    // start_load() cannot take an old result for a new one.
    loaded_t loaded{load.shared_from_this(),
                    pyramid(result.image, load.least_width >= result.width),
                    result.width,
                    result.height,
                    0,
                    result.error};
    if (!result.image) {
        loaded.is_gone = !tvk_exists(load.file);
        return loaded;
    }
    // A preview stands for the image, so the page takes the image's size, as given or else read
    // from its file. If neither yields a usable size, the preview's own remains.
    if (load.file != page.image) {
        int width = page.width, height = page.height;
        if ((width > 0 && height > 0)
            || (!page.image.empty() && tvk_img_check_get_wh(page.image, width, height)))
            if (width > 0 && height > 0 && std::max(width, height) <= 1'000'000) {
                loaded.page_width = width;
                loaded.page_height = height;
            }
    }
    // A preview's resolution is scaled up to the page: 30 dpi at 500 pixels become 300 dpi at
    // 5000. Values of 0 and 1 count as unknown and give 0.
    loaded.dpi =
        result.image->imgXDpi > 1 ? double(result.image->imgXDpi) * loaded.page_width / result.width : 0;
    return loaded;
}

int width_on_screen(TvkView *self) {
    return int(self->m.draw->m.page_width * self->m.draw->m.zoom);
}

// Declared early because take() and start_load() call each other.
void start_load(TvkView *self, const std::string &file, int least_width);

void take(TvkView *self, loaded_t &loaded) {
    auto &m = self->m;
    // Both are read before the members change. `busy` is still set only while the page has had no
    // result to show; a load that merely sharpens finds it cleared.
    const bool is_image = m.load->file == m.page.image, is_first = m.busy;
    m.load.reset();
    if (loaded.picture.width() > 0) {
        // Also ends the wait for the "Loading ..." text, which would otherwise replace the picture
        // just set.
        m.later.stop();
        m.busy = false;
        tvk_draw_set_page(m.draw.get(), std::move(loaded.picture), loaded.page_width, loaded.page_height,
                          loaded.dpi);
        return;
    }
    // A preview that failed leads on to the image, and the page stays busy. It cannot go round in
    // circles, since a failed image makes is_image true.
    if (!is_image && !m.page.image.empty()) {
        start_load(self, m.page.image, GTK_WIDGET(m.draw.get())->allocation.width);
        return;
    }
    // Without this, adapt_picture() would try the same bad image again at the next change of zoom.
    m.can_sharpen = false;
    m.busy = false;
    m.later.stop();
    if (is_first)
        tvk_draw_clear(m.draw.get(), error_text(loaded));
    // A good preview must not hide a bad or missing image. A lone file may have been moved into the job
    // meanwhile, and a PDF page is known by its preview only.
    const bool was_handed_over = loaded.is_gone && (is_first || m.page.preview.empty());
    if (m.status_func && !was_handed_over && loaded.error != TVK_IMG_LOAD_ERR_PDF)
        m.status_func(error_text(loaded), TVK_STATUS_DISPLAY | TVK_STATUS_WARNING);
}

void start_load(TvkView *self, const std::string &file, int least_width) {
    auto &m = self->m;
    m.load = tvk_img_load_new(file);
    // Only the image itself may be decoded smaller. For a preview, or with previews switched off,
    // 0 asks for the full size.
    m.load->least_width = m.display_preview && file == m.page.image ? least_width : 0;
    // Runs on the loader's thread, so it works on a copy of the page and leaves the view to the
    // posted function.
    m.load->callback[TVK_IMG_LOAD_END] = [view = ktl::weak(self), page = m.page](tvk_img_load_t &load) {
        ktl::post_to_main_thread([view, loaded = prepare(load, page)]() mutable {
            // A result whose load was replaced or stopped meanwhile is dropped. The reference
            // keeps the view alive until take() is through, whatever its callbacks do.
            if (view && view->m.load == loaded.load)
                take(ktl::ref(view.get()).get(), loaded);
        });
    };
    if (tvk_img_load_start(*m.load, true) != 0) {
        loaded_t nothing{.error = TVK_IMG_LOAD_ERR_MEMORY};
        take(self, nothing);
    }
}

} // namespace

void ktl::view::stop_loading(TvkView *self) {
    // The member is emptied first, so a result that is already on its way no longer matches.
    if (auto load = std::exchange(self->m.load, nullptr))
        tvk_img_load_stop(*load, 2);
    self->m.later.stop();
    self->m.busy = false;
}

void ktl::view::adapt_picture(TvkView *self) {
    auto &m = self->m;
    auto &draw = m.draw->m;
    if (m.load || !m.can_sharpen || draw.page_width == 0)
        return;
    const int shown = draw.picture.width();
    // Being up to 5 percent too coarse is accepted. With 1000 pixels loaded, a page shown 1050
    // wide stays as it is; at 1200 the image is loaded again for 1800.
    if (shown < draw.page_width && width_on_screen(self) > shown + shown / 20) {
        m.later.start(patience_ms, [self] {
            // With room for the next steps of the zoom.
            start_load(self, self->m.page.image, 3 * width_on_screen(self) / 2);
            return false;
        });
        return;
    }
    m.later.stop();
    // With a fit, twice the shown width is kept, but at least 1500: 600 on the screen keep 1500,
    // and 1000 keep 2000. As this is far above the limit for sharpening, shrinking does not call
    // for a new load.
    if (draw.fit != VIEW_FIT_NONE && m.display_preview)
        draw.picture.shrink_to(std::max(2 * width_on_screen(self), 1500));
}

void tvk_view_show(GtkWidget *view, const view_page_t &page) {
    TvkView *self = TVK_VIEW(view);
    auto &m = self->m;
    if (m.is_destroyed || (page.preview.empty() && page.image.empty()))
        return tvk_view_cleanup(view);
    // Has to come before the new page is stored, as a waiting timer or a late result would act on
    // the wrong page.
    ktl::view::stop_loading(self);
    m.page = page;
    m.busy = true;
    m.can_sharpen = !page.image.empty();
    m.later.start(patience_ms, [self] { // the old picture must not pass for the new page
        tvk_draw_clear(self->m.draw.get(), lingo_get_string("viewer", "Loading ..."));
        return false;
    });
    bool by_preview = !page.preview.empty() && (m.display_preview || page.image.empty());
    start_load(self, by_preview ? page.preview : page.image,
               std::max(GTK_WIDGET(m.draw.get())->allocation.width, width_on_screen(self)));
}

void tvk_view_cleanup(GtkWidget *view, cstr text) {
    TvkView *self = TVK_VIEW(view);
    ktl::view::stop_loading(self);
    self->m.page = {};
    tvk_draw_clear(self->m.draw.get(), text);
}

bool tvk_view_busy(GtkWidget *view) {
    return TVK_VIEW(view)->m.busy;
}

// The former picture counts too, as long as it still stands while the next page loads.
bool tvk_view_if_image_present(GtkWidget *view) {
    return TVK_VIEW(view)->m.draw->m.page_width > 0;
}

std::string tvk_view_get_image_name(GtkWidget *view) {
    const view_page_t &page = TVK_VIEW(view)->m.page;
    return page.image.empty() ? page.preview : page.image;
}

// Takes effect with the next load; the page shown is not loaded again.
void tvk_view_set_display_preview(GtkWidget *view, bool on) {
    TVK_VIEW(view)->m.display_preview = on;
}
