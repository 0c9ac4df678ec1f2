// Pieces on their way through the threads.
#include "plugins/tiffout/strip_crew.h"

#include <span>
#include <utility>

namespace rip::plugin::tiffout {
namespace {

// Where the system has no thread to give, the piece is coded when it is needed.
constexpr std::launch kBeside = std::launch::async | std::launch::deferred;

}  // namespace

void StripCrew::add_row(const uint8_t* row, size_t plane_stride) {
  // A strip lies in the file in one piece, so several planes wait until theirs is complete.
  constexpr size_t kLargestPiece = 4 << 20;
  if (planes_ == 1 && rows_.size() >= kLargestPiece) begin_piece(false, kBeside);
  for (size_t plane = 0; plane < planes_; ++plane, row += plane_stride) {
    rows_.insert(rows_.end(), row, row + row_bytes_);
  }
}

void StripCrew::end_strip() {
  constexpr size_t kWorthAThread = 32 << 10;
  begin_piece(true, rows_.size() < kWorthAThread ? std::launch::deferred : kBeside);
}

void StripCrew::finish() {
  if (!rows_.empty()) begin_piece(true, at_work_.empty() ? std::launch::deferred : kBeside);
  while (!at_work_.empty()) take_oldest();
}

void StripCrew::begin_piece(bool ends_strip, std::launch how) {
  const bool begins_strip = !coders_;
  while (at_work_.size() >= (begins_strip ? threads_ : 1)) take_oldest();
  if (begins_strip) {
    coders_ = std::make_shared<Coders>();
    while (coders_->size() < planes_) coders_->push_back(make_coder_());
  }
  Work& work = at_work_.emplace_back();
  work.rows = std::exchange(rows_, std::move(spare_));
  rows_.clear();
  rows_.reserve(work.rows.size());
  const std::span<const uint8_t> rows = work.rows;
  work.coded = std::async(how, [=, coders = coders_, row_bytes = row_bytes_] {
    const size_t planes = coders->size();
    CodedPiece piece = {begins_strip, std::vector<std::vector<uint8_t>>(planes)};
    for (size_t row = 0; row * row_bytes < rows.size(); ++row) {
      (*coders)[row % planes]->code_row(&rows[row * row_bytes], piece.planes[row % planes]);
    }
    for (size_t i = 0; ends_strip && i < planes; ++i) (*coders)[i]->end_strip(piece.planes[i]);
    return piece;
  });
  if (ends_strip) coders_.reset();
}

void StripCrew::take_oldest() {
  Work work = std::move(at_work_.front());
  at_work_.pop_front();
  CodedPiece piece = work.coded.get();
  spare_ = std::move(work.rows);
  take_(piece);
}

}  // namespace rip::plugin::tiffout
