// The element "scan_thread": a scan engine whose steps become signals.
#include "base/core/log.h"
#include "base/core/report.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/model_cfg.h"
#include "common/status_str.h"
#include "gui/img-mng/elements.h"
#include "gui/script/module.h"
#include "gui/signals/tvk_status.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/widget.h"
#include "img-list/img_store.h"
#include "skv-client/parameters/skv_par.h"
#include "skv-client/scan/skv_scan.h"

namespace {

using message = ktl_script_img_mng_msg_t;
using signal_name = std::optional<std::string>;

constexpr unsigned popup = TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_OK;

// What the engine's callbacks do, on its thread. They keep this alive, so the element may go at any time.
struct scan_reporter {
    // Empty when the script does not give the attribute. Nothing is sent then, and send() still
    // answers that somebody listens, so the scan goes on.
    signal_name status, begin, new_image, data, commit, abort;
    // Read and written on the main thread only, so it needs no lock.
    bool closed = false; // for the main thread: nothing is sent any more
    // Atomic, because start() reads it on the main thread while the stop callback clears it on the
    // engine's.
    std::atomic<bool> busy = false;
    bool in_sheet = false; // between begin and commit or abort

    // False when nobody listens any more.
    bool send(const signal_name &signal, cstr msg, void *user_data) const {
        // Waits for the handlers, so user_data may point to a local variable of the caller. No
        // answer from the main thread counts as nobody listening.
        return ktl::on_main_thread([&] {
                   if (!closed && signal)
                       ktl_script_signal_send(signal, msg, {.user_data = user_data});
                   return !closed;
               })
            .value_or(false);
    }

    void tell(const std::string &text, unsigned display) const {
        // Only borrows the text, which must live until send() has returned.
        ktl_script_status_msg_t sent{display, text.c_str()};
        if (status)
            send(status, nullptr, &sent);
        else
            std::printf("\n%s\n\n", text.c_str());
    }

    // The engine's answer: not 0 ends the scan, rather than let a batch go on that stores nothing.
    int step(const signal_name &signal, message sent) const {
        // The handlers write their answer into this copy, and it is read after send() has come
        // back.
        sent.thread = 1;
        // Two cases end the scan: the element has gone, or a handler has answered that it failed.
        // In the first one the message from not_stored() is not sent as a signal either.
        if (send(signal, nullptr, &sent) && sent.ready != message::answer::failed)
            return 0;
        return not_stored();
    }

    int not_stored() const {
        tell(lingo_get_string("img_mng",
                              "ERROR: The image was not stored. Possible disk full or permission denied"),
             TVK_STATUS_DISPLAY | TVK_STATUS_ERROR);
        return SKV_API_ERR_INTERUPTED;
    }

    // Takes only a pointer to the file name, so the string must outlive the message; the callers
    // pass members of scan.
    static message about(const tvk_skv_scan_t &scan, const std::string &file, int typ) {
        return {{},        file.c_str(), scan.format, scan.split_count,      scan.split_page,
                scan.side, scan.time,    typ,         IMG_ACTION_MOVE_SYNCED};
    }

    int hand_over(const tvk_skv_scan_t &scan, const std::string &file, int typ) const {
        // The file is synced before it is offered, as the action in about() tells the receiver.
        // Without a data signal nobody takes the file, so the sync is spared.
        return data && !img_store_sync_file(file) ? not_stored() : step(data, about(scan, file, typ));
    }

    void change_state(cstr state) const { send("signal-script-change-state", state, nullptr); }

    int warning(const tvk_skv_scan_t &scan) const {
        const std::string text = skv_scan_warnings_text(scan, status_text);
        // Without a status signal tell() prints the text itself, and it would appear twice.
        if (status)
            std::printf("warning_cb: \n%s\n", text.c_str());
        tell(text, popup | TVK_STATUS_WARNING);
        return 0;
    }

    // Sends the abort whether or not a sheet is open. The flag is cleared first, so that a stop
    // that follows does not abort the same sheet again.
    int drop_sheet() {
        in_sheet = false;
        return step(abort, {});
    }

