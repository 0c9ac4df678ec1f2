// The rows of line work: painted into a row of cells, and written as runs.
#include "core/devices/filters/ramdcs_filter.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "core/devices/filters/codecs.h"

namespace rip {
namespace {

const LineWork* current_work = nullptr;
uint32_t last_serial = 0;

// Its source is not read.
class RamdcsDecoder : public FilterCodec {
 public:
  int32_t buffer_size() const override { return 65536; }
  PsError decode(file_record* source, DecodeRun& run) override;

 private:
  static constexpr uint8_t kNoObject = 254;
  static constexpr int32_t kLongestRun = 65535;

  bool start(const LineWork& work);
  void paint(const LineWork& work, const LineWork::Element& element);
  bool build_row(const LineWork& work);

  uint32_t serial_ = 0;
  GrowingArray<uint8_t, 8> row_;
  GrowingArray<size_t, 8> by_first_line_, crossing_;  // numbers of elements
  size_t taken_ = 0;
  int32_t line_ = 0;
  int32_t x_ = -1;  // -1 between rows
};

bool RamdcsDecoder::start(const LineWork& work) {
  serial_ = work.serial;
  if (!row_.resize(size_t(work.width)) || !by_first_line_.resize(work.elements.size()))
    return false;
  std::iota(by_first_line_.begin(), by_first_line_.end(), 0);
  std::ranges::sort(by_first_line_, {}, [&](size_t i) { return work.elements[i].y1; });
  return true;
}

void RamdcsDecoder::paint(const LineWork& work, const LineWork::Element& element) {
  const uint8_t value = element.level == kNoObject ? 255 : element.level;
  const int64_t from = std::max<int64_t>(element.x1, 0),
                to = std::min<int64_t>(element.x2, work.width);
  if (from >= to) return;
  if (!element.has_mask) return std::fill(&row_[size_t(from)], row_.begin() + to, value);
  const auto row =
      element.mask + size_t((line_ - element.y1) * ((element.x2 - element.x1 + 7) / 8));
  for (int64_t x = from; x < to; ++x) {
    const auto bit = size_t(x - element.x1);
    if (row + bit / 8 >= element.mask_end) return;
    if (work.masks[row + bit / 8] << bit % 8 & 0x80) row_[size_t(x)] = value;
  }
}

bool RamdcsDecoder::build_row(const LineWork& work) {
  const size_t before = crossing_.size();
  for (; taken_ < by_first_line_.size() && work.elements[by_first_line_[taken_]].y1 <= line_;
       ++taken_) {
    if (!crossing_.push(by_first_line_[taken_])) return false;
  }
  if (crossing_.size() > before) std::ranges::sort(crossing_);
  const auto past =
      std::ranges::remove_if(crossing_, [&](size_t i) { return work.elements[i].y2 <= line_; });
  crossing_.truncate(crossing_.size() - past.size());
  std::ranges::fill(row_, kNoObject);
  for (size_t i : crossing_) paint(work, work.elements[i]);
  return true;
}

// A row lies between two marks of two zeros. A run is its value and its length, or for a long one
// its value, 0 and a length of two bytes.
PsError RamdcsDecoder::decode(file_record*, DecodeRun& run) {
  const LineWork* work = current_work;
  if (work && serial_ == 0 && !start(*work)) return PsError::VMerror;
  auto put = [&](std::initializer_list<int> bytes) {
    for (int byte : bytes) run.bytes[run.count++] = uint8_t(byte);
  };
  while (!(run.ended = !work || work->serial != serial_ || line_ == work->height) &&
         run.size - run.count >= 8) {
    if (x_ < 0) {
      if (!build_row(*work)) return PsError::VMerror;
      put({0, 0});
      x_ = 0;
    }
    const uint8_t *first = &row_[size_t(x_)],
                  *last = first + std::min(work->width - x_, kLongestRun);
    const auto length =
        int(std::find_if(first, last, [&](uint8_t v) { return v != *first; }) - first);
    length <= 255 ? put({*first, length}) : put({*first, 0, length >> 8, length});
    if ((x_ += length) < work->width) continue;
    put({0, 0});
    x_ = -1;
    ++line_;
  }
  return PsError::none;
}

}  // namespace

LineWork::LineWork(int32_t width, int32_t height)
    : width(width),
      height(height),
      serial(++last_serial),
      outer_(std::exchange(current_work, this)) {}

LineWork::~LineWork() {
  current_work = outer_;
}

FilterCodec* make_ramdcs_decoder(const ps_object* parameters, PsError& error) {
  return make_plain<RamdcsDecoder>(parameters, error);
}

}  // namespace rip
