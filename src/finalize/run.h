// One run of a command file; shared by the sources of the interpreter only.
#pragma once

#include "base/files/tvk_lock.h"
#include "base/list-file/file_list.h"
#include "finalize/command_file.h"
#include "finalize/exec.h"
#include "finalize/ticket.h"

#include <functional>
#include <map>
#include <set>
#include <unordered_set>

namespace ktl::finalize {

// Every step throws a failure when it cannot be done.
class run {
public:
    run(cstr jobid, const finalize_ticket_t &ticket, const finalize_stop_test_t &stop_test,
        const stop_flag *interrupt);
    int execute(int &outcome);

private:
    // exec.cpp: the course of a run
    void run_statements();
    void run_statement(const statement_t &statement);
    void test_stop();
    void end_if_interrupted();
    void fail_for_collected_errors();
    void read_pos();
    void save_pos();
    bool recovered() const { return cur_pos_ <= crash_pos_; }
    bool after_power_cut() const;
    bool is_whole(cstr output) const;
    bool skip_recovered(const char *operation, bool is_done = true);
    bool note_in_ticket(const std::function<int(ktl_cfg_handle_t)> &set) const;
    void finish_job_files();
    void move_logs_to_tmp();
    void move_capture_to(const std::string &folder);
    std::string job_tmp_path() const;

    void start(cstr list);
    void abort_lock();
    void finish();
    bool change_list_flags(std::uint32_t set, std::uint32_t clear);
    std::string image_in_slot(int slot, int error);

    // exec_destination.cpp
    void open_destination();
    void check_destination() const;
    void begin_output(const std::string &file, const std::string &folder, bool is_text);
    void check_outputs(bool captures_go);

    // exec_files.cpp
    bool make_folder(const std::string &folder);
    bool make_folder_for(const std::string &file, bool is_text = false);
    void sync_written();
    void transfer(const statement_t &statement);
    void copy_folder(const std::string &src, const std::string &dst);
    void create_dir(const std::string &folder);
    void remove(int keyword, const std::string &path);
    void text_file(const std::string &path, const std::string &text);
    void echo(const std::string &text, const std::string &path, bool append);
    std::size_t begin_append(std::string_view text, const std::string &path);

    // exec_call.cpp
    void call(callpar_t call);
    int attempt_call(const callpar_t &call);
    void prepare_call(callpar_t &call);
    int run_program(const std::vector<std::string> &args, cstr logfile);
    void batch(const statement_t &statement);
    void quote_output(const char *operation, const std::string &text);
    std::string repeated_call_file() const;
    void drop_repeated_call();

    const std::string jobid_, capture_path_;
    const std::string noted_folder_; // the identity of the outputs' folder for an earlier run
    const int merge_;
    const finalize_stop_test_t &stop_test_;
    const stop_flag *interrupt_;
    const bool collect_errors_;
    job_log log_;
    head_t head_;
    std::unique_ptr<tvk_lock_t> lock_;  // until the job is deleted
    std::unique_ptr<file_list_t> list_; // between start and finish

    int cur_pos_ = 0;            // of the statement at hand
    int crash_pos_ = -1;         // of the last one that an earlier run completed
    std::time_t crash_time_ = 0; // when it did
    bool saved_pos_ = false;     // this run has completed one beyond that
    bool started_ = false;
    int image_pos_ = 0;
    std::string srcid_;  // the page that the statements are about
    std::string output_; // of the last outside program
    int errors_ = 0;
    int outcome_ = FINALIZE_READY;
    bool move_log_files_ = false, move_log_files_tmp_ = false;
    std::map<dev_t, unique_fd> unsynced_; // a folder on each file system that was written to

    unique_fd destination_;      // the outputs' folder, until they are complete
    bool is_renumbered_ = false; // that is another folder, or its share gives new numbers when it is mounted
    std::unordered_set<std::string> final_outputs_;  // other files are only steps on the way
    std::set<std::string> outputs_, output_folders_; // that the run has come to
};

} // namespace ktl::finalize
