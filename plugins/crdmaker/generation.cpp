// The steps of a generation.
#include "plugins/crdmaker/generation.h"

#include <cstring>

#include "plugins/crdmaker/dictionary_text.h"
#include "plugins/crdmaker/ink_limit.h"
#include "plugins/crdmaker/refusal.h"

namespace rip::plugin::crdmaker {
namespace {

// Without an emulation the path is kStart, kStyle, kFinish; with one it is kStart, kEmulatedStyle,
// kProoferModel, kProofer, kFinish. The caller hands the state back in its block and has to begin
// with 0.
enum State : int64_t { kStart, kEmulatedStyle, kProoferModel, kProofer, kStyle, kFinish };

constexpr uint32_t kTimeSlice = 11;  // milliseconds

void check_request(const crd_request& request) {
  for (double share :
       {request.manual_override_rg, request.manual_override_by, request.manual_override_ld}) {
    // Put this way round, the test also refuses a share that is not a number.
    require(std::abs(share) <= 1, "a manual override is not from -1 to 1");
  }
  require(request.maximum_ink >= 0, "the maximum ink is below 0");
}

}  // namespace

// `profile` is the emulated device where there is one, yet the number of inks comes from the real
// one, whose amounts the table holds.
void Generation::start(const crd_request& request, const CrdProfile& profile) {
  render_style_ = render_style_at(request.style);
  require(render_style_ != nullptr, "there is no such render style");
  check_request(request);
  settings_ = get_settings(*render_style_, request.config);
  style_view_ = crd_profile_view_new(profile, request.lighting_white);
  sizes_ = table_sizes(profile, request.device->colour_space == CrdProfile::kCmy ? 3 : 4);
  model_ = crd_model_build(*style_view_, request.maximum_ink, settings_.k_factor);
}

// This moves `model_` away, so a new one has to be built before `make_proofer` can use it.
void Generation::make_style(const crd_request& request) {
  style_.emplace(*style_view_, std::move(model_), render_style_->kind, settings_,
                 request.black_generation);
}

// It prints the colours as they are, whatever the style.
void Generation::make_proofer() {
  const Settings plain = {.k_table_size = settings_.k_table_size};
  proofer_.emplace(*proofer_view_, std::move(model_), TransformKind::plain, plain, "From Profile");
}

void Generation::finish(const CrdGenerateBlock& block) {
  const crd_request& request = *block.request;
  // The time may fill its array without a terminating zero, hence the bounded length.
  const std::string time(block.time, strnlen(block.time, sizeof block.time));
  const Xuid xuid = crd_set_xuid(block.oem_number, time.c_str(), *request.device, *render_style_);
  // The sampler has to come first, because the head describes its grid.
  sampler_ = crd_table_sampler_new(*style_, proofer_ ? &*proofer_ : nullptr, sizes_, request);
  head_ = crd_begin_dictionary(xuid) +
          crd_write_body(*style_view_, *render_style_, sampler_->grid) +
          crd_write_table_head(*sampler_);
  writing_ = Writing::head;
}

void Generation::crd_generate_step(CrdGenerateBlock& block) {
  const crd_request& request = *block.request;
  // `next_state_` moves on only after a step's work is done, so a repeated or skipped step is
  // refused.
  require(block.state == next_state_, "the steps of a generation are out of order");
  switch (block.state) {
    case kStart:
      start(request, request.emulation ? *request.emulation : *request.device);
      next_state_ = request.emulation ? kEmulatedStyle : kStyle;
      break;
    case kEmulatedStyle:
    case kStyle:
      make_style(request);
      next_state_ = block.state == kStyle ? kFinish : kProoferModel;
      break;
    case kProoferModel:
      proofer_view_ = crd_profile_view_new(*request.device, request.lighting_white);
      // The request's ink limit went into the style's model in `start`; the proofer's model has
      // none.
      model_ = crd_model_build(*proofer_view_, kNoInkLimit, settings_.k_factor);
      next_state_ = kProofer;
      break;
    case kProofer:
      make_proofer();
      next_state_ = kFinish;
      break;
    default:
      // A further call in this state only reports completion again and leaves the text that is
      // being written alone.
      if (writing_ == Writing::not_yet) finish(block);
      block.complete = 1;
  }
  block.state = next_state_;
}

// At least one entry is made per call, so the table advances however slow an entry is. The clock
// is read after each entry, and the unsigned difference survives its wrapping: from 4294967290 to
// 4 is 10.
void Generation::write_entries() {
  const auto now = [&] { return __atomic_load_n(milliseconds_, __ATOMIC_RELAXED); };
  const uint32_t begun = now();
  do {
    writer_.write(crd_write_table_entry(*sampler_));
  } while (!sampler_->complete() && !writer_.full() && now() - begun < kTimeSlice);
}

void Generation::crd_write_step(CrdWriteBlock& block) {
  require(writing_ != Writing::not_yet && block.size > 0, "there is no dictionary to write");
  // These are cleared before the early return, so a call after the end reports no text.
  block.bytes = *block.full = 0;
  *block.complete = writing_ == Writing::complete && !writer_.has_staged_text();
  if (*block.complete) return;

  writer_.attach({block.buffer, size_t(block.size)});
  // While text is waiting, no more is made.
  if (!writer_.full()) {
    // Each call works on one stage only, so a dictionary takes at least three calls. A buffer that
    // isn't full doesn't mean the end; only `complete` does, and it waits for staged text to go
    // out.
    if (writing_ == Writing::head) {
      writer_.write(head_);
      writing_ = Writing::table;
    } else if (writing_ == Writing::table) {
      write_entries();
      if (sampler_->complete()) writing_ = Writing::tail;
    } else if (writing_ == Writing::tail) {
      const int levels = render_style_->posterise ? settings_.number_of_colours : 0;
      writer_.write(crd_write_table_tail(sampler_->outputs(), levels));
      writing_ = Writing::complete;
    }
  }
  block.bytes = int64_t(writer_.length());
  *block.full = writer_.full();
  *block.complete = writing_ == Writing::complete && !writer_.has_staged_text();
}

Separation Generation::crd_analyse(const crd_request& request, const Xyz& colour) {
  // No clock is needed, as only `write_entries` reads it.
  Generation generation(nullptr);
  generation.start(request, *request.device);
  generation.make_style(request);
  const Lab wanted = xyz_to_lab(colour, generation.style_view_->lighting);
  // This also refuses a length that is infinite or not a number.
  require(length(wanted) < 1e6, "the colour to analyse is out of range");
  return crd_convert(*generation.style_, wanted);
}

}  // namespace rip::plugin::crdmaker
