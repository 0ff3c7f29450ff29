// make-manual TEXT PDF: sets the manual on A4 pages.
//
// The text is the part of Markdown that the manual uses: headings of three levels, paragraphs, lists, tables,
// fenced code and PNG pictures, each between empty lines; `code` and **bold** inside a line. The first
// heading is the title, and the first chapter is preceded by a list of all chapters.
#include <algorithm>
#include <cairo-pdf.h>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <memory>
#include <pango/pangocairo.h>
#include <ranges>
#include <vector>

namespace {

// In points.
constexpr double page_width = 595, page_height = 842, margin = 62, text_width = page_width - 2 * margin;
// Vertical space between blocks, cell padding and the indent of list items, all in points like the
// page sizes above.
constexpr double gap = 8, padding = 4, list_indent = 18;
// This is the largest scale of a picture, 144 pixels to the inch. At this scale a picture of 942
// pixels fills the text width of 471 points, and wider ones are shrunk to fit.
constexpr double points_per_pixel = 0.5;

// The font is a Pango font description that goes into the markup as it stands. The colours run
// from 0 to 1, as cairo takes them.
struct style {
    const char *font;
    double red = 0.12, green = 0.14, blue = 0.18;
};
constexpr style body{"Inter 9.5"}, code{"DejaVu Sans Mono 8.5"}, table_head{"Inter Bold 9.5"},
    note{"Inter 8", 0.4, 0.43, 0.5};
// Indexed by heading level: 0 is the title, 1 a chapter, 2 a section. Their number also caps the
// level in heading().
constexpr style headings[] = {{"Inter Bold 28"}, {"Inter Bold 18", 0.1, 0.42, 0.84}, {"Inter Bold 12"}};

using lines = std::vector<std::string>;
using layout = std::unique_ptr<PangoLayout, decltype(&g_object_unref)>;
using surface = std::unique_ptr<cairo_surface_t, decltype(&cairo_surface_destroy)>;

// The title is kept as written in the text, without escaping, so it has to go through markup()
// before it is laid out.
struct chapter {
    std::string title;
    int page;
};

// Splits the text at empty lines. The list starts with one block, so that back() is valid from the
// first line on.
std::vector<lines> read_blocks(const std::string &file) {
    std::ifstream text(file);
    if (!text)
        throw std::runtime_error("cannot read " + file);
    std::vector<lines> blocks(1);
    bool in_code = false;
    for (std::string line; std::getline(text, line);) {
        // The opening fence switches this on before the test below, so empty lines in the code
        // stay in its block. The closing fence switches it off but is not empty, and so is kept as
        // well.
        in_code ^= line.starts_with("```");
        if (in_code || !line.empty())
            blocks.back().push_back(line);
        else
            blocks.emplace_back();
    }
    // Several empty lines in a row leave blocks without lines. They have to go, because run()
    // looks at block[0] unasked.
    std::erase(blocks, lines());
    return blocks;
}

// The length is passed along because a view need not end in a null character.
std::string escaped(std::string_view text) {
    const std::unique_ptr<char, decltype(&g_free)> result(g_markup_escape_text(text.data(), text.size()),
                                                          g_free);
    return result.get();
}

std::string markup(std::string_view line) {
    // Escaping comes first, so that the tags added below are the only markup in the result. It
    // leaves ` and * alone, so they can still be found afterwards.
    const std::string text = escaped(line);
    std::string result;
    bool in_code = false, bold = false;
    for (std::size_t at = 0; at < text.size(); at++) {
        if (text[at] == '`') {
            result += (in_code ^= true) ? "<span face='DejaVu Sans Mono' size='92%'>" : "</span>";
        } else if (!in_code && text.compare(at, 2, "**") == 0) {
            // Stars inside code do not get here and are printed as they are. A mark that is never
            // closed leaves its tag open, which lay_out() reports as an error.
            result += (bold ^= true) ? "<b>" : "</b>";
            at++;
        } else {
            result += text[at];
        }
    }
    return result;
}

std::string joined(const auto &parts, char between) {
    std::string result;
    for (const std::string &part : parts)
        result += part + between;
    // Cuts off the separator behind the last part. Without any parts the size wraps around to the
    // largest value, and substr still gives an empty string.
    return result.substr(0, result.size() - 1);
}

// Of "| one | two |".
lines cells(std::string_view row) {
    // The row has to end in " |" with no blanks behind it. Of the 13 characters in "| one | two |"
    // the 9 from the third on are kept, "one | two", and split into two cells that are already
    // markup.
    lines result;
    for (const auto cell : row.substr(2, row.size() - 4) | std::views::split(std::string_view(" | ")))
        result.push_back(markup({cell.begin(), cell.end()}));
    return result;
}

std::pair<double, double> size(const layout &text) {
    int width, height;
    pango_layout_get_size(text.get(), &width, &height);
    return {pango_units_to_double(width), pango_units_to_double(height)};
}

// Sets one document from top to bottom. y_ is where the next thing goes, measured from the top of
// the page: a block asks make_room() for its height, draws at y_ and then moves y_ below itself.
class typesetter {
public:
    // `contents` are the chapters that a run before has found.
    typesetter(const char *pdf, std::filesystem::path pictures, std::vector<chapter> contents)
        : pdf_(cairo_pdf_surface_create(pdf, page_width, page_height), cairo_surface_destroy),
          pictures_(std::move(pictures)),
          contents_(std::move(contents)) {
        // At 72 dots per inch a point of type is a point of the page. Pango's usual 96 would set
        // all text a third larger than the styles say.
        pango_cairo_context_set_resolution(pango_.get(), 72);
        pango_context_set_round_glyph_positions(pango_.get(), false);
    }

