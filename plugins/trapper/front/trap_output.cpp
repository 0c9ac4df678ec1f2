// Sending paths, clips and their saves to the program.
#include "plugins/trapper/front/trap_output.h"

#include "plugins/trapper/graphics/text/fonts.h"
#include "plugins/trapper/primitives/rip_queries.h"

namespace rip::plugin::trapper {
namespace {

// Turns the library's fills, strokes and clips into callbacks to the program, with coordinates and
// line widths multiplied by the scale from ve(). Each operation first announces itself, then
// replays the current path element by element, then names the painting or clipping to do.
// Everything goes through send, which keeps the first refusal in `error` and from then on fails
// without calling. Saves and restores of the clip are passed on too, so the program's clip stack
// follows the graphics states.
class TrapOutput : public GPS_device {
 public:
  void close() override {
    GPS_text_shutdown();
    PoolDeleter()(this);
  }

  bool fill(FillRule rule) override {
    return send(callbacks().trapcb_trap_begin, 1) && trapout_send_path() &&
           send(rule == FillRule::nonzero ? callbacks().trapcb_fill : callbacks().trapcb_eofill);
  }

  bool stroke() override {
    const float width =
        float(gstate().line_width * GPS_matrix_magnification(gstate().ctm) * ve().scale);
    // Written this way round so that a width that is no number is skipped as well as zero.
    // Skipping counts as success.
    if (!(width > 0)) return true;
    return send(callbacks().trapcb_trap_begin, 0) && trapout_send_path() &&
           send(callbacks().trapcb_stroke, width);
  }

  DeviceAnswer clip(FillRule rule) override {
    const bool sent =
        send(callbacks().trapcb_newpath) && trapout_send_path() &&
        send(rule == FillRule::nonzero ? callbacks().trapcb_clip : callbacks().trapcb_eoclip);
    return sent ? DeviceAnswer::handled : DeviceAnswer::failed;
  }

  bool after_gsave() override { return send(callbacks().trapcb_clipsave); }
  bool after_grestore() override { return send(callbacks().trapcb_cliprestore); }

 private:
  // After one refusal nothing more goes out: the program's path or clip is not what we think it is.
  template <typename Callback, typename... Arguments>
  bool send(Callback callback, Arguments... arguments) {
    // While the library only measures, nothing may reach the program, yet the operation must seem
    // to succeed.
    if (busy) return true;
    if (!error && callback(host.context, arguments...) <= 0) error = VE_FAILED;
    return !error;
  }

  // A plain function wins over the template when both fit equally well, so path elements come
  // here.
  bool send(const GPS_pathelement& element) {
    const double scale = ve().scale;
    const GPS_point to = element.to * scale;
    const GPS_point first = element.control1 * scale, second = element.control2 * scale;
    switch (element.kind) {
      case SegmentKind::moveto:
        return send(callbacks().trapcb_moveto, to.x, to.y);
      case SegmentKind::lineto:
        return send(callbacks().trapcb_lineto, to.x, to.y);
      case SegmentKind::curveto:
        return send(callbacks().trapcb_curveto, first.x, first.y, second.x, second.y, to.x, to.y);
      case SegmentKind::closepath:
        break;
    }
    return send(callbacks().trapcb_closepath);
  }

  bool trapout_send_path() {
    for (GPS_path_walk walk(*gstate().path); const GPS_pathelement* element = walk.next();) {
      if (send(*element)) continue;
      gps_message("Path interface call failed.\n");
      return false;
    }
    return true;
  }
};

}  // namespace

// The device is made in the pool because close() gives it back there. `takes_text` stays false.
GPS_device& trapout_create(const GPS_bounds& bounds) {
  TrapOutput& device = *create<TrapOutput>();
  device.name = "gps-dv";
  device.native_space = ColourSpace::cmyk;
  device.bounds = bounds;
  device.takes_fills = device.takes_strokes = true;
  return device;
}

}  // namespace rip::plugin::trapper
