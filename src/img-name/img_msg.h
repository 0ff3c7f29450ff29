// The messages of a page: what a script or a failed program had to say about it. They lie in a file beside
// the page's info file, one message for each group.
#pragma once

#include "base/core/cstr.h"

#include <optional>
#include <string>

// Writes or replaces the message of a group. 0; 1 without a capture folder or a file id. A file that cannot
// be written is only logged: the finding about the page counts all the same.
int img_msg_create(cstr capture, cstr image, cstr group, int level, cstr source, cstr text);
// 0, also when there is no such message; 1 as above.
int img_msg_delete(cstr capture, cstr image, cstr group);
// Whether the page has any message.
bool img_msg_present(cstr capture, cstr image);

// All messages of the page, a line "source: text" for each. None when it has none.
std::optional<std::string> tvk_usr_msg_read_history(cstr capture, cstr image);
// The same of one message file.
std::optional<std::string> img_msg_read_history(cstr file);
// The same as the element usr_msg_history, with one msg element each.
std::optional<std::string> tvk_usr_msg_read_history_xml(cstr capture, cstr image);
