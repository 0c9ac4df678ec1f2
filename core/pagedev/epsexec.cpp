// epsexec: runs the PostScript section of an EPS file that has a binary header and a preview.
#include <algorithm>
#include <optional>

#include "core/devices/files/file_record.h"
#include "core/interp/access.h"
#include "core/interp/dict.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/held_objects.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"

namespace rip {
namespace {

using Parameter = std::pair<sys::Number, ps_object>;

// Closed when it goes; what it reads from stays open.
class Filter {
 public:
  // A failure on the way here has already set the error that the caller must see, and closing may
  // set another, so the earlier one is put back.
  ~Filter() {
    const PsError error = pending_error;
    if (file.is(PsType::file)) static_cast<void>(file_close_object(file));
    pending_error = error;
  }

  // Calls the filter operator as a program would, with the source, the dictionary and the name on
  // the operand stack, and takes the file from the top. The dictionary is made for two entries,
  // the most that a call here passes.
  bool make_filter(std::string_view kind, const ps_object& source,
                   std::initializer_list<Parameter> parameters) {
    ps_object dict;
    name_record* name = cache_name(kind);
    if (!name || !dict_create(2, dict)) return false;
    for (const auto& [key, value] : parameters) {
      if (!dict_insert_name(dict, key, value)) return false;
    }
    const int before = operand_count();
    const bool made =
        push_operand(source) && push_operand(dict) && push_operand(ps_name(name)) && op::filter();
    if (made) file = operand(0);
    // A call that fails may leave some of its operands behind. What lies above the earlier depth
    // is counted and removed, and nothing is when the stack is no deeper than before.
    pop_operands(std::max(operand_count() - before, 0));
    return made && held_.hold(file);
  }

  ps_object file = ps_null();

 private:
  HeldObjects held_;
};

// Low byte first: the bytes C5 D0 D3 C6 give 0xC6D3D0C5. The end of the file within a word is an
// ioerror.
bool read_word(file_record* file, uint32_t& word) {
  word = 0;
  for (int shift = 0; shift < 32; shift += 8) {
    const int byte = file_getc(file);
    if (byte == kFileEnd) return raise_error(PsError::ioerror);
    word |= uint32_t(byte) << shift;
  }
  return true;
}

// Leaves the file at the section's start.
bool read_header(file_record* file, uint32_t& length) {
  constexpr uint32_t kMagic = 0xC6D3D0C5, kHeaderSize = 30;
  uint32_t magic, offset;
  if (!read_word(file, magic)) return false;
  if (magic != kMagic) return raise_error(PsError::undefined);
  if (!read_word(file, offset) || !read_word(file, length)) return false;
  // An offset below 30 would point into the header itself.
  if (offset < kHeaderSize) return raise_error(PsError::syntaxerror);
  // The length later becomes the integer EODCount, which is signed.
  if (length > INT32_MAX) return raise_error(PsError::limitcheck);
  return file->methods->set_position(file, offset) || raise_error(PsError::ioerror);
}

// With its showpage doing nothing, and one page at its end.
bool run_as_one_page(const ps_object& program) {
  const ps_object name = sys_name(sys::showpage);
  const ps_object* defined = userdict_lookup(name);
  // A copy, because the pointer leads to the entry that is about to be replaced.
  const std::optional<ps_object> before = defined ? std::optional(*defined) : std::nullopt;
  HeldObjects held;
  ps_object nothing;
  // The old value is held and the empty procedure made before userdict is touched, so a failure
  // here leaves showpage as it was.
  if ((before && !held.hold(*before)) || !make_array(0, nothing)) return false;
  nothing.set_executable(true);
  if (!dict_insert(userdict, name, nothing)) return false;
  const bool ran = execute_object(program, true);
  // The old definition comes back whether the program ran or failed, or is removed if there was
  // none. The program's error is kept over that.
  const PsError error = pending_error;
  if (!(before ? dict_insert_name(userdict, name, *before) : dict_remove(userdict, name, false))) {
    return false;
  }
  pending_error = error;
  // The operator is called directly, so a showpage that the program has defined for itself has no
  // say in it.
  return ran && op::showpage();
}

}  // namespace

bool op::epsexec() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  const ps_object source = operand(1);
  if (!source.is(PsType::file) || !operand(0).is(PsType::dict)) {
    return raise_error(PsError::typecheck);
  }
  if (!file_is_live(source) || !source.file->is_input() || (source.file->flags & kFileEof)) {
    return raise_error(PsError::ioerror);
  }
  if (!may_hold(vm->global, source)) return raise_error(PsError::invalidaccess);
  const ps_object* given;
  if (!dictmatch_key(operand(0), {sys::Encapsulated, {PsType::boolean}}, given)) return false;
  // Without the key the file counts as encapsulated, and no page is made here.
  const bool encapsulated = !given || given->integer;

  // Each reads from the one before it. They go in reverse order, so none loses its source while it
  // is still open.
  Filter whole, section, program;
  uint32_t length;
  ps_object no_marker;
  if (!whole.make_filter("ReusableStreamDecode", source,
                         {{sys::Intent, ps_integer(2)}, {sys::RealSource, source}}) ||
      !read_header(whole.file.file, length)) {
    return false;
  }
  // A count of 0 would mean all the rest.
  if (length == 0) return pop_operands(2), encapsulated || showpage();
  if (!make_string(0, no_marker) ||
      !section.make_filter(
          "SubFileDecode", whole.file,
          {{sys::EODCount, ps_integer(int32_t(length))}, {sys::EODString, no_marker}}) ||
      !program.make_filter("ReusableStreamDecode", section.file, {{sys::Intent, ps_integer(2)}})) {
    return false;
  }
  // Until here a failure leaves both operands in place. Now they go, so that the program finds the
  // stack as it was beneath them.
  pop_operands(2);
  program.file.set_executable(true);
  program.file.file->flags |= kFileOfJob;
  return encapsulated ? execute_object(program.file, true) : run_as_one_page(program.file);
}

}  // namespace rip
