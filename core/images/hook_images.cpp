// Images for the hooks: their callbacks, their filters, their rows as fills, and their report.
#include "core/images/hook_images.h"

#include <algorithm>
#include <cmath>

#include "core/devices/files/file_record.h"
#include "core/dl/hooks/hook_report.h"
#include "core/graphics/fill.h"
#include "core/graphics/paths/path_shape.h"
#include "core/halftone/halftone_state.h"
#include "core/halftone/tint_levels.h"
#include "core/images/image_rows.h"
#include "core/interp/access.h"
#include "core/interp/dictmatch.h"
#include "core/separation/colorant_set.h"

namespace rip {
namespace {

// Takes an image through the job's hooks: the callback is consulted before the data is read, each
// row is passed on as it arrives, and a final answer is asked for at the end. The callback settles
// whether there is a final handler, a set of filters or a form in which rows are offered as fills,
// and buffers are allocated only for what that needs. While `read` runs, the image's `hooks`
// pointer brings its rows back here, where they are unpacked once and then written or offered. The
// last part fills the dictionary that describes the image to a callback, mask included.
constexpr sys::Number kFilterNames[] = {sys::InputFilter, sys::OutputFilter, sys::MaskFilter};

bool is_procedure(const ps_object& object) {
  return object.is_array() && object.executable();
}

// Liveness is tested first, because the file behind the object is only looked into after that.
bool can_be_written(const ps_object& file) {
  return file_is_live(file) && file.file->is_output() && writable(file);
}

}  // namespace

// ---------------------------------------------------------------- before the data

bool HookedImage::take_filters(HookCall& call) {
  // In the older form the procedure leaves two operands, the input filter below the output filter.
  // The mask filter stays null.
  if (option_is_on(HookOption::older_form, object_)) {
    if (call.results() < 2) return raise_error(PsError::stackunderflow);
    filters_[kInput] = operand(1);
    filters_[kOutput] = operand(0);
    pop_operands(2);
  } else {
    ps_object dict;
    if (!call.take(PsType::dict, dict)) return false;
    // kFilterNames stands in the order of the Filter enum, so one index serves both. A key that is
    // absent leaves its filter null.
    for (size_t i = 0; i < std::size(filters_); ++i) {
      const ps_object* file;
      if (!dictmatch_key(dict, {kFilterNames[i], {PsType::file, PsType::null}}, file)) return false;
      if (file) filters_[i] = *file;
    }
  }
  // The older form takes its operands untested, so types are checked here for both forms. A null
  // passes and means that nothing is written for that filter.
  return std::ranges::all_of(filters_, [&](const ps_object& file) {
    if (file.is(PsType::null)) return true;
    if (!file.is(PsType::file)) return raise_error(PsError::typecheck);
    return can_be_written(file) ? held_.hold(file) : raise_error(PsError::ioerror);
  });
}

// Handles a callback given as a dictionary: Begin runs now and returns the filters, End is kept
// for finish(). Either may be absent. Without Begin the filters all stay null, but End is still
// called in the form that receives them.
bool HookedImage::run_begin(const ps_object& dict) {
  const ps_object *begin = dict_lookup(dict, sys::Begin), *end = dict_lookup(dict, sys::End);
  if ((begin && !is_procedure(*begin)) || (end && !is_procedure(*end))) {
    return raise_error(PsError::typecheck);
  }
  if (end) handler_ = *end;
  gets_filters_ = true;
  if (!begin) return true;
  // `begin` points into the dictionary, which the procedure itself may change while it runs, so a
  // copy is run.
  const ps_object procedure = *begin;
  HookReport report;
  HookCall call;
  return dl_hook_object_dict(report, object_) && call.run(procedure, {&report.dict(), 1}) &&
         take_filters(call);
}

// A dictionary brings Begin and End, a procedure becomes the final handler, and anything else is
// read as an array of choices in order of preference. The first usable element wins. The recursion
// goes one level deep, since only dictionaries and procedures are passed down and both return at
// once. If no element fits, rows_as_ stays none and nothing is watched.
bool HookedImage::choose(const ps_object& callback) {
  if (callback.is(PsType::dict)) return run_begin(callback);
  if (is_procedure(callback)) return handler_ = callback, true;
  for (const ps_object& element : std::span(callback.array, callback.length)) {
    if (element.is(PsType::dict) || is_procedure(element)) return choose(ps_object(element));
    if (!element.is(PsType::name)) return raise_error(PsError::typecheck);
    rows_as_ = conversion_named(element, object_);
    // Under a general matrix a run of pixels is no upright rectangle on the device, so that choice
    // is dropped, as it is for an image with a mask. The search then goes on with the next name.
    if (rows_as_ == ObjectClass::rectangle && (to_device_.kind == kGeneral || args_.mask)) {
      rows_as_ = ObjectClass::none;
    }
    if (rows_as_ != ObjectClass::none) break;
  }
  return true;
}

// Allocates for the work that rows will need. When there is none, bytes_ stays null, and
// run_dl_hooks_for_image_data takes that as the sign that rows need not be unpacked.
bool HookedImage::prepare_rows() {
  const bool converts = filters_[kOutput].is(PsType::file) && !args_.is_mask();
  // Rows of several sources arrive one source behind the other and have to be woven into pixels
  // before the input filter gets them.
  const bool weaves = filters_[kInput].is(PsType::file) && args_.source_count > 1;
  if (!converts && !weaves && rows_as_ == ObjectClass::none) return true;
  // Two bytes hold any sample, as the deepest has 12 bits. The buffer serves write_input and then
  // write_output, so it takes the larger need: one component and four outputs give max(2, 4) = 4
  // bytes a pixel.
  size_t each = 2 * size_t(args_.components);
  if (converts) {
    if (!colors_.emplace().start(args_, screen_of(*object_.state))) return false;
    const size_t outputs = colors_->colorants().size();
    if (!(levels_ = pool_array<uint16_t>(mm_pool_temp, size_t(args_.width) * outputs)))
      return false;
    each = std::max(each, outputs);
  }
  bytes_ = pool_array<uint8_t>(mm_pool_temp, size_t(args_.width) * each);
  return bytes_ && unpacker_.allocate(args_.width, args_.components, args_.bits);
}

bool HookedImage::begin_dl_hooks_for_image() {
  object_.image = &args_;
  object_.color_type = args_.color_type;
  object_.has_color_values = args_.is_mask();
  if (!begin_dl_hook_page()) return false;
  // Nothing can be marked, so no callback is chosen. The image counts as unwatched and its data is
  // still read.
  if (current_target->actual == Target::none || is_clipped_out(object_)) return true;
  // This comes before choose(), which looks at the kind of the matrix to decide about rectangles.
  if (!image_device_matrix(args_, to_device_)) return false;
  const hook_tables& tables = *object_.state->hooks;
  // A rebuilt image skips the image callback; its rows are always offered as fills.
  if (args_.rebuilt) {
    rows_as_ = ObjectClass::fill;
  } else if (tables.has_callback(ObjectClass::image) &&
             !choose(ps_object(tables.of(ObjectClass::image).callback))) {
    return false;
  }
  return prepare_rows();
}

// ---------------------------------------------------------------- rows

bool HookedImage::write(Filter filter, std::span<const uint8_t> bytes) {
  // A filter that was not given counts as written, so callers need not ask.
  const ps_object& file = filters_[filter];
  if (!file.is(PsType::file)) return true;
  // Asked again for each row, as a data procedure may have closed the file since the last one. If
  // the write itself fails, the file's last_error decides the result.
  if (!file_is_live(file)) return raise_error(PsError::ioerror);
  return file_write(file.file, {reinterpret_cast<const char*>(bytes.data()), bytes.size()}) ||
         file.file->methods->last_error(file.file);
}

// A single source is passed on byte for byte. Several are packed again from the unpacked samples,
// with the row filled up to a whole byte: 5 pixels of 3 components at 4 bits are 60 bits, hence 8
// bytes.
bool HookedImage::write_input(std::span<const uint8_t> row) {
  if (args_.source_count == 1 || !filters_[kInput].is(PsType::file)) return write(kInput, row);
  const size_t samples = size_t(args_.width) * size_t(args_.components);
  pack_samples(args_.bits, unpacker_.samples(), samples, bytes_.get());
  return write(kInput, {bytes_.get(), (samples * size_t(args_.bits) + 7) / 8});
}

// A byte for each colorant, as colours are reported: light in gray and RGB, else ink. Levels that
// need more than a byte are scaled down.
bool HookedImage::write_output() {
  // The converter exists only for an image, not a mask, that has an output filter.
  if (!colors_) return true;
  if (!colors_->convert_pixels(unpacker_.samples(), levels_.get(), args_.width)) return false;
  const std::span<const int32_t> colorants = colors_->colorants();
  const colorant_set& page = page_colorants(*object_.state);
  const size_t count = size_t(args_.width) * colorants.size();
  for (size_t c = 0; c < colorants.size(); ++c) {
    // Levels grow towards light, so ink is the distance from the top level.
    const uint32_t top = max_tint_level(screen_of(*object_.state), colorants[c]);
    const bool light =
        page.model <= ProcessModel::rgb && std::ranges::count(page.process, colorants[c]);
    // Levels lie pixel by pixel, so one colorant is found by stepping over the others.
    for (size_t i = c; i < count; i += colorants.size()) {
      const uint32_t level = std::min<uint32_t>(levels_[i], top),
                     value = light ? level : top - level;
      // Rounds to the nearest: with a top of 1000, a value of 750 gives (191250 + 500) / 1000 =
      // 191. A top of 255 or less is passed on unscaled.
      bytes_[i] = uint8_t(top > 255 ? (value * 255 + top / 2) / top : value);
    }
  }
  return write(kOutput, {bytes_.get(), count});
}

// Offers the pixels from `first` up to but not including `end` of the present row as one filled
// polygon. Mask samples that differ from the polarity paint nothing and are passed over as a
// success.
bool HookedImage::offer_run(int32_t first, int32_t end, const uint16_t* samples) {
  if (args_.is_mask() && (samples[0] != 0) != args_.polarity) return true;
  if (!args_.is_mask()) {
    float values[kMostComponents];
    for (size_t i = 0; i < size_t(args_.components); ++i) {
      // Maps a sample to its decode range: 51 of 8 bits with a range from 0 to 1 gives 51 / 255 =
      // 0.2.
      values[i] = std::lerp(args_.decode[2 * i], args_.decode[2 * i + 1],
                            samples[i] / float((1 << args_.bits) - 1));
    }
    limit_to_space(object_.state->colour.heads[args_.color_type]->kind, values, args_.components);
    // The colour goes into the copy made by keep_state, so the job's own graphics state is
    // untouched.
    if (!set_color_values(*object_.state, args_.color_type, values)) return false;
  }
  const double x1 = first, x2 = end, y1 = row_, y2 = row_ + 1;
  ps_point corners[] = {{x1, y1}, {x2, y1}, {x2, y2}, {x1, y2}};
  for (ps_point& corner : corners) corner = transform_point(corner, to_device_);
  OwnedPath path;
  if (!path_append_polygon(path, corners, 4)) return false;
  // Changed in a copy, since object_ must still describe the whole image in finish(). The path is
  // local and has to last only for this call.
  dl_hook_object_record run = object_;
  run.offered = rows_as_;
  run.has_color_values = true;
  run.path = &path;
  run.rule = kFillNonzero;
  // Kept because, without a handler, the answer to the last run becomes the answer for the image.
  // Only an error stops the rows.
  last_answer_ = run_dl_hook_callback(run);
  return last_answer_ != HookAnswer::error;
}

// Joins neighbours with equal raw samples: a row A A B B B A is offered as 0 to 2, 2 to 5 and 5 to
// 6. The row number advances even if nothing was painted, as it places the next row.
bool HookedImage::offer_runs() {
  const auto each = size_t(args_.components);
  const uint16_t* samples = unpacker_.samples();
  for (int32_t first = 0, end; first < args_.width; first = end) {
    const uint16_t* color = samples + size_t(first) * each;
    end = first + 1;
    while (end < args_.width && std::equal(color, color + each, samples + size_t(end) * each))
      ++end;
    if (!offer_run(first, end, color)) return false;
  }
  ++row_;
  return true;
}

bool HookedImage::run_dl_hooks_for_image_data(const image_args& part,
                                              std::span<const uint8_t> row) {
  // Rows of a separate mask leave before the unpacker, which is laid out for the image's own
  // components and depth.
  if (part.kind == ImageKind::image_mask) return write(kMask, row);
  // Must come first: the runs, the woven input and the output colours are all read from the
  // unpacked samples.
  if (bytes_) unpacker_.run(RowSources(args_, row.data()).all(), args_.width);
  if (rows_as_ != ObjectClass::none) return offer_runs();
  if (!args_.is_mask()) return write_input(row) && write_output();
  // An image that is itself a mask goes to the mask filter. In the older form that one is null,
  // and the same bytes go to both others instead.
  return write(kMask, row) && (!option_is_on(HookOption::older_form, object_) ||
                               (write(kInput, row) && write(kOutput, row)));
}

// ---------------------------------------------------------------- after them

HookAnswer HookedImage::finish() {
  // Without a handler the last run decides, or `add` if none was offered.
  if (handler_.is(PsType::null)) return last_answer_;
  if (!gets_filters_) return run_final_callback(object_, handler_, {});
  if (option_is_on(HookOption::older_form, object_)) {
    return run_final_callback(object_, handler_, {filters_, 2});
  }
  ps_object dict;
  {
    // The block ends this VM mode before the callback runs.
    VmMode local(false);
    if (!dict_create(3, dict)) return HookAnswer::error;
  }
  for (size_t i = 0; i < std::size(filters_); ++i) {
    if (filters_[i].is(PsType::file) && !dict_insert_name(dict, kFilterNames[i], filters_[i])) {
      return HookAnswer::error;
    }
  }
  return run_final_callback(object_, handler_, {&dict, 1});
}

// The image is reported as it began, whatever its data procedures do. A restore that would take
// away what the state refers to finds the witness, and is refused.
bool HookedImage::keep_state() {
  VmMode local(false);
  ps_object witness;
  if (!make_string(1, witness) || !held_.hold(witness) || !gstate_copy(state_, *current_gstate)) {
    return false;
  }
  // From here the record reads the copy, matrices included, so a data procedure that changes the
  // graphics state does not change the report.
  object_.state = &state_;
  object_.ctm = &state_.ctm;
  object_.default_matrix = &state_.device.default_matrix;
  return true;
}

// Unwatched images are just read, and their `hooks` are never set. For the others the state is
// copied before `read` can run any data procedure, and the handler is asked only if all the data
// came through.
HookAnswer HookedImage::run_dl_hooks_for_image(const std::function<bool()>& read) {
  if (!begin_dl_hooks_for_image()) return HookAnswer::error;
  OpenTarget stays;  // also when a data procedure leaves the last state that has hooks
  const bool watched = gets_filters_ || !handler_.is(PsType::null) || rows_as_ != ObjectClass::none;
  if (!watched) return answer_through_tape(read() ? HookAnswer::add : HookAnswer::error);
  args_.hooks = this;
  if (args_.mask) args_.mask->hooks = this;
  return answer_through_tape(keep_state() && read() ? finish() : HookAnswer::error);
}

// Also runs when keep_state was never reached, so state_ must be fit to be freed as constructed.
HookedImage::~HookedImage() {
  gstate_free(state_);
  args_.hooks = nullptr;
  if (args_.mask) args_.mask->hooks = nullptr;
}

// ---------------------------------------------------------------- the report

namespace {

// Holds two references, so the object record and the matrix must outlive it.
class ImageReport {
 public:
  ImageReport(const dl_hook_object_record& object, const ps_matrix& to_device)
      : object_(object), to_device_(to_device) {}
  bool put_part(const Answers& image, const image_args& part, int type) const;
  bool make_part(const Answers& asking, const image_args& part, ps_object& dict) const;

