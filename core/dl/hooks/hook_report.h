// What a procedure is told. The job asks for a fact by putting its key into the Data dictionary,
// and the answer is written there before each call; what is not asked for is not worked out.
#pragma once

#include <span>

#include "core/dl/hooks/hook_object.h"
#include "core/interp/dict.h"
#include "core/interp/vm.h"

namespace rip {

// A Data dictionary or one within it. Every answer is dropped unless its key is there; composite
// ones are made in the VM of the dictionary.
class Answers {
 public:
  Answers() = default;
  explicit Answers(const ps_object& dict) : dict_(dict) {}

  const ps_object& dict() const { return dict_; }
  const ps_object* asked(int key) const {
    return dict_.is(PsType::dict) ? dict_lookup(dict_, key) : nullptr;
  }

  [[nodiscard]] bool put(int key, const ps_object& value) const;
  // Calls `make` with the object to fill, when it is asked for.
  template <typename Make>
  [[nodiscard]] bool make(int key, Make&& make) const {
    if (!asked(key)) return true;
    ps_object value = ps_null();
    {
      VmMode mode(dict_.global());
      if (!make(value)) return false;
    }
    return put(key, value);
  }
  // Into the array that stands there, which has just that length.
  [[nodiscard]] bool fill(int key, std::span<const ps_object> elements) const;
  [[nodiscard]] bool fill(int key, const ps_matrix& matrix) const;
  // `inner` asks for nothing when the key is absent.
  [[nodiscard]] bool open(int key, Answers& inner) const;

 private:
  ps_object dict_ = ps_null();
};

// The dictionary for one call. Afterwards its placeholders are fit for the next.
class HookReport : public Answers {
 public:
  HookReport() = default;
  ~HookReport() {
    if (has_data_) dl_hook_dict_cleanup();
  }
  HookReport(const HookReport&) = delete;
  HookReport& operator=(const HookReport&) = delete;

  // An empty one stands in for null.
  [[nodiscard]] bool start(const ps_object& data);
  bool has_data() const { return has_data_; }
  // InvertMatrix or PathMatrix: null during the call when there is none.
  [[nodiscard]] bool fill_or_hide(int key, const ps_matrix* matrix);
  // The placeholder of Color is put back after the call.
  void keep_color() { hidden_[2] = *asked(sys::Color); }

 private:
  void dl_hook_dict_cleanup();

  bool has_data_ = false;
  std::optional<ps_object> hidden_[3];
};

void hook_reports_init();

[[nodiscard]] bool dl_hook_target_dict(HookReport& report, const hook_target& event,
                                       Target candidate, int operator_name,
                                       const ps_object& success);
[[nodiscard]] bool dl_hook_object_dict(HookReport& report, const dl_hook_object_record& object);

// ---- for the parts of a report

[[nodiscard]] bool array_of_objects(std::span<const ps_object> elements, ps_object& array);
std::array<ps_object, 6> matrix_elements(const ps_matrix& matrix);

[[nodiscard]] bool dl_hook_put_color(const Answers& color, const dl_hook_object_record& object);
// `to_device` leads from the reported space to device space.
[[nodiscard]] bool dl_hook_put_image(const Answers& image, const dl_hook_object_record& object,
                                     const ps_matrix& to_device);

}  // namespace rip
