// The operators that show text: one walk over the string, and what each of them does differently.
#include <cmath>
#include <optional>
#include <utility>

#include "core/dl/device_operations.h"
#include "core/dl/vignettes/vignette.h"
#include "core/fonts/composite/composite_text.h"
#include "core/fonts/fonts.h"
#include "core/fonts/render_char.h"
#include "core/geometry/vectors.h"
#include "core/graphics/ctm.h"
#include "core/graphics/gstate.h"
#include "core/graphics/paths/charpath.h"
#include "core/graphics/paths/number_string.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/low_memory.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "core/separation/recombination/recombination.h"

namespace rip {
namespace {

// Where the operands lie, counted from the top; -1 for those that an operator doesn't have.
struct Variant {
  int count = 1;
  int string = 0;
  // Index of cx, the deepest of the three; the others follow towards the top. In widthshow it is
  // 3: cx at 3, cy at 2, the character at 1, the string at 0.
  int extra_width = -1;  // cx, cy and the character that gets them
  int every_width = -1;  // ax, ay
  int procedure = -1;
  int boolean = -1;
  int numbers = -1;
  bool x_numbers = false;
  bool y_numbers = false;
  bool between = false;  // the procedure runs between characters, not after each
  CharMode mode = CharMode::paint;

  // 0, 1 or 2. It is both how far next_shift moves on per character and the factor in the length
  // check of read_operands.
  size_t numbers_each() const { return size_t{x_numbers} + size_t{y_numbers}; }
};

ps_point user_to_device(ps_point shift) {
  return transform_vector(shift, current_gstate->ctm);
}

// Distances of next to nothing are what rounding left of 0.
bool device_to_user(ps_point device, ps_point& user) {
  const ps_matrix* inverse = ctm_inverse();
  // Without an inverse of the CTM a device distance has no user space value, so stringwidth and
  // cshow end in this error.
  if (!inverse) return raise_error(PsError::undefinedresult);
  user = transform_vector(device, *inverse);
  if (std::fabs(user.x) < 1e-5) user.x = 0;
  if (std::fabs(user.y) < 1e-5) user.y = 0;
  return true;
}

// The device stays prepared from one character to the next; shows nest.
class TextDevice {
 public:
  // An inner show starts unprepared. The destructor gives the outer one its count back but leaves
  // ready false, since what was shown inside has made the outer preparation stale.
  TextDevice() : outer_(text_device) { text_device = {}; }
  ~TextDevice() { text_device = {false, outer_.characters}; }
  TextDevice(const TextDevice&) = delete;
  TextDevice& operator=(const TextDevice&) = delete;

 private:
  text_preparation outer_;
};

// Characters that wait for their object to be closed are closed in here.
bool commit_text() {
  // Cleared before the commit, so that even a failed one leaves the device to be prepared anew.
  // While a character is drawn for the cache, no object of the display list is closed.
  text_device.ready = false;
  return current_gstate->device_kind == DeviceKind::character_cache || dl_commit_object();
}

// What a poll serves may run programs, which are none of the text's business.
bool serve_poll() {
  // Collecting is off while other programs run, or their characters would join this charpath.
  // There is no early return below, so that the collector comes back after a failure too.
  charpath_collector* collecting = charpath_collecting;
  charpath_collecting = nullptr;
  bool done = commit_text() && poll() && check_interrupt();
  // The flag is cleared before the loop runs, so a request raised during the loop is kept for the
  // next poll.
  if (done && std::exchange(attention_needed, false)) done = low_memory_loop();
  charpath_collecting = collecting;
  return done;
}

// A character of a composite font, while a procedure runs for it: that of cshow, or of the Type 3
// font that a CMap has led to. Only such a procedure can show a string in a CIDFont, and only the
// one byte that stands for this character.
struct CharacterInHand {
  // Contexts nest like a stack: the constructor puts this one in the given place, the destructor
  // puts back what was there. The spec is held by reference and must outlive the context.
  CharacterInHand(const CharacterInHand*& place, const char_spec& spec, CompositeText* text)
      : spec(spec), font(current_gstate->text.font.dict), text(text), place_(place), outer_(place) {
    place = this;
  }
  ~CharacterInHand() { place_ = outer_; }
  CharacterInHand(const CharacterInHand&) = delete;
  CharacterInHand& operator=(const CharacterInHand&) = delete;

