// The program's side of a generation.
#include "calibration/renderings/crd_generation.h"

#include <algorithm>

#include "calibration/calprofile.h"
#include "calibration/services.h"
#include "core/interp/errors.h"
#include "core/interp/run.h"
#include "framework/resource_paths.h"

namespace rip {
namespace {

// Criteria become a request to a plug-in, which is then led through generating, writing and
// releasing a dictionary. `crd_request_load` reads the profiles and the lighting into one heap
// object that holds what the request points to, and that object has to outlive the plug-in's work
// on it. `CrdGeneration` keeps it from the start until the last buffer, a failure or its own end,
// and `at_work` names the generation that has it. `crd_analysis` loads a request of its own and
// leaves `at_work` alone.
struct LoadedProfile {
  calprofile profile;
  std::vector<double> xyz;
  CrdProfile view;
};

const char* text_or_empty(const calprofile::Text& text) {
  return text ? text->c_str() : "";
}

// The view borrows from the profile and from `xyz`, so `loaded` must be in its final place by now
// and stay unchanged as long as the view is used.
void make_view(LoadedProfile& loaded) {
  const calprofile& profile = loaded.profile;
  for (const calprofile_patch& patch : profile.patches) {
    loaded.xyz.insert(loaded.xyz.end(), patch.xyz.begin(), patch.xyz.end());
  }
  // The count below is limited to patches that have all their inks: 40 values of CMYK are enough
  // for 10, even if 12 patches are listed.
  const size_t inks = profile.color_kind == calprofile_color_kind::cmyk ? 4 : 3;
  loaded.view = {
      .date = text_or_empty(profile.last_modified),
      .colour_space = int64_t(profile.color_kind),
      .patch_count = int64_t(std::min(profile.patches.size(), profile.color_values.size() / inks)),
      .patch_xyz = loaded.xyz.data(),
      .patch_inks = profile.color_values.data(),
      .paper_patch = profile.white_patch,
      .relative_white = profile.relative_white ? profile.relative_white->data() : nullptr,
      .relative_black = profile.relative_black ? profile.relative_black->data() : nullptr,
      .black_generation = text_or_empty(profile.default_black_generation)};
  std::ranges::copy(profile.illuminant_xyz, loaded.view.media_white);
  std::ranges::copy(profile.render_table_size, loaded.view.table_size);
}

std::string unreadable(const std::string& path, const std::string& reason) {
  if (!BootFsFileStatus(path)) return "there is no \"" + path + "\"";
  std::string line = "\"" + path + "\" can't be read: " + reason;
  // The reason may span several lines, and the report is to be one.
  std::ranges::replace(line, '\n', ' ');
  return line;
}

bool load_profile(const std::string& path, LoadedProfile& loaded, std::string& problem) {
  std::optional<calprofile> profile = calprofile_read(path, true);
  if (!profile) {
    problem = unreadable(path, calprofile_error_text());
    return false;
  }
  loaded.profile = std::move(*profile);
  make_view(loaded);
  return true;
}

}  // namespace

// The request, and all that it points to.
struct LoadedCrdRequest {
  TypedPlugin* plugin;
  // `emulation` stays empty where the criteria name none, and the request then has a null pointer
  // for it.
  LoadedProfile device, emulation;
  std::vector<uint32_t> config;
  std::string black_generation;
  crd_request request;
};

namespace {

// Null on failure, with the reason in `problem`. The style is looked up first, before any file is
// read.
std::unique_ptr<LoadedCrdRequest> crd_request_load(const CrdCriteria& criteria,
                                                   std::string& problem) {
  const RenderStyle* style = render_style_find(criteria.style);
  if (!style) {
    problem = "there is no render style \"" + criteria.style.text() + "\"";
    return nullptr;
  }
  auto loaded = std::make_unique<LoadedCrdRequest>();
  const std::string emulation = criteria.emulation_path();
  if (!load_profile(criteria.profile_path(), loaded->device, problem) ||
      (!emulation.empty() && !load_profile(emulation, loaded->emulation, problem))) {
    return nullptr;
  }
  const std::optional<lighting_record> lighting = lighting_read(criteria.lighting_path());
  if (!lighting) {
    problem = unreadable(criteria.lighting_path(), lighting_error_text());
    return nullptr;
  }
  loaded->plugin = style->plugin;
  loaded->config = criteria.config_for(*style);
  loaded->black_generation = criteria.black_generation.text();
  loaded->request = {.style = style->index,
                     .config = loaded->config.data(),
                     .device = &loaded->device.view,
                     .emulation = emulation.empty() ? nullptr : &loaded->emulation.view,
                     .black_generation = loaded->black_generation.c_str(),
                     .manual_override_rg = criteria.override_rg,
                     .manual_override_by = criteria.override_by,
                     .manual_override_ld = criteria.override_ld,
                     .maximum_ink = criteria.maximum_ink};
  std::ranges::copy(lighting->xyz, loaded->request.lighting_white);
  return loaded;
}

// For the dial. An entry is a blank and hexadecimal digits, and the cipher doubles that.
int64_t expected_size(const crd_request& request) {
  // Four inks take a blank and eight digits, 9 bytes, which doubled are 18; three take a blank and
  // six, doubled 14. A CMYK table of 16 by 16 by 16 entries is thus expected to have 73728 bytes.
  int64_t size = request.device->colour_space == CrdProfile::kCmyk ? 18 : 14;
  for (int64_t points : (request.emulation ? request.emulation : request.device)->table_size) {
    // A size of zero counts as one, or the whole product would vanish.
    size *= std::clamp<int64_t>(points, 1, 65535);
  }
  return size;
}

// Set exactly while that generation has its `loaded_`; `release` clears both.
CrdGeneration* at_work = nullptr;

}  // namespace

DeviceError crd_refuse(const std::string& reason) {
  calibration_report("Can't make a color rendering dictionary: %s\n", reason);
  return DeviceError::ioerror;
}

CrdGeneration::CrdGeneration() = default;

CrdGeneration::~CrdGeneration() {
  release();
}

// Can be called again at any time, as `loaded_` tells whether there is anything to release. The
// plug-in is told first, because its block points into what is then freed.
void CrdGeneration::release() {
  if (!loaded_) return;
  CrdReleaseBlock block = {&loaded_->request};
  // At the program's end the plug-ins may have gone before the job's files.
  if (!render_style_list().empty()) loaded_->plugin->call(Selector::crd_release, &block);
  loaded_.reset();
  dial_.close();
  at_work = nullptr;
}

// One step of the plug-in, after a poll if one is due. Any failure releases the request, so
// callers must not use their block again. If the poll stops the work, the plug-in is not called,
// and the pending error decides between timeout and interrupt.
DeviceError CrdGeneration::call(Selector selector, void* block) {
  const bool goes_on = !poll_due() || poll();
  if (goes_on && loaded_->plugin->call(selector, block) == 0) return DeviceError::none;
  release();
  if (goes_on) return DeviceError::ioerror;
  return pending_error == PsError::timeout ? DeviceError::timeout : DeviceError::interrupt;
}

DeviceError CrdGeneration::crd_generation_start(const CrdCriteria& criteria) {
  // The displaced generation keeps its handle, but reading on from it is refused unless it was
  // complete.
  if (at_work) at_work->release();
  std::string problem;
  loaded_ = crd_request_load(criteria, problem);
  if (!loaded_) return crd_refuse(problem);
  at_work = this;
  expected_ = expected_size(loaded_->request);
  dial_.open("CRD Generation", expected_);

  CrdGenerateBlock block = {&loaded_->request};
  // `copy` adds no terminator, so the last byte is held back for one.
  calprofile_date_now().copy(block.time, sizeof block.time - 1);
  block.oem_number = calibration_services.oem_number ? calibration_services.oem_number() : 0;
  DeviceError error = DeviceError::none;
  // The plug-in works in slices and gets the same block until it says that it is complete; between
  // them `call` can poll.
  while (!block.complete && error == DeviceError::none) {
    error = call(Selector::crd_generate, &block);
  }
  return error;
}

DeviceError CrdGeneration::read(std::span<char> buffer, size_t& count) {
  count = 0;
  // Asked before `loaded_`, which is gone after completion too: reading past the end gives a count
  // of 0, not a refusal.
  if (complete_ || buffer.empty()) return DeviceError::none;
  if (!loaded_) return crd_refuse("its generation has been ended");
  int64_t full = 0, complete = 0;
  CrdWriteBlock block = {&loaded_->request, buffer.data(), std::ssize(buffer), &full, &complete};
  while (!full && !complete) {
    if (const DeviceError error = call(Selector::crd_write, &block); error != DeviceError::none) {
      return error;
    }
    // The expected size is an estimate, so the dial is kept from running past it.
    dial_.show(std::min(written_ + block.bytes, expected_));
  }
  count = size_t(std::clamp<int64_t>(block.bytes, 0, block.size));
  written_ += block.bytes;
  // Released with the last bytes, without waiting for the file to be closed.
  if ((complete_ = complete != 0)) release();
  return DeviceError::none;
}

std::optional<std::string> crd_analysis(const CrdCriteria& criteria) {
  constexpr size_t kLongest = 65536;  // no string holds more
  // Kept between calls, so that a size once found sufficient is tried first the next time.
  static size_t room = 1024;
  std::string problem;
  const std::unique_ptr<LoadedCrdRequest> loaded = crd_request_load(criteria, problem);
  if (!loaded || !loaded->plugin->supports(Selector::crd_analyse)) return {};
  CrdAnalysisBlock block = {.request = &loaded->request,
                            .xyz = {criteria.analyse_x, criteria.analyse_y, criteria.analyse_z}};
  // This call has the colour converted; the one in the loop fetches the text and is repeated with
  // 1024, 2048 and so on up to 65536 bytes while there is too little room.
  if (loaded->plugin->call(Selector::crd_analyse, &block) != 0) return {};
  for (;; room *= 2) {
    std::string text(room, 0);
    block.text = text.data();
    block.size = std::ssize(text);
    block.too_small = 0;
    if (loaded->plugin->call(Selector::crd_analysis, &block) != 0) return {};
    // Going through `c_str` cuts the text at its first zero byte.
    if (!block.too_small) return text.c_str();
    if (room >= kLongest) return {};
  }
}

}  // namespace rip
