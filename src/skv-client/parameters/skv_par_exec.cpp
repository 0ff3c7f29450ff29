/*
 * Runs the compiled rule programs against a set's settings and prints them as listings.
 * skv_par_check_exec builds a machine for a single run, which steps through one section until halt
 * or an error. Conditions are worked out on a stack of operands and steer the jumps; other
 * instructions change a setting through act. Those that need the scanner go on to ask_scanner,
 * wrapped in wait_for so that a program with windows can run them its own way. The session is
 * opened at the first such request and closed again at the end if this run opened it.
 */
#include "base/core/format.h"
#include "base/core/log.h"
#include "skv-client/parameters/skv_par_check.h"

#include <string_view>
#include <vector>

namespace {

// Holds its own references to program and session, so both outlive the run even if the set lets go
// of them. The set itself is only referenced and must stay alive.
class machine {
public:
    machine(skv_par_t &set, std::shared_ptr<const skv_par_check_t> program)
        : set_(set), program_(std::move(program)), skv_(set.skv), was_open_(skv_->open) {}
    // A session that was open before the run belongs to the caller and stays open.
    ~machine() {
        if (!was_open_ && skv_->open)
            wait_for([this] { skv_close(skv_.get()); });
    }

    // pc is not checked against the program's length, so the paths through a section must end in
    // halt.
    int run(int which) {
        int end_of_statement = 0;
        for (int pc = program_->start[which];;) {
            if (__dbg_printf_on__)
                dbg_printf("%s\n", skv_par_check_print_entry(*program_, pc, &set_).c_str());
            const skv_par_check_entry_t &now = program_->prg[std::size_t(pc++)];
            // Looked up by name at each step, as no entry pointer is kept from one instruction to
            // the next.
            skv_par_entry_t *entry =
                now.set.empty() ? nullptr : skv_par_get_entry_ext(&set_, now.set, SKV_PAR_ALL_MODES);
            switch (now.instr) {
            case skv_par_instr::push:
                if (now.set.empty()) {
                    stack_.push_back({now.par, false});
                } else if (entry) {
                    // The text is a view into the setting's own value, so it must be used up
                    // before an instruction changes that setting. The flag lets a lone push
                    // followed by jmp_false ask whether the setting changed.
                    stack_.push_back({entry->par, entry->dirty != 0});
                } else { // a condition about a setting that is not there counts neither way
                    stack_.clear();
                    pc = end_of_statement;
                }
                break;
            case skv_par_instr::et:
            case skv_par_instr::ne:
            case skv_par_instr::andand:
            case skv_par_instr::oror:
                if (stack_.size() < 2)
                    return underflow();
                combine(now.instr);
                break;
            case skv_par_instr::jmp:
                pc = now.i_val;
                break;
            case skv_par_instr::jmp_false:
                if (stack_.empty())
                    return underflow();
                // The operand is popped whether or not the jump is taken, so no leftovers reach
                // the next condition.
                if (!stack_.back().truth)
                    pc = now.i_val;
                stack_.pop_back();
                break;
            case skv_par_instr::nop:
                // Must run before the pushes of its condition: a push of a missing setting jumps
                // to this place.
                end_of_statement = now.i_val;
                break;
            case skv_par_instr::parameter_check:
                break;
            case skv_par_instr::halt:
                return 0;
            default:
                // An instruction for a setting that is not in the set is skipped and does not
                // count as an error.
                if (int error = entry ? act(now, *entry) : 0)
                    return error;
            }
        }
    }

private:
    struct operand_t {
        std::string_view text;
        bool truth; // of a setting: whether it changed since the last update
    };

    int underflow() {
        LogPrint(1, "skv_par_check_exec: stack underflow > exit\n");
        return 1;
    }

    // The result replaces the left operand. For "Gray" ne "Color" the texts differ, so false is
    // compared with false and truth becomes true.
    void combine(skv_par_instr instr) {
        operand_t right = stack_.back();
        stack_.pop_back();
        operand_t &left = stack_.back();
        if (instr == skv_par_instr::andand)
            left.truth = left.truth && right.truth;
        else if (instr == skv_par_instr::oror)
            left.truth = left.truth || right.truth;
        else
            left.truth = (left.text == right.text) == (instr == skv_par_instr::et);
    }

    // 0, or why the session could not be opened; all else that goes wrong is in the log.
    int act(const skv_par_check_entry_t &now, skv_par_entry_t &entry) {
        switch (now.instr) {
        case skv_par_instr::show:
        case skv_par_instr::hide:
            skv_par_entry_set_visible(&entry, now.instr == skv_par_instr::show);
            break;
        case skv_par_instr::disable:
            skv_par_entry_disable_enum(&entry, now.par);
            break;
        case skv_par_instr::enable:
            skv_par_entry_enable_enum(&entry, now.par);
            break;
        case skv_par_instr::disable_all:
            skv_par_entry_disable_all_enum(&entry);
            break;
        case skv_par_instr::enable_all:
            skv_par_entry_enable_all_enum(&entry);
            break;
        case skv_par_instr::active:
            skv_par_entry_set_typ_active(&entry, unsigned(now.i_val));
            break;
        case skv_par_instr::set:
            skv_par_entry_set_par(&entry, now.par);
            break;
        case skv_par_instr::validate:
            skv_par_entry_validate(&entry, now.par);
            break;
        case skv_par_instr::remove_enum:
            skv_par_entry_remove_enum(&entry, now.par);
            break;
        case skv_par_instr::remove_enums_except:
            skv_par_entry_remove_enums_except(&entry, now.par);
            break;
        // Takes whatever has no case above. ask_scanner in turn treats all but refresh and send as
        // emit, so a new instruction needs its own case.
        default:
            int error = 0;
            // The request writes to `error` and uses `entry` by reference, so the wait must not
            // return while it can still run.
            return wait_for([&] { error = ask_scanner(now, entry); }) ? error : SKV_API_ERR_INTERUPTED;
        }
        return 0;
    }

