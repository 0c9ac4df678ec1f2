// Links from the spaces that are made of others.
#include "core/colour/special_spaces.h"

#include "core/colour/cie/cie_space.h"
#include "core/colour/colorant_link.h"
#include "core/colour/functions/function_types.h"
#include "core/colour/functions/numeric_program.h"
#include "core/devices/files/file_record.h"
#include "core/graphics/protected_call.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"
#include "core/interp/operands.h"
#include "core/interp/operators/bind.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// Runs a procedure that has its operands on the stack and takes its results.
bool take_results(const ps_object& procedure, int operands, int count, float* out) {
  // The results are read while still on the stack and popped only once that has succeeded; after a
  // failure nothing is popped here.
  if (!call_protected(procedure, operands, count) ||
      !get_float_operands({out, static_cast<size_t>(count)})) {
    return false;
  }
  pop_operands(count);
  return true;
}

// ---------------------------------------------------------------- Indexed

class IndexedLink : public color_link {
 public:
  IndexedLink(SpaceKind base, int components, int last)
      : color_link(SpaceKind::indexed, 1, base, components), last_(last) {}

  Interval range(int) const override { return {0, double(last_)}; }

  // Every form of lookup serves one table of (last + 1) * outputs floats: a string or a file fills
  // it at once, a procedure leaves that to convert. With last = 1 and three outputs it has 6
  // values.
  bool read(const ps_object& lookup) {
    size_t entries = static_cast<size_t>(last_) + 1;
    size_t size = entries * static_cast<size_t>(outputs);
    colors_ = pool_array<float>(mm_pool_color, size);
    if (!colors_) return false;
    if (lookup.is(PsType::string)) {
      if (lookup.length != size) return raise_error(PsError::rangecheck);
      return fill([bytes = lookup.string](size_t i) { return int{bytes[i]}; });
    }
    if (lookup.is(PsType::dict)) return raise_error(PsError::typecheck);
    if (!function_operand_check(lookup)) return false;
    if (lookup.is(PsType::file)) {
      file_record* file;
      return rewind_source(lookup, file) && fill([file](size_t) { return file_getc(file); });
    }
    // Colours that a procedure computes are asked for when they are used.
    procedure_ = lookup;
    // Having this array is what tells convert that colours are computed on demand; for a string or
    // a file it stays null.
    known_ = pool_array<bool>(mm_pool_color, entries);
    return known_ != nullptr;
  }

  bool convert(const float* in, float* out, color_marks&) override {
    // Clipping before the cast keeps the index within the table, and the cast drops a fraction.
    // With last = 3, an operand of 7 gives entry 3 and 1.8 gives entry 1.
    auto index = static_cast<int>(clip(in[0], {0, double(last_)}));
    float* color = colors_.get() + index * outputs;
    if (known_ && !known_[index]) {
      float computed[kMostComponents];
      // An entry is marked as known only after its colour has been limited and stored, so one
      // whose procedure fails is tried again at its next use.
      if (!push_integer(index) || !take_results(procedure_, 1, outputs, computed)) return false;
      limit_to_space(to, computed, outputs);
      std::copy_n(computed, outputs, color);
      known_[index] = true;
    }
    std::copy_n(color, outputs, out);
    // Only bytes need spreading, as a procedure answers in the units of the base space. Tints run
    // from 0 to 1 already, and without a next link there is no range to ask. The table itself
    // keeps the unspread values.
    if (!known_ && next && !space_takes_tints(to)) spread_over_ranges(out);
    return true;
  }

 private:
  // The bytes of a table run through the ranges of the base space, which its link knows.
  void spread_over_ranges(float* color) const {
    for (int i = 0; i < outputs; ++i) {
      color[i] = static_cast<float>(interpolate(color[i], {0, 1}, next->range(i)));
    }
  }

