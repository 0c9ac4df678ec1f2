// Building the object of an image.
//
// Clip, colours and device are settled before the first byte is read, because a data procedure may
// change them all.
#include "core/images/image_paint.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/colour/op_record.h"
#include "core/colour/rendering_intents.h"
#include "core/dl/clip_states.h"
#include "core/dl/member_collector.h"
#include "core/dl/objects.h"
#include "core/dl/vignettes/vignette.h"
#include "core/fonts/character.h"
#include "core/graphics/gstate.h"
#include "core/graphics/page_frame.h"
#include "core/graphics/painting_stats.h"
#include "core/graphics/paths/charpath.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/graphics/protected_call.h"
#include "core/halftone/tint_levels.h"
#include "core/images/hook_images.h"
#include "core/images/image_filtering.h"
#include "core/images/image_memory.h"
#include "core/images/sample_storing.h"
#include "core/interp/event_hooks.h"
#include "core/interp/low_memory.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/vm.h"
#include "core/seams/pdf.h"
#include "core/separation/colorant_set.h"
#include "core/separation/recombination/undecided_page.h"

namespace rip {

bool image_is_picture;

namespace {

void pop_image_operands(ps_stack& stack, const image_args& args) {
  pop_objects(std::min(args.operand_count, stack.count()), stack);  // hooks may have taken some
}

// The character cache puts a character's origin on a pixel. A bitmap that it has no room for goes
// to the same place.
void place_as_cached(ps_matrix& to_device) {
  if (!current_character || paints_into_cell(*current_gstate)) return;
  ps_point origin = current_character->position;
  to_device.tx += std::floor(origin.x + kPixelSlack) - origin.x;
  to_device.ty += std::floor(origin.y + kPixelSlack) - origin.y;
}

bool place_image(const image_args& args, image_geometry& geometry) {
  ps_matrix to_device;
  if (!image_check_row(args) || !image_device_matrix(args, to_device)) return false;
  if (args.kind == ImageKind::mask) place_as_cached(to_device);
  geometry = image_grid_build(to_device, args.width, args.height, args.pixel_centres);
  return true;
}

void count_image(const image_args& args, const image_geometry& geometry) {
  pixel_box box = image_window_bounds(geometry, {0, 0, args.width, args.height});
  double width = box.x2 + 1.0 - box.x1, height = box.y2 + 1.0 - box.y1;
  if (geometry.rotated) {
    const ps_matrix& m = geometry.matrix;
    width = std::round(std::abs(m.a) * args.width + std::abs(m.c) * args.height);
    height = std::round(std::abs(m.b) * args.width + std::abs(m.d) * args.height);
  }
  double pixels = double(args.width) * args.height;
  stats_count_image({args.is_mask(), geometry.rotated, pixels,
                     std::floor(pixels * args.bits * args.components / 8), width, height});
}

// At most a hundredth of an inch each way.
bool has_tiny_samples(const ps_matrix& m) {
  return std::abs(m.a + m.b) / page_frame.resolution_x <= 0.01 &&
         std::abs(m.c + m.d) / page_frame.resolution_y <= 0.01;
}

bool image_outline_shape(image_dl_record& record, const pixel_box& clip) {
  const image_geometry& geometry = record.geometry;
  double width = geometry.width, height = geometry.height;
  EdgeBuilder builder(clip);
  builder.edge_moveto(device_pixel(geometry.matrix.tx), device_pixel(geometry.matrix.ty));
  for (ps_point corner : {ps_point{width, 0}, {width, height}, {0, height}, {0, 0}}) {
    ps_point at = transform_point(corner, geometry.matrix);
    if (!builder.fill_edge_lineto(device_pixel(at.x), device_pixel(at.y))) return false;
  }
  return builder.edge_list_close(record.outline);
}

bool image_set_color_space(const image_args& args) {
  gstate_record& gstate = *current_gstate;
  ObjectKind kind = args.is_picture() ? ObjectKind::picture : ObjectKind::other;
  set_object_kind_intent(gstate, args.color_type,
                         args.color_type == kShadingColor ? ObjectKind::vignette : kind);
  if (args.space_kind == SpaceKind::none) return true;
  if (!space_is_device(args.space_kind))
    return set_color_space(gstate, args.color_type, args.space);
  return set_device_color_space(gstate, args.color_type, args.space_kind);
}

// Also for colorants that the device has no plate of: a page that is named for an ink gets one of
// its gray.
void announce_levels(const image_expander& expander, int32_t screen) {
  if (page_colorants(*current_gstate).contone()) return;
  for (const ExpanderChannel& channel : expander.all()) {
    if (channel.colorant < 0) continue;  // each colorant that is there has a channel, too
    if (channel.table) {
      form_prepare_levels_listed(screen, channel.colorant, {channel.table, size_t(channel.entries)},
                                 1);
    } else {
      form_prepare_levels(screen, channel.colorant);
    }
  }
}

class ImageBuild {
 public:
  // `separation`: the plate of a job being recombined that it is built for, or -1.
  ImageBuild(image_args& args, int32_t separation)
      : args_(args),
        separation_(separation),
        storing_(args, separation),
        mask_storing_(args.mask ? *args.mask : args, separation) {}
  ~ImageBuild();
  ImageBuild(const ImageBuild&) = delete;
  ImageBuild& operator=(const ImageBuild&) = delete;

