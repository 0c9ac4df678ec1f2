// Converting each colour once, as long as that pays.
#include "core/separation/recombination/kept_mixtures.h"

#include <algorithm>

#include "core/colour/color_chain.h"
#include "core/graphics/gstate.h"

namespace rip {

// Goes block by block, as the chain takes at most kColorBlock colours at once. After an error the
// levels of earlier blocks are already written.
bool KeptMixtures::convert_all(std::span<const float> tints, std::span<uint16_t> levels) {
  // With 4 plates, 200 tints are 50 colours, and 150 levels make 3 for each. No colours means no
  // division and success.
  const size_t count = tints.size() / plates_, outputs = count ? levels.size() / count : 0;
  for (size_t first = 0; first < count; first += kColorBlock) {
    if (!color_chain_invoke_block(*current_gstate, color_type_, &tints[first * plates_],
                                  &levels[first * outputs],
                                  int(std::min<size_t>(kColorBlock, count - first)))) {
      return false;
    }
  }
  return true;
}

bool KeptMixtures::convert(std::span<const KeptColors::Key> keys, std::span<const float> tints,
                           std::span<uint16_t> levels) {
  // Rows without keys count towards the skipped ones too.
  if (keys.empty() || rows_to_skip_ > 0) {
    rows_to_skip_ = std::max(rows_to_skip_ - 1, 0);
    return convert_all(tints, levels);
  }
  const size_t outputs = levels.size() / keys.size();
  // Made once for this number of levels, so later calls must have the same.
  if (!known_) known_.emplace(outputs);
  new_.clear();
  new_tints_.clear();
  for (size_t i = 0; i < keys.size(); ++i) {
    if (const uint16_t* known = known_->find(keys[i])) {
      for (size_t k = 0; k < outputs; ++k) levels[i * outputs + k] = known[k];
    } else {
      // The place in the row is kept, to put the levels back there. A new colour that comes twice
      // in a row is converted twice.
      new_.push_back(i);
      const float* own = &tints[i * plates_];
      new_tints_.insert(new_tints_.end(), own, own + plates_);
    }
  }
  new_levels_.resize(new_.size() * outputs);
  if (!convert_all(new_tints_, new_levels_)) return false;
  for (size_t n = 0; n < new_.size(); ++n) {
    const uint16_t* made = &new_levels_[n * outputs];
    std::copy_n(made, outputs, &levels[new_[n] * outputs]);
    known_->keep(keys[new_[n]], made);
  }
  // In a noisy photograph looking for them costs more than it saves.
  strange_rows_ = new_.size() > keys.size() / 2 ? strange_rows_ + 1 : 0;
  // Of 100 colours 51 new ones make a row strange, while 50 set the count back to 0. After two
  // such rows running, the next 30 calls neither look up nor keep anything.
  constexpr int32_t kMostStrangeRows = 2, kSkippedRows = 30;
  if (strange_rows_ == kMostStrangeRows) {
    strange_rows_ = 0;
    rows_to_skip_ = kSkippedRows;
  }
  return true;
}

}  // namespace rip
