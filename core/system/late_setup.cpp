// Meanwhile one function stands in the place of all operators that depend on a page setup.
#include "core/system/late_setup.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "core/graphics/gstate.h"
#include "core/halftone/halftone_state.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/shadow.h"
#include "core/pagedev/page_cycle.h"

namespace rip {
namespace {

// What goes without a page setup: the language itself and its files. An operator that is missing
// here costs memory, one that should not be here a wrong page: so would `save`, whose restore would
// take the page device away, and the marks with it.
// clang-format off
constexpr int kIndependent[] = {
    sys::abs, sys::add, sys::aload, sys::anchorsearch, sys::and_, sys::array, sys::astore,
    sys::atan, sys::begin, sys::bind, sys::bitshift, sys::bytesavailable, sys::ceiling, sys::clear,
    sys::cleardictstack, sys::cleartomark, sys::closefile, sys::copy, sys::cos, sys::count,
    sys::countdictstack, sys::countexecstack, sys::counttomark, sys::currentdict, sys::currentfile,
    sys::currentglobal, sys::currentobjectformat, sys::currentpacking, sys::currentshared,
    sys::cvi, sys::cvlit, sys::cvn, sys::cvr, sys::cvrs, sys::cvs, sys::cvx, sys::def,
    sys::definefont, sys::defineresource, sys::dict, sys::dictstack, sys::div, sys::dup,
    sys::eexec, sys::enableinterrupt, sys::end, sys::eq, sys::exch, sys::exec, sys::execstack,
    sys::executeonly, sys::exit, sys::exp, sys::file, sys::fileposition, sys::filter,
    sys::findresource, sys::floor, sys::flush, sys::flushfile, sys::for_, sys::forall, sys::gcheck,
    sys::ge, sys::get, sys::getinterval, sys::gt, sys::identmatrix, sys::idiv, sys::if_,
    sys::ifelse, sys::index, sys::internaldict, sys::invertmatrix, sys::known, sys::le,
    sys::leftangles, sys::leftbracket, sys::length, sys::ln, sys::load, sys::log, sys::loop,
    sys::lt, sys::mark, sys::matrix, sys::maxlength, sys::mod, sys::mul, sys::ne, sys::neg,
    sys::noaccess, sys::not_, sys::null, sys::or_, sys::packedarray, sys::peekreadstring, sys::pop,
    sys::print, sys::put, sys::putinterval, sys::quit, sys::rand, sys::rcheck, sys::read,
    sys::readhexstring, sys::readline, sys::readonly, sys::readstring, sys::realtime, sys::repeat,
    sys::resourcestatus, sys::restore, sys::rightangles, sys::rightbracket, sys::roll, sys::round,
    sys::rrand, sys::run, sys::scheck, sys::search, sys::setglobal, sys::setobjectformat,
    sys::setpacking, sys::setshared, sys::sin, sys::sqrt, sys::srand, sys::startjob, sys::status,
    sys::stop, sys::stopped, sys::store, sys::string, sys::sub, sys::superstop, sys::superstopped,
    sys::token, sys::truncate, sys::type, sys::undef, sys::undefinefont, sys::undefineresource,
    sys::usertime, sys::validatefont, sys::vmstatus, sys::wcheck, sys::where, sys::write,
    sys::writehexstring, sys::writestring, sys::xcheck, sys::xor_,
};
// clang-format on

// Loops go on through operators of their own, which are known by the names of others.
bool depends_on_setup(int number) {
  const operator_entry& entry = operator_table[number];
  // An entry counts only if it has a function and goes by the name of its own number. So `add`
  // gives false, being in the list, while `save` gives true and brings the page setup about.
  return entry.function && entry.name == system_name(number) &&
         !std::ranges::count(kIndependent, number);
}

using Functions = std::array<bool (*)(), sys::kCount>;
// Kept by operator number, and for each table apart, since the two may hold different functions
// for one number. An element means something only while its operator is replaced.
Functions in_table, built_in;  // what the function below stands for

// True while `set_up_first` stands in the tables.
bool awaited = false;

// Runs in place of the first operator that needs a page: ends the waiting, runs the page setup and
// then the operator that was called. With `100 200 moveto`, both numbers are put aside, the setup
// runs on empty stacks, the numbers come back and `moveto` finds them.
bool set_up_first() {
  // Tells which operator was called. The setup runs others, which would overwrite it.
  const ps_object due = current_object;
  // Must come before the setup, which uses such operators itself and would end up here again. It
  // also makes `due.op->function` below the operator's own function.
  forget_setup();
  // It has the stacks for itself.
  const int permanent = permanent_dictionaries();
  const std::vector<ps_object> operands(operand_stack.base, operand_stack.next);
  const std::vector<ps_object> dictionaries(dictionary_stack.base + permanent,
                                            dictionary_stack.next);
  clear_stacks_to(0, permanent);
  const VmMode local(false);
  const bool done = run_page_setup(true) && lay_ground();
  // When the run is being left altogether, nobody needs the stacks again. After any other error
  // they are put back, so that its handler finds what the program had there.
  if (!done && run_is_unwinding()) return false;
  // Kept over the clearing and pushing below, so that an error of the setup is still the one
  // reported.
  const PsError error = pending_error;
  // Whatever the setup has left would otherwise lie beneath the program's own operands and
  // dictionaries.
  clear_stacks_to(0, permanent);
  // The copies run from bottom to top, so pushing them in turn gives the old order.
  const bool put_back = std::ranges::all_of(dictionaries, dictstack_push) &&
                        std::ranges::all_of(operands, push_operand);
  pending_error = error;
  current_object = due;
  return done && put_back && due.op->function();
}

// A restore to the server's level itself leaves the waiting as it is; only one that goes below
// ends it. Never stops the restore.
bool follow_restore(int level) {
  if (level < kServerLevel) forget_setup();
  return true;
}

}  // namespace

bool late_setup_init() {
  forget_setup();
  register_restore_hook(follow_restore);
  return true;
}

// Hands `lasting` to the procedure `setupjob` as a boolean operand: true from `set_up_first`,
// false from `startjob`. Without serverdict or that procedure there is nothing to run, which
// counts as success.
bool run_page_setup(bool lasting) {
  const ps_object* server = systemdict_lookup(ps_name(cache_name("serverdict")));
  const bool has_server = server && server->is(PsType::dict);
  const ps_object* procedure =
      has_server ? dict_lookup(*server, ps_name(cache_name("setupjob"))) : nullptr;
  return !procedure || (push_boolean(lasting) && execute_object(*procedure, true));
}

// Called right behind a successful page setup. The graphics state is pushed last, so that it holds
// what the two steps before have made of it.
bool lay_ground() {
  clear_stacks_to(0, permanent_dictionaries());
  return note_setup_procedures() && halftone_lay_ground(*current_gstate) &&
         gstate_push(PushKind::save);
}

void await_setup() {
  // Without this a second call would store `set_up_first` as the function to put back, and calling
  // such an operator would never get to the real one.
  forget_setup();
  awaited = true;
  for (int number = 0; number < sys::kCount; ++number) {
    if (!depends_on_setup(number)) continue;
    in_table[number] = std::exchange(operator_table[number].function, set_up_first);
    built_in[number] = std::exchange(built_in_operators[number].function, set_up_first);
  }
}

// May be called at any time and more than once: when nothing is awaited it returns at once, so the
// stored functions are never put back twice.
void forget_setup() {
  if (!std::exchange(awaited, false)) return;
  for (int number = 0; number < sys::kCount; ++number) {
    // Passes over operators that were not replaced: what the arrays hold for them is empty or from
    // an earlier time.
    if (operator_table[number].function != set_up_first) continue;
    operator_table[number].function = in_table[number];
    built_in_operators[number].function = built_in[number];
  }
}

}  // namespace rip