    int error(const tvk_skv_scan_t &scan) {
        const std::string text = status_text(scan.error);
        // A scan that was interrupted is shown as information, not as an error. The longer text is
        // built only for an error of the scanner itself.
        tell(scan.error == SKV_ERR_ERR_SCANNER ? skv_scan_build_status_text(&scan, text) : text,
             popup | (scan.error == SKV_API_ERR_INTERUPTED ? TVK_STATUS_INFO : TVK_STATUS_ERROR));
        // The answer is not needed here, since the scan has already failed.
        drop_sheet();
        LogPrint(1, "scan_error_func: exit code %d %s\n", scan.error.load(), skv_err_str(scan.error));
        return 0;
    }
};

// Each callback that reports holds its own reference to the reporter, which therefore outlives the
// script element for as long as the engine can call.
void set_callbacks(tvk_skv_scan_t *engine, const std::shared_ptr<scan_reporter> &to) {
    // Static, because the callbacks below keep references to its rows after this function has
    // returned. Each row joins a pair of callbacks to the kind of data and to the member that
    // holds the file name.
    static constexpr struct {
        int before, after, typ;
        const char *word;
        std::string tvk_skv_scan_t::*file;
    } files[] = {
        {SKV_BEFORE_IMAGE_FUNC, SKV_AFTER_IMAGE_FUNC, IMG_DATA_IMAGE, "image", &tvk_skv_scan_t::tmp_image},
        {SKV_BEFORE_PREVIEW_FUNC, SKV_AFTER_PREVIEW_FUNC, IMG_DATA_PREVIEW, "preview",
         &tvk_skv_scan_t::tmp_preview},
        {SKV_BEFORE_SPECIAL_FUNC, SKV_AFTER_SPECIAL_FUNC, IMG_DATA_SPECIAL, "special",
         &tvk_skv_scan_t::tmp_special}};
    for (const auto &kind : files) {
        skv_scan_set_callback(engine, kind.before, [&kind](tvk_skv_scan_t &scan) {
            return LogPrint(1, "before_%s_func:   %s ->%s<-\n", kind.word, kind.word,
                            (scan.*kind.file).c_str());
        });
        skv_scan_set_callback(engine, kind.after, [to, &kind](tvk_skv_scan_t &scan) {
            ktl::report("after_%s_func:    %s ->%s<-\n", kind.word, kind.word, (scan.*kind.file).c_str());
            return to->hand_over(scan, scan.*kind.file, kind.typ);
        });
    }
    // The info file has no callback before it, so it stands outside the table.
    skv_scan_set_callback(engine, SKV_INFO_FUNC, [to](tvk_skv_scan_t &scan) {
        LogPrint(1, "info_func:    info ->%s<-\n", scan.tmp_info.c_str());
        return to->hand_over(scan, scan.tmp_info, IMG_DATA_INFO);
    });
    skv_scan_set_callback(engine, SKV_SEQ_START_FUNC, [to](tvk_skv_scan_t &scan) {
        // The sheet is opened once, and each image announced. Two starts before one end give
        // begin, new_image, new_image and then a single commit.
        const int failure = to->in_sheet ? 0 : to->step(to->begin, {.format = scan.format});
        // After a failed begin no sheet is open, so a later end does not commit one.
        to->in_sheet = !failure;
        return failure ? failure : to->step(to->new_image, {.format = scan.format});
    });
    skv_scan_set_callback(engine, SKV_SCAN_SEQ_END_FUNC, [to](tvk_skv_scan_t &scan) {
        // The flag is cleared before the commit goes out, so the stop callback does not abort a
        // sheet that has already been handed over.
        if (!std::exchange(to->in_sheet, false)) // a feeder that has run empty brings no page
            return 0;
        return to->step(to->commit, scan_reporter::about(scan, scan.tmp_preview, IMG_DATA_PAGE_INDEX));
    });
    skv_scan_set_callback(engine, SKV_START_FUNC, [to](tvk_skv_scan_t &) {
        to->change_state("state-scan-active");
        // Lets the receiver begin the run with no half-finished sheet.
        return to->drop_sheet();
    });
    skv_scan_set_callback(engine, SKV_STOP_FUNC, [to](tvk_skv_scan_t &) {
        if (to->in_sheet) // a stop ends the run without an error, and would leave the receiver busy
            to->drop_sheet();
        to->change_state("state-scan-ready");
        // Last, after the abort and the change of state. Cleared earlier, it would let start()
        // begin a new run while this one is still reporting its end.
        to->busy = false;
        return 0;
    });
    skv_scan_set_callback(engine, SKV_STATUS_FUNC, [to](tvk_skv_scan_t &scan) {
        to->tell(status_text(tvk_skv_scan_to_ktl_stat(scan.status)), TVK_STATUS_DISPLAY);
        return 0;
    });
    skv_scan_set_callback(engine, SKV_WARNING_FUNC, [to](tvk_skv_scan_t &scan) { return to->warning(scan); });
    skv_scan_set_callback(engine, SKV_ERROR_FUNC, [to](tvk_skv_scan_t &scan) { return to->error(scan); });
}

// Joins the script's signals to the engine. The handlers live on the main thread and use this
// object; the engine's callbacks use only the reporter, so the object can go while a scan is still
// ending.
class scan_thread_script_t {
public:
    scan_thread_script_t(ktl_script_t &script, const ktl_script_item_t &item)
        : script_(script),
          var_skv_par_(ktl_script_get_str(item, "var_skv_par")),
          var_ktl_job_(ktl_script_get_str(item, "var_ktl_job")) {
        // Filled in before the engine can run, since its thread reads the names without a lock.
        const std::pair<signal_name *, const char *> signals[] = {
            {&reporter_->status, "signal_status"},       {&reporter_->begin, "signal_begin"},
            {&reporter_->new_image, "signal_new_image"}, {&reporter_->data, "signal_data"},
            {&reporter_->commit, "signal_commit"},       {&reporter_->abort, "signal_abort"}};
        for (auto [name, attribute] : signals)
            *name = ktl_script_get_str(item, attribute);
        skv_scan_set_customer_flags(engine_.get(), KTL_ENV ? KTL_ENV->skv_customer_flags : 0);
        skv_scan_set_pedantic(engine_.get(), global_prop.pedantic);
        set_callbacks(engine_.get(), reporter_);

        // The script may rename each signal by its attribute; otherwise the default name is used.
        auto add = [&](cstr attribute, cstr otherwise, script_signal_func_t func) {
            ktl_script_signal_add(key_.get(), ktl_script_get_str(item, attribute, otherwise), std::move(func),
                                  &script);
        };
        add("signal_single_scan", "signal-single-scan", [this] { start("tvk_scan_thread_single_scan", 1); });
        // A batch is the same call as a single scan, only with a limit of 10000 scans instead of
        // 1.
        add("signal_batch_scan", "signal-batch-scan", [this] { start("tvk_scan_thread_batch_scan", 10000); });
        add("signal_scan_stop", "signal-scan-stop", [this] { skv_scan_stop(engine_.get()); });
        add("signal_setup", "signal-setup", [this] { setup(); });
    }

