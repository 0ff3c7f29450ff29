/*
 * Turns the numbers of the finalize queue into text: results of a run, states of a job and
 * requests to the queue's thread. The first two are looked up by text_of() in constant tables,
 * whose texts are fetched through lingo at each lookup; the third is a plain switch with fixed
 * English names. text_of() reports a missing number as null and leaves it to its caller what to
 * show instead. Nothing here keeps any state; an unknown result or request leaves a line in the
 * log.
 */
#include "finalize/status.h"

#include "base/core/log.h"
#include "base/text/lingo.h"

#include <algorithm>
#include <span>

namespace {

// A row keeps the lingo_text itself, and its str() is called at each lookup, so the constexpr
// tables store nothing that was fetched at run time.
struct numbered_text {
    int number;
    lingo_text text;
};

// Rows are found by their number, not by their place, so they may be reordered, and a gap would
// only make that number unknown; of two rows with one number the first would win. The numbers are
// written out, so a new result code needs its row by hand. A text does not lead back to a number:
// 16, 94, 95 and 96 read alike, as do 9 and 26. Nor is each row an error: 0 is success, 35 a stop
// by the user, 57 a cancellation, and 80 and 81 are notes.
constexpr numbered_text results[] = {
    {0, lingo_text("finalize", "Ok")},
    {1, lingo_text("finalize", "ERROR: Allocate finalize job")},
    {2, lingo_text("finalize", "ERROR: No file list")},
    {3, lingo_text("finalize", "ERROR: No ktl job file")},
    {4, lingo_text("finalize", "ERROR: No finalize job file")},
    {5, lingo_text("finalize", "ERROR: Not enogh memory")},
    {6, lingo_text("finalize", "ERROR: Open ktl job file")},
    {7, lingo_text("finalize", "ERROR: Read source list header")},
    {8, lingo_text("finalize", "ERROR: Create destination directory")},
    {9, lingo_text("finalize", "ERROR: Rename file list")},
    {10, lingo_text("finalize", "ERROR: Rename trace file list")},
    {11, lingo_text("finalize", "ERROR: Rename directory")},
    {12, lingo_text("finalize", "ERROR: Invalid file list name")},
    {13, lingo_text("finalize", "ERROR: No output format is switched on")},
    {14, lingo_text("finalize", "ERROR: No thread available")},
    {15, lingo_text("finalize", "ERROR: Create log directory")},
    {16, lingo_text("finalize", "ERROR: Open cmd file")},
    {17, lingo_text("finalize", "ERROR: Init lexical scanner")},
    {18, lingo_text("finalize", "ERROR: Init lexical scanner buffer")},
    {19, lingo_text("finalize", "ERROR: Invalid finalize job file")},
    {20, lingo_text("finalize", "ERROR: Open file list")},
    {21, lingo_text("finalize", "ERROR: Read file list")},
    {22, lingo_text("finalize", "ERROR: Parse error in finalize job file")},
    {23, lingo_text("finalize", "ERROR: Wrong version")},
    {24, lingo_text("finalize", "ERROR: Create file list")},
    {25, lingo_text("finalize", "ERROR: Append file list")},
    {26, lingo_text("finalize", "ERROR: Rename file list")},
    {27,
     lingo_text("finalize",
                "ERROR: What was typed for the job or for a page cannot be read. The log names the file")},
    {28, lingo_text("finalize", "ERROR: Create image dir")},
    {29, lingo_text("finalize", "ERROR: Delete directory")},
    {30, lingo_text("finalize", "ERROR: Read source list")},
    {31, lingo_text("finalize", "ERROR: Unlink file list")},
    {32, lingo_text("finalize", "ERROR: Write position file")},
    {33, lingo_text("finalize", "ERROR: Read position file")},
    {34, lingo_text("finalize", "ERROR: Open position file")},
    {35, lingo_text("finalize", "WARNING: Job stopped by user")},
    {36, lingo_text("finalize", "ERROR: Read destination list")},
    {37, lingo_text("finalize", "ERROR: An earlier job, which is not finished, writes the same files")},
    {38, lingo_text("finalize", "ERROR: File list dirty")},
    {39, lingo_text("finalize", "ERROR: Job file is locked")},
    {40, lingo_text("finalize", "ERROR: Job file")},
    {41, lingo_text("finalize", "ERROR: Create destination dir")},
    {42, lingo_text("finalize", "ERROR: Open numbering script")},
    {43, lingo_text("finalize", "ERROR: Copy file")},
    {44, lingo_text("finalize", "ERROR: Move file")},
    {45, lingo_text("finalize", "ERROR: Starting finalize thread")},
    {46, lingo_text("finalize", "ERROR: Execute script")},
    {47, lingo_text("finalize", "ERROR: Script")},
    {48, lingo_text("finalize", "ERROR: Open batch log file")},
    {49, lingo_text("finalize", "ERROR: Missing file/s")},
    {50, lingo_text("finalize", "ERROR: Missing src image")},
    {51,
     lingo_text("finalize",
                "ERROR: The destination folder is missing. Connect its disk or share, or finalize again.")},
    {52, lingo_text("finalize", "ERROR: The image of a page is missing or damaged. The log names the page")},
    {53, lingo_text("finalize", "ERROR: Environment variable not found")},
    {54, lingo_text("finalize", "ERROR: reading info file")},
    {55, lingo_text("finalize", "ERROR: open trace file")},
    {56, lingo_text("finalize", "ERROR: The list of pages is damaged. Open the job once to repair it")},
    {57, lingo_text("finalize", "Cancel finalize job")},
    {58, lingo_text("finalize", "ERROR: Write text file")},
    {59, lingo_text("finalize", "ERROR: Copy file, dst exist")},
    {60, lingo_text("finalize", "ERROR: Move file, dst exist")},
    {61, lingo_text("finalize", "ERROR: Open log file")},
    {62, lingo_text("finalize", "ERROR: No job capture path")},
    {63, lingo_text("finalize", "ERROR: Invalid job capture path")},
    {64, lingo_text("finalize", "ERROR: No image path")},
    {65, lingo_text("finalize", "ERROR: Finalize path+image name to long")},
    {66, lingo_text("finalize", "ERROR: Finalize path+text file name to long")},
    {67, lingo_text("finalize", "ERROR: Invalid image path")},
    {68, lingo_text("finalize", "ERROR: Invalid image name")},
    {69, lingo_text("finalize", "ERROR: Trace log filename to long")},
    {70, lingo_text("finalize", "ERROR: Invalid trace log filename")},
    {71, lingo_text("finalize", "ERROR: Create trace log filename")},
    {72, lingo_text("finalize", "ERROR: Invalid text filename")},
    {73, lingo_text("finalize", "ERROR: double file name")},
    {74, lingo_text("finalize", "ERROR: open rename files")},
    {75, lingo_text("finalize", "ERROR: open ktl finalize file")},
    {76, lingo_text("finalize", "ERROR: no jobid")},
    {77, lingo_text("finalize", "ERROR: open finalize job file")},
    {78, lingo_text("finalize", "ERROR: read finalize job file")},
    {79, lingo_text("finalize", "ERROR: create script file")},
    {80, lingo_text("finalize", "INFO: pause")},
    {81, lingo_text("finalize", "INFO: destroy")},
    {82, lingo_text("finalize", "ERROR: to much images for multi page files")},
    {83, lingo_text("finalize", "ERROR: External programm, cmd line to long")},
    {84, lingo_text("finalize", "ERROR: No images available")},
    {85, lingo_text("finalize", "ERROR: Destination directory not empty")},
    {86, lingo_text("finalize", "ERROR: Limit check failed")},
    {87, lingo_text("finalize", "ERROR: Open file")},
    {88, lingo_text("finalize", "ERROR: Create paramter file")},
    {89,
     lingo_text("finalize",
                "ERROR: The folder of the job's pages is missing. Its disk or network share may be off.")},
    {90, lingo_text("finalize", "INTERNAL ERROR: Missing parameter")},
    {91, lingo_text("finalize", "INTERNAL ERROR: Process state")},
    {92, lingo_text("finalize", "ERROR: Execute external programm")},
    {93, lingo_text("finalize", "ERROR: Possible multiple errors")},
    {94, lingo_text("finalize", "ERROR: Open cmd file")},
    {95, lingo_text("finalize", "ERROR: Open cmd file")},
    {96, lingo_text("finalize", "ERROR: Open cmd file")},
    {97, lingo_text("finalize", "ERROR: Read file")},
    {98, lingo_text("finalize", "ERROR: Write file")},
    {99, lingo_text("finalize", "ERROR: Invalid path")},
    {100, lingo_text("finalize", "ERROR: Invalid path. Systemdrive")},
    {101, lingo_text("finalize", "ERROR: Null PTR")},
    {102, lingo_text("finalize", "ERROR: A finished file is cut short or damaged. The log names it")},
    {103, lingo_text("finalize", "ERROR: Only the account that typed the signing password can read it")},
    {104,
     lingo_text(
         "finalize",
         "ERROR: A file in the destination has come or changed since you were asked. The log names it. Finalize the job again")},
    {105, lingo_text("finalize",
                     "ERROR: This was asked for where these jobs were copied from. Ask again to do it here")},
    {106, lingo_text("finalize", "ERROR: The account that runs the queue may not write to the destination")},
};

// The states that a marker can give come from the table in ticket.cpp, which has no row for
// FINALIZE_WAIT, FINALIZE_DELETE_JOB or FINALIZE_ABORTED. FINALIZE_FINALIZED_DELETED is put in by
// finalize_all_statuses(); for the same job finalize_get_status() gives 0, so the two can lead to
// different texts here.
constexpr numbered_text states[] = {
    {FINALIZE_WAIT, lingo_text("finalize", "Wait")},
    {FINALIZE_RUNNING, lingo_text("finalize", "Running")},
    {FINALIZE_READY, lingo_text("finalize", "Ready")},
    {FINALIZE_ERROR, lingo_text("finalize", "Error")},
    {FINALIZE_MODIFIED, lingo_text("finalize", "Modified")},
    {FINALIZE_PAUSE, lingo_text("finalize", "Pause")},
    {FINALIZE_DELETE_JOB, lingo_text("finalize", "Delete job")},
    {FINALIZE_ABORTED, lingo_text("finalize", "Aborted")},
    {FINALIZE_DELETED, lingo_text("finalize", "Deleted")},
    {FINALIZE_FINALIZED_DELETED, lingo_text("finalize", "Finalized/Deleted")},
};

// Goes through the rows from the top and compares their number by projection. One search serves
// both tables, as the span carries the length of each: with results, 43 stops at the row for a
// failed copy, while 107 reaches the end and gives null.
const char *text_of(std::span<const numbered_text> table, int number) {
    auto row = std::ranges::find(table, number, &numbered_text::number);
    // The end is no row that could be read, so it has to be ruled out before str() is called.
    return row == table.end() ? nullptr : row->text.str();
}

} // namespace

