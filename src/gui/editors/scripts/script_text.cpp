#include "gui/editors/scripts/script_text.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/text/lex_text.h"
#include "base/text/tvk_text.h"
#include "gui/script/exec.h"
#include "gui/script/writer.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/tvk_top.h"
#include "gui/toolkit/widget.h"

namespace ktl::editors {

namespace {

constexpr const char *new_script = R"(item top "script-main" {
  x_pos = 10; y_pos = 20; width = 600; height = 500;
  default_destroy = 1; allow_grow = 1; allow_shrink = 0; auto_shrink = 0;
  title = "Ktl Script Test"; name = "KtlScriptTest"; signal_setup = "signal-setup";
})";

} // namespace

std::unique_ptr<ktl_script_t> load_for_editing(cstr file, cstr prototype_file, ktl_script_print_func print) {
    std::optional<std::string> text = new_script;
    if (g_file_test(file.c_str(), G_FILE_TEST_EXISTS) && !(text = tvk_read_file_to_mem(file))) {
        dbg_printf("ERROR: read script\n");
        return nullptr;
    }
    // The marker lets errors name the lines of the script's own file.
    std::string all =
        tvk_read_file_to_mem(prototype_file).value_or("") + "\n# 1 \"" + lex_esc_str(file) + "\"\n";
    return ktl_script_load_from_mem(all + *text, 0, 0, 0, std::move(print));
}

std::string script_text(const ktl_script_t &script, const ktl_script_item_t &root) {
    g_autofree char *bytes = nullptr;
    std::size_t size = 0;
    std::FILE *stream = open_memstream(&bytes, &size);
    if (!stream)
        throw std::bad_alloc();
    std::fputs("version 1\nno_check\n\n\n", stream);
    ktl_script_var_print(script, stream);
    std::fputs("\n\n", stream);
    ktl_script_print_item_attr_list(stream, root, 0);
    for (const auto &item : root.children)
        ktl_script_print_item(stream, *item, 0);
    std::fclose(stream);
    return {bytes, size};
}

void try_script(GtkWidget *parent, ktl_script_t &script, cstr root) {
    // Closing its window must not end the editor.
    script.flags |= KTL_SCRIPT_SIDE_WINDOW;
    ktl_script_item_foreach(*script.tree,
                            [](ktl_script_item_t &item) { ktl_script_set_int(item, "default_destroy", 0); });

    std::string id = root.not_empty().value_or(script.tree->children.front()->id);
    ktl_script_item_t *item = ktl_script_search_item(script.item, id);
    bool has_window =
        item && (item->element == "top" || item->element == "dialog" || item->element == "assistant");
    ref<GtkWidget> window;
    if (!has_window) {
        LogPrint(1, "INFO: No main window >%s<\n", id.c_str());
        window = ref(tvk_top_new(600, 480));
        gtk_widget_set_name(window.get(), "TvkScriptTest");
    }
    weak above(parent);
    GtkWidget *built = ktl_script_exec(script, id, window.get());
    if (has_window)
        window = ref(item->widget);
    if (!built) {
        LogPrint(1, "ERROR: Execute script\n");
    } else {
        if (!has_window && script.top && !gtk_widget_get_parent(built) && !GTK_IS_WINDOW(built))
            gtk_container_add(GTK_CONTAINER(window.get()), built);
        std::uint32_t state = ktl_script_signal_get_current_state();
        ktl_script_change_state("state-test", &script);
        modal_loop().run(window.get(), above.get(), 0);
        ktl_script_change_state_by_id(state, &script);
    }
    if (window)
        gtk_widget_destroy(window.get());
    if (!built) // the first such message went with that window
        tvk_msg_box(above.get(),
                    format(item ? "ERROR: exec script id >%s<" : "ERROR: exec script no item found id >%s<",
                           id.c_str()));
}

} // namespace ktl::editors
