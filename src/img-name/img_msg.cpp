/*
 * Keeps the messages of a page in a configuration file in which each group is one message with its
 * source, level and text. Writers and readers find that file through page_path, and each reader
 * gets its data from read_messages, which yields a plain list in file order. A group without a
 * "msg" item does not count as a message. A missing file simply means an empty list.
 */
#include "img-name/img_msg.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/meta_data.h"
#include "cfg/ktl_cfg.h"
#include "img-name/page_path.h"

#include <unistd.h>

namespace {

struct message_t {
    std::string group, source, text;
    int level;
};

// Gathers the group handles first and reads them afterwards, because the reading calls may add
// missing items, which should not happen while the tree is being walked. The handles point into
// cfg, which lives until the function ends.
std::vector<message_t> read_messages(const std::string &path) {
    std::vector<message_t> messages;
    // Most pages have none, which is not worth a log line.
    std::shared_ptr<ktl_cfg_t> cfg = tvk_exists(path) ? ktl_cfg_open_read(path) : nullptr;
    if (!cfg)
        return messages;
    std::vector<ktl_cfg_handle_t> groups;
    ktl_cfg_foreach(&cfg->item, nullptr, [&](ktl_cfg_handle_t item) {
        if (item->typ == KTL_CFG_TYP_GROUP && ktl_cfg_search_child(item, "msg"))
            groups.push_back(item);
    });
    for (ktl_cfg_handle_t group : groups)
        messages.push_back({group->id, ktl_cfg_id_get_str(group, "src", ""),
                            ktl_cfg_id_get_str(group, "msg", ""), ktl_cfg_id_get_int(group, "level", 0)});
    return messages;
}

std::vector<message_t> read_messages(cstr capture, cstr image) {
    return read_messages(page_path(capture, page_file::message, image));
}

} // namespace

int img_msg_create(cstr capture, cstr image, cstr group, int level, cstr source, cstr text) {
    std::string path = page_path(capture, page_file::message, image);
    if (path.empty())
        return 1;
    // The file can only be written once its folder exists; if creating it fails, the same log line
    // below reports it.
    int error = cre_dir(nullptr, tvk_split_path(path));
    if (!error) {
        std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(path, 0);
        ktl_cfg_handle_t message = ktl_cfg_get_add_group(&cfg->item, group);
        ktl_cfg_id_set_str(message, "src", source.c_str());
        ktl_cfg_id_set_int(message, "level", level);
        error = ktl_cfg_id_set_str(message, "msg", text.c_str());
        if (!error)
            error = ktl_cfg_write(cfg.get());
    }
    if (error)
        LogPrint(1, "img_msg_create: ERROR %d write >%s< message >%s<\n", error, path.c_str(), text.c_str());
    return 0;
}

int img_msg_delete(cstr capture, cstr image, cstr group) {
    std::string path = page_path(capture, page_file::message, image);
    if (path.empty())
        return 1;
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open(path, 0);
    // Without the group there is nothing to remove, and the file is not rewritten.
    if (!cfg || !ktl_cfg_search_item(&cfg->item, group))
        return 0;
    ktl_cfg_delete_item_by_id(&cfg->item, group);
    if (int error = ktl_cfg_write(cfg.get()))
        LogPrint(1, "img_msg_delete: ERROR %d write >%s<\n", error, path.c_str());
    return 0;
}

bool img_msg_present(cstr capture, cstr image) {
    return !read_messages(capture, image).empty();
}

std::optional<std::string> img_msg_read_history(cstr file) {
    std::string history;
    // Source "ocr" and text "page is blank" give "ocr: page is blank" and a line break; a text
    // that already ends in one gets no second.
    for (const message_t &message : read_messages(file.str()))
        history += message.source + ": " + message.text + (message.text.ends_with('\n') ? "" : "\n");
    return cstr(history).not_empty();
}

std::optional<std::string> tvk_usr_msg_read_history(cstr capture, cstr image) {
    return img_msg_read_history(page_path(capture, page_file::message, image));
}

std::optional<std::string> tvk_usr_msg_read_history_xml(cstr capture, cstr image) {
    std::string elements;
    // Group, source and text are free strings and are escaped, so that characters such as an
    // ampersand cannot break the element; the level is a plain number.
    for (const message_t &message : read_messages(capture, image))
        elements += ktl::format("    <msg group=\"%s\" src=\"%s\" level=\"%d\">%s</msg>\n",
                                meta_data_xml_escape(message.group).c_str(),
                                meta_data_xml_escape(message.source).c_str(), message.level,
                                meta_data_xml_escape(message.text).c_str());
    if (elements.empty())
        return std::nullopt;
    // No line break follows the closing element, unlike the lines before it.
    return "  <usr_msg_history>\n" + elements + "  </usr_msg_history>";
}
