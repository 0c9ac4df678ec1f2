// From thresholds to an order and a level map.
#include "core/halftone/threshold_screen.h"

#include <numeric>

#include "core/devices/files/file_record.h"
#include "core/halftone/form_store.h"
#include "core/halftone/threshold_sort.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// A closed file fails here, which sends threshold_screen_make to look the screen up by name.
bool is_readable_file(const ps_object& object) {
  return object.is(PsType::file) && file_is_live(object) && object.file->is_input();
}

// Position and remainder are added so that a stream already partly read still counts as whole: 100
// read and 156 left make 256. A negative remainder counts as nothing left.
bool holds_just(file_record* file, int64_t bytes) {
  int64_t position, rest;
  return (file->flags & kFileReusableStream) && file->methods->position(file, &position) &&
         file->methods->bytes_available(file, &rest) &&
         position + std::max<int64_t>(rest, 0) == bytes;
}

form_key key_of(const threshold_request& request, const screen_names& names) {
  form_key key;
  key.name = names.halftone_name;
  key.cell = request.cell();
  // The highest level equals the highest value that read_thresholds can produce, so each value is
  // a valid index into the level map.
  key.levels = key.map_length = request.wide ? 32767 : 255;
  key.extra_grays = request.extra_grays;
  if (key.extra_grays) {
    // The minimum is taken in 64 bits before narrowing, so a large cell cannot overflow the limit.
    key.limit_levels(
        int32_t(std::min<int64_t>(request.pixels(), system_params.ScreenLevels[0] - 1)));
  }
  return key;
}

// The bytes of either kind of source; negative at the end.
class ThresholdBytes {
 public:
  explicit ThresholdBytes(const ps_object& source) : source_(source) {}

  // A file may have been read before, so it goes back to its start; a string begins at taken_ = 0
  // anyway.
  bool rewind() const {
    if (!source_.is(PsType::file)) return true;
    file_record* file = source_.file;
    return (file_is_live(source_) && file->methods->set_position(file, 0)) ||
           raise_error(PsError::ioerror);
  }
  int next() {
    // Whether the file is live is asked for each byte. One that has closed meanwhile reads as its
    // end, which read_thresholds turns into an ioerror.
    if (source_.is(PsType::file)) return file_is_live(source_) ? file_getc(source_.file) : kFileEnd;
    // The cast keeps bytes above 127 positive; a plain char could make them negative and so look
    // like the end.
    return static_cast<uint8_t>(string_text(source_)[taken_++]);
  }

 private:
  ps_object source_;
  size_t taken_ = 0;
};

bool read_thresholds(const threshold_request& request, halftone_form& form, uint16_t* values) {
  ThresholdBytes bytes(request.thresholds);
  if (!bytes.rewind()) return false;
  size_t place = 0;
  // y runs on through the second rectangle, so its rows lie directly below the first and only the
  // row width changes.
  for (int32_t y = 0; y < request.height + request.height2; ++y) {
    if (poll_due() && !poll()) return false;
    for (int32_t x = 0; x < (y < request.height ? request.width : request.width2); ++x, ++place) {
      int high = bytes.next(), low = request.wide ? bytes.next() : 0;
      if (high < 0 || low < 0) return raise_error(PsError::ioerror);
      // Two bytes, high one first, lose their lowest bit to fit 15 bits: 128 and 1 give 16384, and
      // 255 and 255 give 32767.
      values[place] = static_cast<uint16_t>(request.wide ? high << 7 | low >> 1 : high);
      // The level map serves as a histogram for now, so its counts have to start at zero;
      // form_of_thresholds then turns them into sums.
      ++form.level_map[values[place]];
      form.xs()[place] = static_cast<uint16_t>(x);
      form.ys()[place] = static_cast<uint16_t>(y);
    }
  }
  return true;
}

form_ptr form_of_thresholds(const threshold_request& request, const form_key& key) {
  form_ptr form = halftone_form_create(key);
  if (!form) return nullptr;
  PoolArray<uint16_t> values = pool_array<uint16_t>(mm_pool_temp, form->pixels());
  if (!values || !read_thresholds(request, *form, values.get())) return nullptr;
  uint32_t* map = form->level_map.get();
  // After this, map[v] is the number of pixels whose threshold is at most v, which is also how
  // many lead the sorted order up to level v. Thresholds 0, 0, 3 and 5 give map[0] = 2, map[3] = 3
  // and map[5] = 4, before map[0] is cleared.
  std::partial_sum(map, map + key.map_length + 1, map);
  map[0] = 0;  // level 0 is full ink, whatever the thresholds are
  bool sorted = sort_u16_by_range({values.get(), form->pixels()}, form->xs(), form->ys(),
                                  static_cast<uint16_t>(key.map_length));
  return sorted ? form : nullptr;
}

form_ptr form_by_name(const form_key& key, const screen_names& names) {
  // The form files come first, and the store is asked only for a key with a name. If neither has
  // the form, the error is raised here, so callers just pass the null on.
  if (form_ptr form = form_file_load(key, names)) return halftone_form_register(form);
  form_ptr form = key.name.empty() ? nullptr : form_store_find(key);
  if (!form) raise_error(PsError::ioerror);
  return form;
}

}  // namespace

bool threshold_source_take(threshold_request& request) {
  ps_object& source = request.thresholds;
  if (!is_readable_file(source) || holds_just(source.file, request.bytes())) return true;
  // The new file is made in global VM if the old one was there, since a global object may not
  // refer to a local one.
  VmMode mode(source.global() || vm->global);
  int before = operand_count();
  ps_object no_end;
  // The operands go in the order that filter takes them. The first filter limits the source to the
  // bytes of the thresholds, and its result stays on the stack as the source of the second, which
  // makes it rereadable.
  bool taken = make_string(0, no_end) && push_operand(source) &&
               push_integer(static_cast<int32_t>(request.bytes())) && push_operand(no_end) &&
               push_operand(sys_name(sys::SubFileDecode)) && op::filter() &&
               push_operand(sys_name(sys::ReusableStreamDecode)) && op::filter();
  // The new file is fetched before the stack is cleared. The clearing also runs after a failure,
  // when filter may have left operands behind or the count may be lower than before.
  if (taken) source = operand(0);
  pop_operands(std::max(operand_count() - before, 0));
  return taken;
}

bool threshold_screen_make(const threshold_request& request, const screen_names& names,
                           made_screen& screen) {
  form_key key = key_of(request, names);
  if (request.thresholds.is(PsType::file) && !is_readable_file(request.thresholds)) {
    screen.form = form_by_name(key, names);
    return screen.form != nullptr;
  }
  form_ptr form = form_of_thresholds(request, key);
  if (!form) return false;
  screen.form = halftone_form_register(form);
  // When the register answers with a form other than the one just made, nothing is written to the
  // form files.
  if (screen.form == form) form_file_store(*form, {}, names);
  return true;
}

}  // namespace rip
