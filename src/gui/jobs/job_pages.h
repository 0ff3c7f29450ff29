// The pages of the job window, by the numbers and names under which commands ask for them.
#pragma once

#include "base/core/cstr.h"

// The window has no page for JOB_PAGE_SETTINGS and the last two.
enum : int {
    JOB_PAGE_JOB = 1,
    JOB_PAGE_SCANNER,
    JOB_PAGE_DIRECTORIES,
    JOB_PAGE_HOTKEYS,
    JOB_PAGE_JOB_INDEX,
    JOB_PAGE_PAGE_INDEX,
    JOB_PAGE_FUNCTION_LIST,
    JOB_PAGE_IMAGE_NAMES,
    JOB_PAGE_TRACE_LOG,
    JOB_PAGE_TEXT_FILE,
    JOB_PAGE_SETTINGS,
    JOB_PAGE_PROPERTIES,
    JOB_PAGE_FINALIZE,
    JOB_PAGE_PORTABLE_SIGNER,
    JOB_PAGE_JSIGN_PDF
};

// JOB_PAGE_JOB for an unknown name.
int tvk_job_page_str_to_id(cstr page_str);