    // Good for one call only, because it finishes the surface. The first mark that fits decides
    // the kind of a block, and what has no mark is a paragraph whose lines are joined by blanks.
    std::vector<chapter> run(const std::vector<lines> &blocks) {
        for (const lines &block : blocks) {
            const std::string &first = block[0];
            if (first.starts_with('#'))
                heading(first);
            else if (first.starts_with("!["))
                picture(first);
            else if (first.starts_with("```"))
                listing(block);
            else if (first.starts_with("| "))
                table(block);
            else if (first.starts_with("- ") || first.starts_with("1. "))
                list(block);
            else
                paragraph(lay_out(markup(joined(block, ' ')), body), body);
            y_ += gap;
        }
        // The last page is still open here, and it gets its number and is put out only by this
        // call.
        turn_page();
        cairo_surface_finish(pdf_.get());
        // Cairo keeps the first error in the context or the surface and ignores later calls, so
        // one look at the end covers all the drawing. It comes after the finish to catch errors in
        // writing the file too.
        for (cairo_status_t status : {cairo_status(cr()), cairo_surface_status(pdf_.get())})
            if (status != CAIRO_STATUS_SUCCESS)
                throw std::runtime_error(cairo_status_to_string(status));
        return chapters_;
    }

private:
    cairo_t *cr() const { return cairo_.get(); }

    // The text has to be markup already, from escaped() or markup(). Lines break between words,
    // and inside a word only when it is too long for the width.
    layout lay_out(const std::string &text, const style &look, double width = text_width) const {
        const std::string whole = "<span font='" + std::string(look.font) + "'>" + text + "</span>";
        // Parsed once just for the check: pango_layout_set_markup would only log a warning about
        // bad markup, and the text would be missing from the page.
        if (!pango_parse_markup(whole.c_str(), -1, 0, nullptr, nullptr, nullptr, nullptr))
            throw std::runtime_error("a ` or ** is not closed in: " + text);
        layout result(pango_layout_new(pango_.get()), g_object_unref);
        pango_layout_set_markup(result.get(), whole.c_str(), -1);
        pango_layout_set_width(result.get(), pango_units_from_double(width));
        pango_layout_set_wrap(result.get(), PANGO_WRAP_WORD_CHAR);
        pango_layout_set_spacing(result.get(), pango_units_from_double(2.5));
        return result;
    }

    // x counts from the left margin but y from the top of the page. y_ is not moved; that is left
    // to the caller.
    void draw(const layout &text, const style &look, double x, double y) {
        cairo_set_source_rgb(cr(), look.red, look.green, look.blue);
        cairo_move_to(cr(), margin + x, y);
        pango_cairo_show_layout(cr(), text.get());
    }

    void shade(double x, double y, double width, double height, double grey) {
        cairo_set_source_rgb(cr(), grey, grey, grey);
        cairo_rectangle(cr(), margin + x, y, width, height);
        cairo_fill(cr());
    }

    // Sets the number flush with the right edge of the text, by taking its own width off the text
    // width.
    void draw_page_number(int page, const style &look, double y) {
        const layout number = lay_out(std::to_string(page), look);
        draw(number, look, text_width - size(number).first, y);
    }

    // The number stands in the lower margin, at 842 - 62 + 16 = 796 points, below anything that
    // make_room() lets through.
    void turn_page() {
        draw_page_number(page_++, note, page_height - margin + 2 * gap);
        cairo_show_page(cr());
        y_ = margin;
    }

