// One run of a command file; shared by the sources of the interpreter only.
//
// A statement that makes a file does so in this order: make_folder_for() notes the file, also one that is
// there already, since the last look is at all of them; skip_output(), or skip_recovered() for one that may
// be gone by now, leaves out what an earlier run has done; before a program or a page script keep_old() sets
// aside what stands there; then comes the work; and save_pos() is last.
#pragma once

#include "base/files/tvk_lock.h"
#include "base/list-file/file_list.h"
#include "common/work_folder.h"
#include "finalize/command_file.h"
#include "finalize/delivery.h"
#include "finalize/exec.h"
#include "finalize/page_conversion.h"
#include "finalize/progress.h"

#include <functional>
#include <list>
#include <map>

namespace ktl::finalize {

// Every step throws a failure when it cannot be done.
class run {
public:
    run(cstr jobid, const finalize_ticket_t &ticket, const finalize_stop_test_t &stop_test,
        const stop_flag *interrupt);
    int execute(int &outcome);

private:
    // exec.cpp: the course of a run
    int attempt(const std::function<void()> &work);
    void run_statements();
    void run_statement(const statement_t &statement);
    void break_off(int result);
    void find_taken_files();
    void save_pos();
    bool recovered() const { return cur_pos_ <= progress_.done(); }
    bool skip_recovered(const char *operation, bool is_done = true);
    bool skip_output(const char *operation, const std::string &file);
    // With a batch script a page is one step, else each statement.
    bool in_step() const { return !cstr(head_.batch_file).empty() && !srcid_.empty(); }
    void test_stop();
    void end_if_interrupted();
    void fail_for_collected_errors();
    void finish_job_files();
    void move_logs_to_tmp();
    void move_capture_to(const char *name, const std::string &folder);
    std::string job_tmp_path() const;

    void start(cstr list);
    void set_page(const std::string &id);
    void abort_lock();
    bool scripts_run();
    void note_left_running(int session);
    void read_left_running();
    const char *last_doubt(bool captures_go);
    void begin_deletion();
    void check_queue() const;
    void finish();
    void change_list_flags(std::uint32_t set, std::uint32_t clear, int error, const char *text);
    std::string image_in_slot(int slot, int error);

    // exec_files.cpp
    bool make_folder_for(const std::string &file);
    void remove_made(const std::string &file) const;
    std::string source_of(const statement_t &statement);
    bool transfer(const statement_t &statement); // false for one that moves and copies nothing
    void copy_folder(const std::string &src, const std::string &dst);
    void create_dir(const std::string &folder);
    void remove(const statement_t &statement);
    void text_file(const std::string &path, const std::string &text);
    void echo(const std::string &text, const std::string &path, bool append);
    std::size_t begin_append(std::string_view text, const std::string &path);

    // exec_call.cpp
    void call(callpar_t call);
    void lend_page(callpar_t &call);
    std::string lend(const std::string &image);
    int attempt_call(const callpar_t &call);
    void prepare_call(callpar_t &call);
    int make_file(std::vector<std::string> args, const callpar_t &call);
    int run_program(const std::vector<std::string> &args, cstr logfile);
    void batch(const statement_t &statement);
    void quote_output(const char *operation, const std::string &text);

    const std::string jobid_;
    finalize_ticket_t ticket_;
    const std::string capture_path_, run_folder_;
    const std::string left_running_file_; // names the start of the computer, and what is in left_running_
    const bool owns_captures_;            // else they are not deleted, whatever a statement says
    const finalize_stop_test_t &stop_test_;
    const stop_flag *interrupt_;
    const bool collect_errors_;
    job_log log_;
    head_t head_;
    std::unique_ptr<tvk_lock_t> lock_;  // until the job is deleted
    std::unique_ptr<file_list_t> list_; // between start and finish

    progress progress_;
    delivery delivery_;
    int cur_pos_ = 0;                  // of the statement at hand
    std::map<std::string, int> taken_; // files that statements of an earlier run moved or deleted, and where
    bool has_cleared_ = false;         // the way for the outputs
    bool deletes_ = false;             // the job; from then on it goes to its end
    bool keeps_captures_ = false;      // although the job was to be deleted
    int image_pos_ = 0;
    int last_page_ = 0;             // its slot in the list
    std::string srcid_;             // the page that the statements are about
    std::list<work_folder> lent_;   // copies of that page
    std::vector<int> left_running_; // sessions in which scripts have left something running
    unique_fd output_folder_;       // of the file at hand,
    std::int64_t output_begun_ = 0; // and since when that is made, as a finalize_change_time()
    std::string output_;            // of the last outside program
    std::pair<std::optional<conversion_t>, std::string> last_conversion_; // of the last program, and its file
    int errors_ = 0;
    int outcome_ = FINALIZE_READY;
    bool move_log_files_ = false, move_log_files_tmp_ = false;
};

} // namespace ktl::finalize
