// Colour chains: what takes the current colour of a graphics state to the colorants of its page.
//
// A head holds a colour space and the current colour in it. Graphics states share heads and copy
// one before they change it. The chain behind a head is built when it is first needed, and anew
// when something has changed that it was built from.
#pragma once

#include <span>

#include "core/colour/converted_colors.h"
#include "core/colour/device_link.h"

namespace rip {

struct gstate_record;

enum ColorType : int {
  kFillColor = 0,    // the current colour of PostScript
  kStrokeColor = 1,  // of PDF
  kImageColor = 2,
  kShadingColor = 3,  // and vignettes
  kBaseColor = 4,     // the base space of an indexed one of the former
  kColorTypes = 5,
};

// Everything that decides how a chain looks. Equal keys mean equal chains.
struct chain_key {
  SpaceKind kind = SpaceKind::none;
  ColorUse use = ColorUse::paint;
  uint64_t space = 0;      // fingerprint of the colour space; 0 for device spaces
  uint32_t settings = 0;   // serials: of the graphics state's settings, ...
  uint32_t colorants = 0;  // ... the page's colorants, ...
  uint32_t setup = 0;      // ... and what is true for all graphics states
  int32_t captured = -1;   // the plate of a job being recombined that takes the colour as gray
  bool undecided = false;  // and it may be that of a composite page, too
  bool placed = false;     // of a picture on a plate
  bool grays = false;      // see color_chain_head

  bool operator==(const chain_key&) const = default;
};

// The way that an intercepted colour would have gone, as far as it tells how it overprints.
struct overprint_chain {
  color_link_ptr first;
  colorant_link end;
};

struct color_chain {
  uint32_t references = 1;
  chain_key key;
  color_link_ptr first;  // null when the colour comes in the page's own colorants
  std::unique_ptr<device_link> end;
  color_link_ptr black;  // from CMYK, for what was set as device black; null where `end` keeps that
  PoolPtr<overprint_chain> as_set;  // null unless colours are intercepted
  converted_colors converted;
  SpaceKind base_kind = SpaceKind::none;  // the device space that a CIE-based one stands for
  // One whose grays are gray in a CIE-based space, too; known while recombining.
  SpaceKind gray_kind = SpaceKind::none;
  bool named_color = false;  // the colour space was looked up by its names
  bool managed = false;      // of joined plates: their process inks are intercepted
  bool makes_inks = false;   // of those that the page has, where it lacks the one that is named
  bool of_spot = false;      // a spot ink is printed in others, and not merely renamed
};

struct color_chain_head {
  uint32_t references = 1;
  SpaceKind kind = SpaceKind::none;
  uint8_t unpainted_mask = 0;  // components that leave alone what lies below
  bool initial_black = false;  // no colour has been set yet, and the space begins with black
  bool grays = false;          // all colours that will come are gray, and go the way of DeviceGray
  uint16_t ncomps = 0;
  uint64_t fingerprint = 0;
  ps_object space = ps_null();        // null for device spaces that were set by name
  ps_object pattern = ps_null();      // the dictionary of the current pattern
  color_chain* chain = nullptr;       // the one that it had last
  overprinting* op_record = nullptr;  // of an image in progress; a copy of the head has none

  // The current colour lies behind the record.
  float* values() { return reinterpret_cast<float*>(this + 1); }
  const float* values() const { return reinterpret_cast<const float*>(this + 1); }
};

// At start-up: there are no chains, whatever an earlier run has left.
void color_chains_init();

// ---- converting colours

// The chain as conversions need it: built, and for the rendering of the object that is painted.
[[nodiscard]] bool color_chain_prepare(gstate_record& gstate, int color_type);

// Converts the current colour of the colour type and leaves it in current_dl_color.
[[nodiscard]] bool color_chain_invoke_single(gstate_record& gstate, int color_type);

// Up to kColorBlock colours, one behind the other; `levels` takes a tint level for each of the
// chain's output colorants, colour after colour.
[[nodiscard]] bool color_chain_invoke_block(gstate_record& gstate, int color_type,
                                            const float* values, uint16_t* levels, int count);
// The same through a chain that the caller keeps, by a reference to its head. `as_fills`: the
// colours get exactly the levels of fills under every screen.
[[nodiscard]] bool color_chain_convert_block(color_chain& chain, const float* values,
                                             uint16_t* levels, int count, bool as_fills);
// Whether each output depends on the component in its own place alone.
bool color_chain_device_is_identity(const color_chain& chain);
// Whether looking colours up is worth it: there is more to do than one conversion between device
// spaces.
bool color_chain_is_complex(const color_chain& chain);
// In ascending order. They stay as long as the chain does: until the graphics state changes or
// PostScript runs.
[[nodiscard]] bool color_chain_output_colorants(gstate_record& gstate, int color_type,
                                                std::span<const int32_t>& colorants);

// The current colour as DeviceGray, DeviceRGB or DeviceCMYK has it; black when there is no telling.
[[nodiscard]] bool color_chain_convert_current(gstate_record& gstate, int color_type, SpaceKind to,
                                               float* values);

// The same for any colour of a space. `to` may be none, and then becomes the device space that the
// colour comes to first.
[[nodiscard]] bool color_convert(gstate_record& gstate, const ps_object& space,
                                 std::span<const float> color, SpaceKind& to, float* values);

// Whether the page is a plate by the job's own word: then all that is gray is in its ink, however
// it is stored.
bool gray_is_ink_of_plate();
// Whether a colour in DeviceRGB or DeviceCMYK is gray there. Layout programs that manage colours
// make 0.092 0.090 0.084 of black.
bool is_gray_on_plate(SpaceKind kind, const float* values);

// Turns the decision for the colour that was set into that for what the chain makes of it: where
// that would have left a colorant alone, this adds its ink.
void overprint_as_set(const color_chain& chain, overprinting& decision);
// kColorOnSpots if what overprints in such colours leaves spot colours whole that lie below, or 0.
uint8_t color_flag_on_spots(const color_chain& chain);

// ---- setting colours

// Builds the chain if there is none that fits, which shows whether the colour space is sound.
[[nodiscard]] bool color_chain_validate(gstate_record& gstate, int color_type);

// Sets a space with its initial colour. Of a space given as an object everything is tried at once,
// and the old one stays when it fails.
[[nodiscard]] bool set_device_color_space(gstate_record& gstate, int color_type, SpaceKind kind);
[[nodiscard]] bool set_color_space(gstate_record& gstate, int color_type, const ps_object& space);
// A tint for each plate of the page that recombination is converting.
[[nodiscard]] bool set_plates_color_space(gstate_record& gstate, int color_type, int plates);

// As many values as the space has components, in their ranges.
[[nodiscard]] bool set_color_values(gstate_record& gstate, int color_type, const float* values);
// The range of a component, and the same in the base of an Indexed space.
[[nodiscard]] bool base_space_component_range(gstate_record& gstate, int color_type, int component,
                                              Interval& range);
[[nodiscard]] bool color_component_range(gstate_record& gstate, int color_type, int component,
                                         Interval& range);

// The head becomes this graphics state's own.
[[nodiscard]] bool color_chain_head_make_unique(color_chain_head*& slot);
void color_chain_head_release(color_chain_head*& slot);

}  // namespace rip