  template <typename ByteAt>
  bool fill(ByteAt byte_at) {
    size_t size = (static_cast<size_t>(last_) + 1) * static_cast<size_t>(outputs);
    for (size_t i = 0; i < size; ++i) {
      // A negative value stands for data that ended too soon, which only a file can give, since
      // the bytes of a string are never below 0.
      int byte = byte_at(i);
      if (byte < 0) return raise_error(PsError::ioerror);
      colors_[i] = static_cast<float>(byte) / 255;
    }
    return true;
  }

  int last_;
  PoolArray<float> colors_;
  ps_object procedure_ = ps_null();
  PoolArray<bool> known_;  // with a procedure: the colours that have been computed
};

// ---------------------------------------------------------------- Separation and DeviceN

class TintTransform : public color_link {
 public:
  TintTransform(SpaceKind from, int inputs, SpaceKind to, int outputs)
      : color_link(from, inputs, to, outputs) {}

  // An array is kept as a procedure, whose operands and results cannot be counted here. Anything
  // else has to be a function with the link's own numbers of inputs and outputs, since convert
  // fills and uses just as many.
  bool read(const ps_object& transform) {
    transform_ = transform;
    if (!function_operand_check(transform)) return false;
    if (transform.is_array()) return true;
    function_ = function_read(transform);
    if (!function_) return false;
    return (function_->inputs == inputs && function_->outputs == outputs) ||
           raise_error(PsError::rangecheck);
  }

  bool convert(const float* in, float* out, color_marks&) override {
    float tints[kMostComponents], result[kMostComponents];
    for (int i = 0; i < inputs; ++i) tints[i] = unit_value(in[i]);
    if (function_) {
      if (!function_evaluate(*function_, tints, result)) return false;
    } else if (transform_.length == 0 && inputs != outputs) {
      // A procedure that leaves the tints where they are says nothing about the colour.
      std::fill_n(result, outputs, to == SpaceKind::device_cmyk ? 0.5f : 0.0f);
      // Without black, CMYK gets 0.5 0.5 0.5 0, while other spaces get zeros. Where inputs equal
      // outputs, an empty procedure is run like any other and its tints become the colour.
      if (to == SpaceKind::device_cmyk) result[3] = 0;
    } else if (!run_procedure(tints, result)) {
      return false;
    }
    limit_to_space(to, result, outputs);
    std::copy_n(result, outputs, out);
    return true;
  }

  // The first colour has the procedure bound, and shows whether it works at all.
  bool convert_block(const float* in, float* out, int count) override {
    // Compiling is tried once, and only when several colours come together. The flag is set
    // whatever the outcome, so a procedure that does not compile is not tried again. The first
    // colour is converted a second time with its group below if compiling succeeds.
    if (count > 1 && !tried_ && transform_.is_array() && transform_.length > 0) {
      if (!color_link::convert_block(in, out, 1)) return false;
      tried_ = true;
      program_.compile(transform_, {}, inputs, outputs);
    }
    if (!program_.compiled()) return color_link::convert_block(in, out, count);
    // `tints` has room for kMostComponents values for all lanes together, so more inputs mean
    // fewer colours at a time; if it held 32, five inputs would leave room for 6.
    const int lanes = std::min(numeric_program::kLanes, kMostComponents / inputs);
    for (int first = 0; first < count; first += lanes) {
      const int now = std::min(lanes, count - first);
      float tints[kMostComponents], *results = out + first * outputs;
      std::transform(in + first * inputs, in + (first + now) * inputs, tints, unit_value);
      bool failed = program_.run(tints, inputs, results, outputs, now) != 0;
      // When the compiled program fails, the whole group is converted again in the base class's
      // way, over the same results; the block fails only if that does.
      if (failed && !color_link::convert_block(tints, results, now)) return false;
      limit_to_space(to, results, now * outputs);
    }
    return true;
  }