    // Does not wait: the scan thread may be waiting for the main loop. It lets go of the engine when it ends.
    ~scan_thread_script_t() {
        // The order matters. First a waiting send() is made to answer that nobody listens, then
        // the handlers that hold this object go with the key widget, and only then is the engine
        // told to stop.
        reporter_->closed = true;
        gtk_widget_destroy(key_.get());
        skv_scan_stop(engine_.get());
    }

private:
    // T must fit the type name, as the cast does not check it. The result is null when the script
    // names no variable.
    template <class T>
    T *variable(cstr type, const std::optional<std::string> &id) const {
        return id ? static_cast<T *>(ktl_script_var_get(&script_, type, id)) : nullptr;
    }

    void setup() {
        std::printf("tvk_scan_thread_setup: signal setup received\n");
        if (const auto *job = variable<ktl_job_t>("ktl-job-t", var_ktl_job_)) {
            skv_scan_set_host(engine_.get(), job->host);
            skv_scan_set_proxy(engine_.get(), job->proxy);
        }
    }

    void load_parameters() {
        // Cleared even if no settings follow, so that those of the run before do not carry over.
        skv_scan_del_par_scan(engine_.get());
        skv_scan_del_par_image(engine_.get());
        auto *parameters = variable<skv_par_t>("skv-par-t", var_skv_par_);
        const std::string settings = parameters ? skv_par_gen_str(parameters) : "";
        if (settings.empty())
            return;
        // The job keeps the settings that its pages were scanned with.
        if (auto *job = variable<ktl_job_t>("ktl-job-t", var_ktl_job_))
            job->settings = settings;
        skv_scan_add_par_scan(engine_.get(), settings);
    }

