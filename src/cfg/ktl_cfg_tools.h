// What is done with whole configurations: merging, copying, the small files that a single value is kept in.
#pragma once

#include "cfg/ktl_cfg.h"

#include <initializer_list>

// The parts joined by ".".
std::string ktl_cfg_build_name(std::initializer_list<cstr> parts);
// dir/prefix-id, or dir/id. Empty without folder or id.
std::string ktl_cfg_gen_path_with_id(cstr dir, cstr prefix, cstr id, bool with_prefix);

// Adds what the destination lacks; replace also takes over the values of what it has. Items are matched by
// their whole names. A group that meets an item of another type ends the merge of the group around it.
int ktl_cfg_merge(ktl_cfg_handle_t src, ktl_cfg_handle_t dst);
int ktl_cfg_replace(ktl_cfg_handle_t src, ktl_cfg_handle_t dst);
// `dst`, opened and with what is new in `src` merged in; the caller writes it when ktl_cfg_changed says so.
// The second form merges only when `src` is newer. As from ktl_cfg_new, test `error`.
std::shared_ptr<ktl_cfg_t> ktl_cfg_new_merge_files(cstr src, cstr dst, int mode);
std::shared_ptr<ktl_cfg_t> ktl_cfg_new_merge_files_if_new(cstr src, cstr dst, int mode);
// Copies items by name; a type that does not fit keeps the destination's value.
int ktl_cfg_copy_var_list(ktl_cfg_t *src, ktl_cfg_t *dst, cstr group, std::initializer_list<cstr> names);

// The default for a missing file or item; none when the file cannot be read.
std::optional<std::string> ktl_cfg_get_str_from_file(cstr dir, cstr file, cstr id, cstr otherwise);
ktl_cfg_handle_t ktl_cfg_get_first_group(ktl_cfg_handle_t group);
// What the last write wrote.
int ktl_cfg_get_elements(const ktl_cfg_t *cfg);
int ktl_cfg_get_groups(const ktl_cfg_t *cfg);

// The job template that a capture folder works with, and the folder of its job files. None, printed and
// logged, when it cannot be read or is no plain name.
std::optional<std::string> ktl_cfg_get_active_template(cstr capture_path);
[[nodiscard]] int ktl_cfg_set_active_template(cstr capture_path, cstr templ);
std::optional<std::string> ktl_cfg_gen_job_files_path(cstr capture_path);

namespace ktl {

// Writes a configuration that was built in memory in place of whatever the file holds. 0, or CFG_ERR_WRITE
// and the old file stays.
[[nodiscard]] int replace_cfg_file(ktl_cfg_t &cfg, cstr file);

} // namespace ktl

// The command-line tools; argv[0] is the command word.
int main_ktl_cfg(int argc, char **argv);
int main_ktl_cfg_debug(int argc, char **argv);
