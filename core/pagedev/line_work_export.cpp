// ROZedadDCSExport: reads the rectangles, runs and masks that follow it, and paints them as one
// image of line work.
#include <algorithm>
#include <cmath>
#include <string>

#include "core/devices/filters/ramdcs_filter.h"
#include "core/images/image_args.h"
#include "core/interp/access.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/operators/bind.h"
#include "core/interp/run.h"
#include "core/interp/string_text.h"
#include "core/interp/system_words.h"

namespace rip {
namespace {

// Leaves operands on the stack up to the next word that ramdict does not know.
constexpr std::string_view kReadTokens =
    "{fromhere token{ dup ramdict exch known { ramdict exch get exec }{ dup xcheck {exit}if "
    "}ifelse }{ (end tokens) exit } ifelse } loop ";
constexpr std::string_view kPixelRectangle =
    "gsave 4 2 roll exch .25 sub exch translate exch 0.5 add exch scale 1 1 dtransform 0 0 "
    "transform rectfill_matrix matrix invertmatrix setmatrix transform 4 2 roll dtransform "
    "grestore ";
// The filter is read to its end mark, behind which the next element begins.
constexpr std::string_view kReadMask =
    "gsave 8 dict begin /Height exch def /Width exch def translate Width Height scale 1 1 "
    "dtransform 0 0 transform rectfill_matrix matrix invertmatrix setmatrix transform 4 2 roll "
    "dtransform fromhere /LZWDecode filter dup Width 7 add 8 idiv Height mul string readstring "
    "3 -1 roll flushfile end grestore ";
// Turns a level into a gray that runs the other way: 0 gives 1.0, 51 gives 0.8 and 255 gives 0.0.
// Index 254 is set apart and gives -1.0.
constexpr std::string_view kSetSpace =
    "[ /Indexed /TransparentGray 255 { dup 254 eq { pop -1.0 }{ 255 div 1.0 exch sub}ifelse } ] "
    "setcolorspace ";

// Running the text in braces doesn't execute it, but leaves it as a procedure on the operand
// stack, from where it is taken and bound. It then stays on the temporary stack until ~Export.
bool make_procedure(std::string_view text, ps_object& procedure) {
  const std::string braced = "{" + std::string(text) + "}";
  const SystemWords words;
  if (!words.ready() || !execute_object(ps_program(braced), true)) return false;
  procedure = operand(0);
  pop_operands(1);
  return bind_procedure(procedure) && push_object(procedure, temporary_stack);
}

// Its procedures are scanned once, however many elements there are.
bool run_text(std::string_view text, ps_object& procedure) {
  // Null means not made yet. The caller keeps the object, so later calls go straight to the
  // execution.
  if (procedure.is(PsType::null) && !make_procedure(text, procedure)) return false;
  return execute_object(procedure, true);
}

// The fraction is dropped, but not what only rounding has left short of a whole number.
int64_t whole_part(double value) {
  // 2.99999 gives 3, 2.9 gives 2 and -2.99999 gives -3. The clamp keeps the cast in range, and
  // also the sums that `add` makes of two such values.
  return int64_t(std::clamp(value + std::copysign(1e-4, value), -2e9, 2e9));
}

// One run of the operator. `run` reads an element's operands and its word, `record` brings them to
// a common form and stores them in `work_`, and `paint` makes the image once the file has ended.
class Export {
 public:
  Export(int32_t width, int32_t height) : work_(width, height) {}
  // Goes back to the depth found at construction, so the procedures leave the temporary stack on
  // failure as well as on success.
  ~Export() { pop_objects(std::max(temporary_stack.count() - temporaries_, 0), temporary_stack); }
  bool run();

 private:
  bool read_level(int depth, uint8_t& level);
  bool add(int64_t x, int64_t y, int64_t width, int64_t height, LineWork::Element element);
  bool record_runs(const ps_object& runs);
  bool record_box(int depth, LineWork::Element element);
  bool record_mask();
  bool record();
  bool paint();