    // Nothing is split between pages but lists and tables.
    void make_room(double height) {
        // A page holds 842 - 2 * 62 = 718 points. A taller block would not fit on a fresh page
        // either.
        if (height > page_height - 2 * margin)
            throw std::runtime_error("a block is taller than page " + std::to_string(page_));
        // Text ends at 780 points, so with y_ at 700 a block of 90 goes to the next page. This can
        // change both y_ and page_, so callers must read them afterwards.
        if (y_ + height > page_height - margin)
            turn_page();
    }

    void paragraph(const layout &text, const style &look, double x = 0) {
        make_room(size(text).second);
        draw(text, look, x, y_);
        y_ += size(text).second;
    }

    // In the first run the list is empty and only the page is turned. The page numbers found that
    // way hold in the second run as long as the list stays on the page where it begins.
    void table_of_contents() {
        y_ += 2 * gap;
        for (const chapter &each : contents_) {
            paragraph(lay_out(markup(each.title), headings[2]), headings[2]);
            // paragraph() has already moved y_ below the title, so 13 points back up puts the
            // number beside its last line.
            draw_page_number(each.page, body, y_ - 13);
            y_ += gap;
        }
        turn_page();
    }

    void heading(const std::string &line) {
        // "## Files" has its blank at 2, which gives level 1 and a title from position 3 on. The
        // minimum keeps the level inside the table of styles.
        const std::size_t level = std::min(line.find(' '), std::size(headings)) - 1;
        const std::string title = line.substr(level + 2);
        if (level == 1 && chapters_.empty())
            table_of_contents();
        // No extra space at the top of a page.
        if (y_ > margin)
            y_ += level == 1 ? 3 * gap : gap;
        make_room(level == 1 ? 160 : 90); // not alone at the foot of a page
        // Taken only after make_room(), which may have turned the page; otherwise the bookmark and
        // the list of chapters could name the page before.
        const std::string here = "page=" + std::to_string(page_);
        if (level == 0) {
            cairo_pdf_surface_set_metadata(pdf_.get(), CAIRO_PDF_METADATA_TITLE, title.c_str());
        } else if (level == 1) {
            chapters_.push_back({title, page_});
            // Sections hang below this bookmark until the next chapter replaces it. Those before
            // the first chapter go to the root.
            bookmark_ = add_bookmark(CAIRO_PDF_OUTLINE_ROOT, title, here);
        } else {
            add_bookmark(bookmark_, title, here);
        }
        paragraph(lay_out(markup(title), headings[level]), headings[level]);
    }

    int add_bookmark(int parent, const std::string &title, const std::string &place) {
        return cairo_pdf_surface_add_outline(pdf_.get(), parent, title.c_str(), place.c_str(),
                                             CAIRO_PDF_OUTLINE_FLAG_OPEN);
    }

    void list(const lines &items) {
        for (const std::string &item : items) {
            const std::size_t mark = item.find(' ');
            const layout text = lay_out(markup(item.substr(mark + 1)), body, text_width - list_indent);
            paragraph(text, body, list_indent);
            // The mark is drawn after its text, because paragraph() may turn the page. Going back
            // by the height of the text finds the first line of the item on whichever page it
            // landed.
            draw(lay_out(item[0] == '-' ? "•" : item.substr(0, mark), body), body, padding,
                 y_ - size(text).second);
            y_ += padding;
        }
    }

    void listing(const lines &block) {
        // Leaves out the two fences, so the block must have both. The lines are only escaped, so `
        // and ** in a listing are printed as they stand.
        const lines inside(block.begin() + 1, block.end() - 1);
        const layout text = lay_out(escaped(joined(inside, '\n')), code, text_width - 2 * gap);
        const double height = size(text).second + 2 * gap;
        make_room(height);
        // The grey goes first, since cairo paints later things over earlier ones.
        shade(0, y_, text_width, height, 0.95);
        draw(text, code, gap, y_ + gap);
        y_ += height;
    }

