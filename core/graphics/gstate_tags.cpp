// Declaring tags, and writing and reading their fields.
#include "core/graphics/gstate_tags.h"

#include <algorithm>

#include "core/dl/clip_states.h"
#include "core/dl/display_list.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/dict.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "memory/growing_array.h"

namespace rip {
namespace {

// Lays out the bit fields that a job declares in a dictionary of sets, and reads and writes their
// values in the current graphics state. setgstatetagdict turns the declaration into a layout and
// gives the state a record of zeroed words; setgstatetag and currentgstatetag look a field up by
// set and name and move its bits one at a time. States share records and records share layouts,
// both by reference count, so a shared record is copied before it is written. The form used by the
// display list is made on demand and kept until the page or a value changes.
constexpr int64_t kMostWords = 65535;
// In bits: a string of 65535 bytes.
constexpr int32_t kWidestString = 8 * 65535;

// Bit 0 is the highest of the first word.
struct tag_field {
  const name_record* set;
  const name_record* name;
  // Counted from the first word of the layout, not of the set: bit 4 of a set that begins at word
  // 2 is 68.
  uint32_t start;
  uint32_t width;
  bool is_string;
};

// Sets with a type come first. The names live as long as the declaration does.
struct tag_layout {
  // The number of gstate_tags records that use the layout; it is 0 while the layout is being
  // built.
  uint32_t references = 0;
  ps_object declaration = ps_null();
  // During the build this is also the word at which the next set begins.
  int64_t words = 0;
  dl_tags::TypedSets typed = {};
  GrowingArray<tag_field, 4> fields{mm_pool_temp};
};

}  // namespace

struct gstate_tags {
  uint32_t references = 1;
  tag_layout* layout = nullptr;
  PoolArray<uint32_t> words = {};
  // Valid while page_generation matches the page; null when it has to be made again.
  const dl_tags* on_page = nullptr;
  uint32_t page_generation = 0;
};

namespace {

// ---------------------------------------------------------------- declarations

bool check_entry(const ps_object& name, const ps_object& dict) {
  if (!name.is(PsType::name) || !dict.is(PsType::dict)) return raise_error(PsError::typecheck);
  return readable(dict) || raise_error(PsError::invalidaccess);
}

bool add_field(tag_layout& layout, const ps_object& set, int32_t set_width, const ps_object& name,
               const ps_object& dict) {
  constexpr DictKey kKeys[] = {{sys::Start, {PsType::integer}, kRequired},
                               {sys::Width, {PsType::integer}, kRequired},
                               {sys::Type, {PsType::name}, kRequired}};
  const ps_object* values[std::size(kKeys)];
  if (!check_entry(name, dict) || !dictmatch(dict, kKeys, values)) return false;
  // 64 bits wide, so that start + width can't overflow before it is compared with the set.
  const int64_t start = values[0]->integer, width = values[1]->integer;
  const bool is_string = is_sys_name(*values[2], sys::stringtype);
  if ((!is_string && !is_sys_name(*values[2], sys::integertype)) || start < 0 || width < 1 ||
      width > (is_string ? kWidestString : 32) || start + width > set_width) {
    return raise_error(PsError::rangecheck);
  }
  return layout.fields.push(
      {set.name, name.name, uint32_t(32 * layout.words + start), uint32_t(width), is_string});
}

// Passes over the sets of the other group.
bool add_set(tag_layout& layout, bool typed, const ps_object& name, const ps_object& dict) {
  constexpr DictKey kKeys[] = {{sys::Width, {PsType::integer}, kRequired},
                               {sys::TagType, {PsType::integer}},
                               {sys::Tags, {{PsType::dict, kReadOnly}}, kRequired}};
  const ps_object* values[std::size(kKeys)];
  if (!check_entry(name, dict) || !dictmatch(dict, kKeys, values)) return false;
  // TagType is optional: a set with it belongs to the first pass, one without it to the second.
  if (typed != (values[1] != nullptr)) return true;
  const int32_t width = values[0]->integer;
  if (width < 1) return raise_error(PsError::rangecheck);
  // Each set begins on a word of its own: a width of 33 takes 2 words.
  const int64_t words = (int64_t{width} + 31) / 32;
  if (layout.words + words > kMostWords) return raise_error(PsError::limitcheck);
  if (typed) {
    const auto type = uint32_t(values[1]->integer);
    // A negative TagType turns into a large unsigned number and fails the size test. A type can be
    // declared once, in whole words and below 512 bits, so its count of at most 15 words fits the
    // byte it is stored in.
    if (type >= layout.typed.size() || layout.typed[type].words || width % 32 || width >= 512) {
      return raise_error(PsError::rangecheck);
    }
    layout.typed[type] = {uint8_t(layout.words), uint8_t(words)};
  }
  const bool done = dict_each(*values[2], [&](const ps_object& field, const ps_object& keys) {
    return add_field(layout, name, width, field, keys);
  });
  // Moved on after the fields are added, since add_field takes layout.words as the start of this
  // set.
  layout.words += words;
  return done;
}

bool tag_layout_build(tag_layout& layout) {
  // Two walks through the same dictionary put the typed sets into the lowest words, because
  // dl_tags keeps their first word in 8 bits.
  for (bool typed : {true, false}) {
    auto add = [&](const ps_object& name, const ps_object& set) {
      return add_set(layout, typed, name, set);
    };
    if (!dict_each(layout.declaration, add)) return false;
  }
  return true;
}

// The current state gets a record of its own, whose words are 0 unless `from` has some.
bool give_tags(tag_layout& layout, const uint32_t* from) {
  PoolPtr<gstate_tags> tags = pool_new<gstate_tags>(mm_pool_temp);
  // The extra word keeps the array from being empty when a declaration has no sets.
  if (!tags || !(tags->words = pool_array<uint32_t>(mm_pool_temp, size_t(layout.words) + 1))) {
    return false;
  }
  if (from) std::copy_n(from, layout.words, tags->words.get());
  tags->layout = &layout;
  // Counted before the old record is released, so that a layout which both records share can't
  // reach 0 in between.
  ++layout.references;
  gstate_tags_release(std::exchange(current_gstate->tags, tags.release()));
  return true;
}

// ---------------------------------------------------------------- fields

// The names lie `depth` below the top. Null after an error.
const tag_field* tag_field_find(int depth) {
  // Two names and whatever lies above them: setgstatetag has its value on top, passes 1 and so
  // needs three operands.
  if (operand_count() < depth + 2) return raise_error(PsError::stackunderflow), nullptr;
  const ps_object &set = operand(depth + 1), &name = operand(depth);
  if (!set.is(PsType::name) || !name.is(PsType::name)) {
    return raise_error(PsError::typecheck), nullptr;
  }
  if (const gstate_tags* tags = current_gstate->tags) {
    for (const tag_field& field : tags->layout->fields) {
      if (field.set == set.name && field.name == name.name) return &field;
    }
  }
  return raise_error(PsError::undefined), nullptr;
}

uint32_t bit_at(const uint32_t* words, uint32_t position) {
  // Position 33 is the second highest bit of word 1, so that word is shifted right by 30.
  return words[position / 32] >> (31 - position % 32) & 1;
}

bool check_value(const tag_field& field, const ps_object& value) {
  if (!value.is(field.is_string ? PsType::string : PsType::integer)) {
    return raise_error(PsError::typecheck);
  }
  if (field.is_string && !readable(value)) return raise_error(PsError::invalidaccess);
  // An integer must have no bits above the width: 8 bits take 255 but not 256 or -1. It is widened
  // to 64 bits because a shift by 32 is undefined on 32. A string must have exactly the bytes
  // needed and zeros in the unused low bits: 12 bits need 2 bytes, the last 4 bits 0.
  const bool fits =
      !field.is_string
          ? uint64_t{uint32_t(value.integer)} >> field.width == 0
          : value.length == (field.width + 7) / 8 &&
                !(value.string[value.length - 1] & ((1 << (8 * value.length - field.width)) - 1));
  return fits || raise_error(PsError::rangecheck);
}

}  // namespace

void gstate_tags_addref(gstate_tags* tags) {
  if (tags) ++tags->references;
}

void gstate_tags_release(gstate_tags* tags) {
  if (!tags || --tags->references > 0) return;
  // The layout is reached through the record, so the record is deleted last.
  if (--tags->layout->references == 0) PoolDelete<tag_layout>{mm_pool_temp}(tags->layout);
  PoolDelete<gstate_tags>{mm_pool_temp}(tags);
}

ps_object gstate_tags_declaration(const gstate_tags* tags) {
  return tags ? tags->layout->declaration : ps_null();
}

const dl_tags* gstate_tags_on_page(gstate_tags& tags) {
  // After a failure on_page is null, so the next call tries again.
  if (!tags.on_page || tags.page_generation != dl_page.generation) {
    tags.on_page = dl_tags_for(tags.layout->typed, {tags.words.get(), size_t(tags.layout->words)});
    tags.page_generation = dl_page.generation;
  }
  return tags.on_page;
}

namespace op {

bool setgstatetagdict() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  // Made read-only because the layout is worked out once and the same dictionary is handed back by
  // currentgstatetagdict; a later change to it would make the two disagree.
  if (!end_vignette_run() || !readonly()) return false;
  if (!operand(0).is(PsType::dict)) return raise_error(PsError::typecheck);
  PoolPtr<tag_layout> layout = pool_new<tag_layout>(mm_pool_temp);
  if (!layout) return false;
  layout->declaration = operand(0);
  if (!tag_layout_build(*layout) || !give_tags(*layout, nullptr)) return false;
  // The record now owns the layout through its count, so the local owner must let go without
  // deleting it.
  static_cast<void>(layout.release());
  pop_operands(1);
  return true;
}

bool currentgstatetagdict() {
  return push_operand(gstate_tags_declaration(current_gstate->tags));
}

bool setgstatetag() {
  if (!end_vignette_run()) return false;
  const tag_field* field = tag_field_find(1);
  if (!field || !check_value(*field, operand(0))) return false;
  gstate_tags*& tags = current_gstate->tags;
  // Other states keep the old values. The field found above stays valid, since the new record uses
  // the same layout, and `tags` refers to the member and so sees the new record.
  if (tags->references > 1 && !give_tags(*tags->layout, tags->words.get())) return false;
  tags->on_page = nullptr;
  const ps_object& value = operand(0);
  // Highest bit first. The integer 5 in a field of width 4 at start 30 writes 0, 1 to the last two
  // bits of word 0 and 0, 1 to the first two of word 1.
  for (uint32_t i = 0; i < field->width; ++i) {
    const uint32_t bit = field->is_string ? value.string[i / 8] >> (7 - i % 8)
                                          : uint32_t(value.integer) >> (field->width - 1 - i);
    const uint32_t position = field->start + i, mask = 0x80000000u >> position % 32;
    uint32_t& word = tags->words[position / 32];
    word = bit & 1 ? word | mask : word & ~mask;
  }
  pop_operands(3);
  return true;
}

bool currentgstatetag() {
  const tag_field* field = tag_field_find(0);
  if (!field) return false;
  ps_object value = ps_integer(0);
  if (field->is_string && !make_string((field->width + 7) / 8, value)) return false;
  for (uint32_t i = 0; i < field->width; ++i) {
    const uint32_t bit = bit_at(current_gstate->tags->words.get(), field->start + i);
    if (field->is_string) {
      // Bits are only ever added, so this counts on make_string giving zeroed bytes.
      value.string[i / 8] |= uint8_t(bit << (7 - i % 8));
    } else {
      // There is no sign extension: four set bits read as 15, while a field of 32 set bits reads
      // as -1.
      value.integer = int32_t(uint32_t(value.integer) << 1 | bit);
    }
  }
  pop_operands(1);
  // Overwrites the set's name in place, so no push can fail after the value is made.
  operand(0) = value;
  return true;
}

}  // namespace op
}  // namespace rip
