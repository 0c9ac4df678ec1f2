// Numbers and keys of a DICT.
#include "core/fonts/cff/cff_dict.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

namespace rip {
namespace {

using enum CffKind;

// Turns the bytes of a DICT into numbers filed under their keys. parse collects operands until an
// operator comes, then hands them to take, which checks them against the key's row in this table,
// appends them to numbers_ and notes their place in places_. Because a value once stored is kept,
// several DICTs can be read into one object, the one that shall win first. The rows stand in the
// order of CffKey, whose value is the index.
constexpr cff_dict_entry kEntries[] = {
    {"version", sid},
    {"Notice", sid},
    {"FullName", sid},
    {"FamilyName", sid},
    {"Weight", sid},
    {"FontBBox", array, nullptr, 4},
    {"BlueValues", deltas},
    {"OtherBlues", deltas},
    {"FamilyBlues", deltas},
    {"FamilyOtherBlues", deltas},
    {"StdHW", array, nullptr, 1},
    {"StdVW", array, nullptr, 1},
    {"", number},
    {"UniqueID", number},
    {"XUID", array},
    {"charset", number},
    {"Encoding", integer},
    {"CharStrings", number},
    {"Private", array, nullptr, 2},
    {"Subrs", number},
    {"defaultWidthX", number, "0"},
    {"nominalWidthX", number, "0"},
    {"Copyright", sid},
    {"isFixedPitch", boolean, "false"},
    {"ItalicAngle", number, "0"},
    {"UnderlinePosition", number, "-100"},
    {"UnderlineThickness", number, "50"},
    {"PaintType", number, "0"},
    {"FontType", integer, "2"},
    {"FontMatrix", array, "[ 0.001 0 0 0.001 0 0 ]", 6},
    {"StrokeWidth", number, "0"},
    {"BlueScale", number, "0.039625"},
    {"BlueShift", number, "7"},
    {"BlueFuzz", number, "1"},
    {"StemSnapH", deltas},
    {"StemSnapV", deltas},
    {"ForceBold", boolean, "false"},
    {"ForceBoldThreshold", number, "0"},
    {"lenIV", number, "-1"},
    {"LanguageGroup", number},
    {"ExpansionFactor", number},
    {"initialRandomSeed", number, "0"},
    {"SyntheticBase", number},
    {"PostScript", sid},
    {"BaseFontName", sid},
    {"BaseFontBlend", deltas},
    {"MultipleMaster", array},
    {"BlendDesignMap", array},
    {"BlendAxisTypes", array},
    {"NDV", number, "65535"},
    {"CDV", number, "65535"},
    {"lenBuildCharArray", number, "32"},
    {"ROS", array, nullptr, 3},
    {"CIDFontVersion", number, "0"},
    {"CIDFontRevision", number, "0"},
    {"CIDFontType", number, "0"},
    {"CIDCount", number, "8720"},
    {"UIDBase", number},
    {"FDArray", number},
    {"FDSelect", number},
    {"FontName", sid},
    {"Chameleon", number},
};
// This catches a row too many or too few, but not two rows in the wrong order.
static_assert(std::size(kEntries) == static_cast<size_t>(CffKey::kCount));

// parse keeps room for one more, so that the 49th operand can be read before the count is found
// too high.
constexpr size_t kMostOperands = 48;

// A real number is text, two characters to a byte.
class Nibbles {
 public:
  enum { kPoint = 10, kExponent, kNegativeExponent, kMinus = 14, kEnd };

  explicit Nibbles(ByteReader& data) : data_(data) { advance(); }
  bool take(int wanted) { return nibble_ == wanted && advance(); }
  // Appends them to `value`; how many there were.
  int take_digits(double& value) {
    int count = 0;
    for (; nibble_ < 10; ++count, advance()) value = value * 10 + nibble_;
    return count;
  }
  // An end mark in the high half of a byte must be followed by another in the low half; in the low
  // half one is enough.
  bool at_end() const { return nibble_ == kEnd && (!high_ || (byte_ & 15) == kEnd); }

 private:
  bool advance() {
    high_ = !high_;
    if (high_) byte_ = data_.u8();
    // Past the end of the data each half byte reads as the end mark, which stops take_digits;
    // read_real then learns of the failure from the reader.
    nibble_ = !data_.sound() ? kEnd : high_ ? byte_ >> 4 : byte_ & 15;
    return true;
  }

