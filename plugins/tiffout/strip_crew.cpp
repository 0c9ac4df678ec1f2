// Pieces on their way through the threads.
#include "plugins/tiffout/strip_crew.h"

#include <algorithm>
#include <new>
#include <utility>

namespace rip::plugin::tiffout {
namespace {

constexpr size_t kMostMemory = 64 << 20, kCutPiece = 1 << 20, kWorthAThread = 32 << 10;
constexpr size_t kMostCodedKept = 2 * kCutPiece, kMostCopiesKept = 16 << 20;  // by the workshop

}  // namespace

StripCrew::StripCrew(Workshop& workshop, const Rows& rows, MakeCoder make_coder, Take take)
    : rows_(rows),
      plane_bytes_(RowConverter(rows.form, rows.bytes).source_bytes()),
      line_bytes_(rows.planes * plane_bytes_),
      make_coder_(std::move(make_coder)),
      take_(std::move(take)),
      piece_rows_(rows.in_strip),
      resumes_(make_coder_()->can_resume()),
      workshop_(workshop),
      joints_(rows.planes) {
  const size_t largest = resumes_ ? 2 * kCutPiece : kMostMemory / 2;
  if (piece_rows_ == 0 || piece_rows_ * line_bytes_ > largest) {
    piece_rows_ = kCutPiece / line_bytes_ + 1;
  }
  const size_t size = (piece_rows_ + 1) * line_bytes_;
  const size_t pieces = std::clamp<size_t>(kMostMemory / size, 2, 2 * workshop.size_ + 2);
  if (!workshop.copies_.allocate(pieces, rows.are_lent ? line_bytes_ : size)) {
    throw std::bad_alloc();
  }
  if (workshop.pieces_.size() < pieces) workshop.pieces_ = std::vector<Piece>(pieces);
  ring_ = std::span(workshop.pieces_).first(pieces);
  for (size_t i = 0; i < pieces; ++i) {
    ring_[i].copies = workshop.copies_[i].data();
    ring_[i].planes.resize(rows.planes);
  }
}

StripCrew::~StripCrew() {
  dropped_ = true;
  for (Piece& piece : ring_) {
    if (piece.done.valid()) piece.done.wait();
    piece.before = piece.done = {};
    piece.fetch = {};
    piece.row_above = {};
    piece.rows.clear();
    piece.begins_strip = true;
    for (auto& [bytes, zeros] : piece.planes) {
      if (bytes.capacity() > kMostCodedKept) bytes = {};
    }
  }
  workshop_.copies_.keep_at_most(kMostCopiesKept);
}

StripCrew::Row StripCrew::copy(Row row, uint8_t* to) const {
  for (size_t plane = 0; plane < rows_.planes; ++plane) {
    std::copy_n(row.first_plane + plane * row.plane_stride, plane_bytes_,
                to + plane * plane_bytes_);
  }
  return {to, plane_bytes_};
}

void StripCrew::add_row(const uint8_t* first_plane, size_t plane_stride) {
  if (piece(begun_).rows.size() == piece_rows_) begin_piece(false);
  Piece& open = piece(begun_);
  Row row = {first_plane, plane_stride};
  if (!rows_.are_lent) row = copy(row, open.copies + (open.rows.size() + 1) * line_bytes_);
  open.rows.push_back(row);
  ++rows_out_;
}

void StripCrew::add_band(size_t rows, size_t row_stride, Fetch fetch, bool ends_strip) {
  Piece& band = piece(begun_);
  band.fetch = std::move(fetch);
  band.row_stride = row_stride;
  band.rows.resize(rows);
  rows_out_ += rows;
  begin_piece(ends_strip);
}

void StripCrew::give_back_rows(size_t most) {
  while (rows_in_use() > most) taken_ < begun_ ? take_oldest() : begin_piece(false);
}

void StripCrew::end_strip() {
  begin_piece(true);
}

void StripCrew::finish() {
  if (!piece(begun_).rows.empty() || !piece(begun_).begins_strip) begin_piece(true);
  while (taken_ < begun_) take_oldest();
}

StripCrew::Coders* StripCrew::fresh_coders() {
  if (free_coders_.empty()) {
    Coders& coders = coders_.emplace_back();
    while (coders.size() < rows_.planes) coders.push_back(make_coder_());
    return &coders;
  }
  Coders* coders = free_coders_.back();
  free_coders_.pop_back();
  return coders;
}

// The next piece, which may wait for the last row, is told also when there is none.
std::shared_ptr<const uint8_t> StripCrew::fetch_rows(Piece& piece) const {
  std::promise<std::vector<uint8_t>> last_row = std::move(piece.last_row);
  if (dropped_ || !piece.fetch) return {};
  std::shared_ptr<const uint8_t> band = piece.fetch();
  for (size_t i = 0; i < piece.rows.size(); ++i) {
    piece.rows[i] = {band.get() + i * piece.row_stride, piece.rows.size() * piece.row_stride};
  }
  if (piece.ends_strip || !resumes_) return band;
  std::vector<uint8_t> last(line_bytes_);
  copy(piece.rows.back(), last.data());
  last_row.set_value(std::move(last));
  return band;
}

void StripCrew::code(Piece& piece) const {
  // Also when something is thrown: who waits for this piece must find the coders at rest.
  struct InTurn {
    const std::shared_future<void>& before;
    ~InTurn() { wait(); }
    void wait() const {
      if (before.valid()) before.wait();
    }
  } turn{piece.before};
  const std::shared_ptr<const uint8_t> band = fetch_rows(piece);
  std::vector<uint8_t> above;
  if (piece.row_above.valid()) {
    above = piece.row_above.get();
    piece.above = {above.data(), plane_bytes_};
  }
  turn.wait();
  RowConverter converter(rows_.form, rows_.bytes);
  for (size_t plane = 0; plane < rows_.planes; ++plane) {
    StripCoder& coder = *(*piece.coders)[plane];
    auto& [bytes, zeros] = piece.planes[plane];
    const auto converted = [&](Row row) {
      return converter.convert(row.first_plane + plane * row.plane_stride);
    };
    bytes.clear();
    bytes.reserve(piece.rows.size() * rows_.bytes / 2);  // to grow is dear, and to be large is not
    if (resumes_ && !piece.begins_strip) coder.resume(converted(piece.above));
    for (const Row row : piece.rows) {
      if (dropped_.load(std::memory_order_relaxed)) return;
      coder.code_row(converted(row), bytes);
    }
    zeros = piece.ends_strip ? coder.end_strip(bytes) : resumes_ ? coder.break_off(bytes) : 0;
  }
}

void StripCrew::begin_piece(bool ends_strip) {
  Piece& full = piece(begun_);
  full.ends_strip = ends_strip;
  if (full.begins_strip || resumes_) {
    full.coders = fresh_coders();
  } else {
    const Piece& before = piece(begun_ - 1);
    full.coders = before.coders;
    full.before = before.done;
  }
  const bool is_fetched = full.fetch != nullptr;
  std::future<std::vector<uint8_t>> last_row;
  if (is_fetched && !ends_strip && resumes_) {
    full.last_row = {};
    last_row = full.last_row.get_future();
  }
  // One that follows a band waits for that, whose thread may have a failure to tell first.
  const bool waits = is_fetched || full.row_above.valid();
  if (full.rows.size() * line_bytes_ < kWorthAThread && !waits) {
    code(full);
  } else {
    full.done = workshop_.threads_.run([this, &full] { code(full); }).share();
  }
  if (++begun_ - taken_ == ring_.size()) take_oldest();
  Piece& next = piece(begun_);
  next.rows.clear();
  next.begins_strip = ends_strip;
  if (is_fetched) {
    next.row_above = std::move(last_row);
  } else if (!ends_strip) {
    next.above = copy(full.rows.back(), next.copies);
  }
}

void StripCrew::take_oldest() {
  Piece& oldest = piece(taken_++);
  if (oldest.done.valid()) std::exchange(oldest.done, {}).get();
  oldest.before = {};
  oldest.fetch = {};
  if (oldest.ends_strip || resumes_) free_coders_.push_back(oldest.coders);
  rows_out_ -= oldest.rows.size();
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
