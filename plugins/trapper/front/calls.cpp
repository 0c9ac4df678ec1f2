// The 21 calls. They replay the program's objects on the recording device, and then have the page
// repaired on the device that sends traps back.
#include "plugins/trapper/front/calls.h"

#include "plugins/trapper/front/glyph_font.h"
#include "plugins/trapper/front/trap_output.h"
#include "plugins/trapper/graphics/image.h"
#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/graphics/text/show.h"
#include "plugins/trapper/primitives/rip_queries.h"
#include "plugins/trapper/primitives/ve_device.h"
#include "plugins/trapper/recording/prim_device.h"

namespace rip::plugin::trapper {
namespace {

// Each call passes through run_call, which checks it against the current phase and turns
// exceptions into one report to the program. trap_reset begins the set-up, trap_begin_area starts
// recording, and trap_prepare swaps the recording device for the output that trap_generate
// repairs; a failure leads back to idle. In between, paths, clips and paints go to the graphics
// library in the engine's units. When the engine needs a glyph's outline, replay_glyph_outline
// asks the program, which answers with path calls of its own.
constexpr double kUnitsPerInch = 300;  // the engine's, at most
// Beyond this a double has no fraction of a pixel left; outlines are cut to reach when they are
// used.
constexpr double kLargestCoordinate = 1e14;

// A call names those in which it may come.
enum Phase : unsigned {
  kIdle = 1,  // also after a failure
  kSettingUp = 2,
  kRecording = 4,
  kPrepared = 8,
  kInGlyph = 16,  // the program is sending an outline that we asked for
  kInCall = 32,   // any other callback is running
};
// An outline that we asked for comes through the same path calls, hence kInGlyph.
constexpr unsigned kBuildingPath = kSettingUp | kRecording | kInGlyph;

// It owns nothing: the pool may be gone when the next call comes.
struct Zone {
  Phase phase = kIdle;
  int64_t open_clips = 0;
  PrimDevice* recorder = nullptr;
  VeDev* output = nullptr;
};
Zone zone;

// The calls that are running.
struct Calls {
  Phase inner = Phase(0);  // in place of the zone's, from within a call
  bool failed = false;     // and that has been reported
};
Calls calls;

// Runs a call's body if the phase allows it, and answers 1, or 0 after a failure. Within a
// callback the inner phase counts in place of the zone's: kInCall is in no call's list, so a call
// from there is refused, while kInGlyph lets the path calls through. Before the program has bound
// the plug-in there is nobody to report to, so the answer is just 0.
template <typename Body>
int32_t run_call(unsigned phases, Body body) {
  if (!host.callbacks) return 0;
  const Phase phase = calls.inner ? calls.inner : zone.phase;
  // Only an outermost call starts afresh; nested ones return at once after a failure.
  if (!calls.inner) calls.failed = false;
  if (calls.failed) return 0;
  const Setting running(calls.inner, kInCall);
  try {
    if (!(phase & phases)) throw CallFailure{kTrapInternal, VE_FAILED};
    body();
  } catch (const CallFailure& failure) {
    // An exception that passes through after a nested call has failed is not reported a second
    // time.
    if (!std::exchange(calls.failed, true)) callbacks().trapcb_error(failure.kind, failure.number);
  }
  // Also needed when the body ended well but a call from one of its callbacks failed. From idle,
  // only trap_reset is accepted.
  if (calls.failed) zone.phase = kIdle;
  return !calls.failed;
}

// For the answer of the graphics library.
void require(int result) {
  if (result < 0) throw CallFailure{kTrapInternal, -1};
}

void require_argument(bool is_valid) {
  if (!is_valid) throw CallFailure{kTrapInternal, 0};
}

// NaN and infinity are refused, while a number that is merely huge is cut.
double finite(double value) {
  if (!std::isfinite(value)) ve_fail(VE_ILLEGAL_PARAM_VALUE);
  return std::clamp(value, -kLargestCoordinate, kLargestCoordinate);
}

// A negative width becomes 0 and is no error.
double width_from_points(double points) {
  return std::clamp(finite(points) * ve().point, 0.0, kReach);
}

FillRule fill_rule(int32_t rule) {
  require_argument(rule == 0 || rule == 1);
  return rule == 0 ? FillRule::nonzero : FillRule::even_odd;
}

bool is_image_rule(TrapImageRule rule) {
  return rule >= TrapImageRule::spread && rule <= TrapImageRule::none;
}

// From the far corner, so that cutting a huge size does not move it when the near one is huge too.
GPS_point size_from_rip(double x, double y, double width, double height) {
  finite(width);
  finite(height);
  // Halves, since the sum of two finite numbers can overflow: 1e308 and 1e308 give infinity, their
  // halves 1e308. At scale 1, x = 100 and width = 50 give 75, doubled 150, and less 100 that is
  // 50.
  return point_from_rip(x / 2 + width / 2, y / 2 + height / 2) * 2 - point_from_rip(x, y);
}

int32_t trap_reset() {
  return run_call(kIdle | kSettingUp | kRecording | kPrepared, [] {
    zone = {};
    VeStartup();
    GPSsetfontfinder(create_glyph_font);
    zone.phase = kSettingUp;
  });
}

int32_t trap_set_resolution(double x_dpi, double y_dpi) {
  return run_call(kSettingUp, [&] {
    if (finite(x_dpi) <= 0 || finite(y_dpi) <= 0) ve_fail(VE_ILLEGAL_PARAM_VALUE);
    // The finer direction sets the scale. At 600 dpi it is 2, and a point is 600 / 72 / 2, about
    // 4.17 units; below 300 dpi it stays 1, so that a unit is a pixel.
    ve().scale = std::max(1.0, finite(std::max(x_dpi, y_dpi)) / kUnitsPerInch);
    ve().point = x_dpi / 72 / ve().scale;
  });
}

int32_t trap_set_params(const trap_param_record* params) {
  return run_call(kSettingUp | kRecording, [&] {
    require_argument(params && is_image_rule(params->text_to_image_rule) &&
                     is_image_rule(params->object_to_image_rule));
    ve().params = *params;
    // The widths are converted with the resolution of this moment, so that has to be set first.
    VeSetCurDefaultSpreadWidth(kNormalWidth, width_from_points(params->trap_width));
    VeSetCurDefaultSpreadWidth(kSmallTextWidth, width_from_points(params->small_text_trap_width));
    VeSetCurDefaultSpreadWidth(kImageWidth, width_from_points(params->image_trap_width));
    VeSetCurDefaultSpreadWidth(kBlackWidth, width_from_points(params->black_width));
  });
}

int32_t trap_newpath() {
  return run_call(kBuildingPath, GPSnewpath);
}

int32_t trap_moveto(double x, double y) {
  return run_call(kBuildingPath, [&] { GPSmoveto(point_from_rip(x, y)); });
}

int32_t trap_lineto(double x, double y) {
  return run_call(kBuildingPath, [&] { require(GPSlineto(point_from_rip(x, y))); });
}

int32_t trap_curveto(double x1, double y1, double x2, double y2, double x3, double y3) {
  return run_call(kBuildingPath, [&] {
    require(GPScurveto(point_from_rip(x1, y1), point_from_rip(x2, y2), point_from_rip(x3, y3)));
  });
}

int32_t trap_closepath() {
  return run_call(kBuildingPath, GPSclosepath);
}

void open_clip() {
  require(GPSgsave());
  zone.open_clips++;
}

int32_t trap_clip(int32_t rule) {
  return run_call(kRecording, [&] {
    // Saves the state before the clip narrows it, so that trap_end_clip gets the wider one back.
    open_clip();
    require(GPS_clip_with_rule(fill_rule(rule)));
  });
}

int32_t trap_rectclip(double x, double y, double width, double height) {
  return run_call(kRecording, [&] {
    open_clip();
    require(GPSrectclip(point_from_rip(x, y), size_from_rip(x, y, width, height)));
  });
}

int32_t trap_end_clip() {
  return run_call(kRecording, [] {
    // Without this test, one end too many would undo the state that trap_begin_area saved.
    if (zone.open_clips-- == 0) ve_fail(VE_FAILED);
    require(GPSgrestore());
  });
}

void set_up_viewport(const GPS_box& area) {
  VeVp* viewport = &VeCreateVp();
  VeSetVpBox(viewport, area);
  VeSetVpTransform(viewport, {.centre = area.centre()});
  VeDl* dl = &VeCreateDl();
  VeAssignDlToVp(dl, viewport);
  // trap_prepare finds the list and the viewport again through these two settings.
  VeSetActiveDl(dl);
  VeSetCurrentVp(viewport);
}

int32_t trap_begin_area(int32_t x0, int32_t y0, int32_t x1, int32_t y1) {
  return run_call(kSettingUp, [&] {
    const GPS_box area = GPS_box::around(kReachBox.nearest(point_from_rip(x0, y0)),
                                         kReachBox.nearest(point_from_rip(x1, y1)));
    set_up_viewport(area);
    // Page, layout and device are one space here, so that a point comes back where it went in.
    const VePageDescription page = {.width = area.width(),
                                    .height = area.height(),
                                    .resolution = 72,
                                    .origin = {area.x0, area.y0},
                                    .in_millimetres = false,
                                    .font_names = {}};
    zone.recorder = create<PrimDevice>(page, "image-", true);
    require(GPSgsave());
    require(GPSsetdevice(*zone.recorder));
    zone.phase = kRecording;
  });
}

int32_t trap_show_glyph(int32_t index, TrapGlyph glyph, double x, double y) {
  return run_call(kRecording, [&] {
    const std::optional<char> code = select_glyph(index, glyph);
    require_argument(code.has_value());
    GPSnewpath();
    GPSmoveto(point_from_rip(x, y));
    require(GPSshow({&*code, 1}));
  });
}

int32_t trap_rectfill(double stroke_width, double x, double y, double width, double height) {
  return run_call(kRecording, [&] {
    // Put back when the body ends, also by an exception, so that the next paint doesn't inherit
    // it.
    const Setting from_stroke(ve().stroke_width, float(width_from_points(stroke_width)));
    require(GPSrectfill(point_from_rip(x, y), size_from_rip(x, y, width, height)));
  });
}

int32_t trap_fill(double stroke_width, int32_t rule) {
  return run_call(kRecording, [&] {
    const Setting from_stroke(ve().stroke_width, float(width_from_points(stroke_width)));
    require(GPS_paint(filling(fill_rule(rule))));
  });
}

// One sample that fills the image's place; the program knows the rest.
int32_t trap_image(const TrapImageCorners* corners) {
  return run_call(kRecording, [&] {
    require_argument(corners != nullptr);
    const GPS_point origin = point_from_rip(corners->x0, corners->y0);
    const GPS_point across = point_from_rip(corners->x1, corners->y1) - origin;
    const GPS_point down = point_from_rip(corners->x3, corners->y3) - origin;
    // Maps the unit square onto the image: with corners 0, 1 and 3 at (10, 20), (110, 20) and (10,
    // 70) and scale 1 it is {100, 0, 0, 50, 10, 20}. The remaining corner is not read, so the
    // image is taken as a parallelogram.
    const Setting placed(gstate().ctm, {across.x, across.y, down.x, down.y, origin.x, origin.y});
    GPS_image image;
    image.width = image.height = image.bytes_per_row = 1;
    image.data_procedure = [] { return 4; };
    require(GPSimage(image));
  });
}

int32_t trap_stroke(double line_width) {
  return run_call(kRecording, [&] {
    // A width of 0 or less draws nothing and is no error; NaN and infinity still fail.
    if (finite(line_width) <= 0) return;
    GPSsetlinewidth(std::min(line_width, kReach));
    require(GPSstroke());
  });
}

int32_t trap_vignette() {
  return run_call(kRecording, [] {
    zone.recorder->PRIM_vignette_end();
    zone.recorder->PRIM_recording_on();
    GPSnewpath();
  });
}

int32_t trap_set_object(TrapObject object) {
  return run_call(kSettingUp | kRecording, [&] { ve().pending_object = object; });
}

void mark_candidates(const VeDl& dl) {
  veWalkPrims(dl.members, [](VePrim& prim) {
    prim.auto_choke = false;
    prim.trapping_candidate = true;
    return true;
  });
}

int32_t trap_prepare() {
  return run_call(kRecording, [] {
    require(GPSerasepage(1));
    if (!ve().params.rtf_test) mark_candidates(*ve().active_dl);
    GPS_device& device = trapout_create(GPS_bounds::of(ve().current_vp->box));
    // The device is about to be replaced, so this pointer must not be used again.
    zone.recorder = nullptr;
    require(GPSsetdevice(device));
    GPSsetflat(rip_pixel());
    zone.output = &VeCreateDevice(&device);
    VeSetDeviceLayoutToHardwareMatrix(zone.output, {});
    VeAssignVpToDevice(ve().current_vp, zone.output);
    VeSetVpInDamageArea(ve().current_vp, true);
    zone.phase = kPrepared;
  });
}

int32_t trap_generate() {
  return run_call(kPrepared, [] { VeRepairDevice(zone.output); });
}

// Filled by position, so the order must be that of the fields. Many calls share a signature, and a
// swap such as trap_newpath with trap_closepath would still compile.
constexpr trap_function_table kFunctions = {
    trap_reset,    trap_set_resolution, trap_set_params, trap_newpath,    trap_moveto,
    trap_lineto,   trap_curveto,        trap_closepath,  trap_clip,       trap_rectclip,
    trap_end_clip, trap_begin_area,     trap_show_glyph, trap_rectfill,   trap_fill,
    trap_image,    trap_stroke,         trap_vignette,   trap_set_object, trap_prepare,
    trap_generate,
};

}  // namespace

bool bind_trapper(trapping_binding& binding) {
  // Refused from within a callback, where the running call still uses the old link.
  if (calls.inner || !binding.callbacks || !binding.countdown) return false;
  host = {binding.callbacks, binding.context, binding.countdown};
  // Idle, so trap_reset has to come first.
  zone = {};
  binding.version = trapping_binding::kVersion;
  binding.functions = &kFunctions;
  return true;
}

GPS_point point_from_rip(double x, double y) {
  return {finite(x) / ve().scale, finite(y) / ve().scale};
}

// Lets the program draw the glyph into the current path while the engine waits. The path calls are
// allowed for the time of the callback, then the former inner phase comes back. An answer of 0 or
// less is a failure too. If a path call has failed, the exception here only unwinds the engine.
void replay_glyph_outline(TrapGlyph glyph) {
  const Setting replaying(calls.inner, kInGlyph);
  // If one of the program's calls has failed, that is the report.
  if (callbacks().trapcb_glyph_outline(glyph, 0, 0) <= 0 || calls.failed) ve_fail(VE_FAILED);
}

}  // namespace rip::plugin::trapper