  ByteReader& data_;
  uint8_t byte_ = 0;
  bool high_ = false;
  int nibble_ = 0;
};

PsError read_real(ByteReader& data, double& value) {
  Nibbles text(data);
  bool negative = text.take(Nibbles::kMinus);
  double mantissa = 0, exponent = 0;
  int whole = text.take_digits(mantissa);
  // Decimals go on in the same mantissa, and their number is taken off the exponent below. The
  // bytes 3a 7c 2f read as 3, point, 7, negative exponent, 2: mantissa 37 and power -2 - 1 = -3,
  // so 0.037.
  int decimals = text.take(Nibbles::kPoint) ? text.take_digits(mantissa) : 0;
  bool down = text.take(Nibbles::kNegativeExponent);
  bool complete = !(down || text.take(Nibbles::kExponent)) || text.take_digits(exponent) > 0;
  if (!data.sound()) return PsError::ioerror;
  if (whole + decimals == 0 || !complete || !text.at_end()) return PsError::syntaxerror;
  // Zero is set apart because a huge exponent makes the power infinite, and zero times infinity is
  // NaN. The negated comparison below refuses NaN as well as infinity.
  value = mantissa == 0 ? 0 : mantissa * std::pow(10.0, (down ? -exponent : exponent) - decimals);
  if (!(value < FLT_MAX)) return PsError::ioerror;
  value = value < FLT_MIN ? 0 : static_cast<float>(negative ? -value : value);
  return PsError::none;
}

PsError read_operand(uint8_t first, ByteReader& data, CffNumber& operand) {
  operand.integer = first != 30;
  if (first == 30) return read_real(data, operand.value);
  if (first < 28 || first == 255) return PsError::rangecheck;
  if (first == 31) return PsError::invalidfont;
  if (first < 30) {
    operand.value = first == 28 ? data.s16() : data.s32();
  } else if (first <= 246) {
    operand.value = first - 139;
  } else if (first <= 250) {
    // Goes on where the single bytes end at 107, from 108 to 1131: 248 and 10 give 256 + 10 + 108
    // = 374. The branch below mirrors it, so 252 and 10 give -374.
    operand.value = (first - 247) * 256 + data.u8() + 108;
  } else {
    operand.value = -(first - 251) * 256 - data.u8() - 108;
  }
  return data.sound() ? PsError::none : PsError::invalidfont;
}

PsError check_single(CffKind kind, const CffNumber& operand) {
  if (kind == number) return PsError::none;
  if (!operand.integer) return kind == integer ? PsError::undefinedresult : PsError::typecheck;
  bool fits = kind == integer || (operand.value >= 0 && operand.value <= (kind == sid ? 65535 : 1));
  return fits ? PsError::none : PsError::undefinedresult;
}

}  // namespace

const cff_dict_entry& cff_key_entry(CffKey key) {
  return kEntries[static_cast<size_t>(key)];
}

// An absent key or an index too high gives -1 as well. Cast to size_t it becomes a huge number,
// which the range checks in cff_font refuse.
int64_t CffDict::integer(CffKey key, size_t index) const {
  if (index >= place(key).count || !values(key)[index].integer) return -1;
  return static_cast<int64_t>(values(key)[index].value);
}

PsError CffDict::take(CffKey key, std::span<CffNumber> operands) {
  // A repeated key is dropped before its operands are looked at, so even wrong ones raise no
  // error.
  if (has(key)) return PsError::none;
  const cff_dict_entry& entry = cff_key_entry(key);
  if (operands.empty()) {  // a font without alignment zones may say so
    return entry.kind == deltas ? PsError::none : PsError::stackunderflow;
  }
  if (entry.kind == deltas) {
    // Each number is the distance from the one before, and adding up in place turns 10 20 -5 into
    // 10 30 25. A sum beyond 32 bits is kept but no longer counts as an integer.
    for (size_t i = 1; i < operands.size(); ++i) {
      double sum = operands[i - 1].value + operands[i].value;
      bool whole = operands[i - 1].integer && operands[i].integer && std::fabs(sum) <= INT32_MAX;
      operands[i] = {sum, whole};
    }
  } else if (entry.kind == array) {
    if (entry.operands != 0 && operands.size() != entry.operands) return PsError::invalidfont;
  } else {
    // Where a key has one value the last operand is it, and those before are ignored.
    operands = operands.last(1);
    if (PsError error = check_single(entry.kind, operands[0]); error != PsError::none) return error;
  }
  size_t first = numbers_.size();
  if (!numbers_.resize(first + operands.size())) return PsError::VMerror;
  std::ranges::copy(operands, &numbers_[first]);
  places_[static_cast<size_t>(key)] = {first, operands.size()};
  return PsError::none;
}

PsError CffDict::parse(ByteSpan bytes) {
  constexpr size_t kFirstEscaped = static_cast<size_t>(CffKey::Copyright);
  CffNumber operands[kMostOperands + 1];
  size_t count = 0;
  for (ByteReader data(bytes); data.left() > 0;) {
    size_t code = data.u8();
    PsError error;
    if (code >= kFirstEscaped) {
      error = read_operand(static_cast<uint8_t>(code), data, operands[count]);
      if (error == PsError::none && ++count > kMostOperands) return PsError::stackoverflow;
    } else {
      // Escaped operators follow the plain ones in CffKey: 12 and then 7 become 22 + 7 = 29,
      // FontMatrix.
      if (code == static_cast<size_t>(CffKey::escape)) code = kFirstEscaped + data.u8();
      if (!data.sound()) return PsError::invalidfont;
      if (code >= std::size(kEntries)) return PsError::rangecheck;
      error = take(static_cast<CffKey>(code), {operands, count});
      count = 0;
    }
    if (error != PsError::none) return error;
  }
  return PsError::none;
}

}  // namespace rip