    int ask_scanner(const skv_par_check_entry_t &now, skv_par_entry_t &entry) {
        // The session's open state decides, not the result: an error from skv_open with the
        // session open does not stop the request.
        if (int error = skv_open(skv_.get()); !skv_->open) {
            LogPrint(1, "skv_par_check_exec: exit open failed %s:%d\n", __FILE__, __LINE__);
            return error;
        }
        if (now.instr == skv_par_instr::refresh)
            skv_par_entry_refresh(&entry);
        else if (now.instr == skv_par_instr::send)
            skv_par_set_ext(skv_.get(), entry.set, now.par);
        else
            skv_par_entry_emit(&entry);
        return 0;
    }

    // Without a hook the requests run right here, on the calling thread, and cannot be given up.
    bool wait_for(const std::function<void()> &requests) {
        if (skv_par_check_wait)
            return skv_par_check_wait(*skv_, requests);
        requests();
        return true;
    }

    skv_par_t &set_;
    std::shared_ptr<const skv_par_check_t> program_;
    // Must stay declared before was_open_, whose initial value is read through it.
    std::shared_ptr<tvk_skv_t> skv_;
    int was_open_;
    std::vector<operand_t> stack_;
};

struct listing_t {
    const char *name;
    enum { nothing, setting, pair, number } shows = nothing;
};

// Indexed by the instruction's number, so a new instruction needs its row at the same place: jmp
// is number 14 in both.
constexpr listing_t listings[] = { // in the order of skv_par_instr
    {"push"},
    {"show", listing_t::setting},
    {"hide", listing_t::setting},
    {"disable", listing_t::pair},
    {"enable", listing_t::pair},
    {"disable_all", listing_t::setting},
    {"enable_all", listing_t::setting},
    {"active", listing_t::pair},
    {"set", listing_t::pair},
    {"validate", listing_t::pair},
    {"et"},
    {"ne"},
    {"andand"},
    {"oror"},
    {"jmp", listing_t::number},
    {"jmp_false", listing_t::number},
    {"refresh", listing_t::setting},
    {"send", listing_t::pair},
    {"emit", listing_t::setting},
    {"remove_enum", listing_t::pair},
    {"remove_enums_except", listing_t::pair},
    {"parameter_check"},
    {"nop"},
    {"halt"}};

} // namespace

// `which` indexes the program's start table unchecked and must be below SKV_PAR_CHECK_MAX_PRG.
int skv_par_check_exec(skv_par_t *set, int which, std::source_location at) {
    if (!set || !set->skv || !set->par_check) {
        LogPrint(1, "skv_par_check_exec: INFO(1) null ptr\n");
        return 0;
    }
    LogPrint(1, "skv_par_check_exec: entry %s:%d\n", at.file_name(), int(at.line()));
    // The machine is a temporary that ends with this statement, so a session it opened is closed
    // before the exit line is logged.
    int result = machine(*set, set->par_check).run(which);
    LogPrint(1, "skv_par_check_exec: exit %s:%d\n", at.file_name(), int(at.line()));
    return result;
}

std::string skv_par_check_print_entry(const skv_par_check_t &program, int pc, const skv_par_t *values) {
    const skv_par_check_entry_t &entry = program.prg[std::size_t(pc)];
    const listing_t &as = listings[int(entry.instr)];
    const skv_par_entry_t *setting = skv_par_get_entry_ext(values, entry.set, SKV_PAR_ALL_MODES);
    // An instruction without a literal shows the setting's present value, if the setting can be
    // found.
    std::string par = entry.par.empty() && setting ? setting->par : entry.par;
    std::string line = ktl::format("%4d - ", pc);
    // A push of the literal Gray at 12 prints "  12 - push        >Gray<"; a pushed setting shows
    // its value, not its name.
    if (entry.instr == skv_par_instr::push)
        return line + ktl::format("%-12s>%s<", as.name, par.c_str());
    switch (as.shows) {
    case listing_t::setting:
        return line + ktl::format("%-12s>%s<", as.name, entry.set.c_str());
    case listing_t::pair:
        return line + ktl::format("%-12s>%s:%s<", as.name, entry.set.c_str(), par.c_str());
    case listing_t::number:
        return line + ktl::format("%-12s %d", as.name, entry.i_val);
    default:
        return line + as.name;
    }
}
