// A path becomes a list of operators and one of numbers, and these a plain or an encoded user path.
#include "core/graphics/user_paths/user_path_writer.h"

#include <algorithm>
#include <bit>
#include <cfloat>

#include "core/graphics/paths/number_string.h"
#include "core/graphics/paths/path_shape.h"
#include "core/graphics/user_paths/user_path.h"
#include "core/interp/elements.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/vm.h"
#include "memory/growing_array.h"

namespace rip {

namespace {

using Operator = UserPathOperator;

// `operands` counts numbers, not points: 6 for a curve's three points. Listings hold pointers to
// the constants below, and encode_operators() finds repeats by comparing these pointers, so an
// operator must have just one such constant.
struct WrittenOperator {
  Operator code;
  sys::Number name;
  int operands;
};
constexpr WrittenOperator kBox = {Operator::setbbox, sys::setbbox, 4};
constexpr WrittenOperator kMove = {Operator::moveto, sys::moveto, 2};
constexpr WrittenOperator kLine = {Operator::lineto, sys::lineto, 2};
constexpr WrittenOperator kCurve = {Operator::curveto, sys::curveto, 6};
constexpr WrittenOperator kClose = {Operator::closepath, sys::closepath, 0};

constexpr size_t kLongestObject = 65535;

// The operators in order, and their numbers in one flat row. The box comes first in both, and an
// operator adds exactly as many numbers as its `operands` says; the writers rely on that when they
// pair them up again. The matrix is held by reference and has to outlive the listing.
class Listing {
 public:
  explicit Listing(const ps_matrix& matrix) : matrix_(matrix) {}
  bool read(const path_record& path);

  GrowingArray<const WrittenOperator*, 32> operators;
  GrowingArray<float, 128> numbers;

 private:
  bool add(const WrittenOperator& written, const path_segment*& segment);