  const char_spec& spec;
  // The font current when the context was opened. take_character_in_hand compares it with the font
  // of a string to tell whether cshow's procedure still uses the font it was called with.
  const dict_body* font;
  CompositeText* text;

 private:
  const CharacterInHand*& place_;
  const CharacterInHand* outer_;
};
// Set by call_after while cshow's procedure runs; drawing_context is set by draw while a character
// is rendered. Both are null outside of these.
const CharacterInHand* cshow_context = nullptr;
const CharacterInHand* drawing_context = nullptr;

bool current_font_is_composite() {
  return current_gstate->text.font_type == 0 && current_gstate->text.font.is(PsType::dict);
}

// A CID without a glyph gives way to what its CMap has for that, perhaps in another font.
bool render_notdef(char_spec spec, CompositeText& text, CharMode mode, ps_point at) {
  // The replacement may switch fonts, so the text state is copied first and put back whether or
  // not rendering succeeds. The spec comes by value: the caller goes on with the code it had,
  // which find_advance and call_after still need.
  gstate_text font = current_gstate->text;
  gstate_text_forget_cache(font);
  bool done = text.replace_by_notdef(spec) && render_char(spec, mode, at);
  current_gstate->text = font;
  return done;
}

// What is run for colours or glyphs may install a device, whose procedures may empty the path.
bool find_current_point(ps_point& point) {
  const path_segment* last = current_gstate->path.last_segment;
  if (last) point = last->point();
  return last || raise_error(PsError::nocurrentpoint);
}
bool move_current_point(ps_point to) {
  // Fetched just for the check: if a procedure has emptied the path, this raises nocurrentpoint
  // instead of starting a new path.
  ps_point before;
  return find_current_point(before) && path_moveto_more(to, seg_moveto, current_gstate->path);
}

// Serves one call of one operator. run reads the operands and moves them to the temporary stack,
// show_all sets up what the mode needs, and walk_string takes the characters one by one. The
// variant is held by reference, so it has to live until run returns.
class Show {
 public:
  explicit Show(const Variant& variant) : variant_(variant) {}
  bool run();

 private:
  bool read_operands();
  bool read_shift(int index, ps_point& shift) {
    double xy[2];
    if (!get_number_operands(xy, index - 1)) return false;
    shift = user_to_device({xy[0], xy[1]});
    return true;
  }
  bool read_numbers();
  bool number_at(size_t index, double& value);
  bool next_shift(ps_point& shift);
  bool find_advance(int32_t code, ps_point& advance);
  bool take_character_in_hand();
  bool next_character(ByteSpan& rest, char_spec& spec);
  bool draw(const char_spec& spec, ps_point at);
  bool walk_string();
  bool walk();
  bool show_all();
  bool call(bool& ended);
  bool call_between(int32_t code, bool& ended);
  bool call_after(const char_spec& spec, ps_point advance, bool& ended);

