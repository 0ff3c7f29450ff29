/*
 * Lets the operator confirm a job's PDF signing settings before the job goes on. They are read
 * from the file jsign-pdf in the job's folder and handed to a dialog that is built from the script
 * text below. The caller goes on with the job only on true. Once the settings could be read they
 * are also written back, whatever the answer was and even when signing is off.
 */
#include "gui/queue/signing_dialog.h"

#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "gui/dialog/cfg_dialog.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/message_box.h"

namespace {

// The `var` of an item names the key of the settings that it works on. JSignPDF.jsign_pdf_active
// is also read by finalize_confirm_signing, so the two spellings have to stay alike.
constexpr const char *script = R"script(
version 1
no_check
variable "ktl-cfg-t" "cfg-jsign-pdf";

item vbox "script-jsign-pdf" {
  add = "box";
  item cfg_box jsign_pdf_box {
    add = "box";
    ktl_cfg = "cfg-jsign-pdf";
    signal_set_cfg = "signal-jsign-pdf-set-cfg";
    signal_get_cfg = "signal-jsign-pdf-get-cfg";
    signal_changed = "signal-jsign-pdf-changed";
    label_x = 240;
    entry_x = 380;
    button_x = 120;

    item cfg_check jsign_pdf_active {
      label = lingo_get_string("jsign-pdf", "JSignPDF on");
      var = "JSignPDF.jsign_pdf_active";
      remote = "JSignPDF.Active";
      typ = "int";
      entry_x = 60;
    }
    item cfg_entry_browser jsign_pdf_javaw_path {
      label = lingo_get_string("jsign-pdf", "Javaw Path");
      var = "JSignPDF.jsign_pdf_javaw_path";
      remote = "JSignPDF.JavawPath";
      filter = "javaw.exe|*.exe|All files (*.*)|*.*";
    }
    item cfg_entry_browser jsign_pdf {
      label = lingo_get_string("jsign-pdf", "JSignPDF");
      var = "JSignPDF.jsign_pdf";
      remote = "JSignPDF.JSignPDF";
      filter = "Java Archive (.jar)|*.jar|All files (*.*)|*.*";
    }
    item cfg_entry_browser jsign_pdf_file {
      label = lingo_get_string("jsign-pdf", "Signer file");
      var = "JSignPDF.jsign_pdf_file";
      remote = "JSignPDF.SignerFile";
      filter = "Certificate file|*.p12;*.pfx|All files (*.*)|*.*";
    }
    item cfg_entry jsign_pdf_passwd {
      label = lingo_get_string("jsign-pdf", "Signer passwort");
      var = "JSignPDF.jsign_pdf_passwd";
      remote = "JSignPDF.SignerPasswd";
      typ = "crypt";
      visibility = 0;
      focus = 1;
    }
  }
}
)script";

} // namespace

bool finalize_confirm_signing(GtkWidget *parent, cstr job_files_path) {
    const std::string file = gen_path({job_files_path, "jsign-pdf"});
    std::shared_ptr<ktl_cfg_t> settings = ktl_cfg_open(file, 0);
    if (!settings || settings->error) {
        LogPrint(1, "finalize_check: jsign_pdf_error\n");
        // A job without the file has no signing settings and goes on. A file that is there but
        // cannot be read stops the job.
        if (!tvk_exists(file))
            return true;
        tvk_status_msg(
            parent, icon_get("dlg_error"),
            lingo_sym_get_str(
                {{"FILE", file}}, "jsign-pdf",
                "The signing settings %FILE% cannot be read. The account that typed the password can finalize this job."));
        return false;
    }
    bool confirmed = true;
    // A missing key counts as 0, so signing is off and no dialog appears.
    if (ktl_cfg_id_get_int(&settings->item, "JSignPDF.jsign_pdf_active", 0)) {
        TvkDialog *dialog = TVK_DIALOG(tvk_dialog_new_from_cfg_script_data(script, "jsign-pdf"));
        tvk_dialog_set_title(dialog, "JSignPDF");
        tvk_dialog_set_cfg_var(dialog, settings);
        // Any answer but cancel counts as a yes.
        confirmed = tvk_dialog_run_with_toplevel(dialog, parent, true) != TVK_DIALOG_CANCEL;
    }
    // With a password in it, the file becomes readable for its owner only.
    if (ktl_cfg_write(settings.get()) != 0)
        LogPrint(1, "finalize_check: ERROR write jsign-pdf\n");
    // A failed write is only logged and does not change the answer.
    return confirmed;
}
