// Settings on their way between client and scanner.
#include "../session/session.h"
#include "par_set.h"
#include "skv-client/parameters/skv_par_check.h"
#include "test-support/skv_srv.h"
#include "test-support/temp_dir.h"

using namespace ktl::test;
using targets = std::vector<std::string>;

namespace {

// Checks what the client's parameter calls send and what they make of the answers. Most tests
// script replies with `scanner.on`, make a call, and compare the return code, the values read and
// the exact targets requested; the ParRequestSrv tests use a simulated scanner instead. The
// constructor opens the session as number 1 and then scripts skvopen to hand out 2, so the number
// in a target tells whether it was sent before or after a reopening. Replies in a list are used in
// turn, the last one repeatedly, and a longer path goes before a shorter one.
class ParRequest : public SkvSession {
protected:
    ParRequest() {
        open();
        scanner.on("/cgi/skvopen", text_reply("ID: 2\r\nStatus: OK\r\n"));
    }

    std::shared_ptr<skv_par_t> set;
};

} // namespace

TEST_F(ParRequest, SendsValues) {
    scanner.on("/cgi/set", OK);
    scanner.on("/cgi/set-back", OK);
    EXPECT_EQ(skv_par_set(s, "dpi:300+job:a b"), 0);
    // Sent piece by piece: the text is cut at each `+`, and the line break behind b:2 is dropped,
    // which gives three requests.
    EXPECT_EQ(skv_par_set_single(s, "a:1+b:2\r\n+c:3"), 0);
    skv_set_side_id(s, 1);
    // Name, colon and value may have 127 characters together: 60 + 1 + 66 passes, and one more is
    // refused.
    EXPECT_EQ(skv_par_set_ext(s, std::string(60, 'n'), std::string(66, 'v')), 0);
    EXPECT_EQ(skv_par_set_ext(s, std::string(60, 'n'), std::string(67, 'v')), SKV_API_ERR_SET_PAR_TO_LONG);
    EXPECT_EQ(skv_par_set_ext(s, "a", nullptr), SKV_API_ERR_NULL_POINTER);
    EXPECT_EQ(skv_par_set(s, std::string(2048, 'x')), SKV_API_ERR_URL_TO_LONG);
    // The three refused calls have left no request, so they fail before anything is sent. Side 1
    // turned /cgi/set into /cgi/set-back.
    EXPECT_EQ(scanner.targets(),
              (targets{"/cgi/set?1+dpi:300+job:a b", "/cgi/set?1+a:1", "/cgi/set?1+b:2", "/cgi/set?1+c:3",
                       "/cgi/set-back?1+" + std::string(60, 'n') + ":" + std::string(66, 'v')}));
}