  const Variant& variant_;
  ps_object string_ = ps_null();
  ps_object procedure_ = ps_null();
  bool strokes_ = false;         // charpath: outlines of strokes, not their lines
  ps_object array_ = ps_null();  // the numbers, unless they were packed in a string
  number_list numbers_;
  // Counts single numbers, not pairs: xyshow uses two for each character.
  size_t number_count_ = 0;
  size_t next_number_ = 0;
  ps_point extra_ = {};
  int32_t extra_code_ = -1;
  ps_point every_ = {};
  // Stays -1 until the first character, which is how call_between knows that there is no pair yet.
  int32_t previous_code_ = -1;
  // Summed in device space; run converts it to user space once, at the end.
  ps_point total_ = {};
  // Fixed when the object is made, so a procedure that selects another font doesn't change how the
  // rest of the string is split into characters.
  bool composite_ = current_font_is_composite();
  CompositeText* text_ = nullptr;     // where the characters come from, in a composite font
  std::optional<char_spec> in_hand_;  // the one that the string stands for
  bool unwinding_ = false;            // a procedure of the job has stopped: its stack is left alone
};

bool Show::read_numbers() {
  const ps_object& numbers = operand(variant_.numbers);
  if (!numbers.is_array() && !numbers.is(PsType::string)) return raise_error(PsError::typecheck);
  if (!readable(numbers)) return raise_error(PsError::invalidaccess);
  if (numbers.is(PsType::string)) {
    if (!read_number_string(numbers, 1, numbers_)) return false;
    number_count_ = numbers_.count;
  } else {
    // Elements of an array are converted when their character comes, so a bad one stops the text
    // after the characters before it. A string of numbers is decoded here as a whole.
    array_ = numbers;
    number_count_ = numbers.length;
  }
  return true;
}

// Needs string_ to be set. It leaves in_hand_ empty for fonts that are neither CID-keyed nor Type
// 3, whose strings are read as plain codes.
bool Show::take_character_in_hand() {
  gstate_text& font = current_gstate->text;
  const bool by_cid = is_cid_keyed(font.font_type);
  if (!by_cid && font.font_type != 3) return true;
  auto stands_for = [this](const char_spec& spec) {
    // Only the low byte counts: a character with show_code 0x1234 is matched by the one-byte
    // string 0x34, which is also the code that call_after hands to the procedure.
    return string_.length == 1 && string_.string[0] == static_cast<uint8_t>(spec.show_code);
  };
  const bool in_cshow = cshow_context && cshow_context->font == font.font.dict;
  if (by_cid && in_cshow) {
    in_hand_ = cshow_context->spec;
    text_ = cshow_context->text;
    return stands_for(*in_hand_) || raise_error(PsError::rangecheck);
  }
  const CharacterInHand* context = in_cshow ? cshow_context : drawing_context;
  // With no character to stand for, a CID-keyed font is refused, while a Type 3 font goes on and
  // shows its string as ordinary codes.
  if (!context || context->spec.type3_cid < 0 || !stands_for(context->spec)) {
    return !by_cid || invalid_font();
  }
  in_hand_ = context->spec;
  if (by_cid) {
    // The CID becomes the code, and is taken out of type3_cid so that a show nested in this one
    // can't use it a second time.
    in_hand_->code = std::exchange(in_hand_->type3_cid, -1);
  } else {
    // The codes 0x1234 and 0x5634 both arrive as the byte 0x34 but may have different CIDs, so
    // what is cached for the byte could be wrong for the next character.
    font.caching_allowed = false;
  }
  return true;
}

// Nothing is popped here, so after any of these errors the operands still lie where the program
// put them. The order of the checks decides which error is raised when several apply.
bool Show::read_operands() {
  if (variant_.between && composite_) {
    return raise_error(PsError::invalidfont);  // codes of composite fonts come in several bytes
  }
  if (operand_count() < variant_.count) return raise_error(PsError::stackunderflow);
  if (variant_.extra_width >= 0) {
    // In awidthshow extra_width is 5: cx at 5, cy at 4 and the character at 3, above which lie ax,
    // ay and the string.
    const ps_object& code = operand(variant_.extra_width - 2);
    if (!read_shift(variant_.extra_width, extra_)) return false;
    if (!code.is(PsType::integer)) return raise_error(PsError::typecheck);
    if (code.integer < 0 || (code.integer > 255 && !composite_))
      return raise_error(PsError::rangecheck);
    extra_code_ = code.integer;
  }
  if (variant_.every_width >= 0 && !read_shift(variant_.every_width, every_)) return false;
  int string = variant_.string;
  if (variant_.procedure >= 0) {
    int procedure = variant_.procedure;
    // Programs also give cshow its operands the other way round.
    if (!variant_.between && !operand(procedure).is_array()) std::swap(procedure, string);
    procedure_ = operand(procedure);
    if (!procedure_.is_array()) return raise_error(PsError::typecheck);
    if (!may_execute(procedure_)) {
      return raise_error(PsError::invalidaccess);
    }
  }
  string_ = operand(string);
  if (!string_.is(PsType::string)) return raise_error(PsError::typecheck);
  if (!readable(string_)) return raise_error(PsError::invalidaccess);
  if (!take_character_in_hand()) return false;
  if (variant_.boolean >= 0) {
    const ps_object& strokes = operand(variant_.boolean);
    if (!strokes.is(PsType::boolean)) return raise_error(PsError::typecheck);
    strokes_ = strokes.integer;
  }
  if (variant_.numbers >= 0 && !read_numbers()) return false;
  if (variant_.mode != CharMode::metrics && !current_gstate->path.last_segment) {
    return raise_error(PsError::nocurrentpoint);
  }
  // "abc" with xyshow needs 6 numbers; with 5 it fails before anything is drawn. In a composite
  // font the bytes don't tell how many characters there are, so there next_shift checks as it
  // goes.
  return composite_ || string_.length * variant_.numbers_each() <= number_count_ ||
         raise_error(PsError::rangecheck);
}

bool Show::number_at(size_t index, double& value) {
  if (!array_.is_array()) return value = numbers_.values[index], true;
  return number_object_to_double(value, array_.array[index]);
}

bool Show::next_shift(ps_point& shift) {
  // A whole set of numbers must be left, which is why number_at needn't check its index. An axis
  // without numbers stays 0, as y does in xshow.
  if (next_number_ + variant_.numbers_each() > number_count_)
    return raise_error(PsError::rangecheck);
  ps_point user = {};
  if (variant_.x_numbers && !number_at(next_number_++, user.x)) return false;
  if (variant_.y_numbers && !number_at(next_number_++, user.y)) return false;
  shift = user_to_device(user);
  return true;
}

// An `exit` in the procedure ends the text. Everything else that ends it goes on unwinding.
bool Show::call(bool& ended) {
  if (!push_execution(procedure_)) return false;
  if (run_interpreter(1, &ended)) return true;
  // Set when the procedure ended by anything but `exit`; run then doesn't put the operands back.
  // If push_execution fails, nothing has run and they are put back.
  unwinding_ = !ended;
  return ended;
}

bool Show::call_between(int32_t code, bool& ended) {
  // For "abc" the procedure runs with a and b before b is drawn, then with b and c, and not after
  // c. The text so far is committed first, because the procedure may paint or change the graphics
  // state.
  if (previous_code_ >= 0) {
    if (!commit_text() || !push_integer(previous_code_) || !push_integer(code) || !call(ended)) {
      return false;
    }
    if (ended) return true;
    if (!current_gstate->path.last_segment) return raise_error(PsError::nocurrentpoint);
  }
  previous_code_ = code;
  return true;
}

bool Show::call_after(const char_spec& spec, ps_point advance, bool& ended) {
  const bool by_cid = is_cid_keyed(current_gstate->text.font_type);
  ps_point user;
  // A CID-keyed font gets the low byte, since the procedure can show the character just as a
  // one-byte string. For other fonts it is the code within the font that was selected.
  if (!device_to_user(advance, user) || !push_integer(by_cid ? spec.show_code & 0xff : spec.code) ||
      !push_real(user.x) || !push_real(user.y)) {
    return false;
  }
  // A named local, so that it lasts until the procedure has returned.
  CombinedFontMatrix matrix;
  CharacterInHand context(cshow_context, spec, text_);
  return call(ended);
}

bool Show::find_advance(int32_t code, ps_point& advance) {
  // Given numbers replace the width of the character. Otherwise the width is the one render_char
  // has just left in char_device_advance, so this must follow draw before anything else is
  // rendered.
  if (variant_.numbers >= 0) return next_shift(advance);
  advance = char_device_advance + every_;
  if (code == extra_code_ && variant_.extra_width >= 0) advance = advance + extra_;
  return true;
}

bool Show::next_character(ByteSpan& rest, char_spec& spec) {
  if (composite_) return text_->next(rest, spec);
  spec.code = spec.show_code = rest[0];
  // The character in hand takes the place of what the byte would select; the byte is consumed all
  // the same, which ends the string.
  if (in_hand_) spec = *in_hand_;
  rest = rest.subspan(1);
  return true;
}

bool Show::draw(const char_spec& spec, ps_point at) {
  if (!text_ && !in_hand_) return render_char(spec, variant_.mode, at);
  CharacterInHand context(drawing_context, spec, text_);
  bool missing = false;
  // Without a text there is no CMap to ask for a replacement, so render_char isn't asked to report
  // a missing glyph and draws CID 0 itself.
  return render_char(spec, variant_.mode, at, text_ ? &missing : nullptr) &&
         (!missing || render_notdef(spec, *text_, variant_.mode, at));
}

bool Show::walk_string() {
  bool measures = variant_.mode == CharMode::metrics, ended = false;
  for (ByteSpan rest(string_.string, string_.length); !rest.empty();) {
    if (poll_due() && !serve_poll()) return false;
    // Taken before next_character shortens the rest, so it includes this character. In a composite
    // font it is an upper limit, as a character may take several bytes.
    const auto most = static_cast<int32_t>(rest.size());
    char_spec spec;
    if (!next_character(rest, spec)) return false;
    // Returning ended covers both cases: true after an `exit`, which counts as success, and false
    // after an error.
    if (variant_.between && (!call_between(spec.code, ended) || ended)) return ended;
    text_device.characters = variant_.between ? 1 : most;
    ps_point at = {}, advance;
    // Read afresh for each character, because a procedure may have moved the current point or
    // emptied the path.
    if (!measures && !find_current_point(at)) return false;
    if (!draw(spec, at) || !find_advance(spec.show_code, advance)) return false;
    if (measures) {
      total_ = total_ + advance;
    } else if (!move_current_point(at + advance)) {
      return false;
    }
    if (variant_.procedure >= 0 && !variant_.between &&
        (!call_after(spec, advance, ended) || ended)) {
      return ended;
    }
  }
  return true;
}

// No restore takes the root away while it lies on the temporary stack.
bool Show::walk() {
  if (!composite_) return walk_string();
  // The root font is kept on the stack because selecting characters makes other fonts current. It
  // must be popped on success and failure alike, as run finds its operands by their distance from
  // the top.
  if (!font_setup() || !push_object(current_gstate->text.font, temporary_stack)) return false;
  CompositeText text;
  text_ = &text;
  bool done = walk_string();
  text_ = nullptr;
  pop_object(temporary_stack);
  return done;
}

bool Show::show_all() {
  if (string_.length == 0) return true;
  if (variant_.mode == CharMode::metrics) return walk();
  if (variant_.mode == CharMode::path) {
    charpath_collector marker;
    // walk is called within the argument, so char_path_end also runs, and learns of it, when the
    // walk fails.
    return char_path_begin(marker, strokes_) && char_path_end(marker, walk());
  }
  TextDevice device;
  text_device.characters = string_.length;
  return prepare_text_device() && walk() && commit_text();
}

bool Show::run() {
  if (variant_.mode != CharMode::path && !end_vignette_run()) return false;
  if (variant_.mode == CharMode::paint && !recombine_place_plate()) return false;
  if (!read_operands()) return false;
  // The operands stay where nothing that runs meanwhile finds them.
  int kept = 0;
  // Deepest first, so they lie in the same order as before. If a push fails, those already moved
  // are dropped, and the operands are still on their own stack.
  for (int i = variant_.count - 1; i >= 0; --i, ++kept) {
    if (!push_object(operand(i), temporary_stack)) return pop_objects(kept, temporary_stack), false;
  }
  pop_operands(variant_.count);
  bool done = show_all();
  if (done && variant_.mode == CharMode::metrics && variant_.procedure < 0) {
    ps_point user = {};
    // An empty string gives 0 0 without needing the inverse of the CTM, so it works even where the
    // matrix has none.
    done = (string_.length == 0 || device_to_user(total_, user)) && push_real(user.x) &&
           push_real(user.y);
  }
  for (int i = variant_.count - 1; !done && !unwinding_ && i >= 0; --i) {
    // The error that stopped the text is kept across the push, which could replace it. If the push
    // itself fails, its own error stands.
    PsError error = pending_error;
    if (!push_operand(*stack_index(i, temporary_stack))) break;
    pending_error = error;
  }
  pop_objects(variant_.count, temporary_stack);
  return done;
}

bool show_with(const Variant& variant) {
  return Show(variant).run();
}

}  // namespace

namespace op {

bool show() {
  return show_with({});
}
bool ashow() {
  return show_with({.count = 3, .every_width = 2});
}
bool widthshow() {
  return show_with({.count = 4, .extra_width = 3});
}
bool awidthshow() {
  return show_with({.count = 6, .extra_width = 5, .every_width = 2});
}
bool xshow() {
  return show_with({.count = 2, .string = 1, .numbers = 0, .x_numbers = true});
}
bool yshow() {
  return show_with({.count = 2, .string = 1, .numbers = 0, .y_numbers = true});
}
bool xyshow() {
  return show_with({.count = 2, .string = 1, .numbers = 0, .x_numbers = true, .y_numbers = true});
}
bool stringwidth() {
  return show_with({.mode = CharMode::metrics});
}
bool cshow() {
  // Measures like stringwidth, but having a procedure it leaves no total on the stack and needs no
  // current point.
  return show_with({.count = 2, .procedure = 1, .mode = CharMode::metrics});
}
bool kshow() {
  return show_with({.count = 2, .procedure = 1, .between = true});
}
bool charpath() {
  return show_with({.count = 2, .string = 1, .boolean = 0, .mode = CharMode::path});
}

// Takes a single glyph without going through Show, so it does its own checks, commit and restoring
// of the operand.
bool glyphshow() {
  if (!end_vignette_run() || !recombine_place_plate()) return false;
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  char_spec spec;
  const ps_object& glyph = operand(0);
  if (glyph.is(PsType::string)) {
    spec.glyph_name = cache_name({reinterpret_cast<const char*>(glyph.string), glyph.length});
    if (!spec.glyph_name) return false;
  } else if (glyph.is(PsType::name)) {
    spec.glyph_name = glyph.name;
  } else if (glyph.is(PsType::integer)) {
    spec.code = glyph.integer;
  } else {
    return raise_error(PsError::typecheck);
  }
  ps_point at;
  if (!find_current_point(at)) return false;
  if (current_font_is_composite()) return invalid_font();
  // The two are equal exactly when they don't fit: a CID-keyed font with a name, or another font
  // with an integer.
  if (is_cid_keyed(current_gstate->text.font_type) == (spec.glyph_name != nullptr)) {
    return raise_error(PsError::typecheck);
  }
  // A copy, as glyph refers to the stack slot that is popped next; it is pushed back if drawing
  // fails.
  const ps_object kept = glyph;
  pop_operands(1);
  TextDevice device;
  if (prepare_text_device() && render_char(spec, CharMode::paint, at) && commit_text() &&
      move_current_point(at + char_device_advance)) {
    return true;
  }
  PsError error = pending_error;
  if (push_operand(kept)) pending_error = error;
  return false;
}

}  // namespace op
}  // namespace rip