  LineWork work_;
  int temporaries_ = temporary_stack.count();
  ps_object read_tokens_ = ps_null(), pixel_rectangle_ = ps_null(), read_mask_ = ps_null();
};

bool Export::read_level(int depth, uint8_t& level) {
  if (operand_count() <= depth) return raise_error(PsError::stackunderflow);
  // An integer is refused, even 0 or 1.
  if (!operand(depth).is(PsType::real)) return raise_error(PsError::typecheck);
  // The fraction is dropped: 0.5 becomes 127, and 1.0 or more becomes 255.
  level = uint8_t(std::clamp(operand(depth).real, 0.0f, 1.0f) * 255);
  return true;
}

bool Export::add(int64_t x, int64_t y, int64_t width, int64_t height, LineWork::Element element) {
  // A negative extent is turned round: x 10 with width -4 gives x1 6 and x2 10. The sums are made
  // in 64 bits, so two large 32-bit integers don't overflow.
  std::tie(element.x1, element.x2) = std::minmax({x, x + width});
  std::tie(element.y1, element.y2) = std::minmax({y, y + height});
  return work_.elements.push(element);
}

// The array lies on top and its level beneath. Each four integers are x, y, width and height, and
// share that level. They stay on the stack until the last has been stored.
bool Export::record_runs(const ps_object& runs) {
  LineWork::Element element = {};
  if (!readable(runs)) return raise_error(PsError::invalidaccess);
  if (!read_level(1, element.level)) return false;
  const std::span<const ps_object> all(runs.array, runs.length);
  // Checked before the first is added, so the loop can use the integers as they are.
  if (!std::ranges::all_of(all, [](const ps_object& n) { return n.is(PsType::integer); })) {
    return raise_error(PsError::typecheck);
  }
  // Whole fours only: ten numbers give two runs, and the last two are passed over.
  for (size_t i = 0; i + 4 <= all.size(); i += 4) {
    if (!add(all[i].integer, all[i + 1].integer, all[i + 2].integer, all[i + 3].integer, element)) {
      return false;
    }
  }
  pop_operands(2);
  return true;
}

// Its four numbers lie `depth` below the top.
bool Export::record_box(int depth, LineWork::Element element) {
  double box[4];
  // The level lies beneath the four numbers. With `depth` 2, for a mask, the box is at 2 to 5 and
  // the level at 6, and seven operands are popped.
  if (!get_number_operands(box, depth) || !read_level(depth + 4, element.level)) return false;
  pop_operands(depth + 5);
  return add(whole_part(box[0]), whole_part(box[1]), whole_part(box[2]), whole_part(box[3]),
             element);
}

bool Export::record_mask() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  const ps_object& bits = operand(1);
  // The boolean is that of readstring, so false means the mask's data ended before the string was
  // full.
  if (!operand(0).integer || !bits.is(PsType::string)) return raise_error(PsError::typecheck);
  if (!readable(bits)) return raise_error(PsError::invalidaccess);
  // The masks share one array, and an element knows its own by where they begin and end. The bits
  // must be copied before record_box pops the string.
  const size_t first = work_.masks.size();
  if (!work_.masks.resize(first + bits.length)) return false;
  std::copy_n(bits.string, bits.length, work_.masks.begin() + first);
  return record_box(2, {0, 0, 0, 0, 0, first, work_.masks.size(), true});
}

// The element's word lies on top.
bool Export::record() {
  // The word may come as a name or as an operator, which then counts by its name.
  const name_record* word = operand(0).is(PsType::name) ? operand(0).name : operand(0).op->name;
  pop_operands(1);
  if (word == system_name(sys::s_p)) {
    // This word and the next bring their operands to the form that rectfill already has, so that
    // what follows needn't know which it was.
    if (!run_text(kPixelRectangle, pixel_rectangle_)) return false;
  } else if (word == system_name(sys::im_l_c_lzw)) {
    // Reads the mask's bits too, in rows of whole bytes: a width of 10 and a height of 4 make 8
    // bytes. The string and a boolean are left above the box.
    if (!run_text(kReadMask, read_mask_)) return false;
  } else if (word != system_name(sys::rectfill)) {
    return raise_error(PsError::typecheck);
  }
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  // What lies on top tells the kind: an array for runs, a boolean for a mask, and otherwise the
  // last number of a box.
  if (operand(0).is_array()) return record_runs(operand(0));
  return operand(0).is(PsType::boolean) ? record_mask() : record_box(0, {});
}

bool Export::paint() {
  const std::string width = std::to_string(work_.width), height = std::to_string(work_.height);
  // The text holds the size of this job, so its procedure is made anew. The matrix turns the image
  // over: with a height of 100, y 100 is row 0.
  ps_object procedure = ps_null();
  return run_text(std::string(kSetSpace) + "<< /ImageType 10 /Width " + width + " /Height " +
                      height + " /ImageMatrix [1 0 0 -1 0 " + height +
                      "] /BitsPerComponent 8 /Decode [0 255] /Method /TIFFIT-LW "
                      "/DataSource () /ramdcs filter >> image",
                  procedure);
}

bool Export::run() {
  for (;;) {
    if (!run_text(kReadTokens, read_tokens_)) return false;
    if (operand_count() < 1) return raise_error(PsError::stackunderflow);
    // The reading stops at an executable token, left on top, or at the end of the file, where it
    // leaves a string. Another kind of object ends the loop too, and is then refused.
    if (!operand(0).is(PsType::name) && !operand(0).is(PsType::operator_)) break;
    if (!record()) return false;
  }
  if (!operand(0).is(PsType::string)) return raise_error(PsError::typecheck);
  pop_operands(1);
  return paint();
}

}  // namespace

bool op::ROZedadDCSExport() {
  constexpr DictKey kKeys[] = {{sys::sizex, {PsType::real, PsType::integer}, kRequired},
                               {sys::sizey, {PsType::real, PsType::integer}, kRequired}};
  const ps_object* values[std::size(kKeys)];
  double width, height;
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::dict)) return raise_error(PsError::typecheck);
  if (!dictmatch(operand(0), kKeys, values) || !number_object_to_double(width, *values[0]) ||
      !number_object_to_double(height, *values[1])) {
    return false;
  }
  // The limits are checked before the casts, which drop a fraction: 100.7 becomes 100, and the
  // result is at least 1.
  if (width < 1 || height < 1) return raise_error(PsError::rangecheck);
  if (width > kMostSamplesInRow || height > INT32_MAX) return raise_error(PsError::limitcheck);
  // The dictionary goes first, as the tokens of the elements are about to use the same stack.
  pop_operands(1);
  return Export(int32_t(width), int32_t(height)).run();
}

}  // namespace rip
