// The structures of a CFF file.
#include "core/fonts/cff/cff_font.h"

#include <algorithm>
#include <numeric>

#include "core/fonts/cff/cff_standard.h"

namespace rip {
namespace {

using enum CffKey;

// Finds the parts of one font in a CFF file and checks that they lie within it. open must come
// first: it leaves rest_ behind the font names, and select reads on from there through the top
// DICTs, the strings and the global subroutines. The offsets in the chosen top DICT then lead, by
// way of at, to everything else. The charstrings are read before the charset and the choice of
// font DICTs, since their count is the size of both.
constexpr PsError kSound = PsError::none;

PsError invalid_unless(bool sound) {
  return sound ? kSound : PsError::invalidfont;
}

}  // namespace

bool cff_index::read(ByteReader& data) {
  count_ = data.u16();
  if (count_ == 0) return data.sound();
  width_ = data.u8() & 7;
  ByteSpan offsets = data.take((count_ + 1) * width_);
  bool sound = !offsets.empty();
  if (sound) {
    offsets_ = offsets.data();
    // Offset 1 means the first byte behind the offsets, so the base is the byte before that, the
    // last of the offsets themselves.
    base_ = &offsets.back();
    sound = offset(0) > 0;
  }
  // Offsets that never fall keep the length of a run from being negative. As the skip then tests
  // the last one against the data, all runs lie within it.
  for (size_t i = 0; i < count_ && sound; ++i) sound = offset(i) <= offset(i + 1);
  if (sound) data.skip(offset(count_) - 1);
  if (sound && data.sound()) return true;
  count_ = 0;
  return false;
}

std::optional<ByteReader> cff_font::at(int64_t offset) const {
  if (offset < 0 || static_cast<size_t>(offset) >= file_.size()) return {};
  return ByteReader(file_, static_cast<size_t>(offset));
}

PsError cff_font::read_index_at(int64_t offset, cff_index& index) const {
  std::optional<ByteReader> data = at(offset);
  return data ? invalid_unless(index.read(*data)) : PsError::rangecheck;
}

std::optional<std::string_view> cff_font::cff_sid_string(int64_t sid) const {
  std::span<const std::string_view> standard = cff_standard_strings();
  auto number = static_cast<size_t>(sid);
  // A negative number has become huge by the cast and fails both tests. The font's own strings are
  // numbered on from the standard ones: with 391 of those, 400 is strings_[9].
  if (number < standard.size()) return standard[number];
  if (number - standard.size() >= strings_.count()) return {};
  return as_text(strings_[number - standard.size()]);
}

PsError cff_font::open(ByteSpan file) {
  constexpr size_t kShortest = 12;
  if (file.size() < kShortest || file[0] != 1) return PsError::invalidfont;
  file_ = file;
  rest_ = ByteReader(file, file[2]);
  return invalid_unless(names.read(rest_));
}

// A synthetic font has only what differs from its base.
PsError cff_font::read_top_dict(const cff_index& dicts, size_t font) {
  // Each turn goes on to a base font. The limit on turns ends a ring of fonts that name each other
  // as base, and a base of -1, huge after the cast, ends the loop too; both give invalidfont.
  for (size_t read = 0; read < dicts.count() && font < dicts.count(); ++read) {
    if (PsError error = top.parse(dicts[font]); error != kSound) return error;
    if (!top.has(SyntheticBase)) {
      return top.has(MultipleMaster) || top.has(Chameleon) ? PsError::undefinedresult : kSound;
    }
    font = static_cast<size_t>(top.integer(SyntheticBase));
    // Must be gone before the base is parsed: the first value of a key stays, so the base would
    // look synthetic itself.
    top.forget(SyntheticBase);
  }
  return PsError::invalidfont;
}

PsError cff_font::read_private(CffDict& dict, cff_index& subroutines) const {
  if (!dict.has(Private)) return PsError::invalidfont;
  int64_t size = dict.integer(Private, 0), offset = dict.integer(Private, 1);
  if (size == 0) return kSound;
  std::optional<ByteReader> data = at(offset);
  if (!data || static_cast<size_t>(size) > data->left()) return PsError::rangecheck;
  PsError error = dict.parse(data->take(static_cast<size_t>(size)));
  if (error != kSound || !dict.has(Subrs)) return error;
  // For a real number integer gives -1, and the sum below could then still be a place within the
  // file, which at would accept.
  if (!dict.values(Subrs)[0].integer) return PsError::rangecheck;
  // Subrs counts from the start of the Private DICT, not of the file: 2000 and 120 lead to 2120.
  return read_index_at(offset + dict.integer(Subrs), subroutines);
}

PsError cff_font::read_encoding() {
  constexpr uint8_t kSupplements = 0x80;
  int64_t offset = top.has(Encoding) ? top.integer(Encoding) : 0;
  if (offset == 0 || offset == 1) return kSound;
  std::optional<ByteReader> data = at(offset);
  if (!data) return PsError::rangecheck;
  has_own_encoding = true;
  auto assign = [this](size_t code, Encoded what) {
    if (code > 255 || encoding[code].kind != Encoded::nothing) return false;
    encoding[code] = what;
    return true;
  };
  const uint8_t format = data->u8();
  if ((format & ~kSupplements) > 1) return PsError::invalidfont;
  uint16_t glyph = 1;
  for (int ranges = data->u8(); ranges > 0; --ranges) {
    size_t code = data->u8();
    // In format 1 a second byte tells how many codes follow the first: 65 and 3 give the codes 65
    // to 68 to four glyphs in a row. A range may run past 255 here, and assign then refuses it.
    for (size_t last = code + (format & 1 ? data->u8() : 0); code <= last; ++code) {
      if (!assign(code, {Encoded::glyph, glyph++})) return PsError::invalidfont;
    }
  }
  for (int count = format & kSupplements ? data->u8() : 0; count > 0; --count) {
    size_t code = data->u8();
    if (!assign(code, {Encoded::sid, data->u16()})) return PsError::invalidfont;
  }
  return invalid_unless(data->sound());
}

PsError cff_font::take_standard_charset(int number) {
  if (is_cid_keyed()) {
    std::iota(charset.begin(), charset.end(), uint16_t{0});
    return kSound;
  }
  size_t glyph = 0;
  for (const CffRun& run : cff_standard_charset(number)) {
    for (uint16_t sid = run.first; sid <= run.last && glyph < charset.size(); ++sid) {
      charset[glyph++] = sid;
    }
  }
  charset.truncate(glyph);
  return kSound;
}

PsError cff_font::read_charset() {
  if (!charset.resize(charstrings.count())) return PsError::VMerror;
  int64_t offset = top.has(CffKey::charset) ? top.integer(CffKey::charset) : 0;
  if (offset >= 0 && offset <= 2) return take_standard_charset(static_cast<int>(offset));
  std::optional<ByteReader> data = at(offset);
  if (!data) return PsError::rangecheck;
  const size_t format = data->u8();  // as many bytes tell the length of a range
  if (format > 2) return PsError::invalidfont;
  charset[0] = 0;
  for (size_t glyph = 1; glyph < charset.size();) {
    uint16_t id = data->u16();
    // A range holds its first id and how many more follow: 34 and 2 name three glyphs, 34, 35 and
    // 36.
    size_t end = glyph + 1 + data->number(format);
    if (!data->sound() || end > charset.size()) return PsError::invalidfont;
    while (glyph < end) charset[glyph++] = id++;
  }
  return kSound;
}

PsError cff_font::read_font_dict_choice() {
  const size_t glyphs = charstrings.count();
  if (!font_dict_of.resize(glyphs)) return PsError::VMerror;
  std::ranges::fill(font_dict_of, 0);
  if (!top.has(FDSelect)) return kSound;
  std::optional<ByteReader> data = at(top.integer(FDSelect));
  if (!data) return PsError::rangecheck;
  const uint8_t format = data->u8();
  if (format == 0) {
    std::ranges::copy(data->take(glyphs), font_dict_of.data());
    return invalid_unless(data->sound());
  }
  if (format != 3) return PsError::invalidfont;
  int ranges = data->u16();
  // The end of one range is the first glyph of the next, so only the very first is read here. The
  // numbers 0, 2, 50, 1, 80 give glyphs 0 to 49 the DICT 2 and glyphs 50 to 79 the DICT 1.
  for (size_t first = data->u16(); ranges > 0; --ranges) {
    uint8_t dict = data->u8();
    size_t end = data->u16();
    if (first > end || end > glyphs) return PsError::invalidfont;
    std::fill(font_dict_of.data() + first, font_dict_of.data() + end, dict);
    first = end;
  }
  return invalid_unless(data->sound());
}

PsError cff_font::select(size_t font) {
  cff_index dicts;
  // Each read moves rest_ on, so these four must keep the order of the file, and select can follow
  // an open only once.
  if (!dicts.read(rest_) || dicts.count() != names.count() || !strings_.read(rest_) ||
      !global_subroutines.read(rest_)) {
    return PsError::invalidfont;
  }
  PsError error = read_top_dict(dicts, font);
  if (error == kSound) error = read_encoding();
  if (error == kSound) error = invalid_unless(top.has(CharStrings));
  if (error == kSound) error = read_index_at(top.integer(CharStrings), charstrings);
  if (error == kSound) error = invalid_unless(charstrings.count() > 0);
  if (error != kSound) return error;
  if (!is_cid_keyed()) {
    error = read_private(top, local_subroutines);
  } else if (!top.has(FDArray) || !top.values(FDArray)[0].integer) {
    error = PsError::typecheck;
  } else {
    error = read_index_at(top.integer(FDArray), font_dicts);
  }
  if (error == kSound) error = read_charset();
  return error == kSound ? read_font_dict_choice() : error;
}

}  // namespace rip