    // Each column is as wide as its text, up to an equal share; the last one takes the rest.
    void table(lines rows) {
        rows.erase(rows.begin() + 1); // the line below the head
        std::vector<double> widths(cells(rows[0]).size());
        double rest = text_width;
        // Every row is measured in the bold font of the head. With three columns the share is 471
        // / 3 = 157: a text of 60 gets 76, one of 200 gets 157 and wraps, and the last column has
        // the remaining 238. A row with fewer cells than the head makes at() throw.
        for (std::size_t column = 0; column + 1 < widths.size(); column++) {
            for (const std::string &row : rows)
                widths[column] =
                    std::max(widths[column], size(lay_out(cells(row).at(column), table_head)).first);
            rest -= widths[column] = std::min(widths[column] + 2 * gap, text_width / widths.size());
        }
        widths.back() = rest;
        // Keeps the head from standing at the foot of a page with its rows on the next.
        make_room(70);
        for (const std::string &row : rows)
            table_row(cells(row), widths, &row == &rows[0] ? table_head : body);
    }

    void table_row(const lines &row, const std::vector<double> &widths, const style &look) {
        std::vector<layout> texts;
        double height = 0, x = 0;
        for (std::size_t column = 0; column < widths.size(); column++) {
            // The text is narrower than its column by one gap, so that neighbouring cells do not
            // touch.
            texts.push_back(lay_out(row.at(column), look, widths[column] - gap));
            height = std::max(height, size(texts.back()).second + 2 * padding);
        }
        // The height is known only once all cells are laid out. The row then moves to the next
        // page as a whole.
        make_room(height);
        for (std::size_t column = 0; column < widths.size(); x += widths[column++])
            draw(texts[column], look, x, y_ + padding);
        y_ += height;
        // The line below the row takes no height of its own.
        shade(0, y_, text_width, 0.5, 0.8);
    }

    // Of "![caption](file)".
    void picture(const std::string &line) {
        // In "![Cap](a.png)" the middle is at 5 of 13 characters, so the file is the 5 from
        // position 7 and the caption the 3 from position 2.
        const std::size_t middle = line.find("](");
        const std::string file = pictures_ / line.substr(middle + 2, line.size() - middle - 3);
        const surface image(cairo_image_surface_create_from_png(file.c_str()), cairo_surface_destroy);
        if (cairo_surface_status(image.get()) != CAIRO_STATUS_SUCCESS)
            throw std::runtime_error("cannot read " + file);
        const int pixels = cairo_image_surface_get_width(image.get());
        // 800 pixels become 400 points; 1200 would become 600, so they are scaled to 471 instead.
        const double scale = std::min(points_per_pixel, text_width / pixels);
        const double height = cairo_image_surface_get_height(image.get()) * scale;
        const layout caption = lay_out(markup(line.substr(2, middle - 2)), note);
        // Asks for picture and caption together, so that the caption cannot slip to the next page.
        make_room(height + padding + size(caption).second);
        // Half a point larger than the picture on each side: what the picture leaves uncovered is
        // its frame.
        shade(-0.5, y_ - 0.5, pixels * scale + 1, height + 1, 0.7);
        // The shift and the scale are for the picture alone. Without the restore below, everything
        // drawn later would be moved and shrunk too.
        cairo_save(cr());
        cairo_translate(cr(), margin, y_);
        cairo_scale(cr(), scale, scale);
        cairo_set_source_surface(cr(), image.get(), 0, 0);
        cairo_paint(cr());
        cairo_restore(cr());
        y_ += height + padding;
        paragraph(caption, note);
    }

    surface pdf_;
    // Members are initialised in the order of their declaration: the context needs the surface,
    // and Pango's context needs this one. Keep the three in this order.
    std::unique_ptr<cairo_t, decltype(&cairo_destroy)> cairo_{cairo_create(pdf_.get()), cairo_destroy};
    std::unique_ptr<PangoContext, decltype(&g_object_unref)> pango_{pango_cairo_create_context(cr()),
                                                                    g_object_unref};
    std::filesystem::path pictures_;
    // The first holds the chapters that were handed in, for the list; the second collects those of
    // this run.
    std::vector<chapter> contents_, chapters_;
    int page_ = 1, bookmark_ = CAIRO_PDF_OUTLINE_ROOT;
    double y_ = margin;
};

} // namespace

// The try covers the whole body, so an error in reading or in either run ends with a message and
// status 1.
int main(int argc, char **argv) try {
    if (argc != 3)
        throw std::runtime_error("usage: make-manual TEXT PDF");
    const std::vector<lines> blocks = read_blocks(argv[1]);
    const std::filesystem::path folder = std::filesystem::path(argv[1]).parent_path();
    // The first run writes no file: it finds the pages for the table of contents.
    typesetter(argv[2], folder, typesetter(nullptr, folder, {}).run(blocks)).run(blocks);
} catch (const std::exception &error) {
    std::cerr << "make-manual: " << error.what() << '\n';
    return 1;
}