 private:
  bool write_matrix(const image_args& part, ps_object& matrix) const;
  bool put_outputs(const Answers& image, const image_args& part) const;

  const dl_hook_object_record& object_;
  const ps_matrix& to_device_;
};

bool ImageReport::write_matrix(const image_args& part, ps_object& written) const {
  ps_matrix matrix;
  if (!matrix_inverse(*object_.ctm, matrix)) return raise_error(PsError::undefinedresult);
  matrix_mult(to_device_, matrix, matrix);
  matrix_mult(matrix, part.matrix, matrix);
  matrix_clean(matrix);
  return array_of_objects(matrix_elements(matrix), written);
}

// A mask's decode is rebuilt from its polarity: true gives [1 0], false [0 1], as read_decode
// takes them.
bool write_decode(const image_args& part, ps_object& decode) {
  if (part.is_mask()) {
    return array_of_objects({{ps_real(part.polarity), ps_real(!part.polarity)}}, decode);
  }
  ps_object values[2 * kMostComponents];
  const size_t count = 2 * size_t(part.components);
  std::transform(part.decode.get(), part.decode.get() + count, values, ps_real);
  return array_of_objects({values, count}, decode);
}

bool ImageReport::put_outputs(const Answers& image, const image_args& part) const {
  // Leaving early spares a walk through the colour chain, which may fail, for keys that nobody
  // asked for.
  if (!image.asked(sys::NumOutputComponents) && !image.asked(sys::NumOutputLevels)) return true;
  // This first entry is the answer for masks: one component of two levels.
  ps_object levels[kMostComponents] = {ps_integer(2)};
  size_t count = 1;
  if (!part.is_mask()) {
    std::span<const int32_t> colorants;
    if (!color_chain_output_colorants(*object_.state, part.color_type, colorants)) return false;
    count = colorants.size();
    std::ranges::transform(colorants, levels, [&](int32_t colorant) {
      // Capped because output rows carry one byte for each colorant: a top level of 15 reports 16
      // levels, one of 1000 reports 256.
      return ps_integer(std::min(max_tint_level(screen_of(*object_.state), colorant) + 1, 256));
    });
  }
  return image.put(sys::NumOutputComponents, ps_integer(int32_t(count))) &&
         image.make(sys::NumOutputLevels, [&](ps_object& array) {
           return array_of_objects({levels, count}, array);
         });
}

// With filters the samples have been interpolated already.
bool ImageReport::put_part(const Answers& image, const image_args& part, int type) const {
  return image.put(sys::ImageType, ps_integer(type)) &&
         image.put(sys::Width, ps_integer(part.width)) &&
         image.put(sys::Height, ps_integer(part.height)) &&
         image.make(sys::ImageMatrix,
                    [&](ps_object& value) { return write_matrix(part, value); }) &&
         image.put(sys::MultipleDataSources, ps_boolean(part.source_count > 1)) &&
         image.put(sys::BitsPerComponent, ps_integer(part.bits)) &&
         image.make(sys::Decode, [&](ps_object& value) { return write_decode(part, value); }) &&
         image.put(sys::Interpolate, ps_boolean(part.interpolate && !object_.image->filters)) &&
         image.put(sys::NumInputComponents, ps_integer(part.components)) &&
         put_outputs(image, part);
}

// Puts a null under each key that the outer dictionary asks for, so that put_part answers the same
// questions for this half. The eleven keys are as many as put_part handles; if it gains one, this
// number must follow.
bool ImageReport::make_part(const Answers& asking, const image_args& part, ps_object& dict) const {
  const auto keys = std::span(kImageKeys).first(11);
  return dict_create(int(keys.size()), dict) &&
         std::ranges::all_of(keys,
                             [&](int key) {
                               return !asking.asked(key) || dict_insert_name(dict, key, ps_null());
                             }) &&
         put_part(Answers(dict), part, 1);
}

bool write_mask_color(const mask_color& key, ps_object& written) {
  ps_object values[2 * kMostComponents];
  for (size_t i = 0; i < size_t(key.components); ++i) {
    values[2 * i] = ps_integer(key.ranges[i].low);
    values[2 * i + 1] = ps_integer(key.ranges[i].high);
  }
  return array_of_objects({values, 2 * size_t(key.components)}, written);
}

}  // namespace

// The keys of masked images are null for others.
bool dl_hook_put_image(const Answers& image, const dl_hook_object_record& object,
                       const ps_matrix& to_device) {
  const image_args& args = *object.image;
  // Coded images have no mask and are therefore reported as type 1.
  const int type = !args.mask ? 1 : (args.interleave == MaskInterleave::by_color ? 4 : 3);
  const ImageReport report(object, to_device);
  // The part is dereferenced for type 3 only, so the mask may be null otherwise.
  auto put_half = [&](int key, const image_args* part) {
    return image.make(
        key, [&](ps_object& dict) { return type != 3 || report.make_part(image, *part, dict); });
  };
  // The interleaving is stored one higher than its InterleaveType, hence the subtraction: a stored
  // 3 is reported as 2.
  return report.put_part(image, args, type) &&
         image.put(sys::InterleaveType,
                   type == 3 ? ps_integer(int(args.interleave) - 1) : ps_null()) &&
         put_half(sys::MaskDict, args.mask) && put_half(sys::DataDict, &args) &&
         image.make(sys::MaskColor, [&](ps_object& value) {
           return type != 4 || write_mask_color(args.key, value);
         });
}

}  // namespace rip
