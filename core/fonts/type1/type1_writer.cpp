// The three parts of a Type 1 font program. Charstrings keep their own encryption.
#include "core/fonts/type1/type1_writer.h"

#include "core/devices/filters/filter.h"
#include "core/fonts/character_cache.h"
#include "core/fonts/encodings.h"
#include "core/fonts/font_text.h"
#include "core/fonts/type1/indexed_file.h"
#include "core/interp/access.h"
#include "core/interp/dictmatch.h"
#include "core/interp/format.h"
#include "core/interp/syntax/text_writer.h"

namespace rip {
namespace {

using enum PsType;

// Keys are written in the order of these tables; the last ones have forms of their own.
constexpr DictKey kFontKeys[] = {{sys::FontType, {integer}, kRequired},
                                 {sys::FontMatrix, {array, packed_array}, kRequired},
                                 {sys::FontName, {name}, kRequired},
                                 {sys::FontInfo, {dict}},
                                 {sys::LanguageLevel, {integer}},
                                 {sys::WMode, {integer}},
                                 {sys::WeightVector, {array, packed_array}},
                                 {sys::FontBBox, {array, packed_array}, kRequired},
                                 {sys::UniqueID, {integer}},
                                 {sys::XUID, {array, packed_array}},
                                 {sys::PaintType, {integer}},
                                 {sys::StrokeWidth, {integer, real}},
                                 {sys::Metrics, {dict}},
                                 {sys::Metrics2, {dict}},
                                 {sys::CDevProc, {array, packed_array}},
                                 {sys::Encoding, {array, packed_array}, kRequired},
                                 {sys::Private, {dict}, kRequired},
                                 {sys::CharStrings, {dict}, kRequired}};
// These entries are checked here and written elsewhere: value() writes FontInfo with all it holds,
// also keys that this table does not name.
constexpr DictKey kInfoKeys[] = {{sys::FamilyName, {string}},
                                 {sys::FullName, {string}},
                                 {sys::Notice, {string}},
                                 {sys::Weight, {string}},
                                 {sys::version, {string}},
                                 {sys::ItalicAngle, {integer, real}},
                                 {sys::isFixedPitch, {boolean}},
                                 {sys::UnderlinePosition, {integer, real}},
                                 {sys::UnderlineThickness, {integer, real}}};
// Subrs has to stay last, because private_part() cuts the last key off the table and leaves it to
// subroutines(). As an integer it is the key of the first subroutine in the indexed file.
constexpr DictKey kPrivateKeys[] = {{sys::ForceBold, {boolean}},
                                    {sys::LanguageGroup, {integer}},
                                    {sys::password, {integer}, kRequired},
                                    {sys::lenIV, {integer}},
                                    {sys::MinFeature, {array, packed_array}, kRequired},
                                    {sys::RndStemUp, {boolean}},
                                    {sys::StemSnapV, {array, packed_array}},
                                    {sys::OtherSubrs, {array, packed_array}},
                                    {sys::UniqueID, {integer}},
                                    {sys::ExpansionFactor, {integer, real}},
                                    {sys::BlueValues, {array, packed_array}, kRequired},
                                    {sys::OtherBlues, {array, packed_array}},
                                    {sys::FamilyBlues, {array, packed_array}},
                                    {sys::FamilyOtherBlues, {array, packed_array}},
                                    {sys::BlueScale, {integer, real}},
                                    {sys::BlueShift, {integer, real}},
                                    {sys::BlueFuzz, {integer}},
                                    {sys::StdHW, {array, packed_array}},
                                    {sys::StdVW, {array, packed_array}},
                                    {sys::StemSnapH, {array, packed_array}},
                                    {sys::Subrs, {array, packed_array, integer}}};

// The values found are dropped; the call serves to check the dictionary against the table.
template <size_t N>
bool matches(const ps_object& dictionary, const DictKey (&keys)[N]) {
  const ps_object* values[N];
  return dictmatch(dictionary, keys, values);
}

// The callback returns true each time, so the walk goes on to the end. The counts become the sizes
// of the dictionaries in the written program.
int entry_count(const ps_object& dictionary) {
  int count = 0;
  dict_each(dictionary, [&](const ps_object&, ps_object&) { return ++count > 0; });
  return count;
}

// A line end in the first line's comment would make a program of the rest.
std::string for_comment(std::string_view text) {
  std::string line(text);
  // Compared as unsigned: where char is signed, bytes from 128 on would be negative and turn into
  // spaces too.
  for (char& c : line) c = static_cast<uint8_t>(c) < ' ' ? ' ' : c;
  return line;
}

// Builds the clear and the private part in memory, both through state_.text. make() sets
// from_file_ and checks the font before the other methods run, since they rely on both.
// encrypted_text is still plain here; write_encrypted() sends it through the filter.
class Writer {
 public:
  explicit Writer(const ps_object& font) : font_(font) {}
  bool make();

