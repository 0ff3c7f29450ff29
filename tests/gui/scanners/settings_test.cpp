/*
 * Fetches the settings of simulated and scripted scanners and checks what the widgets and scripts
 * then get. The first tests call skv_get_par directly and follow a session from open through get
 * to close, including its failures and a cancelled wait. The later ones go through the connecting
 * layer, which keeps a set per scanner and switches global_prop and model_cfg along with it, and
 * through the script module, which reconnects on signals. Since dialogs run inside the tested
 * calls, their answers are arranged before the call.
 */
#include "../signals/recorded.h"
#include "fixture.h"

#include "base/files/dir.h"
#include "common/model_cfg.h"
#include "gui/script/module.h"

using namespace ktl::test;

namespace {

// mac is handed to the connecting call and filled by it, so a test can see which scanner the last
// connect reached.
struct Settings : scanner_test {
    std::shared_ptr<skv_par_t> connect(cstr host, cstr proxy = nullptr) {
        return ktl_connect_get_skv_par(top(), host, proxy, nullptr, mac);
    }
    std::string mac;
};

TEST_F(Settings, OfTheSimulatedScannerArePreparedForTheWidgets) {
    skv_srv simulated;
    std::shared_ptr<skv_par_t> set = skv_get_par(top(), simulated.host(), nullptr);
    ASSERT_TRUE(set);
    EXPECT_EQ(global_prop.optVirtualRescan, 1);
    // The session was made inside skv_get_par, which closes it again. One that the caller passes
    // in stays open, as the next test shows.
    EXPECT_FALSE(set->skv->open);

    const skv_par_entry_t *unit = skv_par_get_entry_ext(set.get(), "ktl_unit", 4);
    ASSERT_TRUE(unit);
    EXPECT_EQ(unit->flags, 8);
    EXPECT_TRUE(skv_par_entry_enum_exist(unit, "mm"));
    // Missing here, while the next test sets global_prop.asplit and finds the same entry with the
    // value 128.
    EXPECT_FALSE(skv_par_get_entry_ext(set.get(), "ktl_asplit_density", 4));
    // Entries with this prefix can be looked up in the set, but must not get into the text
    // generated from it.
    EXPECT_THAT(skv_par_gen_str(set.get()), Not(HasSubstr("ktl_")));

    // Only colormode is set here. The format and the compression read below, tiff and g4, have to
    // fit lineart without being chosen by the test.
    const auto choose = [&] { EXPECT_EQ(skv_par_set_par(set.get(), "colormode", "lineart"), 0); };
    EXPECT_THAT(recorded(top(), choose), HasSubstr("colormode:lineart"));
    EXPECT_EQ(skv_par_get_par(set.get(), "fileformat"), "tiff");
    EXPECT_EQ(skv_par_get_par(set.get(), "tiff_compr"), "g4");
}

TEST_F(Settings, LoseFormatsThatCannotBeHandledAndAGivenSessionStaysOpen) {
    scanner.on("/cgi/skvinfo", RESET); // which is only logged
    // Both lists hold one value that is kept and one that is not: jp2 and zip must be gone
    // afterwards, while the current values jpeg and none are not among the removed.
    scanner.on(
        "/cgi/get",
        text_reply("fileformat: jpeg [enum] jp2 jpeg\ntiff_compr: none [enum] none zip\nStatus: OK\n"));
    global_prop.asplit = 1;
    // The host is stored in the session, which is why skv_get_par gets none of its own.
    std::shared_ptr<tvk_skv_t> session = skv_new_req();
    skv_set_host(session.get(), scanner.host());
    std::shared_ptr<skv_par_t> set = skv_get_par(top(), nullptr, nullptr, session.get());
    ASSERT_TRUE(set);
    EXPECT_TRUE(session->open);
    EXPECT_FALSE(skv_par_entry_enum_exist(skv_par_get_entry(set.get(), "fileformat"), "jp2"));
    EXPECT_FALSE(skv_par_entry_enum_exist(skv_par_get_entry(set.get(), "tiff_compr"), "zip"));
    EXPECT_EQ(skv_par_get_entry_ext(set.get(), "ktl_asplit_density", 4)->r.val, 128);
}

TEST_F(Settings, EveryFailureIsToldOnceAndLeavesTheScannerFree) {
    // was_open says whether the session had been opened when the failure came. The second reply
    // carries a byte that is not valid UTF-8 and a printf directive; the message shown has to be
    // the program's own text for the warning, not a formatting accident. "ot found" leaves the
    // case of the first letter open.
    struct {
        const char *path;
        scripted_reply reply;
        const char *message;
        bool was_open;
    } cases[] = {
        {"/cgi/get", RESET, "API Error", true},
        {"/cgi/get", text_reply("Status: WARNING 144: \xff%n\n"), "Light level is low", true},
        {"/cgi/skvopen", text_reply("Status: ERROR 1: busy\n"), "Scanner in use", false},
        {"/cgi/skvopen", {"HTTP/1.0 404 Not Found\r\n\r\n"}, "ot found", false},
    };
    for (const auto &each : cases) {
        scanner.on(each.path, each.reply);
        // Arranged first, because the message box runs inside skv_get_par, which comes back only
        // after the box is answered.
        std::shared_ptr<std::string> said = answer_when_shown("TvkMsg", "Ok");
        EXPECT_FALSE(skv_get_par(top(), scanner.host(), nullptr)) << each.message;
        EXPECT_THAT(*said, HasSubstr(each.message));
        // If a session was open, the last request must close it, or the scanner would stay in use.
        // If opening failed there is nothing to close, and a close as the last request is an error
        // too.
        EXPECT_EQ(scanner.targets().back() == "/cgi/skvclose?1", each.was_open);
    }
}

TEST_F(Settings, TheWaitForASilentScannerCanBeCancelled) {
    scanner.on("/cgi/skvopen", SILENCE);
    std::shared_ptr<tvk_skv_t> session = skv_new_req();
    skv_set_host(session.get(), scanner.host());
    std::shared_ptr<std::string> said = answer_when_shown("TvkEdit", "Cancel");
    EXPECT_FALSE(skv_get_par(top(), nullptr, nullptr, session.get()));
    EXPECT_THAT(*said, HasSubstr("Waiting for the scanner"));
    // Cancelling stops the request under way. A stop mark left on the session would also end the
    // caller's next request with it.
    EXPECT_FALSE(skv_get_stop(session.get())) << "the session must stay usable";
}

TEST_F(Settings, ACachedScannerBringsItsModelBack) {
    // There is a folder for 006-070 and one for 006-090, but a model file only in the first. The
    // scanner reports 6.84, which lies between them, so the lower folder has to be taken; its
    // disabled entry is what makes refresh_scanner_viewer 0 below.
    KTL_ENV->path_config = env.home / "config";
    for (const char *version : {"006-070", "006-090"})
        ASSERT_EQ(cre_dir(nullptr, gen_path({KTL_ENV->path_config, "Skarvel", version})), 0);
    std::shared_ptr<ktl_cfg_t> model =
        ktl_cfg_new(env.home / "config/Skarvel/006-070/000-000-00-model-cfg", 0);
    ktl_cfg_add_handle(&model->item, "model-cfg.refresh-scanner-viewer", KTL_CFG_TYP_DISABLE);
    ASSERT_EQ(ktl_cfg_write(model.get()), 0);
    scanner.on("/cgi/skvinfo", info_reply("FirmwareVersion: 6.84\nhostname: BOOK-0a1b2c3d4e5f\n"));
    skv_srv other;

    std::shared_ptr<skv_par_t> first = connect(scanner.host());
    ASSERT_TRUE(first);
    // Registered only to be counted later: if the cached set were built anew, this entry would be
    // lost and the size would not be 1.
    skv_par_set_update_func(
        first.get(), [](skv_par_t *, void *) { return 0; }, nullptr);
    EXPECT_EQ(model_cfg.refresh_scanner_viewer, 0);
    ktl::read_scanner_settings(top(), other.host(), nullptr);
    EXPECT_EQ(global_prop.optVirtualRescan, 0) << "a look at another scanner changes nothing";

    // Without a folder for its model the other scanner gets the value 1, so the 0 seen at the end
    // can only come from switching back.
    KTL_ENV->path_config = env.home / "none";
    EXPECT_NE(connect(other.host()), first);
    EXPECT_EQ(global_prop.optVirtualRescan, 1);
    EXPECT_EQ(model_cfg.refresh_scanner_viewer, 1);

    // The count is taken before reconnecting. The set must come from the cache although a proxy is
    // now given: the same object, and not one request more.
    std::size_t requests = scanner.targets().size();
    EXPECT_EQ(connect(scanner.host(), "127.0.0.1:1"), first);
    EXPECT_EQ(scanner.targets().size(), requests);
    EXPECT_EQ(mac, "0a1b2c3d4e5f");
    EXPECT_EQ(first->update_list.size(), 1u) << "an open window still follows it";
    EXPECT_EQ(global_prop.optVirtualRescan, 0);
    EXPECT_EQ(model_cfg.refresh_scanner_viewer, 0);
    model_cfg_read_file(nullptr);
}

TEST_F(Settings, AScriptChoosesAndConnectsAScanner) {
    skv_srv other;
    define({.name = "Reading room", .scanner_id = "a", .host = scanner.host()});
    define({.name = "Cellar", .scanner_id = "b", .host = other.host()});
    ktl_script_init_module(nullptr);
    int reloads = 0;
    ktl_script_signal_add(top(), "signal-script-settings-init", [&reloads] { reloads++; });
    // Asks the module anew at each call, since a change of scanner replaces the set it holds.
    auto connected_host = [] { return skv_get_host(script_module_get_skv_par(0)->skv.get()); };

    for (int round = 0; round < 2; round++) { // the second time nothing changes
        // Has to be arranged before the signal is sent, because the finder is opened and answered
        // while the signal is being handled.
        when_shown("DeviceFinder", [](GtkWidget *finder) {
            select_row(finder, "Reading room");
            click(finder, "Select");
        });
        ktl_script_signal_send("signal-ktl-setup-scanner", nullptr, {.src = top()});
        EXPECT_EQ(reloads, 1);
        EXPECT_EQ(connected_host(), scanner.host());
    }

    // Storing the id connects nothing; the module reads it when the signal comes.
    ktl_env_cfg_set_str(nullptr, "KtlProperties.ScannerId", "b"); // as the combo does
    ktl_script_signal_send("signal-script-scanner-changed");
    EXPECT_EQ(connected_host(), other.host());

    // An id that nobody defined leaves the module without a set, but the scripts are still told.
    // That makes three reloads: Reading room once for both rounds, Cellar, and this one.
    ktl_env_cfg_set_str(nullptr, "KtlProperties.ScannerId", "unknown");
    ktl_script_signal_send("signal-script-scanner-changed");
    EXPECT_FALSE(script_module_get_skv_par(0));
    EXPECT_EQ(reloads, 3);
}

} // namespace