  const ps_matrix& matrix_;
  ps_box box_ = {};
};

// Converting a double beyond the range of float is undefined, so it is clamped first.
float single(double value) {
  return static_cast<float>(std::clamp<double>(value, -FLT_MAX, FLT_MAX));
}

// Takes the operator's points, and leaves the segment on the last of them.
bool Listing::add(const WrittenOperator& written, const path_segment*& segment) {
  for (int i = 0; i < written.operands / 2; ++i) {
    // A curve's three points lie in three segments in a row. The caller's loop steps on from the
    // last of them; a closepath takes no points and stays where it is.
    if (i > 0) segment = segment->next;
    ps_point p = transform_point(segment->point(), matrix_);
    // Grown by the very points that are written, so that rounding in the transformed extent can't
    // leave one outside the box.
    box_ = {std::min(box_.x1, p.x), std::min(box_.y1, p.y), std::max(box_.x2, p.x),
            std::max(box_.y2, p.y)};
    if (!numbers.push(single(p.x)) || !numbers.push(single(p.y))) return false;
  }
  return operators.push(&written);
}

bool Listing::read(const path_record& given) {
  OwnedPath path;
  // Room for the box, whose four numbers are known after the walk and filled in at the end.
  if (!path_copy(path, given) || !operators.push(&kBox) || !numbers.resize(4)) return false;
  // There is no operator for conics among those written, so they are replaced, in the copy and not
  // in the caller's path.
  path_replace_conics(path);
  box_ = bbox_transform(path_extent(path, kBboxAll), matrix_);
  // Kept across subpaths, so that an implicit moveto can be compared with the closepath that ended
  // the subpath before.
  const path_segment* before = nullptr;
  for (const subpath_record* subpath = path.first_subpath; subpath; subpath = subpath->next) {
    for (const path_segment* s = subpath->first; s; before = s, s = s->next) {
      // Whoever reads the user path puts these in again.
      bool implied = s->type == seg_implicit_close ||
                     (s->type == seg_implicit_moveto && before && before->type == seg_closepath &&
                      before->x == s->x && before->y == s->y);
      if (implied) continue;
      // What is not a line, curve or closepath is written as a moveto, and so is an implicit
      // moveto that doesn't repeat the point of a closepath just before it.
      const WrittenOperator& written = s->type == seg_lineto      ? kLine
                                       : s->type == seg_curveto   ? kCurve
                                       : s->type == seg_closepath ? kClose
                                                                  : kMove;
      if (!add(written, s)) return false;
    }
  }
  const double sides[] = {box_.x1, box_.y1, box_.x2, box_.y2};
  std::ranges::transform(sides, numbers.begin(), single);
  return true;
}

using Bytes = GrowingArray<uint8_t, 256>;

// With size 2 the value 0x1234 becomes 12 34 when the high byte goes first, else 34 12.
bool put_number(Bytes& bytes, uint32_t value, int size, bool high_first) {
  for (int i = 0; i < size; ++i) {
    const int place = high_first ? size - 1 - i : i;
    if (!bytes.push(static_cast<uint8_t>(value >> 8 * place))) return false;
  }
  return true;
}

bool number_string_header(Bytes& bytes, size_t count, bool high_first) {
  constexpr uint8_t kRealsHighFirst = 48, kRealsLowFirst = 176;
  // The short header takes 4 bytes and a number 4 more. So 16382 numbers make 65532 bytes and stay
  // short, while 16383 make 65536 and need the long header of 8 bytes. string_of() draws the same
  // line, so header and kind of string agree.
  const bool is_long = 4 + 4 * count > kLongestObject;
  // The representation goes low byte first whatever the order of the numbers, since a reader
  // learns that order from it. The count already follows the order.
  return bytes.push(is_long ? kNumbersLongCount : kNumbersShortCount) &&
         put_number(bytes, high_first ? kRealsHighFirst : kRealsLowFirst, is_long ? 3 : 1, false) &&
         put_number(bytes, static_cast<uint32_t>(count), is_long ? 4 : 2, high_first);
}

bool encode_operators(const Listing& listing, Bytes& bytes) {
  // Keeps kRepeatBase + run within one byte; a longer run is split.
  constexpr size_t kMostRepeats = 255 - kRepeatBase;
  const auto& all = listing.operators;
  for (size_t i = 0, run; i < all.size(); i += run) {
    run = 1;
    while (run < kMostRepeats && i + run < all.size() && all[i + run] == all[i]) ++run;
    // Three linetos become kRepeatBase + 3 and the lineto code; a single one is the code alone.
    if (run > 1 && !bytes.push(static_cast<uint8_t>(kRepeatBase + run))) return false;
    if (!bytes.push(static_cast<uint8_t>(all[i]->code))) return false;
  }
  return true;
}

bool string_of(const Bytes& bytes, ps_object& string) {
  if (bytes.size() <= kLongestObject) {
    return make_string(reinterpret_cast<const char*>(bytes.data()), bytes.size(), string);
  }
  if (!make_long_string(static_cast<uint32_t>(bytes.size()), string)) return false;
  std::ranges::copy(bytes, string.longstring->bytes);
  return true;
}

}  // namespace

bool userpath_write_plain(const path_record& path, const ps_matrix& matrix, bool ucache,
                          ps_object& user_path) {
  Listing listing(matrix);
  if (!listing.read(path)) return false;
  // With ucache, a moveto and a lineto take 12 elements: 1 for ucache, 3 operators counting the
  // box, and 4 + 2 + 2 numbers.
  const size_t size = ucache + listing.operators.size() + listing.numbers.size();
  if (size > kLongestObject) return raise_error(PsError::rangecheck);
  GrowingArray<ps_object, 64> elements;
  if (!elements.resize(size)) return false;
  ps_object* next = elements.begin();
  const float* number = listing.numbers.begin();
  if (ucache) *next++ = sys_name(sys::ucache, true);
  for (const WrittenOperator* written : listing.operators) {
    // The numbers go before their operator. Both pointers end exactly at the end of their arrays,
    // because the listing's counts match.
    for (int i = 0; i < written->operands; ++i) *next++ = ps_real(*number++);
    *next++ = sys_name(written->name, true);
  }
  return array_of(elements.data(), size, ps_tag(PsType::array, kUnlimited, true), user_path);
}

bool userpath_write_encoded(const path_record& path, const ps_matrix& matrix, bool high_byte_first,
                            ps_object& user_path) {
  Listing listing(matrix);
  Bytes operands, operators;
  if (!listing.read(path) ||
      !number_string_header(operands, listing.numbers.size(), high_byte_first))
    return false;
  // The bits of the float are written as they are, in the byte order that the header announces.
  for (float number : listing.numbers) {
    if (!put_number(operands, std::bit_cast<uint32_t>(number), 4, high_byte_first)) return false;
  }
  ps_object strings[2];
  // The numbers come first in the array and the operators second. Neither string is refused for
  // its length, unlike the plain form.
  return encode_operators(listing, operators) && string_of(operands, strings[0]) &&
         string_of(operators, strings[1]) &&
         array_of(strings, 2, ps_tag(PsType::array, kUnlimited), user_path);
}

}  // namespace rip
