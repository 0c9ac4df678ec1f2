// The group of a shading, and how it overprints: a colorant that any of its colours has is painted
// by all of them, or the shading would tear where that colorant runs out.
#include "core/dl/shading/shading_group.h"

#include <numeric>

#include "core/colour/op_record.h"
#include "core/dl/clip_states.h"
#include "core/dl/objects.h"
#include "core/dl/shading/shfill_record.h"
#include "core/graphics/fill.h"
#include "core/graphics/gstate.h"
#include "core/halftone/tint_levels.h"

namespace rip {

// Gathers the pieces of a shading and puts them on the page as one group. begin() takes the
// current state and screen, turns the smoothness into a tolerance for each channel and makes the
// colour of the pieces. What is painted from then on lands in the collector, until end() commits
// the last piece, settles which colorants are overprinted, changes the members to suit and adds
// the group. The destructor gives back the overprint record and both colours, whether or not end()
// was reached.
ShadingGroup::~ShadingGroup() {
  op_record_free(*current_gstate, params_.color_type);
  dl_color_release(params_.piece_color);
  dl_color_release(params_.overprint);
}

bool shading_limit_smoothness(shading_params& params, std::span<const int32_t>& colorants) {
  if (!color_chain_output_colorants(*current_gstate, params.color_type, colorants)) return false;
  // At least one level, since this is divided by. With 200 levels a smoothness of 0.001 becomes
  // 0.005, while 0.02 stays.
  const double levels = std::max<int>(max_levels_of(current_dl_state->screen, colorants), 1);
  params.smoothness = std::max(params.smoothness, 1 / levels);
  return true;
}

bool ShadingGroup::find_channels() {
  constexpr double kFinestRecorded = 1.0 / 8192;
  std::span<const int32_t> colorants;
  if (!shading_limit_smoothness(params_, colorants)) return false;
  if (params_.recombine_deferred()) {
    params_.smoothness = std::max(params_.smoothness, kFinestRecorded);
  }
  params_.channels.clear();
  for (int32_t colorant : colorants) {
    const uint16_t top = max_tint_level(params_.screen, colorant);
    // Counted in the channel's own levels and cut to a whole number: 0.02 of 255 is 5.1, so 5. A
    // channel with few levels may come out below 1 and is given 1.
    const auto tolerance = static_cast<uint16_t>(std::max(params_.smoothness * top, 1.0));
    params_.channels.push_back({colorant, top, tolerance});
    if (colorant >= 0) form_prepare_levels(params_.screen, colorant);
  }
  return true;
}

bool ShadingGroup::begin() {
  params_.state = current_dl_state;
  params_.screen = params_.state->screen;
  uint16_t numbers[kMostComponents];
  // Levels 1, 2, 3 and so on, so that no two channels are alike in the colour of the pieces and
  // none is zero.
  std::iota(std::begin(numbers), std::end(numbers), uint16_t{1});
  return find_channels() && shading_make_color(params_, numbers, params_.piece_color) &&
         op_record_activate(*current_gstate, params_.color_type);
}

bool ShadingGroup::apply_overprint(dl_object& member) const {
  // What procedures have painted meanwhile has its own way.
  const bool own_image = member.kind == DlKind::image && member.state == params_.state;
  if (!own_image && !dl_color_same_colorants(member.color, params_.piece_color.entry)) return true;
  dl_color_cursor color;
  // An image of the shading is judged by the colour of the pieces, not by its own.
  dl_color_cursor_from_slot(own_image ? params_.piece_color.entry : member.color, color);
  const bool done =
      dl_color_copy_overprint(color, params_.overprint) && dl_color_drop_overprinted(color);
  color.color_flags = params_.overprint.color_flags;
  if (done) dl_object_set_color(member, color);
  dl_color_release(color);
  return done;
}

bool ShadingGroup::end() {
  if (!dl_commit_object() || !shading_settle_overprint(params_)) return false;
  shading_use_device(params_, params_.piece_color);
  dl_group* group = dl_new_group();
  if (!group) return false;
  group->members = collector_->take();
  // Collecting stops here, or the group that is added below would be collected as well.
  collector_.reset();
  auto apply = [this](dl_object& member) { return apply_overprint(member); };
  const bool is_plain = params_.overprint.color_flags == kColorKnockout;
  const bool done = group->members.empty() ||
                    ((is_plain || group->members.for_members(apply)) &&
                     (!params_.recombine_deferred() || shading_info_attach(params_, *group)));
  // Once passed on, the group is no longer freed here. An empty one is freed and still counts as
  // success.
  if (done && !group->members.empty()) return dl_add_new_object(group, group->members.bounds);
  dl_object_free(group);
  return done;
}

void shading_use_device(const shading_params& params, const dl_color_cursor& color) {
  current_dl_state = params.state;
  dl_clip_box = params.clip();
  dl_nothing_to_paint = false;
  if (&color != &current_dl_color) dl_color_cursor_copy(current_dl_color, color);
}

bool shading_fill_path(const shading_params& params, path_record& path, double t) {
  float components[kMostComponents];
  uint16_t levels[kMostComponents];
  if (!shading_poll() || !shading_eval_functions(params, &t, Side::upper, components) ||
      !shading_convert(params, components, levels) ||
      !set_color_values(*current_gstate, params.color_type, components) ||
      !shading_make_color(params, levels, current_dl_color)) {
    return false;
  }
  // Evaluating and converting may have run procedures that paint, so the device is set just before
  // the fill.
  shading_use_device(params, current_dl_color);
  constexpr uint32_t options = kFillNoVignette | kFillPrepared | kFillNoPdf | kFillNoRectangle;
  return fill_path_to_dl({path, kFillEvenOdd, false, params.color_type, options});
}

bool shading_settle_overprint(shading_params& params) {
  // Once there is an entry, a further call such as the one from end() changes nothing.
  if (params.overprint.entry) return true;
  dl_color_cursor_copy(params.overprint, params.piece_color);
  return op_record_make_color(*current_gstate, params.color_type, params.overprint);
}

}  // namespace rip