  std::string clear_text, encrypted_text;

 private:
  // For required keys of kFontKeys alone: the pointer is not tested, and make() has refused fonts
  // that lack them.
  const ps_object& value_of(int key) const { return *dict_lookup(font_, key); }
  bool text(std::string_view text);
  bool value(const ps_object& object);
  bool definition(const ps_object& key, const ps_object& object);
  bool definitions(const ps_object& dictionary, std::span<const DictKey> keys);
  bool program(std::string_view head, ByteSpan bytes, std::string_view tail);
  bool file_entry(int64_t key, Fragment& entry) const;
  bool header();
  bool encoding();
  bool subroutines(const ps_object& all);
  bool charstring(const ps_object& key, const ps_object& entry);
  bool private_part();

  const ps_object& font_;
  text_writer_state state_{.indent_step = 0};
  bool from_file_ = false;
};

// write_object_text() works on the same state_, so the last character and the column are brought
// up to date after raw text as well.
bool Writer::text(std::string_view text) {
  if (!write_raw_text(text, state_)) return false;
  if (!text.empty()) state_.last_character = static_cast<uint8_t>(text.back());
  if (text.ends_with('\n')) state_.column = 0;
  return true;
}

// Without << and >>, which a reader of Type 1 fonts need not know.
bool Writer::value(const ps_object& object) {
  if (object.is(name) && !object.executable()) return text(name_token(object.name->text()));
  if (!object.is(dict)) return write_object_text(object, state_);
  // Each level of nesting takes one from the budget and gives it back at the end, so a dictionary
  // that contains itself ends in limitcheck and not in endless recursion.
  if (--state_.depth_budget < 0) return raise_error(PsError::limitcheck);
  auto each = [this](const ps_object& key, ps_object& entry) { return definition(key, entry); };
  // `dup begin` leaves the dictionary on the reader's operand stack, where the ` def` of
  // definition() takes it after `end`: /FontInfo 2 dict dup begin, two definitions, end def.
  bool done = text(format_text("%d dict dup begin\n", entry_count(object))) &&
              dict_each(object, each) && text("end");
  ++state_.depth_budget;
  return done;
}

bool Writer::definition(const ps_object& key, const ps_object& object) {
  return value(key) && text(" ") && value(object) && text(" def\n");
}

bool Writer::definitions(const ps_object& dictionary, std::span<const DictKey> keys) {
  for (const DictKey& key : keys) {
    const ps_object* found = dict_lookup(dictionary, key.key);
    // Optional keys may be missing; required ones were checked by matches() before.
    if (!found) continue;
    // What is written has its charstrings with it.
    bool leaves_file = from_file_ && key.key == sys::FontType;
    if (!definition(sys_name(key.key), leaves_file ? ps_integer(1) : *found)) return false;
  }
  return true;
}

// The length goes before the bytes, because they are binary and can contain anything. Exactly one
// space may follow -|, as the reader takes the next byte for the first of the program. With 9
// bytes, subroutine 4 reads: dup 4 9 -| , the bytes, then the tail.
bool Writer::program(std::string_view head, ByteSpan bytes, std::string_view tail) {
  return text(head) && text(format_text(" %d -| ", static_cast<int>(bytes.size()))) &&
         text(as_text(bytes)) && text(tail);
}

// The file is asked for each time: memory that runs low may have cost it its place.
bool Writer::file_entry(int64_t key, Fragment& entry) const {
  // Must be held across both calls, since the selected file stays in place only while the cache is
  // locked.
  CharacterCacheLock keeps_file;
  IndexedFile* file = indexed_file_select(font_);
  return file && romfile_read_entry(*file, key, entry);
}

bool Writer::header() {
  std::string font_name, version;
  if (const ps_object* info = dict_lookup(font_, sys::FontInfo)) {
    // Has to come before version is read as a string below. Without FontInfo the first line
    // carries neither name nor version.
    if (!matches(*info, kInfoKeys)) return false;
    font_name = for_comment(value_of(sys::FontName).name->text());
    const ps_object* own = dict_lookup(*info, sys::version);
    if (own) version = for_comment(as_text({own->string, own->length}));
  }
  // The size counts all entries of the font, also those that are not written, so it is large
  // enough for the definitions that follow.
  return text(format_text("%%!FontType1-1.0: %s %s\n%d dict begin\n", font_name.c_str(),
                          version.c_str(), entry_count(font_)));
}

bool Writer::encoding() {
  const ps_object codes = value_of(sys::Encoding);
  if (is_standard_encoding(codes)) return text("/Encoding StandardEncoding def\n");
  // The loop fills the array with .notdef, so the codes below need a line only where they differ.
  // For 256 codes it runs from 0 to 255; for none it runs from 0 to -1, which is not at all.
  if (!text(format_text("/Encoding %d array\n0 1 %d {1 index exch /.notdef put} for\n",
                        codes.length, codes.length - 1))) {
    return false;
  }
  for (int code = 0; code < codes.length; ++code) {
    if (is_sys_name(codes.array[code], sys::dotnotdef)) continue;
    if (!text(format_text("dup %d ", code)) || !value(codes.array[code]) || !text(" put\n")) {
      return false;
    }
  }
  return text("readonly def\n");
}

// In a file they are the entries that follow each other from the first on.
bool Writer::subroutines(const ps_object& all) {
  // An integer has a meaning only together with the indexed file.
  if (all.is(integer) && !from_file_) return raise_error(PsError::invalidfont);
  Fragment entry;
  // Puts subroutine i into `entry`, from the file or from the array. False where the file has no
  // such key or the element is not a string.
  auto fetch = [&](int64_t i) {
    if (all.is(integer)) return file_entry(all.integer + i, entry);
    if (all.array[i].is(string)) entry.bytes = {all.array[i].string, all.array[i].length};
    return all.array[i].is(string);
  };
  // The file does not say how many there are, so keys are tried until one is missing: from 300 on,
  // with 304 the last one present, fetch(5) fails and the count is 5.
  int count = all.is(integer) ? 0 : all.length;
  while (all.is(integer) && fetch(count)) ++count;
  if (!text(format_text("/Subrs %d array\n", count))) return false;
  // An element that is not a string is passed over but keeps its place, so the numbers used by
  // callsubr still fit.
  for (int i = 0; i < count; ++i) {
    if (fetch(i) && !program(format_text("dup %d", i), entry.bytes, " |\n")) return false;
  }
  return text("|-\n");
}

bool Writer::charstring(const ps_object& key, const ps_object& object) {
  Fragment entry;
  if (object.is(string)) {
    entry.bytes = {object.string, object.length};
  } else if (!from_file_ || !object.is(integer)) {
    // Left out without an error. The CharStrings dictionary was sized with this entry counted, so
    // it just has room to spare.
    return true;
  } else if (!file_entry(object.integer, entry)) {
    return raise_error(PsError::invalidfont);
  }
  return value(key) && program("", entry.bytes, " |-\n");
}

// The reader's stack holds the font when this begins. `dup /Private` puts font, key and dictionary
// above it, and `2 index` then reaches the font for CharStrings. Private stays open while the
// glyphs are read, because -| and |- are defined in it. After both `end` the two `put` store the
// dictionaries and leave one font for definefont.
bool Writer::private_part() {
  const ps_object own = value_of(sys::Private), glyphs = value_of(sys::CharStrings);
  const ps_object* shared = dict_lookup(own, sys::Subrs);
  auto each = [this](const ps_object& key, ps_object& entry) { return charstring(key, entry); };
  return text("%%%\n") &&  // four bytes that decryption drops
         text(format_text("dup /Private %d dict dup begin\n", entry_count(own))) &&
         text(
             "/-| {string currentfile exch readstring pop} executeonly def\n"
             "/|- {noaccess def} executeonly def\n/| {noaccess put} executeonly def\n") &&
         matches(own, kPrivateKeys) &&
         definitions(own, std::span(kPrivateKeys).first(std::size(kPrivateKeys) - 1)) &&
         (!shared || subroutines(*shared)) &&
         text(format_text("2 index /CharStrings %d dict dup begin\n", entry_count(glyphs))) &&
         dict_each(glyphs, each) &&
         text(
             "end end readonly put noaccess put\ndup /FontName get exch definefont pop\n"
             "mark currentfile closefile\n");
}

bool Writer::make() {
  // Encoding, Private and CharStrings, the last three of kFontKeys, which encoding() and
  // private_part() write.
  constexpr size_t kOwnForms = 3;
  // Comes first because value_of() follows its pointers untested.
  if (!matches(font_, kFontKeys)) return false;
  from_file_ = keeps_programs_in_file(value_of(sys::FontType).integer);
  // A file that cannot be had ends the work here, before any text is made.
  if (from_file_ && !indexed_file_select(font_)) return false;
  if (!header() ||
      !definitions(font_, std::span(kFontKeys).first(std::size(kFontKeys) - kOwnForms)) ||
      !encoding() || !text("currentdict end\ncurrentfile eexec\n")) {
    return false;
  }
  // Leaves state_.text empty, so that the private part is gathered apart from the clear text. The
  // `currentdict end` before it has left the font on the reader's operand stack, where
  // private_part() expects it.
  clear_text = std::exchange(state_.text, {});
  if (!private_part()) return false;
  encrypted_text = std::move(state_.text);
  return true;
}

bool write_text(std::string_view text, file_record* file) {
  return file_write(file, text) || file->methods->last_error(file);
}

bool write_encrypted(std::string_view text, file_record* file) {
  file_record* filter = filter_record_alloc(*filter_table_find("EExecEncode"));
  if (!filter) return false;
  const ps_object no_parameters = ps_null();
  int consumed = 0;
  bool made = filter->methods->init(filter, &no_parameters, &consumed);
  // Attached only after init has succeeded, while the record is published in either case.
  if (made) filter_attach(filter, file);
  filter_record_publish(filter);
  if (!made) return filter->methods->last_error(filter);
  const ps_object object = file_object(filter, vm->global);
  return write_text(text, filter) && file_close_object(object);
}

// The zeros by which a reader finds the end of the encrypted part.
std::string trailer() {
  std::string text;
  // 8 lines of 64 make 512 zeros. With the line ends and the last line the trailer has 532 bytes.
  // cleartomark removes the mark that the private part sets just before it closes its file.
  for (int line = 0; line < 8; ++line) text += std::string(64, '0') + "\n";
  return text + "cleartomark\n";
}

}  // namespace

bool is_standard_encoding(const ps_object& encoding) {
  if (!encoding.is_array() || encoding.length != 256) return false;
  for (int code = 0; code < 256; ++code) {
    const ps_object& glyph = encoding.array[code];
    // Names are compared by pointer, not by their characters. Unused codes must hold .notdef as
    // well.
    if (!glyph.is(name) || glyph.name != standard_encoding(static_cast<uint8_t>(code))) {
      return false;
    }
  }
  return true;
}

bool write_type1_font(const ps_object& font, file_record* file, const Type1Progress& progress) {
  if (!font.is(dict)) return raise_error(PsError::typecheck);
  Writer writer(font);
  // Raised just while make() reads the font's dictionaries, and lowered again before its result is
  // looked at, so a failure cannot leave it raised.
  ++superexec_active;
  const bool made = writer.make();
  --superexec_active;
  int64_t bytes = 0;
  auto report = [&](const std::string& text) {
    // A running total of the text before encoding: parts of 1000 and 5000 bytes and the trailer
    // report 1000, 6000 and 6532.
    bytes += std::ssize(text);
    return !progress || progress(bytes);
  };
  const std::string end = trailer();
  // Both parts are complete before the first byte is written, so a font that cannot be converted
  // leaves the file untouched. The buffer is flushed before the last report.
  return made && write_text(writer.clear_text, file) && report(writer.clear_text) &&
         write_encrypted(writer.encrypted_text, file) && report(writer.encrypted_text) &&
         write_text(end, file) &&
         (file->methods->flush_buffer(file) || file->methods->last_error(file)) && report(end);
}

}  // namespace rip
