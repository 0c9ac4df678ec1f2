// The making of one dictionary, in steps that are short enough for the program to go on between
// them. The table, which takes the time, is worked out as its text is asked for.
#pragma once

#include <optional>
#include <string>

#include "plugins/crdmaker/crd_writer.h"
#include "plugins/crdmaker/table_sampler.h"

namespace rip::plugin::crdmaker {

// Everything here may throw a Refusal.
class Generation {
 public:
  // `milliseconds` is the program's clock.
  explicit Generation(const uint32_t* milliseconds) : milliseconds_(milliseconds) {}

  void crd_generate_step(CrdGenerateBlock& block);
  void crd_write_step(CrdWriteBlock& block);

  // One colour on the request's device, without an emulation.
  static Separation crd_analyse(const crd_request& request, const Xyz& colour);

 private:
  enum class Writing { not_yet, head, table, tail, complete };

  void start(const crd_request& request, const CrdProfile& profile);
  void make_style(const crd_request& request);
  void make_proofer();
  void finish(const CrdGenerateBlock& block);
  void write_entries();

  const uint32_t* milliseconds_;
  int64_t next_state_ = 0;
  const crd_render_style* render_style_ = nullptr;
  Settings settings_;
  TableSizes sizes_ = {};
  // The style works on the emulated device where there is one, and the real one is the proofer.
  std::optional<crd_profile_view> style_view_, proofer_view_;
  crd_device_model model_;  // until the next step gives it to its transform
  std::optional<crd_transform> style_, proofer_;
  std::optional<crd_table_sampler> sampler_;
  std::string head_;
  CrdWriter writer_;
  Writing writing_ = Writing::not_yet;
};

}  // namespace rip::plugin::crdmaker