  // Right after the device has been prepared.
  bool begin(const image_geometry& geometry, const image_geometry& mask_geometry);
  // That one is built from the same rows. It goes with this one, for the case that there is no
  // plate.
  void take_along(ImageBuild& on_page);
  bool read_rows();
  bool add();

 private:
  const pixel_box& clip() const { return object_->state->clip->box; }
  image_dl_record* new_record(const image_geometry& geometry, const SampleWindow& window);
  SampleWindow window_of(const image_geometry& geometry) const;
  bool may_leave_out_hidden() const;
  bool begin_colors();
  bool set_object_color();
  bool keep_what_colors_need();
  bool image_record_clip(image_dl_record& record) const;
  bool take_as_stencil();

  bool clip_record() { return object_ && image_record_clip(*object_->record); }

  image_args& args_;
  const int32_t separation_;
  ImageBuild* on_page_ = nullptr;
  DisplayListUse page_;
  decltype(device_ops.add_object) add_object_ = device_ops.add_object;
  dl_image* object_ = nullptr;  // null while nothing is to be painted
  image_color_converter colors_;
  SampleStoring storing_, mask_storing_;
  int temporaries_ = temporary_stack.count();
};

ImageBuild::~ImageBuild() {
  if (!args_.is_mask()) op_record_free(*current_gstate, args_.color_type);
  if (object_) dl_object_free(object_);
  pop_objects(std::max(temporary_stack.count() - temporaries_, 0), temporary_stack);
}

// The plates of one image may lie a pixel apart, and must have the same samples all the same.
SampleWindow ImageBuild::window_of(const image_geometry& geometry) const {
  SampleWindow window = image_window(geometry, dl_clip_box);
  if (separation_ < 0 || window.empty()) return window;
  return {0, 0, geometry.width, geometry.height};
}

image_dl_record* ImageBuild::new_record(const image_geometry& geometry,
                                        const SampleWindow& window) {
  image_dl_record* record = pool_new<image_dl_record>(mm_pool_dl).release();
  if (!record) return nullptr;
  record->geometry = geometry;
  record->window = window;
  record->one_to_one = system_params.DeviceImageOptimization && !geometry.rotated &&
                       !geometry.transposed && !geometry.x.reversed() &&
                       geometry.x.pixel_per_sample();
  return record;
}

// A photograph may have fifty samples for each pixel. Only one of them is shown, so the others are
// neither converted nor kept. Samples of a few bits cost less than choosing among them.
bool ImageBuild::may_leave_out_hidden() const {
  return !args_.is_mask() && !args_.is_coded() && args_.bits >= 8 && args_.separation < 0 &&
         args_.color_type == kImageColor;
}

bool ImageBuild::begin(const image_geometry& all, const image_geometry& mask_geometry) {
  if (dl_nothing_to_paint || charpath_collecting) return true;
  const image_geometry geometry = may_leave_out_hidden() ? image_shown_grid(all) : all;
  if (geometry.width != all.width || geometry.height != all.height) storing_.leave_out_hidden(all);
  SampleWindow window = window_of(geometry);
  SampleWindow mask_window = args_.mask ? window_of(mask_geometry) : window;
  if (window.empty() || mask_window.empty()) return true;
  object_ = dl_new_image(args_.is_mask() ? DlKind::stencil : DlKind::image);
  if (!object_ || !(object_->record = new_record(geometry, window))) return false;
  image_dl_record& record = *object_->record;
  if (separation_ >= 0 && !image_outline_shape(record, clip())) return false;
  if (args_.is_mask()) return storing_.start_mask(record);
  if (!begin_colors()) return false;
  if (!args_.mask || !object_) return true;
  record.mask = new_record(mask_geometry, mask_window);
  return record.mask && mask_storing_.start_mask(*record.mask);
}

// ---------------------------------------------------------------- colours

bool ImageBuild::set_object_color() {
  const uint16_t levels[kMostComponents] = {};
  std::span<const int32_t> colorants = colors_.colorants();
  if (separation_ >= 0) colorants = {&separation_, 1};
  dl_color_cursor color;
  bool made = dl_color_make(int(colorants.size()), colorants.data(), levels, color, 0) &&
              op_record_make_color(*current_gstate, args_.color_type, color);
  if (made && !dl_color_overprint_is_kept(color)) made = dl_color_drop_overprinted(color);
  if (made) dl_object_set_color(*object_, color);
  dl_color_release(color);
  return made;
}

// The chain runs procedures of the job, which a restore in a data procedure must not take away. It
// refuses when it finds something on the stacks that is newer than its save.
bool ImageBuild::keep_what_colors_need() {
  if (!colors_.runs_procedures()) return true;
  VmMode local(false);
  ps_object witness;
  return make_string(1, witness) && push_object(witness, temporary_stack);
}

bool ImageBuild::begin_colors() {
  image_dl_record& record = *object_->record;
  record.stamp = separation_ >= 0 ? 1 : kNotRecombined;
  if (!op_record_activate(*current_gstate, args_.color_type) ||
      !colors_.start(args_, object_->state->screen)) {
    return false;
  }
  if (colors_.colorants().empty() || colors_.colorants()[0] == kColorantNone) {
    dl_object_free(std::exchange(object_, nullptr));
    return true;
  }
  if (!set_object_color() || !storing_.start_image(record, colors_)) return false;
  if (separation_ < 0) announce_levels(record.expander, object_->state->screen);
  if (!storing_.converts()) return true;
  // One colour now, and the chain has asked the transfer functions all that it will.
  const uint16_t samples[kMostComponents] = {};
  uint16_t levels[kMostComponents];
  return (args_.color_type != kImageColor || colors_.convert_pixels(samples, levels, 1)) &&
         colors_.choose_lookup(has_tiny_samples(record.geometry.matrix)) && keep_what_colors_need();
}

// ---------------------------------------------------------------- data

void ImageBuild::take_along(ImageBuild& on_page) {
  on_page_ = &on_page;
  storing_.share_with(on_page.storing_);
  mask_storing_.share_with(on_page.mask_storing_);
}

bool ImageBuild::read_rows() {
  if (!pdfout_image_begin(args_)) return false;
  bool read = args_.filters ? image_filtered_rows_read(args_, storing_, mask_storing_)
                            : image_rows_read(args_, args_, args_.mask ? *args_.mask : args_,
                                              storing_, mask_storing_);
  if (!read) return false;
  for (ImageBuild* build : {this, on_page_}) {
    if (!build) continue;
    build->storing_.finish();
    build->mask_storing_.finish();
  }
  // Only now is it known which colorants a shading has left alone.
  if (object_ && args_.color_type == kShadingColor && !set_object_color()) return false;
  return pdfout_image_end(storing_.rows());
}

// False when nothing of it is left.
bool ImageBuild::image_record_clip(image_dl_record& record) const {
  if (record.window.empty()) return false;
  pixel_box all = image_window_bounds(record.geometry, record.window);
  if (record.mask &&
      !(image_record_clip(*record.mask) && intersect(all, record.mask->bounds, all))) {
    return false;
  }
  return intersect(all, clip(), record.bounds);
}

// Drawing programs send line art with a transparent ground as a picture of one colour behind a
// mask. It is a stencil in that colour, and only as one can it be trapped.
bool ImageBuild::take_as_stencil() {
  image_dl_record* picture = object_->record;
  const dl_color_entry& inks = *object_->color;
  if (!picture->mask || separation_ >= 0 || on_page_ || picture->expander.transparent ||
      picture->bounds != picture->mask->bounds || inks.kind != ColorKind::colorants ||
      inks.all_further) {
    return true;
  }
  uint16_t levels[kMostComponents];
  for (int i = 0; i < inks.listed; ++i) {
    const ExpanderChannel* channel = image_expander_channel(picture->expander, inks.colorants()[i]);
    const auto level = channel ? image_expander_only_level(*picture, *channel) : std::nullopt;
    if (!level) return true;
    levels[i] = *level;
  }
  dl_color_cursor color;
  dl_object_open_color(*object_, color);
  const bool made = dl_color_replace_values(color, color, {levels, inks.listed});
  if (made) {
    dl_object_take_color(*object_, color);
    object_->kind = DlKind::stencil;
    object_->record = std::exchange(picture->mask, nullptr);
    image_dl_record_free(picture);
  } else {
    dl_color_release(color);
  }
  return made;
}

bool ImageBuild::add() {
  if (!clip_record()) return true;
  if (!take_as_stencil()) return false;
  if (on_page_ && on_page_->clip_record()) {
    dl_image* own = on_page_->object_;
    if (!dl_members_add(object_->record->on_page, own, own->record->bounds)) return false;
    on_page_->object_ = nullptr;
  }
  // What a data procedure has painted.
  if (!end_vignette_run() || !dl_commit_object()) return false;
  AddResult result = add_object_(object_, object_->record->bounds);
  if (result == AddResult::kept) {
    stats_count_object();
    object_ = nullptr;
  }
  return result != AddResult::no_memory;
}

bool run_image_event(EventKind event) {
  return current_gstate->device_kind == DeviceKind::character_cache || run_hooks_protected(event);
}

bool image_build_objects(ps_stack& stack, image_args& args) {
  image_geometry geometry, mask_geometry;
  // Preparing may begin the next page of a sheet, which moves the matrix.
  if ((!args.is_mask() && !image_set_color_space(args)) ||
      !device_ops.prepare_paint(args.color_type) || !place_image(args, geometry) ||
      (args.mask && !place_image(*args.mask, mask_geometry))) {
    return false;
  }
  count_image(args, geometry);
  if (args.mask) count_image(*args.mask, mask_geometry);
  if (args.separation < 0)
    args.separation = recombine_separation_of(*current_gstate, args.color_type);
  image_is_picture = args.is_picture();

  ImageBuild build(args, args.separation), on_page(args, -1);
  if (args.separation >= 0 && args.color_type == kImageColor && recombine_is_undecided()) {
    AsOnPage as_on_page;
    if (!on_page.begin(geometry, mask_geometry)) return false;
    build.take_along(on_page);
  }
  if (!build.begin(geometry, mask_geometry) || !run_image_event(EventKind::StartImage))
    return false;
  pop_image_operands(stack, args);
  if (!dl_hooks_active() || charpath_collecting) return build.read_rows() && build.add();
  const HookAnswer answer =
      HookedImage(args).run_dl_hooks_for_image([&] { return build.read_rows(); });
  return answer == HookAnswer::add ? build.add() : answer != HookAnswer::error;
}

bool has_no_samples(const image_args* args) {
  return args && (args->width == 0 || args->height == 0);
}

}  // namespace

bool image_paint(ps_stack& stack, image_args& args) {
  if (!dl_commit_object()) return false;
  if (has_no_samples(&args) || has_no_samples(args.mask)) {
    pop_image_operands(stack, args);
    return true;
  }
  bool done = image_build_objects(stack, args);
  // A graphics state that went on naming the space could not be kept in global VM.
  if (args.color_type == kImageColor && !args.space.is(PsType::null)) {
    color_chain_head_release(current_gstate->colour.heads[kImageColor]);
  }
  return done && run_image_event(EventKind::EndImage);
}

void images_init() {
  image_is_picture = false;
  image_memory.init();
  set_purge_action(PurgeAction::image_tables, [](int) { return image_color_cache::purge_cells(); });
  set_purge_action(PurgeAction::image_expanders, image_color_cache::purge);
}

}  // namespace rip