// One request holds 2,047 characters.
TEST_F(ParRequest, SendsManySettingsInSeveralRequests) {
    std::string settings;
    // Each item has 20 characters and its digits, which makes 4,490, and 199 plus signs join them:
    // 4,689 characters, or three requests of at most 2,047.
    for (int i = 0; i < 200; i++)
        skv_par_str_append(settings, "a_setting_" + std::to_string(i), "its value");
    // Joins the items of the set requests made under one session number, so they can be compared
    // with the settings wherever the cuts were. Requests with another number and skvopen are
    // skipped.
    const auto sent = [&](const std::string &id) {
        std::string items;
        for (const std::string &target : scanner.targets())
            if (const std::string start = "/cgi/set?" + id + "+"; target.starts_with(start))
                items += (items.empty() ? "" : "+") + target.substr(start.size());
        return items;
    };
    scanner.on("/cgi/set", OK);
    EXPECT_EQ(skv_par_set(s, settings), 0);
    EXPECT_EQ(sent("1"), settings);
    // Taken while the first three requests are the only ones, because the cases below use them by
    // index as the expected pieces. They hold the number 1, which `open()` brings back before the
    // cases.
    const std::vector<std::string> pieces = scanner.targets();
    EXPECT_EQ(pieces.size(), 3U);

    // A session that ends on the way starts again from the first.
    scanner.on("/cgi/set?1", {OK, FORGOTTEN});
    // Piece 0 is accepted under number 1 and piece 1 meets the forgotten session. After the
    // reopening all pieces go out under 2, including the one already accepted.
    EXPECT_EQ(skv_par_set(s, settings), 0);
    EXPECT_EQ(sent("2"), settings);
    s->reopen = 0;
    scanner.on("/cgi/set?2", FORGOTTEN);
    EXPECT_EQ(skv_par_set(s, settings), SKV_ERR_SESSION_ID);

    // What a later one makes room for is sent again; what stays refused, and a warning, are told.
    open();
    const scripted_reply refused = text_reply("Status: ERROR 12: User docsize\r\n"),
                         warning = text_reply("Status: WARNING 144: Light low\r\n");
    // Replies answer the requests in turn. In the second case pieces 0 and 1 are refused and 2 is
    // taken; the second round gets 0 through but not 1, so the call ends with 12 and the sixth
    // reply is never used. A warning lets the rest go on, while error 18 ends the call before
    // piece 2.
    const struct {
        std::vector<scripted_reply> replies;
        int result;
        std::vector<int> order; // of the pieces
    } cases[] = {
        {{refused, OK}, 0, {0, 1, 2, 0}},
        {{refused, refused, OK, OK, refused, OK}, 12, {0, 1, 2, 0, 1}},
        {{OK, warning, OK}, 144, {0, 1, 2}},
        {{OK, text_reply("Status: ERROR 18: Paper jam\r\n"), OK}, 18, {0, 1}},
    };
    for (const auto &c : cases) {
        // The scanner's record grows through the whole test, so only what comes after this mark
        // belongs to the case.
        const std::size_t before = scanner.targets().size();
        scanner.on("/cgi/set?1", c.replies);
        EXPECT_EQ(skv_par_set(s, settings), c.result);
        EXPECT_EQ(s->err, c.result);
        targets expected;
        for (const int piece : c.order)
            expected.push_back(pieces[std::size_t(piece)]);
        const targets all = scanner.targets();
        EXPECT_EQ(targets(all.begin() + std::ptrdiff_t(before), all.end()), expected);
    }
}

TEST_F(ParRequest, ReadsOneSetting) {
    // As a status line it would be an error.
    scanner.on("/cgi/get?1+duplex", text_reply("\r\nduplex: on [enum] off on\r\nStatus: OK\r\n"));
    scanner.on("/cgi/get?1+wrong", text_reply("Status: ERROR 10: Invalid set\r\n"));
    scanner.on("/cgi/get?1+", OK);
    std::optional<std::string> line;
    EXPECT_EQ(skv_par_get(s, "duplex", line), 0);
    EXPECT_EQ(line, "duplex: on [enum] off on");
    EXPECT_EQ(skv_par_get(s, "wrong", line), 10);
    EXPECT_EQ(line, std::nullopt);
    EXPECT_EQ(skv_par_get(s, nullptr, line), 0);
    EXPECT_EQ(scanner.targets().back(), "/cgi/get?1+");

    set = make_set({"duplex: off [enum] off"});
    // A refresh replaces the values of an entry that is there, and a refused one leaves the set as
    // it was. For a missing name, as after the removal below, it adds an entry with the given mode
    // bits.
    EXPECT_EQ(skv_par_refresh(s, set.get(), "duplex", 2), 0);
    EXPECT_EQ(skv_par_refresh(s, set.get(), "wrong", 2), 10);
    EXPECT_EQ(shown(*set), "duplex(off on)");
    skv_par_list_remove_setting(set.get(), "duplex");
    EXPECT_EQ(skv_par_refresh(s, set.get(), "duplex", 2), 0);
    EXPECT_EQ(set->list.at(0)->modes, 2U);

    // The entry finds session and host through its set, which has neither yet.
    EXPECT_EQ(skv_par_entry_refresh(set->list[0].get()), SKV_API_ERR_NO_ADDR);
    set->skv = session;
    set->host = scanner.host();
    set->list[0]->par = "off";
    EXPECT_EQ(skv_par_entry_refresh(set->list[0].get()), 0);
    EXPECT_EQ(set->list[0]->par, "on");
    EXPECT_EQ(skv_par_entry_refresh(nullptr), SKV_PAR_ERR_NULL);
}

