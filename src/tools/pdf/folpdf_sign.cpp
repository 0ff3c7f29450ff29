/*
 * Has an outside Java program sign the finished PDF file, and reads the settings for that. The
 * configuration files come first, where they exist, and leave at most one signer active. To sign,
 * the command is built as a list of words, the program runs as a child, and its output is printed
 * afterwards with the password masked. An exit status of 0 is not enough: the result must also be
 * longer than the unsigned file, complete and not short of pages. The unsigned file is removed
 * whatever the outcome, the output after a failure.
 */
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/process/child.h"
#include "cfg/ktl_cfg.h"
#include "image/whole_file.h"
#include "tools/pdf/folpdf_run.h"

#include <csignal>
#include <cstdio>
#include <cstring>
#include <string_view>
#include <sys/stat.h>

namespace {

// Reads the settings of one signer; `group` and `prefix` are those of its keys.
bool read_signer(signer_t &signer, const std::string &group, const std::string &prefix) {
    // No configuration file is no error: the signer keeps the settings it already has.
    if (signer.par_file.empty() || !tvk_exists(signer.par_file))
        return true;
    auto cfg = ktl_cfg_open_read(signer.par_file);
    if (!cfg || cfg->error) {
        if (tvk_access(signer.par_file, R_OK) != 0)
            std::printf("folpdf: ERROR: no read access >%s<\n", signer.par_file.c_str());
        std::printf("folpdf: ERROR: open file >%s<\n", signer.par_file.c_str());
        return false;
    }
    ktl_cfg_handle_t root = &cfg->item;
    // For the first signer this gives PortableSigner.portable_signer. The bare key names the
    // program; the other settings add an ending to it, such as _file. Each field is assigned, so a
    // key that the file lacks does not keep its former value.
    std::string key = group + "." + prefix;
    signer.active = ktl_cfg_id_get_int(root, key + "_active", 0);
    signer.javaw_path = ktl_cfg_id_get_str(root, key + "_javaw_path", nullptr);
    signer.program = ktl_cfg_id_get_str(root, key, nullptr);
    signer.file = ktl_cfg_id_get_str(root, key + "_file", nullptr);
    signer.passwd = ktl_cfg_id_get_crypt(root, key + "_passwd", nullptr);
    return true;
}

void print_lines(const char *label, std::string_view text) {
    while (!text.empty()) {
        // The line break counts as part of the line. "ab\ncd" gives 3 and then 2: without a break,
        // find returns npos, the minimum is the last index, and adding 1 takes the whole rest. The
        // loop condition keeps size() - 1 from wrapping round.
        std::size_t length = std::min(text.find('\n'), text.size() - 1) + 1;
        std::printf("                 %s >%.*s<\n", label, static_cast<int>(length), text.data());
        text.remove_prefix(length);
    }
}

// Some programs repeat their command line.
std::string masked(std::string text, const std::string &secret) {
    constexpr std::string_view mask = "***";
    // The search goes on behind the mask, so a secret that is itself made of asterisks is not
    // found in it again. The secret must not be empty: an empty one would match everywhere and the
    // loop would not end.
    for (std::size_t at = 0; (at = text.find(secret, at)) != text.npos; at += mask.size())
        text.replace(at, secret.size(), mask);
    return text;
}

// `name` is how messages call the program. The word at `secret`, if it is not 0, is not printed.
bool run_signer(const char *name, const std::vector<std::string> &command, std::size_t secret) {
    // Word 0 is the program to start and is printed even when `secret` is 0, which stands for no
    // password.
    for (std::size_t i = 0; i < command.size(); i++)
        if (i == 0 || i != secret)
            std::printf("print_argv >%s<\n", command[i].c_str());
    std::string output, errors;
    // The two streams are kept apart and printed after the child has ended, so each gets its own
    // label.
    auto result = ktl::run_child(command, [&](std::string_view bytes, ktl::child_stream from) {
        ktl::keep_last_lines(from == ktl::child_stream::output ? output : errors, bytes);
    });
    // The index is tested first because masked() needs a secret that is not empty.
    print_lines("child_out_watch: ", secret ? masked(output, command[secret]) : output);
    print_lines("child_err_watch:", secret ? masked(errors, command[secret]) : errors);
    if (result.error)
        std::printf("folpdf: ERROR spawning %s\nfolpdf: gerror message %s\n", name,
                    std::strerror(result.error));
    else if (result.status != 0)
        std::printf("folpdf: ERROR %s(1)\n", name);
    return result.ok();
}

// A signature makes a document longer.
bool check_signed(const char *name, const std::string &unsigned_pdf, const std::string &outfile) {
    struct stat before {};
    struct stat after {};
    // The order matters: sizes can be compared only when both files are there. The page counts are
    // optional values: an unknown count of the output skips the test, and an unknown count of the
    // unsigned file makes the comparison false, so neither is reported as an error.
    if (!tvk_exists(outfile))
        std::printf("folpdf: ERROR %s(2) outfile does not exist\n", name);
    else if (tvk_stat(unsigned_pdf, before) != 0 || tvk_stat(outfile, after) != 0)
        std::printf("folpdf: ERROR stat tmpfile or outfile\n");
    else if (after.st_size <= before.st_size)
        std::printf("folpdf: ERROR outfile <= tmpfile\n");
    else if (const auto pages = pages_of_pdf(outfile), all = pages_of_pdf(unsigned_pdf);
             pages && *pages < all)
        std::printf("folpdf: ERROR %d of %d pages are signed\n", *pages, *all);
    else if (!is_whole_file(outfile))
        std::printf("folpdf: ERROR outfile is cut short\n");
    else
        return true;
    return false;
}

// The words of a command that starts one of the programs; its settings and the two paths are printed.
std::vector<std::string> start_words(const signer_t &signer, const char *const labels[3],
                                     const std::string &unsigned_pdf, const std::string &outfile) {
    std::string program = tvk_path_to_unix(signer.program), file = tvk_path_to_unix(signer.file),
                java = tvk_path_to_unix(signer.javaw_path);
    std::printf("%s%s\n%s%s\n%s%s\n", labels[0], program.c_str(), labels[1], java.c_str(), labels[2],
                file.c_str());
    std::printf("tmpfile:         %s\noutfile:         %s\n", unsigned_pdf.c_str(), outfile.c_str());
    // java comes first, so the callers' own words begin at index 3 and a password can never have
    // index 0.
    return {java.empty() ? "/usr/bin/java" : java, "-jar", program};
}

void add(std::vector<std::string> &command, std::initializer_list<std::string> words) {
    command.insert(command.end(), words);
}

bool sign_with_portable_signer(const signer_t &signer, const std::string &unsigned_pdf,
                               const std::string &outfile) {
    static constexpr const char *labels[] = {
        "portable_signer:            ", "portable_signer_javaw_path: ", "portable_signer_file:       "};
    auto command = start_words(signer, labels, unsigned_pdf, outfile);
    add(command, {"-n", "-t", unsigned_pdf, "-o", outfile, "-s", tvk_path_to_unix(signer.file)});
    if (!signer.passwd.empty())
        add(command, {"-p", signer.passwd});
    // The password, if there is one, was added last. The command then has 12 words and the
    // password is number 11. The result is looked at only after a run without error.
    return run_signer("portable signer", command, signer.passwd.empty() ? 0 : command.size() - 1)
           && check_signed("portable signer", unsigned_pdf, outfile);
}

bool sign_with_jsign_pdf(const signer_t &signer, const std::string &unsigned_pdf,
                         const std::string &outfile) {
    static constexpr const char *labels[] = {
        "jsign_pdf:            ", "jsign_pdf_javaw_path: ", "jsign_pdf_file:       "};
    auto command = start_words(signer, labels, unsigned_pdf, outfile);
    add(command, {unsigned_pdf, "-kst", "PKCS12", "-ksf", tvk_path_to_unix(signer.file)});
    if (!signer.passwd.empty())
        add(command, {"-ksp", signer.passwd});
    // Taken here, while the password is still the last word; the words added below would shift
    // what size() - 1 points to.
    std::size_t secret = signer.passwd.empty() ? 0 : command.size() - 1;
    if (auto folder = tvk_split_path(outfile); folder && !folder->empty())
        add(command, {"--out-directory", *folder});
    add(command, {"--out-suffix", ".", "--visible-signature"});
    // The suffix "." set above, followed by the ending, makes the name: page.tmp becomes
    // page.tmp..pdf. It is looked for beside the unsigned file, so that file has to lie in the
    // folder given as the output directory.
    std::string signed_pdf = unsigned_pdf + "..pdf";
    // Otherwise a leftover could be renamed below and be taken for the result of this run.
    tvk_unlink(signed_pdf); // of an earlier run
    if (!run_signer("jsign pdf", command, secret)) {
        tvk_unlink(signed_pdf);
        return false;
    }
    std::printf("folpdf: rename >%s< to >%s<\n", unsigned_pdf.c_str(), outfile.c_str());
    // This program chooses the name of its result itself, so the file gets its final name only
    // now, before the check that looks for it there.
    if (tvk_rename(signed_pdf, outfile) != 0) {
        std::printf("folpdf: ERROR rename\n");
        return false;
    }
    return check_signed("jsign pdf", unsigned_pdf, outfile);
}

} // namespace

