// The page of the trace log, the text file that lists a job's output. Emits "trace-log-index-test" for
// "Test", and "trace-log-check-error" after every check.
#pragma once

#include "job/job_strings.h"

#include <gtk/gtk.h>

struct TvkTraceLog;
GType tvk_trace_log_get_type();
#define TVK_TRACE_LOG(object) G_TYPE_CHECK_INSTANCE_CAST(object, tvk_trace_log_get_type(), TvkTraceLog)

GtkWidget *tvk_trace_log_new();
// What its strings may refer to; may be null. Faulty ones are checked again.
void tvk_trace_log_set_index_list(TvkTraceLog *page, std::shared_ptr<index_list_t> index_list);

// The `trace_log` of a job_definition_t.
void tvk_trace_log_set(TvkTraceLog *page, const trace_log_t &trace_log);
trace_log_t tvk_trace_log_get(TvkTraceLog *page);

// What is wrong with the first faulty string; none when all are good.
std::optional<std::string> tvk_trace_log_check_error(TvkTraceLog *page);