TEST_F(ParRequest, ReadsAllValuesHoweverMany) {
    std::string lines, expected;
    for (int i = 0; i < 1000; i++) {
        std::string n = std::to_string(i);
        lines += " setting_" + n + ": \t" + n + " [range] 0 1000\r\n";
        expected += (i ? "+setting_" : "setting_") + n + ":" + n;
    }
    scanner.on("/cgi/get?1+settings", text_reply(lines + "duplex: on [enum] off on\r\nStatus: OK\r\n"));
    std::string str = "old";
    EXPECT_EQ(skv_par_get_str_all(s, str), 0);
    EXPECT_EQ(str, expected + "+duplex:on");
    scanner.on("/cgi/get?1+debug", text_reply("dpi:\r\nStatus: OK\r\n"));
    EXPECT_EQ(skv_par_get_str_debug_all(s, str), SKV_API_ERR_GET_PAR);
    // A list that breaks off is no list.
    scanner.on("/cgi/get?1+image_settings", text_reply("dpi: 300 [range] 0 1000\r\n"));
    EXPECT_EQ(skv_par_get_str_image_all(s, str), SKV_API_ERR_STATUS_MISSING);
    scanner.on("/cgi/get?1+image_settings", {.bytes = "HTTP/1.0 200 OK\r\n\r\ndpi: 300 [range] 0 1000\r\n"});
    EXPECT_EQ(skv_par_get_image_all(s, set, 0), SKV_API_ERR_STATUS_MISSING);
    // The header promises 29 bytes but only 25 follow. The answer is again a missing status, and
    // the setting that did arrive makes no set.
    scanner.on("/cgi/get?1+image_settings",
               {.bytes = "HTTP/1.0 200 OK\r\nContent-Length: 29\r\n\r\ndpi: 300 [range] 0 1000\r\n"});
    EXPECT_EQ(skv_par_get_image_all(s, set, 0), SKV_API_ERR_STATUS_MISSING);
    EXPECT_EQ(set, nullptr);
}

TEST_F(ParRequest, OpensAForgottenSessionOnce) {
    scanner.on("/cgi/get", FORGOTTEN);
    std::string str;
    EXPECT_EQ(skv_par_get_str_all(s, str), SKV_ERR_SESSION_ID);
    // One reopening for each call: the second refusal, under number 2, goes back to the caller.
    EXPECT_EQ(scanner.targets(), (targets{"/cgi/get?1+settings", "/cgi/skvopen", "/cgi/get?2+settings"}));
    scanner.on("/cgi/get?2+settings", text_reply("a: 1 [range] 0 5\r\nStatus: OK\r\n"));
    // With the old number put back the next call has to reopen again, so the limit counts for one
    // call and not for the whole session.
    skv_set_id(s, "1");
    EXPECT_EQ(skv_par_get_all_ext(s, set, 0), 0);
    EXPECT_EQ(shown(*set), "a");
}

TEST_F(ParRequest, AsksForBothKindsOfResolution) {
    scanner.on("/cgi/get?1+settings", text_reply("dpi_mode: flexible [enum] fixed flexible\r\n"
                                                 "dpi: 350 [range] 50 600\r\nStatus: OK\r\n"));
    scanner.on("/cgi/get?1+dpi", {text_reply("dpi: 350 [range] 50 600\r\nStatus: OK\r\n"),
                                  text_reply("dpi: 300 [enum] 300 600\r\nStatus: OK\r\n")});
    // What it refuses is no reason to do without its settings.
    scanner.on("/cgi/set", {OK, OK, OK, text_reply("Status: ERROR 10: Invalid set\r\n")});
    EXPECT_EQ(skv_par_get_all(s, set, 1), 0);
    // To learn both kinds the mode is switched: flexible gives the range, fixed the enum. Then
    // mode and value are put back, the 350 included, because the reading in fixed mode found 300.
    EXPECT_EQ(scanner.targets(), (targets{"/cgi/get?1+settings", "/cgi/set?1+dpi_mode:flexible",
                                          "/cgi/get?1+dpi", "/cgi/set?1+dpi_mode:fixed", "/cgi/get?1+dpi",
                                          "/cgi/set?1+dpi_mode:flexible", "/cgi/set?1+dpi:350"}));
    EXPECT_EQ(skv_par_gen_str(set.get()), "dpi_mode:flexible+dpi:350");
    EXPECT_EQ(set->list[1]->typ, SKV_PAR_RANGE | SKV_PAR_ENUM);
    EXPECT_EQ(set->host, scanner.host());
}

