// Asking the controllers, and the way of a row through the filters: unpacked and brought to the
// filters' depth, scaled, and packed again as the only source of an image that has always been so.
#include "core/images/image_filtering.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "core/colour/special_spaces.h"
#include "core/geometry/sample_unpack.h"
#include "core/graphics/gstate.h"
#include "core/halftone/halftone_state.h"
#include "core/halftone/tint_levels.h"
#include "core/images/scaling_filters.h"
#include "core/images/shown_samples.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/number.h"
#include "core/interp/run.h"
#include "core/interp/string_text.h"
#include "core/interp/system_words.h"
#include "core/interp/vm.h"
#include "core/seams/pdf.h"
#include "core/separation/colorant_set.h"

namespace rip {

namespace {

// ---------------------------------------------------------------- controllers

struct image_filter_params {
  SampleSize source;  // what the filters before have made of it
  // How large the image comes out on the device, in pixels.
  SampleSize device;
  int32_t components;
  int32_t bits;  // 1, 8, or 12 in words of 16
};

// Rounds to the nearest: 2.4 gives 2 and 2.5 gives 3. Zero, negative sizes and NaN give 0, and
// huge ones stop at INT32_MAX, where the conversion would otherwise be undefined.
int32_t rounded_size(double size) {
  return size > 0 ? static_cast<int32_t>(std::min(size + 0.5, double{INT32_MAX})) : 0;
}

bool run_text(std::string_view text) {
  const SystemWords words;
  return words.ready() && execute_object(ps_program(text), true);
}

bool tell_controller(const ps_object& dict, const image_filter_params& params) {
  // Samples of 12 bits travel in words, so the controller is told 16. The target depth is rounded
  // up to whole bytes: 1 becomes 8, 8 stays 8 and 16 stays 16.
  int32_t bits = params.bits > 8 ? 16 : params.bits;
  const std::pair<int, int32_t> entries[] = {
      {sys::SourceWidth, params.source.width},           {sys::SourceHeight, params.source.height},
      {sys::TargetWidth, params.device.width},           {sys::TargetHeight, params.device.height},
      {sys::ColorantCount, params.components},           {sys::BitsPerComponent, bits},
      {sys::TargetBitsPerComponent, (bits + 7) / 8 * 8}, {sys::Interpolate, 1},
  };
  return std::ranges::all_of(entries, [&](const auto& entry) {
    return dict_insert_name(dict, entry.first, ps_integer(entry.second));
  });
}

// Asks the procedure set for the size that the named controller wants. The question and the answer
// share one dictionary: tell_controller writes the device size as the target, the controller may
// change it, and the result is read back from the same two keys.
bool run_image_filter_controller(const image_filter_params& params, std::string_view controller,
                                 SampleSize& target) {
  int operands = operand_count();
  if (!run_text("/ImageFiltering /ProcSet findresource dup /ProcParams get")) return false;
  // The procedure set should now lie below its parameters. Resources can be redefined by a job, so
  // neither the count nor the type is taken for granted.
  if (operand_count() < operands + 2 || !operand(0).is(PsType::dict)) {
    return raise_error(PsError::typecheck);
  }
  ps_object dict = operand(0);
  name_record* name = cache_name(controller);
  // The name is about to replace the dictionary on the operand stack, yet the dictionary is read
  // again after the controller has run. The temporary stack holds on to it meanwhile.
  if (!name || !tell_controller(dict, params) || !push_object(dict, temporary_stack)) return false;
  operand(0) = ps_name(name);
  // The stack holds the procedure set and the name above it. After exch the procedure is fetched
  // from the set and runs with the name as its operand.
  if (!run_text("exch /RunImageFilterController get exec")) return false;
  // Drops whatever the controller left behind. It may also have taken more than it was given, and
  // then there is nothing to drop.
  pop_operands(std::max(operand_count() - operands, 0));
  const ps_object* width = dict_lookup(dict, sys::TargetWidth);
  const ps_object* height = dict_lookup(dict, sys::TargetHeight);
  // Stands when the controller has left something other than numbers in the dictionary.
  target = params.device;
  if (width && height && width->is_number() && height->is_number()) {
    target = {rounded_size(number_value(*width)), rounded_size(number_value(*height))};
  }
  return true;
}

// ---------------------------------------------------------------- one part

// The last of the filters.
class Packing : public image_filter {
 public:
  // Holds references to both, and reads the layout again for each row, so the record must stay
  // alive and unchanged while rows are being pushed.
  Packing(const SampleLayout& layout, RowSink& sink) : layout_(layout), sink_(sink) {}
  bool allocate() {
    return (row_ = pool_array<uint8_t>(mm_pool_temp, layout_.bytes(layout_.width))) != nullptr;
  }

