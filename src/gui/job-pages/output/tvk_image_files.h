// The page of output formats: a row for each, with its switch, the index string that names its files, and its
// options. Emits "image-files-index-test" for "Test", and "image-files-check-error" after every check.
#pragma once

#include "job/image_formats.h"

#include <gtk/gtk.h>
#include <memory>

struct TvkImageFiles;
GType tvk_image_files_get_type();
#define TVK_IMAGE_FILES(object) G_TYPE_CHECK_INSTANCE_CAST(object, tvk_image_files_get_type(), TvkImageFiles)

GtkWidget *tvk_image_files_new(); // with the built-in formats
// What the names may refer to and the metadata choices offer; may be null. Faulty names are checked again.
void tvk_image_files_set_index_list(TvkImageFiles *page, std::shared_ptr<index_list_t> index_list);

// Shows the formats of the definition in `path`, with their options and the metadata choices of its
// "ktl-finalize". 0; or 1, which the operator is told, and the page stays as it was.
[[nodiscard]] int tvk_image_files_load(TvkImageFiles *page, cstr path);
// Writes "image-names" and "image-names-parameter". 0, or 1, which the operator is told.
[[nodiscard]] int tvk_image_files_save(TvkImageFiles *page, cstr path);
// As they are shown: the `formats` of a job_definition_t, whose writer stores the metadata choices.
image_formats_t tvk_image_files_get_formats(TvkImageFiles *page);

// What is wrong with the first faulty name; none when all are good.
std::optional<std::string> tvk_image_files_check_error(TvkImageFiles *page);