 private:
  bool run_procedure(const float* tints, float* result) {
    // Not before it is used, since recognising idioms may run PostScript.
    if (!bound_ && vm->user.AutomaticBinding && !bind_procedure(transform_)) return false;
    // Set also when AutomaticBinding is off, so turning it on later does not bind this procedure.
    // A failed binding leaves it false.
    bound_ = true;
    for (int i = 0; i < inputs; ++i) {
      if (!push_real(tints[i])) return false;
    }
    return take_results(transform_, inputs, outputs, result);
  }

  ps_object transform_ = ps_null();
  bool bound_ = false;
  function_ptr function_;
  bool tried_ = false;  // to compile it
  numeric_program program_;
};

// Each output looks up its input, so that outputs no ink names get a value too. With places 3 and
// 0, source_ becomes 1, -1, -1, 0: the first output takes the second input, the last output the
// first. Places must lie within the device's components.
class ProcessRemap : public color_link {
 public:
  ProcessRemap(SpaceKind from, std::span<const int> places, SpaceKind device)
      : color_link(from, static_cast<int>(places.size()), device, device_components(device)) {
    for (int i = 0; i < inputs; ++i) source_[places[size_t(i)]] = i;
  }

  bool convert(const float* in, float* out, color_marks&) override {
    for (int i = 0; i < outputs; ++i) {
      float tint = source_[i] < 0 ? 0 : unit_value(in[source_[i]]);
      // Additive spaces count light, so an output without an input becomes 1 there and 0
      // elsewhere; a tint of 0.3 becomes 0.7 in RGB.
      out[i] = space_is_additive(to) ? 1 - tint : tint;
    }
    return true;
  }

 private:
  int source_[4] = {-1, -1, -1, -1};  // the input that each output takes
};

// Adds up the tints that meet at each output. For CMYK the constructor also finds the outputs that
// black shares with the other three inks, so that convert can mark tints of black.
class SharedTints : public color_link {
 public:
  SharedTints(SpaceKind from, std::vector<std::vector<int>> receivers, int outputs)
      : color_link(from, static_cast<int>(receivers.size()), SpaceKind::device_n, outputs),
        receivers_(std::move(receivers)) {
    for (size_t i = 0; from == SpaceKind::device_cmyk && i < kBlack; ++i) {
      for (int place : receivers_[i]) {
        const bool is_blacks = std::ranges::count(receivers_[kBlack], place) > 0;
        // Outputs from 8 on have no bit. If cyan goes to outputs 0 and 2 and black to 2 alone, the
        // mask is 1 << 2 = 4.
        if (is_blacks && place < 8) below_black_ |= uint8_t(1 << place);
      }
    }
  }

  bool convert(const float* in, float* out, color_marks& marks) override {
    // The other three inks must be exactly 0, while black may have any value. only_black is
    // written for each colour and needs full black too; `shaded` is left alone for other colours.
    const bool is_tint_of_black =
        from == SpaceKind::device_cmyk && std::count(in, in + kBlack, 0.0f) == kBlack;
    if (is_tint_of_black) marks.shaded = below_black_;  // of other inks there may be more below
    marks.only_black = is_tint_of_black && in[kBlack] >= 1;
    // The outputs are sums and start from 0. Since `in` is still to be read, it must not be the
    // same array as `out`.
    std::fill_n(out, outputs, 0.0f);
    for (int i = 0; i < inputs; ++i) {
      const float tint = space_is_additive(from) ? 1 - unit_value(in[i]) : unit_value(in[i]);
      // Tints of 0.6 and 0.7 at one output give 1, not 1.3. An input without receivers adds
      // nothing.
      for (int place : receivers_[size_t(i)]) out[place] = std::min(out[place] + tint, 1.0f);
    }
    return true;
  }

 private:
  static constexpr size_t kBlack = 3;

  std::vector<std::vector<int>> receivers_;
  uint8_t below_black_ = 0;  // a bit for each output that black shares with others
};

