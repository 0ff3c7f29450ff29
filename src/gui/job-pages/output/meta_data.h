// The choice of a format's metadata function, and the editor of a set of PDF properties.
#pragma once

#include "job/meta_data_choice.h"
#include "job/meta_data_pdf.h"

#include <gtk/gtk.h>

GType tvk_meta_data_combo_get_type();
GtkWidget *tvk_meta_data_combo_new(const meta_data_choice_t &choice);
// Offers the functions of the list, which may be null. The choice stays, also while its function is missing.
void tvk_meta_data_combo_set_index_list(GtkWidget *combo, const index_list_t *index_list);
meta_data_choice_t tvk_meta_data_combo_get_choice(GtkWidget *combo);

struct TvkMetaDataPdf;
GType tvk_meta_data_pdf_get_type();
#define TVK_META_DATA_PDF(object)                                                                            \
    G_TYPE_CHECK_INSTANCE_CAST(object, tvk_meta_data_pdf_get_type(), TvkMetaDataPdf)
GtkWidget *tvk_meta_data_pdf_new();
// Whether a property is no good index string.
bool tvk_meta_data_pdf_check_error(TvkMetaDataPdf *editor);
// 0, or 1, which the operator is told.
[[nodiscard]] int tvk_meta_data_pdf_save(TvkMetaDataPdf *editor, cstr file);
int tvk_meta_data_pdf_read(TvkMetaDataPdf *editor, cstr file, cstr func);
