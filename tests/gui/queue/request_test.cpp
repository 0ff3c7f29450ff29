/*
 * Checks what happens between the wish to finalize or delete a job and the ticket that puts it
 * into the queue. Each test prepares a job and its folders, registers handlers for the windows it
 * expects, sends the request and then looks at the result, the ticket and the disk. A handler has
 * to be registered before the request or the click that opens its window, since the request
 * returns only after the last answer. Requests to finalize return 0 when they go through, 6 when
 * they are cancelled or fail and 9 when the job should be edited. Tests that send several requests
 * withdraw each ticket, or the next request would only report that one exists.
 */
#include "queue_test.h"

#include "common/global_prop.h"
#include "finalize/answers.h"
#include "finalize/status.h"
#include "gui/queue/request.h"
#include "gui/signals/modes_check.h"
#include "test-share/share.h"

#include <filesystem>

namespace {

using namespace ktl::test;
namespace fs = std::filesystem;

struct Request : queue_test {
    // The 5 comes back in the flags of the ticket, which tells this request from those made with
    // 0.
    int finalize() { return tvk_finalize_job(top(), job.place.job_file, 5, false); }
    // The ticket that the last request left, which is then withdrawn.
    std::optional<finalize_ticket_t> take_ticket() {
        std::optional<finalize_ticket_t> ticket = finalize_read_ticket(job.id, finalize_marker::ticket);
        // Read first, as the marker is the ticket itself. Without a ticket the result is empty,
        // which is how tests see that nothing was queued.
        finalize_marker_remove(job.id, {finalize_marker::ticket});
        return ticket;
    }
    static void fill(const std::string &folder, const char *name = "earlier") {
        fs::create_directories(folder);
        write_file(folder + '/' + name, "");
    }
    // The next question has to offer exactly these answers, and gets the last one.
    static void expect_answers(const std::string &text, const std::vector<std::string> &offered) {
        // Everything is captured by copy, because the handler runs after this method has returned.
        // The answers are collected in the order of the list below, so the expected ones have to
        // be given in that order.
        when_shown("TvkAsk", [=](GtkWidget *box) {
            std::vector<std::string> answers;
            for (const char *answer :
                 {"Delete", "Overwrite", "Merge", "Create it", "Edit", "It has gone for good", "Cancel"})
                if (find(box, answer))
                    answers.push_back(answer);
            EXPECT_EQ(answers, offered);
            EXPECT_THAT(visible_texts(box), testing::HasSubstr(text));
            click(box, offered.back().c_str());
        });
    }
};

TEST_F(Request, ANewDestinationNeedsNoQuestionAndASecondRequestChangesNothing) {
    EXPECT_EQ(finalize(), 0);
    EXPECT_TRUE(fs::is_directory(job.destination));
    // The destination has files now, yet the second request must end at the existing ticket before
    // it asks about them.
    fill(job.destination);
    answer("TvkMsg", "INFO: finalize job exist", "Ok");
    EXPECT_EQ(tvk_finalize_marked_images(top(), job.place.job_file, 0, false), 0);
    finalize_ticket_t ticket = take_ticket().value();
    // The flags are still 5 and the selection is 0, so the request for marked pages has not
    // replaced the first one. A destination that was new is noted as merge.
    EXPECT_EQ(std::tuple(ticket.capture_path, ticket.flags, ticket.selection, ticket.merge),
              std::tuple(job.place.capture_path, 5, 0, 1));
}

TEST_F(Request, AnotherJobInTheQueueKeepsItsDestination) {
    scanned_job other(root.path(), 1);
    // The other job counts while it waits, runs or is paused, and also if it writes to a folder
    // below this destination. "book 2" only begins with the same letters and is another folder,
    // and a job that is ready writes no more.
    const std::tuple<finalize_marker, const char *, bool> cases[] = {
        {finalize_marker::ticket, "", true}, {finalize_marker::job, "", true},
        {finalize_marker::paused, "", true}, {finalize_marker::paused, "/volume 3", true},
        {finalize_marker::job, " 2", false}, // beside it
        {finalize_marker::ready, "", false}};
    for (auto [marker, below, asks] : cases) {
        other.definition.image_path = other.destination + below;
        other.save();
        other.submit();
        ASSERT_TRUE(finalize_marker_move(other.id, finalize_marker::ticket, marker));
        // Delete is not among the answers, as it would take the files of the other job as well.
        if (asks)
            expect_answers("write there too: book", {"Overwrite", "Merge", "Edit", "Cancel"});
        EXPECT_EQ(finalize(), asks ? 6 : 0) << int(marker) << below;
        take_ticket();
        finalize_marker_remove(other.id, {marker});
    }
}

TEST_F(Request, TheFolderOfAllBooksIsNeverEmptied) {
    fill(job.out + "/another book");
    fs::create_directory_symlink(job.out, root / "link");
    // The finalize path itself, the folder above it, a spelling with dots and a link to it: none
    // of them may offer Delete, since other books lie there.
    for (const std::string &path : {job.out, root.path(), job.out + "/book/..", root / "link"}) {
        job.definition.image_path = path;
        job.save();
        expect_answers(path, {"Overwrite", "Merge", "Edit", "Cancel"});
        EXPECT_EQ(finalize(), 6);
    }
}

TEST_F(Request, TellsWhatDeleteWouldRemove) {
    fill(job.destination);
    fill(job.destination + "/volume 3/plates");
    fill(job.destination + "/volume 4");
    // One file in each of the three folders. Only the first level is named, so plates counts for
    // its file but does not appear.
    answer("TvkAsk", "Delete removes all files in it: 3\nAlso those in its folders: volume 3, volume 4",
           "Cancel");
    EXPECT_EQ(finalize(), 6);

    // With one marked page of three, overwriting could replace a file of the whole book by one
    // with a single page, and the question has to say so.
    job.change_entry(2, [](img_list_entry_t &page) { page.uflags = IMG_UFLAG_MARKED; });
    for (auto request : {tvk_finalize_marked_images, tvk_finalize_marked_images_normal}) {
        answer("TvkAsk", "Only 1 of 3 pages are written, also into files that held the whole book.",
               "Cancel");
        EXPECT_EQ(request(top(), job.place.job_file, 0, false), 6);
    }
}

TEST_F(Request, AMissingFinalizePathIsMadeOnlyWithAYesOrForAJobThatStays) {
    fs::remove(job.out);
    expect_answers("The finalize path " + job.out + " is missing.", {"Create it", "Edit", "Cancel"});
    EXPECT_EQ(finalize(), 6);
    // Without questions a job that is deleted afterwards gets no new path: its pages would go
    // while its files might lie on the wrong disk. A job that stays can be finalized again, so its
    // path is made.
    global_prop.no_ask = 1;
    EXPECT_EQ(tvk_finalize_delete_job(top(), job.place.job_file, 0), 0);
    take_ticket();
    EXPECT_FALSE(fs::exists(job.out));
    EXPECT_EQ(finalize(), 0);
    take_ticket();
    EXPECT_TRUE(fs::exists(job.out));

    global_prop.no_ask = 0;
    // This works only on an empty folder and throws on any other.
    fs::remove(job.out);
    answer("TvkAsk", "Is its disk or network share connected?", "Create it");
    EXPECT_EQ(finalize(), 0);
    EXPECT_TRUE(fs::exists(job.destination));
}

// There is still a folder then.
TEST_F(Request, WhereAShareWasMountedABookGoesOnlyWithAYes) {
    share server;
    job.definition.image_path = server / "book";
    job.save();
    // Sent while the share is mounted, so that its mount point is known when it is gone.
    EXPECT_EQ(finalize(), 0);
    take_ticket();
    server.unmount();
    const std::string question = "Nothing is mounted at " + server.path() + " now.";
    // The empty folder of the mount point still exists, and files written there would land on the
    // local disk. That is why Create it is not offered.
    expect_answers(question, {"Edit", "It has gone for good", "Cancel"});
    EXPECT_EQ(finalize(), 6);
    global_prop.no_ask = 1;
    EXPECT_EQ(finalize(), 0) << "it waits in the queue";
    take_ticket();
    // The request was accepted without a question, but nothing may have been written into the bare
    // mount point.
    EXPECT_TRUE(fs::is_empty(server.path()));

    global_prop.no_ask = 0;
    when_shown("TvkAsk", [](GtkWidget *box) {
        keep_screenshot(box, "finalize-mount");
        real_click(find(box, "It has gone for good"));
    });
    for (int requests = 0; requests < 2; requests++) { // and no question about the second
        EXPECT_EQ(finalize(), 0);
        EXPECT_TRUE(take_ticket());
    }
    // After the operator's word the path is used like any other folder, now on the local disk.
    EXPECT_TRUE(fs::exists(server / "book"));
}

// Who creates a folder for one urgent book must not send the others to the disk of this computer.
TEST_F(Request, OnlyWhoKnowsThatAMountHasGoneForGoodTakesItOffTheList) {
    share server;
    const std::string books = server / "books", question = "Nothing is mounted at " + server.path() + " now.";
    job.set_value("finalize_path", books);
    job.definition.image_path = books + "/book";
    job.save();
    answer("TvkAsk", "The finalize path " + books + " is missing.", "Create it");
    // The first request creates the folder on the share, the second finds it and asks nothing.
    for (int requests = 0; requests < 2; requests++) {
        EXPECT_EQ(finalize(), 0);
        take_ticket();
    }
    server.unmount();
    // Edit is no statement about the mount, so the same question has to come again the second
    // time.
    for (int requests = 0; requests < 2; requests++) {
        answer("TvkAsk", question, "Edit");
        EXPECT_EQ(finalize(), 9);
    }
    when_shown("TvkAsk", [&](GtkWidget *box) {
        // The next question follows from the click, so its answer has to be registered first. With
        // the mount forgotten, the path is simply missing on the local disk.
        answer("TvkAsk", "The finalize path " + books + " is missing.", "Create it");
        click(box, "It has gone for good");
    });
    EXPECT_EQ(finalize(), 0);
    take_ticket();

    server.mount(); // for some files of books that lie beside it
    EXPECT_EQ(finalize(), 0);
    take_ticket();
    // The destination is now the folder above the mount point. It can be written without the
    // share, so the question also allows to finalize as it is.
    job.definition.image_path = fs::path(server.path()).parent_path();
    job.save();
    server.unmount();
    // If Finalize took the mount off the list, the second round would not see the question and its
    // handler would fail.
    for (const char *choice : {"Finalize", "It has gone for good"}) { // the first forgets nothing
        when_shown("TvkAsk", [&](GtkWidget *box) {
            EXPECT_THAT(visible_texts(box), testing::HasSubstr(question));
            answer("TvkAsk", "exist", "Merge");
            click(box, choice);
        });
        EXPECT_EQ(finalize(), 0);
        EXPECT_TRUE(take_ticket());
    }
}

TEST_F(Request, AServerThatWakesUpSlowlyIsWaitedForAsLongAsTheOperatorLikes) {
    const share disk;
    for (const std::string &folder : {job.destination, disk / "books/book"}) { // the first for its texts
        job.definition.image_path = folder;
        job.definition.text_files.on = true;
        job.definition.text_files.path = disk / "books/texts";
        job.save();
        // Made while the server still answers, or this call would have to wait for it itself.
        fs::create_directories(disk / "books");
        disk.behave("hang");
        answer("TvkEdit", "Waiting for the server of " + disk.path(), "Cancel");
        EXPECT_EQ(finalize(), 6);
        // No button is pressed: the window has to close and the request to go on as soon as the
        // server answers again.
        when_shown("TvkEdit", [&](GtkWidget *box) {
            keep_screenshot(box, "finalize-waiting");
            disk.behave("");
        });
        EXPECT_EQ(finalize(), 0);
        EXPECT_TRUE(take_ticket());
    }
}

TEST_F(Request, WhatAQuestionShowsStaysAsItIsUntilTheTicketNotesIt) {
    job.definition.text_files = {.on = true, .path = root / "texts"};
    // Log and texts share one folder, and a single question about it is enough.
    job.definition.trace_log = {.on = true, .path = root / "texts"};
    job.save();
    fill(job.destination);
    fill(root / "texts");
    when_shown("TvkAsk", [&](GtkWidget *box) {
        EXPECT_EQ(img_list_lock(job.place.capture_path)->error,
                  LOCK_ERR_LOCKED); // or a colleague could rename it
        // Comes after the question was put together, so it is not among the files that the
        // operator agreed to delete.
        fill(job.destination, "later");
        answer("TvkAsk", root / "texts", "Overwrite");
        click(box, "Delete");
    });
    EXPECT_EQ(finalize(), 0);
    const finalize_shown_t shown = take_ticket().value().shown;
    EXPECT_EQ(std::tuple(shown.images, shown.texts, shown.files),
              std::tuple(job.destination, root / "texts", 1));
    const std::int64_t later = finalize_change_time(job.destination + "/later");
    // Each moment must not lie before the change of the first file; the subtraction lets an equal
    // time pass. The moment for the images has to lie before that of the later file, so that the
    // two can be told apart when the ticket is worked off.
    for (std::int64_t moment : {shown.images_moment, shown.texts_moment, shown.trace_moment})
        EXPECT_TRUE(moment > finalize_change_time(job.destination + "/earlier") - 1 && moment);
    EXPECT_LT(shown.images_moment, later);
    EXPECT_EQ(names_in(root / "texts"), std::vector<std::string>{"earlier"}) << "it leaves nothing there";
}

TEST_F(Request, WhoLogsInDuringAQuestionStays) {
    fill(job.destination);
    modes_set_user("anna");
    when_shown("TvkAsk", [&](GtkWidget *box) {
        // The login changes while the request is waiting. It must not put back the user that it
        // found at its start.
        modes_set_user("bert");
        click(box, "Cancel");
    });
    EXPECT_EQ(finalize(), 6);
    EXPECT_EQ(std::string(modes_get_user()), "bert");
    // The user is global and would otherwise reach the tests that follow.
    modes_set_user("");
}

TEST_F(Request, TheOperatorDecidesAboutADestinationWithFiles) {
    fill(job.destination);
    // Each row gives the button, the result and the two marks in the ticket. Delete is only noted
    // there and removes nothing yet, so the question comes again in the next round with the same
    // files.
    const std::tuple<const char *, int, int, int> cases[] = {{"Delete", 0, 1, 0},
                                                             {"Overwrite", 0, 0, 0},
                                                             {"Merge", 0, 0, 1},
                                                             {"Edit", 9, 0, 0},
                                                             {"Cancel", 6, 0, 0}};
    for (auto [button, result, del_dst_dir, merge] : cases) {
        answer("TvkAsk", "Directory " + job.destination + " exist.", button);
        EXPECT_EQ(finalize(), result) << button;
        std::optional<finalize_ticket_t> ticket = take_ticket();
        ASSERT_EQ(ticket.has_value(), result == 0) << button;
        EXPECT_TRUE(!ticket || (ticket->del_dst_dir == del_dst_dir && ticket->merge == merge)) << button;
    }
    when_shown("TvkAsk", [](GtkWidget *box) {
        keep_screenshot(box, "finalize-destination");
        // Does what Return does, which is to press the focused button; the result of 6 shows that
        // this is Cancel.
        gtk_window_activate_focus(GTK_WINDOW(box));
    });
    EXPECT_EQ(finalize(), 6) << "a hasty Return must not delete";

    // A request that already says merge, or delete with true as its last argument, needs no
    // question about the files.
    EXPECT_EQ(tvk_finalize_job_merge(top(), job.place.job_file, 0, false), 0);
    EXPECT_EQ(take_ticket().value().merge, 1);
    EXPECT_EQ(tvk_finalize_job(top(), job.place.job_file, 0, true), 0);
    EXPECT_EQ(take_ticket().value().del_dst_dir, 1);
}

TEST_F(Request, AsksAboutTheTraceLogAndTheTexts) {
    job.definition.trace_log = {.on = true, .path = root / "index"};
    job.definition.text_files = {.on = true, .path = root / "texts"};
    job.save();
    fill(root / "index", "book.idx");
    fill(job.destination);
    // Unlike the destination, an old trace log is removed by the request itself, but only when all
    // questions are answered. Delete followed by Cancel leaves it in place; Delete followed by
    // Overwrite removes it.
    for (const char *then : {"Cancel", "Overwrite"}) { // only the answer to the last question counts
        when_shown("TvkAsk", [=](GtkWidget *box) {
            EXPECT_THAT(visible_texts(box), testing::HasSubstr("/index/book.idx exist"));
            answer("TvkAsk", "Directory", then);
            click(box, "Delete");
        });
        EXPECT_EQ(finalize(), *then == 'C' ? 6 : 0);
        EXPECT_EQ(fs::exists(root / "index/book.idx"), *then == 'C');
    }
    take_ticket();
    fs::remove_all(job.destination);

    fill(root / "texts");
    expect_answers(root / "texts", {"Overwrite", "Merge", "Edit", "Cancel"});
    EXPECT_EQ(finalize(), 6);
    // Without an answer for images the destination holds no files and only the texts are asked
    // about. Those rows have to come first, because later ones fill the destination for good.
    // Images that need no question count as merged, so Overwrite for the texts alone gives
    // FINALIZE_MERGE_IMAGES. Overwrite for both gives 0.
    const std::tuple<const char *, const char *, int, int> cases[] = {
        {nullptr, "Overwrite", FINALIZE_MERGE_IMAGES, 0},
        {nullptr, "Merge", FINALIZE_MERGE_ALL, 0},
        {"Overwrite", "Overwrite", 0, 0},
        {"Overwrite", "Merge", FINALIZE_MERGE_TEXTS, 0},
        {"Delete", "Merge", FINALIZE_MERGE_TEXTS, 1}};
    for (auto [images, texts, merge, del_dst_dir] : cases) {
        auto about_texts = [&] { answer("TvkAsk", root / "texts", texts); };
        if (images) {
            fill(job.destination);
            // The comma keeps the order: the handler for the second question, then the click that
            // opens it.
            when_shown("TvkAsk", [&](GtkWidget *box) { about_texts(), click(box, images); });
        } else {
            about_texts();
        }
        EXPECT_EQ(finalize(), 0);
        finalize_ticket_t ticket = take_ticket().value();
        EXPECT_EQ(std::pair(ticket.merge, ticket.del_dst_dir), std::pair(merge, del_dst_dir)) << texts;
    }
}

TEST_F(Request, AsksAboutTextsInAFolderOfTheirOwnHoweverThatIsSpelt) {
    const share server("", {"-ignore-case"});
    // On the local disk Books and books are two folders. On a share that ignores case they are
    // one, and so are a folder and a link to it. One folder gets one question, whose answer holds
    // for both.
    const std::tuple<std::string, const char *, bool> cases[] = {
        {job.out, "Books", true}, {server.path(), "Books", false}, {job.out, "link", false}};
    // Points to nothing until the loop has filled books, which it does before it uses the link.
    fs::create_directory_symlink("books", job.out + "/link");
    for (const auto &[out, texts, asks] : cases) {
        job.definition.image_path = out + "/books";
        job.definition.text_files = {.on = true, .path = out + '/' + texts};
        job.save();
        fill(job.definition.image_path);
        fill(job.definition.text_files.path);
        when_shown("TvkAsk", [&](GtkWidget *box) {
            if (asks)
                answer("TvkAsk", job.definition.text_files.path, "Merge");
            click(box, "Overwrite");
        });
        EXPECT_EQ(finalize(), 0);
        EXPECT_EQ(take_ticket().value().merge, asks ? FINALIZE_MERGE_TEXTS : 0) << out << texts;
    }
}

TEST_F(Request, AJobWithoutAnyOutputIsRefused) {
    job.use_formats({});
    answer("TvkMsg", "No output format is switched on. No file would be written.", "Ok");
    EXPECT_EQ(finalize(), 9);
    // Texts alone are enough to finalize, and so is a batch command without any format, as the
    // last request shows.
    job.definition.text_files = {.on = true};
    job.save();
    EXPECT_EQ(finalize(), 0);
    take_ticket();
    job.definition.text_files = {};
    job.save();
    write_file(job.dir + "/ktl-finalize",
               "version=0\ngroup Finalize {\n string FinalizeBatch \"/bin/true\"\n}\n");
    EXPECT_EQ(finalize(), 0);
}

TEST_F(Request, AJobThatSignsShowsItsSettingsAndKeepsThePasswordPrivate) {
    std::string file = job.dir + "/jsign-pdf";
    write_file(file, "version=0\ngroup JSignPDF {\n int jsign_pdf_active 1\n}\n");
    answer("TvkDialog", "Signer passwort", "Cancel");
    EXPECT_EQ(finalize(), 6);
    // Cancelling the settings of the signature cancels the request, too.
    EXPECT_FALSE(take_ticket());

    when_shown("TvkDialog", [](GtkWidget *dialog) {
        // The fourth entry of the dialog. It hides what is typed and has the focus, so that the
        // operator can begin at once.
        GtkEntry *password = GTK_ENTRY(widgets_of(dialog, GTK_TYPE_ENTRY).at(3));
        EXPECT_FALSE(gtk_entry_get_visibility(password));
        EXPECT_TRUE(gtk_widget_is_focus(GTK_WIDGET(password)));
        gtk_entry_set_text(password, "open sesame");
        keep_screenshot(dialog, "finalize-signing");
        click(dialog, "Ok");
    });
    EXPECT_EQ(finalize(), 0);
    // The password can be read back with the decrypting call, while the file does not contain it
    // as plain text and only its owner may read or write it.
    EXPECT_EQ(ktl_cfg_id_get_crypt(&ktl_cfg_open_read(file)->item, "JSignPDF.jsign_pdf_passwd", ""),
              "open sesame");
    EXPECT_THAT(read_file(file), testing::Not(testing::HasSubstr("sesame")));
    EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
    take_ticket();

    write_file(file, "group {"); // as it looks to an account that may not read it
    answer("TvkMsg", "cannot be read. The account that typed the password", "Ok");
    EXPECT_EQ(finalize(), 6);
}

TEST_F(Request, TellsWhatIsWrongWithAJob) {
    // The damages add up, as none is repaired, and each one has to be reported before those that
    // came earlier in the table. The broken number script, for example, is found while the path is
    // still "/". So the order of the rows matters.
    const std::tuple<std::function<void()>, const char *, int> cases[] = {
        {[&] { write_file(job.destination, "no folder"); }, "Error create image path /dev/shm/", 6},
        {[&] { job.definition.image_path = "/", job.save(); }, "ERROR: Invalid path /", 9},
        {[&] { write_file(job.dir + "/num-script", "function {"); }, "Error init name script", 6},
        {[&] { write_file(job.place.job_file, ""); }, "Error get JOB_PATH", 6},
        {[&] { fs::remove(job.place.job_file); }, "Error open job file", 6}};
    for (const auto &[damage, text, result] : cases) {
        damage();
        answer("TvkMsg", text, "Ok");
        EXPECT_EQ(finalize(), result) << text;
        // A request that failed must leave nothing in the queue.
        EXPECT_EQ(finalize_active(job.id), 0);
    }
}

TEST_F(Request, AHastyReturnDeletesOnlyAFinalizedJob) {
    KTL_ENV->home = root.path(); // it holds the pages
    auto press_return = [](GtkWidget *box) {
        EXPECT_THAT(visible_texts(box), testing::HasSubstr("Delete job? Y/N\nbook, pages: 3"));
        keep_screenshot(box, "delete-job");
        gtk_window_activate_focus(GTK_WINDOW(box));
    };
    when_shown("TvkYesNo", press_return);
    // The job was not finalized, so Return means No, which is 1 here.
    EXPECT_EQ(tvk_delete_job(top(), job.place.job_file), 1);
    job.submit();
    // Marked as finalized, its pages can go, and now the same key means Yes.
    ASSERT_TRUE(finalize_marker_move(job.id, finalize_marker::ticket, finalize_marker::ready));
    when_shown("TvkYesNo", press_return);
    EXPECT_EQ(tvk_delete_job(top(), job.place.job_file), 0);
}

// A home that was copied for a trial works on them, too.
TEST_F(Request, PagesOutsideTheHomeAreNamedAndOutlastAHastyReturn) {
    // Finalized, so that only the place of the pages can be the reason for the focus on No.
    write_file(finalize_marker_path(job.id, finalize_marker::ready), "");
    for (auto request :
         {+[](GtkWidget *parent, cstr file) { return tvk_delete_job(parent, file); },
          +[](GtkWidget *parent, cstr file) { return tvk_finalize_delete_job(parent, file, 0); }}) {
        when_shown("TvkYesNo", [&](GtkWidget *box) {
            EXPECT_THAT(visible_texts(box), testing::HasSubstr("pages: 3 in " + job.place.capture_path));
            EXPECT_EQ(gtk_window_get_focus(GTK_WINDOW(box)), find(box, "No"));
            click(box, "No");
        });
        // Not compared with one number, because the two requests return different ones for No: 1
        // and 6.
        EXPECT_NE(request(top(), job.place.job_file), 0);
    }
}

TEST_F(Request, DeletingNeedsAYes) {
    answer("TvkYesNo", "Finalize and delete job? Y/N", "No");
    EXPECT_EQ(tvk_finalize_delete_job(top(), job.place.job_file, 0), 6);
    answer("TvkYesNo", "Delete job? Y/N", "No");
    EXPECT_EQ(tvk_delete_job(top(), job.place.job_file), 1);
    EXPECT_FALSE(take_ticket());
    answer("TvkYesNo", "Delete job? Y/N", "Yes");
    EXPECT_EQ(tvk_delete_job(top(), job.place.job_file), 0);
    // Deleting goes through the queue as well; the ticket tells whether the job is finalized
    // before.
    EXPECT_EQ(take_ticket().value().delete_job, FINALIZE_ONLY_DELETE);
    global_prop.no_ask = 1;
    EXPECT_EQ(tvk_finalize_delete_job(top(), job.place.job_file, 0), 0);
    EXPECT_EQ(take_ticket().value().delete_job, FINALIZE_THEN_DELETE);
}

// Or a page that a colleague scans meanwhile would go with those that the question counted.
TEST_F(Request, AQuestionAboutDeletingKeepsOthersOutUntilItsAnswer) {
    // Tries to take the lock and lets it go at the end of the expression, so that asking does not
    // block anything itself.
    auto is_free = [&] { return img_list_lock(job.place.capture_path)->error != LOCK_ERR_LOCKED; };
    for (auto request :
         {+[](GtkWidget *parent, cstr file) { return tvk_delete_job(parent, file); },
          +[](GtkWidget *parent, cstr file) { return tvk_delete_jobs(parent, {file.str()}); },
          +[](GtkWidget *parent, cstr file) { return tvk_finalize_delete_job(parent, file, 0); }}) {
        when_shown("TvkYesNo", [&](GtkWidget *box) {
            EXPECT_FALSE(is_free());
            click(box, "Yes");
        });
        EXPECT_EQ(request(top(), job.place.job_file), 0);
        // The lock must end with the request, or whatever works off the ticket could not open the
        // job.
        EXPECT_TRUE(is_free());
        EXPECT_TRUE(take_ticket());

        // Held until the end of this round. The request has to stop at the message, before it asks
        // anything.
        auto colleague = img_list_lock(job.place.capture_path);
        answer("TvkMsg", "open in another program", "Ok"); // and no question
        EXPECT_EQ(request(top(), job.place.job_file), 6);
        EXPECT_FALSE(take_ticket());
    }
}

TEST_F(Request, ADiskThatComesOrGoesDuringTheQuestionDoesNotChangeWhatWasAgreed) {
    const std::string file = job.place.job_file, off = job.place.capture_path + ".off", kept = file + ".kept";
    fs::copy(file, kept);
    // In the first round the pages are away when the question appears, which then says that they
    // stay. Their return must not get them deleted: no ticket is left and only the job file goes.
    // In the second round they are there and vanish after the question, so the agreed deletion is
    // queued and the job file stays.
    for (const bool comes : {true, false}) {
        if (comes)
            fs::rename(job.place.capture_path, off);
        when_shown("TvkYesNo", [&](GtkWidget *box) {
            EXPECT_EQ(visible_texts(box).find("they stay there") != std::string::npos, comes);
            comes ? fs::rename(off, job.place.capture_path) : fs::rename(job.place.capture_path, off);
            click(box, "Yes");
        });
        EXPECT_EQ(tvk_delete_job(top(), file), 0);
        EXPECT_NE(take_ticket().has_value(), comes);
        EXPECT_NE(fs::exists(file), comes);
        // The first round removed the job file, and the next one needs it.
        fs::copy(kept, file, fs::copy_options::overwrite_existing);
    }
}

TEST_F(Request, AJobWhosePagesAColleagueFindsDuringTheQuestionStaysInTheList) {
    fs::rename(job.place.capture_path, job.place.capture_path + ".off");
    const std::string found = root / "server/" + job.id;
    when_shown("TvkYesNo", [&](GtkWidget *box) {
        // Somebody else gives the job a new capture path while the question is open. The Yes was
        // meant for a job without pages, so it no longer holds and the new path has to survive.
        EXPECT_EQ(tvk_job_write_ktl_job(found, job.place.job_file), 0);
        answer("TvkMsg", "stays: its pages have been found in " + found, "Ok");
        click(box, "Yes");
    });
    EXPECT_EQ(tvk_delete_job(top(), job.place.job_file), 6);
    EXPECT_EQ(ktl::job_capture_path(job.place.job_file), found);
}

TEST_F(Request, AJobIsNotDeletedWithoutOutputOrWhileItIsOpen) {
    job.use_formats({});
    // The Yes is not enough: without a format nothing would be written before the pages are
    // deleted, so the request ends with 9.
    answer("TvkYesNo", "Finalize and delete job? Y/N", "Yes");
    answer("TvkMsg", "No output format is switched on", "Ok");
    EXPECT_EQ(tvk_finalize_delete_job(top(), job.place.job_file, 0), 9);
    {
        // The braces end this lock, after which the same call succeeds.
        std::unique_ptr<tvk_lock_t> other_program = img_list_lock(job.place.capture_path);
        answer("TvkMsg", "open in another program", "Ok");
        EXPECT_EQ(tvk_delete_job2(top(), job.place.job_file), 6);
    }
    EXPECT_FALSE(take_ticket());
    EXPECT_EQ(tvk_delete_job2(top(), job.place.job_file), 0);
}

TEST_F(Request, WithoutTheRightNothingIsQueued) {
    modes_enable_user_management(true);
    modes_init();
    modes_set_enable_modes(true);
    modes_set_mode(0);
    // Switching the questions off must not get round the check of the right.
    global_prop.no_ask = 1;
    answer("TvkMsg", "Finalize and Delete job is disabled", "Ok");
    EXPECT_EQ(tvk_finalize_delete_job(top(), job.place.job_file, 0), 1);
    EXPECT_EQ(finalize_active(job.id), 0);
    // User management is global, too, and is switched off again for the tests that follow.
    modes_enable_user_management(false);
    modes_deinit();
}

} // namespace