// With the simulated scanner, and rules that ask and tell it something before anyone saw the set.
TEST(ParRequestSrv, ReadsSetsAndRefreshes) {
    skv_srv srv({"-dpi_mode"});
    temp_dir dir;
    // The lines before parameter_check act while the file is read. `bright` becomes 99 in the set
    // by way of the scanner: it is sent there and read back by the refresh.
    write_file(dir / "model.par-check", "if unknown { hide dpi }\n"
                                        "remove_enum fileformat pnm\n"
                                        "if colormode == truecolor { send bright 99 refresh bright\n"
                                        "set contr 98 emit contr, duplex }\n"
                                        "parameter_check\n"
                                        "if dpi_mode == fixed { active dpi enum } else { active dpi range }");
    auto session = skv_new_req();
    tvk_skv_t *s = session.get();
    skv_set_host(s, srv.host());
    s->par_check_file = dir / "model.par-check";
    ASSERT_EQ(skv_open(s), 0);
    std::shared_ptr<skv_par_t> set;
    ASSERT_EQ(skv_par_get_all_ext(s, set, 1), 0);
    ASSERT_TRUE(set->par_check);
    EXPECT_GT(set->list.size(), 100U);
    EXPECT_EQ(set->mode_active, 1U);
    EXPECT_EQ(skv_par_get_entry(set.get(), "colormode")->modes, 3U);
    EXPECT_EQ(skv_par_get_par(set.get(), "bright"), "99");
    EXPECT_EQ(skv_par_get_entry(set.get(), "dpi")->typ, SKV_PAR_RANGE | SKV_PAR_ENUM);
    EXPECT_EQ(skv_par_get_entry(set.get(), "dpi")->typ_active, SKV_PAR_ENUM);
    EXPECT_FALSE(skv_par_entry_enum_exist(skv_par_get_entry(set.get(), "fileformat"), "pnm"));

    // The update lets the rules see the new mode, and their else branch then activates the range
    // of dpi.
    skv_par_set_par(set.get(), "dpi_mode", "flexible");
    skv_par_do_update(set.get(), 1);
    skv_par_set_par(set.get(), "dpi", "333");
    EXPECT_EQ(skv_par_set(s, skv_par_gen_str(set.get())), 0);
    skv_set_side_id(s, 1);
    EXPECT_EQ(skv_par_set(s, "dpi:200"), 0); // its back has no settings of its own
    skv_set_side_id(s, 0);
    std::string values;
    EXPECT_EQ(skv_par_get_str_all(s, values), 0);
    EXPECT_EQ(skv_par_str_get_par(values, "contr"), "98");
    EXPECT_EQ(skv_par_str_get_par(values, "dpi"), "333");
    std::optional<std::string> line;
    EXPECT_EQ(skv_par_get(s, "duplex", line), 0);
    EXPECT_EQ(line, "duplex: off [enum] off on");
    EXPECT_EQ(skv_close(s), 0);
}