bool folpdf_read_signers(folpdf_run_t &run) {
    if (!read_signer(run.portable_signer, "PortableSigner", "portable_signer")
        || !read_signer(run.jsign_pdf, "JSignPDF", "jsign_pdf"))
        return false;
    // When both are active, the second one wins and the document is signed once.
    if (run.jsign_pdf.active)
        run.portable_signer.active = 0;
    return true;
}

bool folpdf_sign(const folpdf_run_t &run, const std::string &unsigned_pdf) {
    std::string source = tvk_path_to_unix(unsigned_pdf), outfile = tvk_path_to_unix(run.outfile);
    tvk_unlink(outfile); // an older one must not pass for the new one
    // Whoever ends this program ends the signer too; then there are files to remove.
    std::signal(SIGTERM, SIG_IGN);
    // The choice rests on one flag alone, so the other signer runs even if neither is active;
    // whether to sign at all is for the caller to decide.
    bool is_signed = run.jsign_pdf.active ? sign_with_jsign_pdf(run.jsign_pdf, source, outfile)
                                          : sign_with_portable_signer(run.portable_signer, source, outfile);
    // Only now, since check_signed() still compares the output with it.
    tvk_unlink(source);
    if (!is_signed)
        tvk_unlink(outfile);
    return is_signed;
}
