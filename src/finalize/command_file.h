// The command file of a job: a head of folders, then the statements that make the job's files.
//
// The builder and the job's numbering script write it, the interpreter runs it. Beside it lies the position
// file with the position of the last statement that is done.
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

// Its words. The numbers stand in logs.
inline constexpr std::initializer_list<tvk_keyword_t> keywords = {
    {"head", 20000},
    {"images", 20001},
    {"job_name", 20002},
    {"batch_file", 20003},
    {"top_dir", 20004},
    {"capture_path", 20005},
    {"image_path", 20006},
    {"index_file", 20007},
    {"text_path", 20008},
    {"tmp_dir", 20009},
    {"ktl_tmp_dir", 20010},
    {"multi_page_status_file", 20011},
    {"move_image", 20012},
    {"move", 20013},
    {"copy", 20014},
    {"copy_dir", 20015},
    {"move_file", 20016},
    {"move_file_dst", 20017},
    {"copy_image", 20018},
    {"position", 20019},
    {"finalize_batch", 20020},
    {"finalize_batch_cmd", 20021},
    {"create_dir", 20022},
    {"finalize_job_file_version", 20023},
    {"delete_dir", 20024},
    {"delete_empty_dir", 20025},
    {"move_dst_dir", 20026},
    {"delete_dst_dir", 20027},
    {"delete_list", 20029},
    {"delete_file", 20030},
    {"abort_lock", 20031},
    {"start", 20032},
    {"move_log_files", 20033},
    {"move_log_files_tmp", 20034},
    {"text_file", 20035},
    {"finish", 20036},
    {"call", 20037},
    {"callpf", 20038},
    {"callext", 20039},
    {"info", 20040},
    {"delete_only", 20041},
    {"deleted", 20042},
    {"finalized_deleted", 20043},
    {"active_finalize_programs", 20045},
    {"utf8", 20046},
    {"unicode", 20047},
    {"echo", 20048},
    {"append", 20049},
    {"overwrite", 20050},
    {"withext", 20051},
    {"encoding", 20052},
    {"retvalok", 20053},
    {"dstfile", 20054},
    {"tmpfile", 20055},
    {"srcfile", 20056},
    {"prg", 20057},
    {"parameter", 20058},
    {"parfile", 20059},
    {"parfilecontent", 20060},
    {"logfile", 20061},
    {"testregex", 20062},
    {"testfile", 20063},
    {"statuscheck", 20064},
    {"statusfile", 20065},
    {"srcid", 20066},
    {"null", 20067},
    {"single", 20068},
    {"multi", 20069},
    {"retry", 20070},
    {"log", 20071},
    {"yes", 20072},
    {"no", 20073},
    {"eof", 20074},
};

// The number of a word. One that is misspelt does not compile.
consteval int key(std::string_view word) {
    for (auto [keyword, id] : keywords)
        if (word == keyword)
            return id;
    throw "unknown";
}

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
    int id = key("eof");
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
    // key("eof") also at the end of a file without that word.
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