// It sends its file as it is, whatever it is asked for, and no status after it.
TEST(ParRequestSrv, ReadsTheParameterFileOfASimulatedScanner) {
    skv_srv srv({"-par_file", "./scanner.skv-par"});
    auto session = skv_new_req();
    tvk_skv_t *s = session.get();
    skv_set_host(s, srv.host());
    // Such files are written by "skv getpar".
    const std::string file = "00000001:docsize: a4p [enum] a4p a3p\r\n/* set-list: >x< */\r\n"
                             "dpi_mode: fixed [enum] fixed flexible\r\ndpi: 300 [enum] 300 600";
    // The last line counts with or without a line break. The number before docsize and the comment
    // line must not show up among the settings.
    for (const std::string end : {"\r\n", ""}) {
        write_file(srv.folder() / "scanner.skv-par", file + end);
        write_file(srv.folder() / "parameter.skv-par", file + end);
        ASSERT_EQ(skv_open(s), 0);
        std::shared_ptr<skv_par_t> set;
        // Here a list without a status is taken, although the scripted scanner's unfinished lists
        // above are an error. A change to one rule has to keep the other.
        EXPECT_EQ(skv_par_get_all_ext(s, set, 1), 0);
        EXPECT_EQ(shown(*set), "docsize(a4p a3p) dpi_mode(fixed flexible) dpi(300 600)");
        std::string values;
        for (const int side : {0, 1}) {
            skv_set_side_id(s, side);
            EXPECT_EQ(skv_par_get_str_all(s, values), 0);
            EXPECT_EQ(values, "docsize:a4p+dpi_mode:fixed+dpi:300");
        }
        skv_set_side_id(s, 0);
        std::optional<std::string> line;
        // As the server sends the whole file, the client has to pick out the dpi line itself.
        EXPECT_EQ(skv_par_get(s, "dpi", line), 0);
        EXPECT_EQ(line, "dpi: 300 [enum] 300 600");
        EXPECT_EQ(skv_close(s), 0);
    }
}

TEST_F(ParRequest, KeepsSettingsThatEndWithAWarning) {
    const std::string warning = "Status: WARNING 140: Lamp\r\n";
    scanner.on("/cgi/set", OK);
    scanner.on("/cgi/get", OK);
    scanner.on("/cgi/get?1+settings",
               {text_reply("dpi_mode: fixed [enum] fixed\r\ndpi: 300 [enum] 300\r\n" + warning),
                text_reply(warning), body_reply("application/json", "{}")});
    EXPECT_EQ(skv_par_get_all_ext(s, set, 1), SKV_ERR_WARN_SCANNER);
    EXPECT_EQ(skv_par_get_par(set.get(), "dpi"), "300");
    EXPECT_EQ(s->status_code, 140); // although other requests followed
    // The results follow the order of the scripted replies: the second has only the warning and
    // the third is no text. Neither gives a set, and the one from the call above is dropped.
    for (int result : {SKV_ERR_WARN_SCANNER, SKV_API_ERR_CT_TEXT_REQUIRED}) {
        EXPECT_EQ(skv_par_get_all_ext(s, set, 1), result);
        EXPECT_FALSE(set);
    }
}

TEST_F(ParRequest, OnlyScansAndTransfersWaitForASilentScanner) {
    using namespace std::chrono_literals;
    s->reply_limit = 20ms;
    for (std::string path :
         {"skvopen", "get", "set", "reset.cgi", "sendcmd", "chopt.cgi", "srv-chopt", "skvinfo"})
        scanner.on("/cgi/" + path,
                   scripted_reply{.bytes = "HTTP/1.0 200 OK\r\n\r\n", .end = scripted_reply::hold});
    std::string text;
    // The calls run in the order written, as the braces guarantee. skv_open comes last, with
    // `open` cleared first, so that it asks the scanner although the session stands.
    const int results[] = {skv_par_get_all_ext(s, set, 0),
                           skv_par_get_str_all(s, text),
                           skv_par_set_single(s, "a:1+b:2"),
                           skv_reset(s, "settings"),
                           skv_sendcmd(s, "x"),
                           skv_chopt(s, "x"),
                           skv_srv_chopt_raw(s, "a", "b"),
                           skv_info(s),
                           (s->open = 0, skv_open(s))};
    for (const int &result : results)
        EXPECT_EQ(result, SKV_API_ERR_TCPIP_READ_TIMEOUT) << "call " << &result - results;
    // A request may be recorded a little later than its call gives up, so the count is taken only
    // once all nine have arrived; a tenth would be a retry.
    ASSERT_TRUE(scanner.wait_for_requests(std::size(results)));
    EXPECT_EQ(scanner.targets().size(), std::size(results)); // none waited twice

    // 100 ms is five times the limit, yet these calls wait it out.
    for (const char *path : {"/cgi/scan", "/cgi/check", "/cgi/movedoc"})
        scanner.on(path, scripted_reply{.bytes = OK.bytes, .delay = 100ms});
    EXPECT_EQ(skv_scan(s), 0);
    EXPECT_EQ(skv_check_image(s), 0);
    EXPECT_EQ(skv_move_doc(s, 1), 0);
}
