// Pieces on their way through the threads.
#include "plugins/tiffout/strip_crew.h"

#include <algorithm>
#include <new>
#include <utility>

namespace rip::plugin::tiffout {
namespace {

constexpr size_t kMostMemory = 64 << 20, kCutPiece = 1 << 20, kWorthAThread = 32 << 10;

}  // namespace

StripCrew::StripCrew(size_t threads, const Rows& rows, MakeCoder make_coder, Take take)
    : rows_(rows),
      line_bytes_(rows.planes * rows.bytes),
      make_coder_(std::move(make_coder)),
      take_(std::move(take)),
      piece_rows_(rows.in_strip),
      resumes_(make_coder_()->can_resume()),
      joints_(rows.planes),
      threads_(threads) {
  const size_t largest = resumes_ ? 2 * kCutPiece : kMostMemory / 2;
  if (piece_rows_ == 0 || piece_rows_ * line_bytes_ > largest) {
    piece_rows_ = kCutPiece / line_bytes_ + 1;
  }
  const size_t size = (piece_rows_ + 1) * line_bytes_;
  ring_.resize(std::clamp<size_t>(kMostMemory / size, 2, threads + 2));
  if (!buffers_.allocate(ring_.size(), size)) throw std::bad_alloc();
  for (size_t i = 0; i < ring_.size(); ++i) {
    ring_[i].rows = buffers_[i].data();
    ring_[i].planes.resize(rows.planes);
  }
}

void StripCrew::add_row(const uint8_t* row, size_t plane_stride) {
  if (piece(begun_).count == piece_rows_) begin_piece(false);
  Piece& open = piece(begun_);
  uint8_t* to = open.rows + ++open.count * line_bytes_;
  for (size_t plane = 0; plane < rows_.planes; ++plane, row += plane_stride) {
    to = std::copy_n(row, rows_.bytes, to);
  }
}

void StripCrew::end_strip() {
  begin_piece(true);
}

void StripCrew::finish() {
  if (piece(begun_).count > 0) begin_piece(true);
  while (taken_ < begun_) take_oldest();
}

StripCrew::Coders StripCrew::make_coders() const {
  Coders coders;
  while (coders.size() < rows_.planes) coders.push_back(make_coder_());
  return coders;
}

void StripCrew::code(Piece& piece, const Coders& coders) const {
  for (size_t plane = 0; plane < rows_.planes; ++plane) {
    StripCoder& coder = *coders[plane];
    auto& [bytes, zeros] = piece.planes[plane];
    const uint8_t* row = piece.rows + plane * rows_.bytes;
    bytes.clear();
    bytes.reserve(piece.count * rows_.bytes / 2);  // to grow is dear, and to be large is not
    if (resumes_ && !piece.begins_strip) coder.resume(row);
    for (size_t i = 0; i < piece.count; ++i) coder.code_row(row += line_bytes_, bytes);
    zeros = piece.ends_strip ? coder.end_strip(bytes) : resumes_ ? coder.break_off(bytes) : 0;
  }
}

void StripCrew::begin_piece(bool ends_strip) {
  Piece& full = piece(begun_);
  full.ends_strip = ends_strip;
  if (full.begins_strip || resumes_) {
    coders_ = std::make_shared<Coders>(make_coders());
  } else if (std::future<void>& before = piece(begun_ - 1).done; before.valid()) {
    before.wait();
  }
  if (full.count * line_bytes_ < kWorthAThread) {
    code(full, *coders_);
  } else {
    full.done = threads_.run([this, &full, coders = coders_] { code(full, *coders); });
  }
  if (++begun_ - taken_ == ring_.size()) take_oldest();
  Piece& next = piece(begun_);
  next.count = 0;
  next.begins_strip = ends_strip;
  std::copy_n(full.rows + full.count * line_bytes_, line_bytes_, next.rows);
}

void StripCrew::take_oldest() {
  Piece& oldest = piece(taken_++);
  if (oldest.done.valid()) oldest.done.get();
  const bool is_whole = oldest.begins_strip && oldest.ends_strip;
  for (size_t plane = 0; plane < rows_.planes; ++plane) {
    auto& [bytes, zeros] = oldest.planes[plane];
    if (!is_whole) {
      joined_.clear();
      joints_[plane].append(bytes, zeros, joined_);
      if (oldest.ends_strip) joints_[plane].align(joined_);
    }
    take_(plane, is_whole ? bytes : joined_, oldest.ends_strip);
  }
}

}  // namespace rip::plugin::tiffout
