// A GUI script: a window, or a part of one, described in a text and built at run time. Free of GTK.
//
// Its owner loads it, sets its accelerator group and its variables, builds an item (exec.h), and keeps the
// script as long as the widgets live. For the GTK thread only.
#pragma once

#include "gui/script/item.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

using GtkAccelGroup = struct _GtkAccelGroup;

// Takes what ktl_script_printf prints, and why a script does not load.
using ktl_script_print_func = std::function<void(const std::string &text)>;

using ktl_script_var_func = int (*)(ktl_script_item_t *item, void *value, void *data);
struct ktl_script_var_update_t {
    ktl_script_var_func func;
    ktl_script_item_t *item;
    void *data;
    bool operator==(const ktl_script_var_update_t &) const = default;
};

// A live object that the owner hands to the builders. Types in use: "ktl-cfg-t", "skv-par-t", "ktl-job-t",
// "gtk-widget-t", "radio-group-t", "string-t".
struct ktl_script_var_entry_t {
    std::string type, id;
    void *ptr = nullptr; // borrowed
    std::vector<ktl_script_var_update_t> update;
};

struct ktl_script_proto_t { // a prototype of the old form, which has no entries
    std::string id, info;
};

enum : std::uint32_t {
    KTL_SCRIPT_OWN_WINDOW = 1, // an element made a top-level window
    KTL_SCRIPT_SIDE_WINDOW = 2 // set by the owner: the program goes on when that is destroyed
};

struct ktl_script_t {
    std::optional<std::string> script_src;   // the file; none for a text in memory
    std::unique_ptr<ktl_script_item_t> tree; // "__script__", with the attributes of the top level
    ktl_script_item_t *item = nullptr;       // where searches begin: the tree, or the dialog that was built
    std::unique_ptr<ktl_script_item_t> prototype;
    std::vector<ktl_script_proto_t> proto;
    std::vector<ktl_script_var_entry_t> vars;
    std::map<std::string, std::string> env;
    GtkAccelGroup *accel_group = nullptr; // takes the keys of menus and buttons; borrowed
    std::string path_top;                 // images are looked for here first
    std::uint32_t flags = 0;
    int verbose = 0;     // traces parser and builders
    int check_items = 0; // tests every item against its prototype
    std::vector<std::string> error_list;
    ktl_script_print_func printf; // standard output when empty
    int top = 0;                  // the last "top" attribute met while building

    ktl_script_t();
    ~ktl_script_t();
    ktl_script_t(const ktl_script_t &) = delete;
};

std::unique_ptr<ktl_script_t> ktl_script_new(int verbose = 0, int check_items = 0);
// Null when the text has a fault; the errors, with their places, are then on standard output and in the log.
std::unique_ptr<ktl_script_t> ktl_script_load_from_file(cstr file, int verbose = 0, int check_items = 0,
                                                        ktl_script_print_func print = {});
// A length below 1 stands for the whole text.
std::unique_ptr<ktl_script_t> ktl_script_load_from_mem(cstr text, int verbose = 0, int check_items = 0,
                                                       int length = 0, ktl_script_print_func print = {});
// Logs how many scripts were made and freed.
void ktl_script_debug_info();

GtkWidget *ktl_script_search_widget_by_id(const ktl_script_t &script, cstr id);
const ktl_script_proto_t *ktl_script_get_proto(const ktl_script_t &script, cstr id);

// An error: to the script's list, to standard output and to the log. The caller writes the line feed.
[[gnu::format(printf, 2, 3)]] void ktl_script_printf_error(ktl_script_t *script, const char *format, ...);
void ktl_script_print_error_list(const std::vector<std::string> &errors, cstr source);
// A trace line, cut to 8191 characters: to the log and the debug output. The caller writes the line feed.
[[gnu::format(printf, 1, 2)]] void scr_print(const char *format, ...);
// Through the script's print function, and only in the maker's mode. The number of characters printed.
[[gnu::format(printf, 2, 3)]] int ktl_script_printf(ktl_script_t *script, const char *format, ...);

// Variables. An id may be declared more than once. What fails leaves an error or a trace line.
void ktl_script_var_add(ktl_script_t &script, cstr type, cstr id);
// Sets the first of that id and type and calls its update functions. 0; 1 when there is none.
int ktl_script_var_set(ktl_script_t *script, cstr type, cstr id, void *value);
// Null when the first of that id has another type, or there is none.
void *ktl_script_var_get(ktl_script_t *script, cstr type, cstr id);
// 0 when the first of that id has that type, else 1.
int ktl_script_var_check(ktl_script_t &script, cstr type, cstr id);
// 1 when there is no variable of that id, else 0.
int ktl_script_var_add_update_func(ktl_script_t &script, cstr type, cstr id, ktl_script_var_func func,
                                   ktl_script_item_t *item, void *data);
int ktl_script_var_rem_update_func(ktl_script_t &script, cstr type, cstr id, ktl_script_var_func func,
                                   ktl_script_item_t *item, void *data);

// Named texts through which an owner steers the layout. An empty value reads as none.
void ktl_script_setenv(ktl_script_t *script, cstr id, cstr value);
std::optional<std::string> ktl_script_getenv(const ktl_script_t *script, cstr id);