// Null from text_of() is the sign of an unknown code. The log then gets the number, which the
// general text returned to the caller leaves out: 107 is shown as an unknown error, and only the
// log tells that it was 107.
const char *finalize_err_str(int code) {
    if (const char *text = text_of(results, code))
        return text;
    LogPrint(1, "finalize_err_str: %d unknown ERROR\n", code);
    return lingo_get_string("finalize", "Unknown ERROR");
}

// A status without a row is no error and is not logged, unlike an unknown result:
// finalize_get_status() gives 0 for a job without a marker. The text used instead is fetched
// through lingo too, like those of the table.
const char *finalize_get_status_str(int status) {
    const char *text = text_of(states, status);
    return text ? text : lingo_get_string("finalize", "No");
}

// The names are literals, the same in each language, and outlive the call, so the pointer may be
// kept and must not be freed. Each case returns, so only unknown requests get past the switch; a
// request added to the thread needs its own case here, or it is logged and named as unknown.
const char *finalize_status_str(int request) {
    switch (request) {
    case FINALIZE_THREAD_STOP:
        return "FINALIZE_THREAD_STOP";
    case FINALIZE_THREAD_PAUSE:
        return "FINALIZE_THREAD_PAUSE";
    case FINALIZE_THREAD_DESTROY:
        return "FINALIZE_THREAD_DESTROY";
    }
    LogPrint(1, "finalize_err_str: %d unknown STATUS\n", request);
    return "FinalizeStatus: unknown STATUS";
}
