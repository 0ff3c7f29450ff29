// The command file of a job: a head of folders, then the statements that make the job's files.
//
// The builder and the job's numbering script write it, the interpreter runs it. Beside it lies the position
// file with the place of the last statement that is done.
#pragma once

#include "base/text/tvk_lex.h"
#include "finalize/job_log.h"

#include <initializer_list>
#include <optional>
#include <string>
#include <vector>

namespace ktl::finalize {

std::string command_file_path(cstr capture_path);
std::string position_file_path(cstr capture_path);
// Beside the position file: for each statement that began to append, how long its file was before.
std::string append_note_path(cstr capture_path);
// Both of them. False when one stays.
bool remove_position_files(cstr capture_path);
// One line of it.
std::string statement_line(const char *keyword, std::initializer_list<cstr> texts = {});

enum keyword : int {
    KEY_HEAD = 20000,
    KEY_IMAGES,
    KEY_JOB_NAME,
    KEY_BATCH_FILE,
    KEY_TOP_DIR,
    KEY_CAPTURE_PATH,
    KEY_IMAGE_PATH,
    KEY_INDEX_FILE,
    KEY_TEXT_PATH,
    KEY_TMP_DIR,
    KEY_KTL_TMP_DIR,
    KEY_MULTI_PAGE_STATUS_FILE,
    KEY_MOVE_IMAGE,
    KEY_MOVE,
    KEY_COPY,
    KEY_COPY_DIR,
    KEY_MOVE_FILE,
    KEY_MOVE_FILE_DST,
    KEY_COPY_IMAGE,
    KEY_POSITION,
    KEY_FINALIZE_BATCH,
    KEY_FINALIZE_BATCH_CMD,
    KEY_CREATE_DIR,
    KEY_FINALIZE_JOB_FILE_VERSION,
    KEY_DELETE_DIR,
    KEY_DELETE_EMPTY_DIR,
    KEY_MOVE_DST_DIR,
    KEY_DELETE_DST_DIR,
    KEY_DELETE_LIST = 20029,
    KEY_DELETE_FILE,
    KEY_ABORT_LOCK,
    KEY_START,
    KEY_MOVE_LOG_FILES,
    KEY_MOVE_LOG_FILES_TMP,
    KEY_TEXT_FILE,
    KEY_FINISH,
    KEY_CALL,
    KEY_CALLPF,
    KEY_CALLEXT,
    KEY_INFO,
    KEY_DELETE_ONLY,
    KEY_DELETED,
    KEY_FINALIZED_DELETED,
    KEY_ACTIVE_FINALIZE_PROGRAMS = 20045,
    KEY_UTF8,
    KEY_UNICODE,
    KEY_ECHO,
    KEY_APPEND,
    KEY_OVERWRITE,
    KEY_WITHEXT,
    KEY_ENCODING,
    KEY_RETVALOK,
    KEY_DSTFILE,
    KEY_TMPFILE,
    KEY_SRCFILE,
    KEY_PRG,
    KEY_PARAMETER,
    KEY_PARFILE,
    KEY_PARFILECONTENT,
    KEY_LOGFILE,
    KEY_TESTREGEX,
    KEY_TESTFILE,
    KEY_STATUSCHECK,
    KEY_STATUSFILE,
    KEY_SRCID,
    KEY_NULL,
    KEY_SINGLE,
    KEY_MULTI,
    KEY_RETRY,
    KEY_LOG,
    KEY_YES,
    KEY_NO,
    KEY_EOF
};

struct head_t {
    int images = 0;
    std::optional<std::string> job_name, batch_file, capture_path, image_path, tmp_dir, ktl_tmp_dir;
    std::optional<std::string> index_file, text_path, status_file; // for readers of the file only
};

// One outside program. Empty texts are not set.
struct callpar_t {
    int status_check = 0, encoding = 2, retvalok = 0; // only logged
    int retry = 0;                                    // further attempts after a failure
    int log = 1;                                      // keep its output in `logfile`
    std::string prg, parameter;                       // together the command line
    std::string dstfile;                              // what it has to make
    std::string tmpfile;                              // copied onto `dstfile` after it
    std::string srcfile, withext;                     // it finds a copy of the first under the second name
    std::string parfile, parfilecontent;              // written before it
    std::string logfile;
    std::string statusfile, testregex, testfile; // only logged
};

struct statement_t {
    int id = KEY_EOF;
    int position = 0;               // its offset in the file
    std::vector<std::string> texts; // its operands in order,
    int number = 0;                 // of which one at most is a number
    bool append = false;            // of echo
    callpar_t call;
};

// Takes a command file apart. It is read at once, since the run may delete the folder in which it lies, and
// some shares keep a folder that holds an open file. What is wrong in it goes to the log, and is skipped
// where a token starts no statement; everything else throws a failure.
class command_reader {
public:
    command_reader(cstr path, const job_log &log);

    head_t read_head();
    // KEY_EOF also at the end of a file without that word.
    statement_t next();

private:
    int line() { return tvk_token_look_ahead(*lex_).line; }
    bool accept(int id);
    void skip_to(int id, int skipped_error, int missing_error);
    int expect_number(const char *error);
    std::string expect_text(const char *error, int text_number = 0);
    bool read_operands(statement_t &statement);
    void read_call(callpar_t &call, bool with_parfile);
    void read_call_parameters(callpar_t &call);

    const job_log &log_;
    std::unique_ptr<tvk_lex_t> lex_;
};

} // namespace ktl::finalize