    void start(const char *request, int scans) {
        LogPrint(1, "%s: entry\n", request);
        // This flag lasts from the start to the stop callback. The engine's own state is asked
        // after it, because its thread may still be at work when the flag is already clear.
        if (reporter_->busy)
            return ktl::report("%s: scan busy\n", request);
        if (skv_scan_busy(engine_.get())) {
            LogPrint(1, "%s: scan thread busy\n", request);
            return;
        }
        // Only after both checks, so that a refused start leaves the parameters of the running
        // scan alone.
        load_parameters();
        (model_cfg.refresh_scanner_viewer ? skv_scan_set_flags : skv_scan_clr_flags)(engine_.get(),
                                                                                     SKV_SCAN_REFRESH_VIEWER);
        // From there a file is only renamed into the job.
        if (const auto capture = script_module_get_job_capture_path(0))
            skv_scan_set_tmp_dir(engine_.get(), gen_path({capture, "tmp"}));
        skv_scan_set_scan_count(engine_.get(), scans);
        // Set before the engine starts, because the stop callback can come before skv_scan_start()
        // returns. Set afterwards, it would undo that callback's false and block every later scan.
        // If the start fails, it is taken back here.
        reporter_->busy = true;
        if (skv_scan_start(engine_.get(), -1,
                           SKV_MODE_SCAN | SKV_MODE_IMAGE | SKV_MODE_PREVIEW | SKV_MODE_INFO | SKV_MODE_KTL
                               | SKV_MODE_CHECK_PREVIEW | SKV_MODE_CHECK_IMAGE)
            != 0)
            reporter_->busy = false;
        LogPrint(1, "%s: exit\n", request);
    }

    ktl_script_t &script_;
    // Names only: the variables are looked up at each use, so the script may change them between
    // scans.
    std::optional<std::string> var_skv_par_, var_ktl_job_;
    std::shared_ptr<scan_reporter> reporter_ = std::make_shared<scan_reporter>();
    // Begins with a preset host, which setup() replaces by the one of the job.
    std::shared_ptr<tvk_skv_scan_t> engine_ = skv_scan_new("127.0.0.1:8080", nullptr, nullptr);
    // The handlers are added under this, so that they stand beside others of their names and go with it.
    ktl::ref<GtkWidget> key_{gtk_label_new(nullptr)};
};

} // namespace

GtkWidget *tvk_scan_thread_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    if (!item.children.empty()) {
        ktl_script_printf_error(&script, "ERROR: tvk_scan_thread_script: takes no items, near line %s\n",
                                item.info.c_str());
        return nullptr;
    }
    LogPrint(1, "tvk_scan_thread_script: entry\n");
    // The item owns the object, which thus lives as long as this data is held. The element has no
    // widget of its own, so the parent is returned as it came.
    item.data = std::make_shared<scan_thread_script_t>(script, item);
    LogPrint(1, "tvk_scan_thread_script: exit\n");
    return parent;
}