// Reduces CMYK to a single ink in the black output. For place 1, the colour 0.2 0.7 0 0.1 becomes
// 0 0 0 0.7.
class InkOfPlate : public color_link {
 public:
  InkOfPlate(int place, bool keeps_gray)
      : color_link(SpaceKind::device_cmyk, 4, SpaceKind::device_cmyk, 4),
        place_(place),
        keeps_gray_(keeps_gray) {}

  bool convert(const float* in, float* out, color_marks&) override {
    // With at most a trace of the first three inks the colour keeps its own black, whatever the
    // place: for place 1, 0 0 0 0.4 keeps 0.4 instead of losing it.
    const bool gray = keeps_gray_ && *std::max_element(in, in + 3) <= kTraceOfInk;
    std::fill_n(out, 3, 0.0f);
    out[3] = gray ? in[3] : place_ < 0 ? 0 : in[place_];
    return true;
  }

 private:
  int place_;
  bool keeps_gray_;
};

// ---------------------------------------------------------------- all colorants at once

class AllTint : public color_link {
 public:
  AllTint(SpaceKind to, int outputs, int unused)
      : color_link(SpaceKind::separation, 1, to, outputs), unused_(unused) {}

  bool convert(const float* in, float* out, color_marks&) override {
    std::fill_n(out, unused_, 0.0f);
    std::fill(out + unused_, out + outputs, in[0]);
    return true;
  }

 private:
  int unused_;  // outputs at the beginning that get no ink
};

}  // namespace

color_link_ptr indexed_link_create(const ps_object& space, ps_object& base) {
  constexpr int kMostIndex = 4095;
  base = space.array[1];
  SpaceKind kind;
  int components;
  if (!color_space_lookup(base, kind, components)) return nullptr;
  const ps_object& last = space.array[2];
  if (!last.is_number()) return raise_error(PsError::typecheck), nullptr;
  double index = number_value(last);
  // The negated test refuses a NaN as well. A fraction is allowed and dropped by the cast below:
  // 4095.5 passes as 4095, while 4096 is refused.
  if (kind == SpaceKind::pattern || kind == SpaceKind::indexed || !(index >= 0) ||
      index >= kMostIndex + 1) {
    return raise_error(PsError::rangecheck), nullptr;
  }
  std::unique_ptr<IndexedLink> link(new IndexedLink(kind, components, static_cast<int>(index)));
  if (!link || !link->read(space.array[3])) return nullptr;
  return link;
}

color_link_ptr tint_transform_create(SpaceKind from, int inputs, const ps_object& alternative,
                                     const ps_object& transform) {
  SpaceKind to;
  int outputs;
  if (!color_space_lookup(alternative, to, outputs) || !cie_space_check(alternative, to)) {
    return nullptr;
  }
  if (to == SpaceKind::pattern || to == SpaceKind::indexed) {
    return raise_error(PsError::rangecheck), nullptr;
  }
  std::unique_ptr<TintTransform> link(new TintTransform(from, inputs, to, outputs));
  if (!link || !link->read(transform)) return nullptr;
  return link;
}

color_link_ptr process_remap_create(SpaceKind from, std::span<const int> places, SpaceKind device) {
  return color_link_ptr(new ProcessRemap(from, places, device));
}

color_link_ptr shared_tints_create(SpaceKind from, std::vector<std::vector<int>> receivers,
                                   int outputs) {
  return color_link_ptr(new SharedTints(from, std::move(receivers), outputs));
}

color_link_ptr ink_of_plate_create(int place, bool keeps_gray) {
  return color_link_ptr(new InkOfPlate(place, keeps_gray));
}

color_link_ptr all_colorants_create(int outputs) {
  return color_link_ptr(new AllTint(SpaceKind::device_n, outputs, 0));
}

color_link_ptr all_inks_create(bool black_alone) {
  return color_link_ptr(new AllTint(SpaceKind::device_cmyk, 4, black_alone ? 3 : 0));
}

}  // namespace rip