  // One row of the source may become any number of them.
  bool push(const uint16_t* row) override {
    pack_samples(layout_.bits, row, size_t(layout_.width) * size_t(layout_.components), row_.get());
    return sink_.take(row_.get()) && (!poll_due() || poll()) && check_interrupt();
  }

 private:
  // The layout after filtering, where configure has set a single source: a packed row has all
  // components interleaved.
  const SampleLayout& layout_;
  RowSink& sink_;
  PoolArray<uint8_t> row_;
};

// The image, or its mask.
class FilteredPart final : public RowSink {
 public:
  // Rewrites the record when a filter takes part. `shown` is there for an image whose mask hides
  // some of it; `mask_grows` when that mask has filters of its own.
  bool configure(image_args& args, bool asked, ShownSamples* shown = nullptr,
                 bool mask_grows = false);
  // The layout in which the samples arrive, kept from before configure rewrote the record.
  const SampleLayout& source() const { return source_; }
  bool filtered() const { return first_ != nullptr; }
  // Where the rows of the source are to go; null after VMerror.
  RowSink* connect(const image_args& args, RowSink& sink);
  bool take(const uint8_t* row) override;

 private:
  bool append(image_filter_ptr filter, SampleSize target);
  bool may_take(SampleSize target) const;
  bool add_mask_filters();
  bool add_image_filters(ShownSamples* shown);
  bool spread(ShownSamples* shown);
  bool add_mean(SampleSize target, ShownSamples* shown);
  bool prepare_image(image_args& args, color_link_ptr& palette, ps_object& base);
  bool make_table(const image_args& args);
  bool leave_palette(image_args& args, color_link& palette, const ps_object& base);

