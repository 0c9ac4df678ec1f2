// The halftone of a graphics state: what the job has set, and the screen that was made of it.
// Graphics states share the record, and it never changes.
#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "core/interp/object.h"
#include "core/interp/object_visitor.h"

namespace rip {

struct gstate_record;
struct halftone_form;

// As setscreen takes it.
struct screen_operands {
  double frequency = 60;
  double angle = 45;
  ps_object spot_function = ps_null();
};

enum class HalftoneKind : uint8_t { dictionary, one_screen, four_screens };

// What a job has set.
struct halftone_source {
  HalftoneKind kind = HalftoneKind::one_screen;
  ps_object dictionary = ps_null();
  screen_operands screens[4];  // red, green, blue, gray
  bool inherits = false;       // the dictionary came through a screen operator, with these screens
  bool of_setup = false;       // the page setup has made it, and not the job
  int32_t override_level = 0;
  // The screen for gray that a job has asked for last, whatever became of it. 0: none.
  double job_frequency = 0, job_angle = 0;
};

// What else a screen is made from. When that changes, it is made anew.
struct screen_conditions {
  uint32_t parameters = 0;  // serials: of the screening parameters, ...
  uint32_t device = 0;      // ... the device's installation, ...
  uint32_t colorants = 0;   // ... and its colorants
  size_t colorant_count = 0;
  int32_t phase[2] = {0, 0};
  int32_t plate = -1;  // the colorant that the job paints as gray, where it paints a plate

  bool operator==(const screen_conditions&) const = default;
};

// What running a spot function has shown. When the screen is made anew the job may be elsewhere,
// and the procedure's variables gone or changed, so it runs again only for a cell that it has not
// seen.
struct sampled_function {
  ps_object given;  // only to know it by
  bool no_pattern = false;
  std::vector<std::shared_ptr<halftone_form>> forms = {};
};

struct halftone_state {
  halftone_source source;
  screen_conditions conditions;
  int32_t screen = 0;  // its number in the halftone table; 0 until a halftone has been set
  ps_object default_transfer = ps_null();
  std::vector<std::pair<std::string, ps_object>> transfers;  // by the names of colorants
  std::vector<sampled_function> sampled = {};
};

// A counted reference; to begin with, to a state without a screen.
class halftone_ref {
 public:
  halftone_ref() = default;
  // Takes over a use of the state's screen.
  explicit halftone_ref(halftone_state state);
  halftone_ref(const halftone_ref& other);
  halftone_ref& operator=(halftone_ref other) {
    std::swap(shared_, other.shared_);
    return *this;
  }
  ~halftone_ref();

  const halftone_state& operator*() const;
  const halftone_state* operator->() const { return &**this; }
  int32_t screen() const { return shared_ ? shared_->state.screen : 0; }

  struct Shared {
    halftone_state state;
    uint32_t references = 1;
  };

 private:
  Shared* shared_ = nullptr;
};

// At start-up: there are no states, screens or forms, whatever an earlier run has left.
void halftone_init();

const halftone_state& halftone_of(const gstate_record& gstate);
// The dictionary that has set it, or a new one that would.
[[nodiscard]] bool halftone_dictionary_of(const gstate_record& gstate, ps_object& halftone);
// The number of the screen that the state paints with.
int32_t screen_of(const gstate_record& gstate);

// Gives the graphics state a variant of its halftone, with the same screen. False after VMerror.
[[nodiscard]] bool halftone_state_change(gstate_record& gstate, halftone_state state);
// The page setup is done: its screen tells nothing about the job. False after VMerror.
[[nodiscard]] bool halftone_lay_ground(gstate_record& gstate);
bool halftone_is_ground(const ps_object& dictionary);  // it has made the page setup's screen

// The TransferFunction that holds for a colorant, or a null object.
ps_object halftone_transfer_for_colorant(const halftone_state& state, std::string_view colorant);
void halftone_state_each_object(const halftone_state& state, const ObjectVisitor& each);
// True when one of its composite objects lies in local VM.
bool halftone_state_refers_local(const halftone_state& state);

}  // namespace rip
