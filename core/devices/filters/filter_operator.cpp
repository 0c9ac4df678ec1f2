// The operator that builds a filter over a file, a string or a procedure.
#include <utility>

#include "core/devices/files/file_lists.h"
#include "core/devices/filters/external_filter.h"
#include "core/devices/filters/filter.h"
#include "core/interp/call_guard.h"
#include "core/interp/held_objects.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"
#include "core/interp/vm.h"

namespace rip {

namespace {

constexpr int kCompressJpegHook = 1;  // where setmischooks keeps it

// A closed filter of the same save level is used again, unless another still reads the last of it;
// its generation tells the old file objects from the new one. Filters close in many ways, so they
// are gathered from time to time: the rarer, the more open ones the last search has met.
struct ClosedFilters {
  file_record* lists[2] = {};  // output and input
  size_t until_search = 0;
};
ClosedFilters closed_filters[kHighestLevel / 2 + 1][2];  // by save level and VM

bool may_be_reused(const file_record& file) {
  return file.is_filter() && !file.open() && file.users == 0 && !(file.flags & kFileBusy) &&
         file.save_level == vm->save_level && file.generation < kGenerationMask;
}

void gather(ClosedFilters& closed) {
  size_t others = 0;
  file_record** link = &file_lists[vm->global];
  while (*link && (*link)->save_level >= vm->save_level) {
    file_record* file = *link;
    if (!may_be_reused(*file)) {
      ++others;
      link = &file->next;
      continue;
    }
    *link = file->next;
    file->device = nullptr;  // nobody would tell it when that goes
    file->next = std::exchange(closed.lists[file->is_input()], file);
  }
  closed.until_search = others / 8;
}

file_record* take_closed_record(bool input) {
  ClosedFilters& closed = closed_filters[vm->save_level / 2][vm->global];
  file_record*& list = closed.lists[input];
  if (!list && closed.until_search-- == 0) gather(closed);
  return list ? std::exchange(list, list->next) : nullptr;
}

// Takes parameters and source from the operand stack; on failure the record keeps the error.
bool start_filter(file_record* file, int& consumed) {
  // A reusable stream reads its source now. A procedure there must neither free the record, which
  // is in no list yet, nor have it filed in the other VM.
  VmMode mode(vm->global);
  HeldObjects held;
  if (!held.hold(file_object(file, vm->global))) return set_filter_error(file, pending_error);
  if (!file->methods->init(file, nullptr, &consumed)) return false;
  if (operand_count() < consumed + 2) return set_filter_error(file, PsError::stackunderflow);
  if (file->flags & kFileReusableStream) return true;
  return filter_set_source(file, operand(consumed + 1)) || set_filter_error(file, pending_error);
}

}  // namespace

void forget_closed_filters(int level) {
  for (int above = (level + 2) / 2; above <= kHighestLevel / 2; ++above) {
    closed_filters[above][0] = closed_filters[above][1] = {};
  }
}

file_record* filter_record_make(std::string_view name, uint32_t flags,
                                const file_methods& methods) {
  file_record* file = take_closed_record(flags & kFileInput);
  uint16_t generation = 1;
  if (file) {
    generation = static_cast<uint16_t>(file->generation + 1);
    *file = file_record{};
  } else {
    file = file_record_new();
    if (!file) return nullptr;
  }
  file->name = name.data();
  file->name_length = static_cast<uint16_t>(name.size());
  file->flags = flags | kFileFilter | kFileOpen;
  file->methods = &methods;
  file->generation = generation;
  file->line_number = 1;
  file->stream_dict = ps_null();
  return file;
}

file_record* filter_record_alloc(const filter_table_entry& entry) {
  return filter_record_make(entry.name, entry.flags, *entry.methods);
}

void filter_record_publish(file_record* file) {
  file_record_link(file);
}

namespace op {

bool filter() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  const ps_object& name = operand(0);
  if (!name.is(PsType::name) && !name.is(PsType::string)) return raise_error(PsError::typecheck);
  std::string_view text = name.is(PsType::name) ? name.name->text() : string_text(name);

  // A job may want to know that it is about to get a compressed image.
  const ps_object compress_hook = vm->hooks.objects[kCompressJpegHook];
  if (text == "DCTDecode" && !compress_hook.is(PsType::null)) {
    if (!call_guarded(compress_hook)) return false;
  }

  filter_table_entry external;
  const filter_table_entry* entry = &external;
  PsError error = PsError::none;
  filter_channel* channel = external_filter_find(text, true, external, error);
  if (error != PsError::none) return raise_error(error);
  if (!channel) entry = filter_table_find(text);
  if (!entry) return raise_error(PsError::undefined);

  file_record* file = filter_record_alloc(*entry);
  if (!file) {
    external_filter_release(channel);
    return false;
  }
  file->device = channel;
  int consumed = 0;
  if (!start_filter(file, consumed)) {
    filter_record_publish(file);
    return file->methods->last_error(file);
  }
  filter_record_publish(file);
  pop_operands(consumed + 1);
  operand(0) = file_object(file, vm->global);
  return true;
}

}  // namespace op

}  // namespace rip