  // A copy, since the record itself goes on to describe what comes out of the filters.
  SampleLayout source_;
  image_filter_params params_ = {};
  image_filter_ptr first_;
  // The empty link at the end of the chain, at first the member above. It points into the object
  // itself, so a part must not be copied or moved.
  image_filter_ptr* last_ = &first_;
  // What a sample becomes for the filters: one value, or those of a palette's entry.
  PoolArray<uint16_t> table_;
  size_t values_of_sample_ = 1;
  image_unpacker unpacker_;
  PoolArray<uint16_t> row_;
};

// Uses the components that the filters work on, which for an indexed image are those of the
// palette's colours and not the single index.
bool FilteredPart::may_take(SampleSize target) const {
  return image_check_row({.width = target.width, .components = params_.components});
}

// Takes a null filter as a failed allocation, so creation can be written straight into the call.
// Afterwards params_.source is the new size, from which the next controller and the next filter
// start.
bool FilteredPart::append(image_filter_ptr filter, SampleSize target) {
  if (!filter) return false;
  *last_ = std::move(filter);
  last_ = &(*last_)->next;
  params_.source = target;
  return true;
}

// Each step asks the controller again with the size reached so far. Its answer only decides
// whether to go on; the enlargement itself is always by kMaskScale in both directions.
bool FilteredPart::add_mask_filters() {
  constexpr int kMostSteps = 3;
  for (int step = 0; step < kMostSteps; ++step) {
    SampleSize from = params_.source, to;
    if (!run_image_filter_controller(params_, "MaskScaleController", to)) return false;
    bool larger = to.width > from.width || to.height > from.height;
    // One direction has to grow, and the other may shrink only to just above two thirds: a mask of
    // 100 by 100 is enlarged for a target of 400 by 67 (1.5 * 67 = 100.5) but not for 400 by 66
    // (99). The bound on the height keeps the multiplication below from overflowing.
    bool takes_part = from.width > 1 && from.height > 1 && larger && 1.5 * to.width > from.width &&
                      1.5 * to.height > from.height && from.height < INT32_MAX / kMaskScale;
    if (!takes_part) continue;
    to = {from.width * kMaskScale, from.height * kMaskScale};
    if (!may_take(to) || !append(mask_scaling_filter_create(from), to)) return false;
  }
  return true;
}

// Keeps the size, and without `shown` adds nothing and succeeds.
bool FilteredPart::spread(ShownSamples* shown) {
  const SampleSize size = params_.source;
  return !shown || append(spreading_filter_create(*shown, size, params_.components), size);
}

bool FilteredPart::add_mean(SampleSize target, ShownSamples* shown) {
  // Copied first because each append changes params_.source.
  const SampleSize from = params_.source;
  const int32_t components = params_.components, bits = params_.bits;
  if (!shown) return append(resampling_filter_create(from, target, components), target);
  // With hidden samples, each pixel carries a weight as one more component: three components are
  // resampled as four, and the last filter brings them back to three. The three filters must
  // follow each other in this order.
  return append(weighing_filter_create(*shown, from, components, bits), from) &&
         append(resampling_filter_create(from, target, components + 1), target) &&
         append(unweighing_filter_create(target, components, bits), target);
}

// Enlargement comes first, then reduction, each if its controller asks for it. A target that grows
// in one direction and shrinks in the other fits neither test and adds no filter.
bool FilteredPart::add_image_filters(ShownSamples* shown) {
  SampleSize from = params_.source, to;
  if (!run_image_filter_controller(params_, "ImageInterpolationController", to)) return false;
  // A picture of one bit, such as a barcode, has no tones to go on with.
  const bool has_tones = source_.bits > 1;
  // Spreading goes ahead of the interpolation, at the size that the samples still have.
  if (has_tones && to.width >= from.width && to.height >= from.height && to != from &&
      !(may_take(to) && spread(shown) &&
        append(interpolation_filter_create(from, to, params_.components), to))) {
    return false;
  }
  // Read again, as the interpolation may have changed it.
  from = params_.source;
  if (!run_image_filter_controller(params_, "ImageResampleController", to)) return false;
  bool reduces = to.width > 0 && to.height > 0 && to.width <= from.width &&
                 to.height <= from.height && to != from;
  // If the enlargement took part, spread has used `shown` already, and the mean is taken without
  // weights.
  return !reduces || add_mean(to, filtered() ? nullptr : shown);
}

bool page_has_fine_levels() {
  return std::ranges::any_of(page_colorants(*current_gstate).produced, [](const auto& colorant) {
    return max_tint_level(screen_of(*current_gstate), colorant.index) > UINT8_MAX;
  });
}

// Indexes can't be blended, so the filters get the colours that they stand for.
bool FilteredPart::prepare_image(image_args& args, color_link_ptr& palette, ps_object& base) {
  // Sets the depth and the components for the filters before any controller is asked, because both
  // are told to it. Twelve bits are used only where some colorant has more than 255 levels and the
  // image is indexed or itself deeper than 8 bits.
  bool indexed = args.space_kind == SpaceKind::indexed;
  params_.bits = (indexed || args.bits > 8) && page_has_fine_levels() ? 12 : 8;
  if (!indexed) return true;
  palette = indexed_link_create(args.space, base);
  if (!palette) return false;
  // A row gets longer when each index becomes a whole colour, so its length is checked anew.
  params_.components = palette->outputs;
  return may_take(params_.source);
}

// One value for each sample, brought to the filters' depth. From 12 bits to 8 the low four are
// dropped, so 4095 becomes 255. Upwards the factor is exact: 4 bits to 8 multiply by 255 / 15 =
// 17, and 15 becomes 255.
bool FilteredPart::make_table(const image_args& args) {
  size_t top = (size_t{1} << args.bits) - 1, new_top = (size_t{1} << params_.bits) - 1;
  table_ = pool_array<uint16_t>(mm_pool_temp, top + 1);
  if (!table_) return false;
  for (size_t i = 0; i <= top; ++i) {
    size_t value = top > new_top ? i >> (args.bits - params_.bits) : i * (new_top / top);
    // For a mask 1 comes to mean painted, whichever way its polarity was; configure sets the
    // polarity to match.
    table_[i] = static_cast<uint16_t>(args.is_mask() ? i == args.polarity : value);
  }
  return true;
}

// Makes the record an image in the palette's base space and fills the table with the colour of
// each index, `count` values apiece.
bool FilteredPart::leave_palette(image_args& args, color_link& palette, const ps_object& base) {
  size_t entries = size_t{1} << args.bits, count = values_of_sample_ = size_t(palette.outputs);
  // Saved before image_args_alloc_decode replaces the array. They map samples to indexes, and the
  // new Decode maps samples to colour values.
  double first = args.decode[0], last = args.decode[1];
  args.space = base;
  args.space_kind = palette.to;
  args.components = palette.outputs;
  table_ = pool_array<uint16_t>(mm_pool_temp, entries * count);
  // The new Decode is sized by args.components, and color_component_range below asks the graphics
  // state about the space set here, so both must be in place first.
  if (!table_ || !image_args_alloc_decode(args) ||
      !set_color_space(*current_gstate, args.color_type, base)) {
    return false;
  }
  Interval ranges[kMostComponents];
  for (size_t c = 0; c < count; ++c) {
    if (!color_component_range(*current_gstate, args.color_type, int(c), ranges[c])) return false;
    // Decode spans the whole range of each component, which undoes the scaling of the table: 0
    // stands for the low end and the largest sample for the high one.
    args.decode[2 * c] = float(ranges[c].low);
    args.decode[2 * c + 1] = float(ranges[c].high);
  }
  for (size_t i = 0; i < entries; ++i) {
    float index = float(first + double(i) * (last - first) / double(entries - 1));
    float color[kMostComponents];
    color_marks marks;
    if (!palette.convert(&index, color, marks)) return false;
    for (size_t c = 0; c < count; ++c) {
      // With 8 bits and a range of 0 to 1, a component of 0.5 becomes 0.5 * 255 + 0.5 = 128.
      // Values outside the range are held to its ends.
      double share = clip((color[c] - ranges[c].low) / (ranges[c].high - ranges[c].low), {0, 1});
      table_[i * count + c] = static_cast<uint16_t>(share * ((1 << params_.bits) - 1) + 0.5);
    }
  }
  return true;
}

bool FilteredPart::configure(image_args& args, bool asked, ShownSamples* shown, bool mask_grows) {
  // Done even when no filter is wanted, since image_filtered_rows_read needs the layout of both
  // parts.
  source_ = args;
  if (!asked && !mask_grows) return true;
  ps_matrix m;
  if (!image_check_row(args) || !image_device_matrix(args, m)) return false;
  // The lengths of the image's sides on the device, whatever its rotation: 100 samples at 2.5
  // pixels each give 250. The depth of 1 is right for masks, and prepare_image replaces it for
  // images.
  params_ = {{args.width, args.height},
             {rounded_size(std::hypot(m.a, m.b) * args.width),
              rounded_size(std::hypot(m.c, m.d) * args.height)},
             args.components,
             1};
  color_link_ptr palette;
  ps_object base;
  if (asked) {
    if (!args.is_mask() && !prepare_image(args, palette, base)) return false;
    // There is nothing half-way between painted and not.
    if (palette && space_is_transparent(palette->to)) return true;
    if (!(args.is_mask() ? add_mask_filters() : add_image_filters(shown))) return false;
  }
  // No controller wanted a filter, but the mask will change size and may uncover samples that it
  // used to hide. The samples are then spread at their own depth; the palette is dropped, so
  // indexes stay indexes and make_table maps each sample to itself.
  if (!filtered()) {
    if (!mask_grows) return true;
    palette.reset();
    params_.components = args.components;
    params_.bits = args.bits;
    if (!spread(shown)) return false;
  }
  if (!(palette ? leave_palette(args, *palette, base) : make_table(args))) return false;

  SampleSize size = params_.source;
  ps_matrix scale =
      make_matrix(double(size.width) / args.width, 0, 0, double(size.height) / args.height, 0, 0);
  // The matrix leads from user space to samples, so it is scaled by new size over old: going from
  // 100 samples to 200 doubles it. This has to happen before width and height are overwritten.
  matrix_mult(args.matrix, scale, args.matrix);
  args.width = size.width;
  args.height = size.height;
  args.bits = params_.bits;
  args.source_count = 1;
  args.polarity = args.is_mask();
  return true;
}

// To be called after configure, with the record that it rewrote. Without filters the caller's sink
// is returned, and rows reach it untouched.
RowSink* FilteredPart::connect(const image_args& args, RowSink& sink) {
  if (!filtered()) return &sink;
  std::unique_ptr<Packing> packing(new Packing(args, sink));
  // As wide as the source but with the components that come out: 100 indexes into a palette of
  // four components take 400 words.
  row_ = pool_array<uint16_t>(mm_pool_temp, size_t(source_.width) * size_t(args.components));
  if (!packing || !packing->allocate() || !row_ ||
      !unpacker_.allocate(source_.width, source_.components, source_.bits)) {
    return nullptr;
  }
  *last_ = std::move(packing);
  return this;
}

// Unpacks a row in the source's layout, replaces each sample by its values from the table and
// starts the row down the chain. With three values for each sample, sample 5 reads entries 15 to
// 17.
bool FilteredPart::take(const uint8_t* row) {
  unpacker_.run(RowSources(source_, row).all(), source_.width);
  uint16_t* to = row_.get();
  size_t count = size_t(source_.width) * size_t(source_.components);
  for (uint16_t sample : std::span(unpacker_.samples(), count)) {
    for (size_t i = 0; i < values_of_sample_; ++i) *to++ = table_[sample * values_of_sample_ + i];
  }
  return first_->push(row_.get());
}

// On a page of one bit the tones of an average would be screened, so a picture without tones keeps
// to its samples.
bool wants_filters(const image_args& part) {
  // A mask needs only the wish; the conditions on PDF output and on tones are for images.
  if (part.is_mask()) return part.interpolate || vm->user.InterpolateAllMasks;
  return (part.interpolate || vm->user.InterpolateAllImages) && !pdfout_is_active() &&
         (part.bits > 1 || page_colorants(*current_gstate).contone());
}

// One answer for the image and its mask together, so a mask without samples keeps its image from
// being filtered too.
bool can_be_filtered(const image_args& args) {
  auto has_samples = [](const image_args& part) { return part.width > 0 && part.height > 0; };
  // Without resources there is no procset to ask.
  return !args.rebuilt && !args.is_coded() && args.interleave != MaskInterleave::by_color &&
         has_samples(args) && (!args.mask || has_samples(*args.mask)) && vm->language_level >= 2;
}

}  // namespace

class image_filter_pipeline {
 public:
  FilteredPart image, mask;
  // Kept here because it serves both sides: the mask's rows pass through it, and the filters of
  // the image are made with it.
  std::optional<ShownSamples> shown;
};

// Stands here because the type is complete only in this place; the header merely declares it.
void FilterPipelineDelete::operator()(image_filter_pipeline* pipeline) const {
  PoolDelete<image_filter_pipeline>{mm_pool_temp}(pipeline);
}

// Success with args.filters null means that the image goes on as it is, and the record has not
// been changed then.
bool image_filtering_setup(image_args& args) {
  bool image = wants_filters(args), mask = args.mask && wants_filters(*args.mask);
  if (!(image || mask) || !can_be_filtered(args)) return true;
  args.filters.reset(pool_new<image_filter_pipeline>(mm_pool_temp).release());
  if (!args.filters) return false;
  auto& [image_part, mask_part, shown] = *args.filters;
  // Has to see the records before either configure rewrites them.
  if (args.mask) shown.emplace(args);
  if (shown && !shown->known()) shown.reset();
  // The mask goes first, because whether it got filters decides if the image needs its hidden
  // samples spread. Both are configured even if only one asked for filters.
  if ((args.mask && !mask_part.configure(*args.mask, mask)) ||
      !image_part.configure(args, image, shown ? &*shown : nullptr,
                            shown && mask_part.filtered())) {
    return false;
  }
  // Without filters on the image nobody uses it, and the mask's rows needn't pass through it.
  if (!image_part.filtered()) shown.reset();
  if (!image_part.filtered() && !mask_part.filtered()) args.filters.reset();
  return true;
}

// Requires args.filters to be set. The rows are read in the layouts of the sources, while the
// sinks get them in the layouts that the records now describe.
bool image_filtered_rows_read(const image_args& args, RowSink& image_sink, RowSink& mask_sink) {
  auto& [image_part, mask_part, shown] = *args.filters;
  RowSink* image = image_part.connect(args, image_sink);
  RowSink* mask = args.mask ? mask_part.connect(*args.mask, mask_sink) : &mask_sink;
  // `shown` is opened with the mask's sink and then takes that sink's place below, so it sees the
  // mask's rows before they are filtered.
  if (!image || !mask || (shown && !shown->open(*mask))) return false;
  const bool read = image_rows_read(args, image_part.source(), mask_part.source(), *image,
                                    shown ? *shown : *mask);
  // Closed after a failed read as well, which is why the result is kept and returned afterwards.
  if (shown) shown->close();
  return read;
}

}  // namespace rip
