// The save around a job. The server loop makes it and restores it; `startjob` leaves it in the
// middle of the job's file, and what follows there is another job.
//
// Between jobs the server stands on no page. The page setup installs a device inside the save, and
// what it has made is the ground that the job stands on: a graphics state of the kind that `save`
// leaves, so that neither `grestoreall` nor a `grestore` too many gets below it.
#include "core/system/job_save.h"

#include <algorithm>
#include <utility>

#include "core/devices/files/running_files.h"
#include "core/devices/monitor_output.h"
#include "core/graphics/gstate.h"
#include "core/host_services.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/error_text.h"
#include "core/interp/execution_stack.h"
#include "core/interp/internal_operators.h"
#include "core/interp/job_timer.h"
#include "core/interp/low_memory.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/passwords.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/run.h"
#include "core/interp/save_restore.h"
#include "core/interp/syntax/document_pages.h"
#include "core/interp/syntax/joined_jobs.h"
#include "core/pagedev/page_cycle.h"
#include "core/pagedev/page_range.h"
#include "core/system/late_setup.h"

namespace rip {

bool job_is_running = false;

namespace {

bool program_is_running = false;  // the job's own, not what the server does around it
bool has_quit = false;            // within the server's save

// A job that has left the server's save may make others at the same level.
bool save_is_servers = false;

bool encapsulated() {
  return save_is_servers && vm->save_level > kServerLevel;
}

const ps_object* find(const ps_object& dict, std::string_view key, PsType type) {
  const ps_object* value = dict_lookup(dict, key);
  return value && value->is(type) ? value : nullptr;
}

bool is_marker(const ps_object& entry, uint16_t kind) {
  return entry.is(PsType::null) && entry.executable() && entry.length == kind;
}

// An operator that waits for its procedure can't be left behind.
bool inside_operator() {
  return std::any_of(execution_stack.base + 1, execution_stack.next,
                     [](const ps_object& entry) { return is_marker(entry, kRunMarker); });
}

// The procedures and loops that go with the job end here; files and stopped contexts go on.
void drop_newer_entries(int level) {
  for (ps_object* end = execution_stack.next; end > execution_stack.base + 1;) {
    const ps_object top = end[-1];
    bool walks_path = is_marker(top, kPathforallMarker);
    int count = walks_path ? 5 : top.is(PsType::continuation) ? std::max<int>(top.length, 1) : 1;
    ps_object* first = end - count;
    if (std::any_of(first, end,
                    [&](const ps_object& one) { return object_is_newer(one, level); })) {
      if (walks_path) pathforall_release(top);
      execution_stack.next = std::copy(end, execution_stack.next, first);
    }
    end = first;
  }
}

// They are no part of any save.
system_params_record params_before;

bool enter_save() {
  params_before = system_params;
  if (host_services.job_save_made) host_services.job_save_made();
  if (!op::save()) return false;
  pop_operands(1);
  save_is_servers = true;
  return true;
}

// Behind the restore of the job's save, or of those that a lasting job has left open. Of what such
// a job has made of the graphics state only the page device lasts: its keys hold where a page setup
// asks for nothing, as for the procedures of events.
bool forget_job() {
  if (std::exchange(save_is_servers, false)) {
    system_params = params_before;
    if (host_services.job_save_restored) host_services.job_save_restored();
  }
  gstate_record* servers = saved_gstate;
  if (servers->save_level < kServerLevel) return true;
  while (servers->next->save_level == kServerLevel) servers = servers->next;
  const ps_object device = current_gstate->page_device;
  if (!gstate_restore(*servers, RestoreHow::pop)) return false;
  current_gstate->page_device = device;
  return true;
}

bool leave_save() {
  RunningFiles files;
  files.lift(kServerLevel);
  drop_newer_entries(kServerLevel);
  const bool restored = restore_save(kServerLevel) && forget_job();
  return files.set_down() && restored;
}

bool end_pages() {
  return job_ended_by != PsError::none || end_last_page();
}

// The job's name has gone with its save. The server keeps it in a string, behind its length.
bool name_again() {
  const ps_object* server = find(systemdict, "serverdict", PsType::dict);
  const ps_object* status = find(systemdict, "statusdict", PsType::dict);
  const ps_object* kept = server ? find(*server, "keptname", PsType::string) : nullptr;
  if (!status || !kept || kept->length <= kept->string[0] || kept->string[0] == 0) return true;
  ps_object name = *kept;
  name.flags = vm_flags(name.global());  // or its place is saved again each time
  name.length = *name.string++;
  return dict_insert_name(*status, ps_name(system_name(sys::jobname)), name);
}

// ---------------------------------------------------------------- for the server loop

bool begin_job_save() {
  forget_next_job();
  forget_setup();
  leave_page_device();  // a set-up text may have installed one
  keep_last_reserve(true);
  job_ended_by = PsError::none;
  has_quit = false;
  return job_is_running = enter_save();
}

bool is_encapsulated() {
  return push_boolean(encapsulated());
}

bool ended_by_force = false;  // in its restore, so that nobody knows yet

// Takes back what the job has done, and what it has left open if it was not in that save. Meanwhile
// its page and its files end, which may run its procedures.
bool restore_job() {
  keep_last_reserve(false);
  leave_page_device();
  const bool in_time = job_ended_by == PsError::none;
  if (!in_time) job_timer_start(0);  // or it ends the restore of much memory, and is reported again
  const bool restored =
      (vm->save_level <= kServerLevel ||
       (in_time ? restore_save(kServerLevel) : restore_without_job(kServerLevel))) &&
      forget_job();
  job_is_running = !restored;
  ended_by_force = in_time && job_ended_by != PsError::none;
  return restored && (!ended_by_force || raise_error(job_ended_by));
}

// The same when that has failed; raises the error that is to be reported.
bool drop_job() {
  job_timer_start(0);
  clear_stacks_to(0, permanent_dictionaries());
  if (!restore_without_job(kServerLevel) || !forget_job()) return op::quit();
  job_is_running = false;
  if (!std::exchange(ended_by_force, false)) return true;
  current_object = ps_operator(sys::restore);
  return raise_error(job_ended_by);
}

// file - file: the job's program.
bool note_program() {
  if (operand_count() < 1 || !operand(0).is(PsType::file)) return raise_error(PsError::typecheck);
  operand(0).file->flags |= kFileOfJob;
  document_pages = DocumentPages(document_pages.document() + 1);
  program_is_running = true;
  note_job_file(operand(0).file);
  return true;
}

// file - language: of the printer that its job is for, and that the file has then been led into.
bool enter_job() {
  if (operand_count() < 1 || !operand(0).is(PsType::file)) return raise_error(PsError::typecheck);
  const std::string language = enter_document(operand(0).file);
  if (ordered_copies() > 1) {
    monitor_printf(
        "%%%%[ Warning: The job orders %d copies of its printer; here its page setup does that "
        "]%%%%\n",
        ordered_copies());
  }
  pop_operands(1);
  ps_object text;
  return make_string(language.data(), language.size(), text) && push_operand(text);
}

// file -: it stands at the end of one job, and others may follow.
bool note_other_jobs() {
  if (operand_count() < 1 || !operand(0).is(PsType::file)) return raise_error(PsError::typecheck);
  file_record* file = operand(0).file;
  int64_t end = 0;
  if (file->methods->position(file, &end)) {
    note_job_file(file);
    if (!file->methods->set_position(file, end)) return file->methods->last_error(file);
  }
  return pop_operands(1), true;
}

// Whoever places a picture takes showpage from it, and shows the page behind it.
bool ends_in_picture() {
  const ps_object* showpage = dict_stack_lookup(sys_name(sys::showpage));
  return !document_pages.has_shown() && showpage && showpage->length == 0 &&
         (showpage->is(PsType::array) || showpage->is(PsType::packed_array));
}

// Who prints a range of the pages doesn't read those behind it.
bool check_pages(bool are_missing, int culprit, const char* complaint) {
  if (page_range.finished() || !are_missing) return true;
  current_object = ps_operator(culprit);
  return raise_error_with_text(PsError::ioerror, complaint);
}

// Whether the program has left a dictionary or a save open.
bool has_left_open() {
  return vm->save_level > kJobLevel ||
         std::any_of(dictionary_stack.base, dictionary_stack.next,
                     [](const ps_object& dict) { return object_is_newer(dict, kServerLevel); });
}

// The job's file has run to its end.
bool check_end_of_file() {
  return check_pages(document_pages.have_lost_end(has_left_open()), sys::showpage,
                     "the file has lost its end");
}

bool check_end_by(int culprit) {
  // A picture on a page may have said it.
  return check_pages(document_pages.are_missing() || ends_in_picture(), culprit,
                     "there are more pages behind it");
}

bool check_quit() {
  return check_end_by(sys::quit);
}

// A job may end itself so, but a picture on its page may not.
bool check_stop() {
  if (has_quit) return check_quit();
  return !(ends_in_picture() || document_pages.is_in_document()) || check_end_by(sys::stop);
}

// - file: of the job that has ended, at the next one; null where there is none. Who interrupts a
// job means all that is in its file.
bool next_in_file() {
  if (job_ended_by == PsError::interrupt) forget_next_job();
  ps_object file;
  return open_next_job(file) && push_operand(file);
}

// - integer: which of those in its file the job is, from 1.
bool number_in_file() {
  return push_operand(ps_integer(job_in_file() + 1));
}

// - left bottom right top true, or false: the box of an EPS file.
bool document_box() {
  const auto box = document_pages.box();
  for (size_t i = 0; box && i < box->size(); ++i) {
    if (!push_real((*box)[i])) return false;
  }
  return push_boolean(box.has_value());
}

// - box count page count true, or false: the paper of any other document, or the box of its marks,
// and the largest page, where that has cut it.
bool cut_box() {
  const auto box = document_pages.cut_box();
  if (!box) return push_boolean(false);
  const auto [width, height] = document_pages.largest_page();
  for (const auto& [left, bottom, right, top] : {*box, {0, 0, width, height}}) {
    const bool is_paper = document_pages.names_paper();
    if (!is_paper && (!push_real(left) || !push_real(bottom))) return false;
    if (!push_real(right) || !push_real(top) || !push_operand(ps_integer(is_paper ? 2 : 4))) {
      return false;
    }
  }
  return push_boolean(true);
}

// Between the job and what the server does behind it. A job that has left its save may have locked
// the dictionaries that the server writes on.
bool leave_job() {
  program_is_running = false;
  forget_setup();
  for (const char* own : {"serverdict", "statusdict", "$error"}) {
    if (const ps_object* dict = find(systemdict, own, PsType::dict)) {
      dict->dict->header.set_access(kUnlimited);
    }
  }
  return return_to_page();
}

// Headers look for them before anything needs the rest of the page setup.
bool offer_spot_colours() {
  const ps_object* procedure = dict_lookup(internaldict, ps_name(cache_name("offeragain")));
  return !procedure || execute_object(*procedure, true);
}

// For files of the system's own that are read after the start.
bool guard_strings() {
  const ps_object file = find_current_file();
  file.file->flags |= kFileOfSystem;
  return true;
}

}  // namespace

bool job_save_init() {
  return late_setup_init() && define_internal_operator<begin_job_save>("beginjobsave") &&
         define_internal_operator<leave_job>("leavejob") &&
         define_internal_operator<is_encapsulated>("injobsave") &&
         define_internal_operator<note_program>("noteprogram") &&
         define_internal_operator<note_other_jobs>("noteotherjobs") &&
         define_internal_operator<enter_job>("enterjob") &&
         define_internal_operator<next_in_file>("nextinfile") &&
         define_internal_operator<number_in_file>("numberinfile") &&
         define_internal_operator<check_end_of_file>("checkendoffile") &&
         define_internal_operator<check_quit>("checkquit") &&
         define_internal_operator<check_stop>("checkstop") &&
         define_internal_operator<document_box>("documentbox") &&
         define_internal_operator<cut_box>("cutbox") &&
         define_internal_operator<guard_strings>("guardstrings") &&
         define_internal_operator<restore_job>("restorejob") &&
         define_internal_operator<drop_job>("dropjob") &&
         define_internal_operator<lay_ground>("layground") &&
         define_internal_operator<end_pages>("EndPage");
}

bool job_ends_alone() {
  has_quit = program_is_running && encapsulated();
  // What the server runs for the job, such as an error handler of its own, ends no more than that.
  if (!has_quit) return encapsulated();
  const ps_object* error = find(systemdict, "$error", PsType::dict);
  // An error that the job has dealt with is not why it ends.
  return error && dict_insert_name(*error, ps_name(cache_name("newerror")), ps_boolean(false));
}

void end_job_at_quit() {
  const ps_object* procedure = dict_lookup(internaldict, ps_name(cache_name("endatquit")));
  const bool in_time = job_is_running && job_ended_by == PsError::none;
  if (in_time && procedure && !execute_object(*procedure, true)) {
    pending_error = PsError::none;
  }
  leave_page_device();
}

bool op::startjob() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  const ps_object& password = operand(0);
  if (!operand(1).is(PsType::boolean) ||
      !(password.is(PsType::string) || password.is(PsType::integer))) {
    return raise_error(PsError::typecheck);
  }
  const bool lasting = operand(1).integer, inside = encapsulated();
  const int expected = inside ? kJobLevel : kServerLevel;
  if (vm->save_level != expected || !job_password_check(password) || inside_operator()) {
    pop_operands(2);
    return push_boolean(false);
  }
  clear_stacks_to(0, permanent_dictionaries());
  forget_setup();
  if (!end_pages()) return false;
  leave_page_device();
  if (!(inside ? leave_save() : forget_job())) return false;
  set_vm_mode(false);
  if (lasting && !gstate_push(PushKind::save)) return false;
  if (lasting && !offer_spot_colours()) return false;
  if (lasting) await_setup();
  // The job's page setup has gone with its save.
  const bool started =
      lasting ? name_again() : enter_save() && run_page_setup(false) && lay_ground();
  // The procedure that called may have gone, and what has run since has said otherwise.
  stay_in_procedure = false;
  return started && push_boolean(true);
}

}  // namespace rip
