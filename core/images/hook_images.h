// An image on its way through the hooks: announced before its data, shown row by row to the job's
// filters or as fills, and offered when it is complete.
#pragma once

#include <optional>

#include "core/dl/hooks/hook_object.h"
#include "core/geometry/sample_unpack.h"
#include "core/images/image_colors.h"
#include "core/interp/held_objects.h"

namespace rip {

class HookedImage {
 public:
  explicit HookedImage(image_args& args) : args_(args) {}
  ~HookedImage();
  HookedImage(const HookedImage&) = delete;
  HookedImage& operator=(const HookedImage&) = delete;

  // Calls `read` for the data, meanwhile the image's `hooks` point here. The device has been
  // prepared, and the image's colour space set.
  HookAnswer run_dl_hooks_for_image(const std::function<bool()>& read);
  // A row of the image or of its mask, with the bytes of each source one stretch behind the other.
  [[nodiscard]] bool run_dl_hooks_for_image_data(const image_args& part,
                                                 std::span<const uint8_t> row);

 private:
  enum Filter { kInput, kOutput, kMask };

  bool begin_dl_hooks_for_image();
  bool choose(const ps_object& callback);
  bool run_begin(const ps_object& dict);
  bool take_filters(HookCall& call);
  bool prepare_rows();
  bool keep_state();
  HookAnswer finish();

  bool write(Filter filter, std::span<const uint8_t> bytes);
  bool write_input(std::span<const uint8_t> row);
  bool write_output();
  bool offer_run(int32_t first, int32_t end, const uint16_t* samples);
  bool offer_runs();

  image_args& args_;
  dl_hook_object_record object_{ObjectClass::image};
  gstate_record state_;
  HeldObjects held_;
  ps_object handler_ = ps_null();  // answers at the end
  bool gets_filters_ = false;
  ps_object filters_[3] = {ps_null(), ps_null(), ps_null()};
  ObjectClass rows_as_ = ObjectClass::none;
  HookAnswer last_answer_ = HookAnswer::add;  // to a piece of a row
  ps_matrix to_device_;
  int32_t row_ = 0;

  image_unpacker unpacker_;
  std::optional<image_color_converter> colors_;
  PoolArray<uint16_t> levels_;
  PoolArray<uint8_t> bytes_;
};

}  // namespace rip
