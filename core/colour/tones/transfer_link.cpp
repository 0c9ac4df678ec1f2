// The link that applies transfer functions.
#include "core/colour/tones/transfer_link.h"

#include <algorithm>

#include "core/colour/tones/ink_transfer.h"
#include "core/colour/tones/inverted_transfer.h"
#include "core/colour/tones/sampled_tones.h"
#include "core/graphics/page_frame.h"
#include "core/interp/parameters/system_params.h"

namespace rip {
namespace {

// Runs the components of a device colour through their transfer functions and gives back a colour
// of the same space. `set` must come first: it gives each component its function and, for a
// negative page or ForcePositive, finds out whether the functions invert. `convert_block` works on
// light and takes such an inversion back, and `convert` also keeps the mark for black.
// transfer_link_create hands the link out only if it has a function to apply or black to note.
class TransferLink : public color_link {
 public:
  explicit TransferLink(const TransferRequest& request)
      : color_link(request.device, device_components(request.device), request.device,
                   device_components(request.device)),
        notes_black_(request.notes_black) {}

  bool set(const gstate_record& gstate, bool from_gray) {
    for (int i = 0; i < inputs; ++i) {
      bool gray_as_cmyk = from_gray && from == SpaceKind::device_cmyk;
      if (!tones_[i].function.set(gstate, device_component_name(from, i), gray_as_cmyk))
        return false;
      given = given || tones_[i].function.given();
    }
    const bool undone = page_frame.negative || system_params.ForcePositive;
    return !given || !undone || transfer_is_inverted(gstate, inverted);
  }

  bool convert(const float* in, float* out, color_marks& marks) override {
    if (!convert_block(in, out, 1)) return false;
    if (notes_black_) marks.black = is_black(in);
    // A colour that the functions have changed loses the mark, even one set earlier in the chain.
    marks.black = marks.black && std::equal(in, in + inputs, out);
    return true;
  }

  bool convert_block(const float* in, float* out, int count) override {
    std::copy_n(in, count * inputs, out);
    const bool additive = space_is_additive(from);
    for (int i = 0; given && i < count * inputs; ++i) {
      auto& tones = tones_[i % inputs];
      if (!tones.function.given()) continue;
      float light = unit_value(additive ? in[i] : 1 - in[i]);
      if (!tones.value(light, light)) return false;
      // Cyan 0.2 is light 0.8; a function that inverts makes it 0.2, which is returned as it is,
      // so the ink keeps its value.
      out[i] = additive != inverted ? light : 1 - light;
    }
    return true;
  }

  bool given = false, inverted = false;

 private:
  bool is_black(const float* values) const {
    if (from == SpaceKind::device_cmyk && values[3] != 1) return false;
    // Black is 0, 0, 0, 1 in CMYK and 0 throughout in spaces of up to three components.
    return std::count(values, values + std::min(inputs, 3), 0.0f) == std::min(inputs, 3);
  }

  const bool notes_black_;
  sampled_tones<ink_transfer> tones_[4];
};

}  // namespace

bool transfer_link_create(const gstate_record& gstate, const TransferRequest& request,
                          color_link_ptr& link, bool& inverted) {
  std::unique_ptr<TransferLink> made(new TransferLink(request));
  if (!made || !made->set(gstate, request.from_gray)) return false;
  inverted = made->inverted;
  if (made->given || request.notes_black) link = std::move(made);
  return true;
}

}  // namespace rip
