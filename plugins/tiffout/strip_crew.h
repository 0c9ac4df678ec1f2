// Codes an image in pieces on threads of their own, and gives the bytes back in their order.
//
// A piece is a strip, since strips don't depend on each other. One that is too large for that is
// cut. Fax codes and PackBits need no more than the row above, so their pieces still go side by
// side, and are joined bit by bit. Those of LZW wait for each other, since they need the same
// coders; then only the coding goes beside the rest.
#pragma once

#include <functional>

#include "platform/large_buffers.h"
#include "platform/threads.h"
#include "plugins/tiffout/bit_writer.h"
#include "plugins/tiffout/row_form.h"
#include "plugins/tiffout/strip_coder.h"

namespace rip::plugin::tiffout {

class StripCrew {
 public:
  // What it works with. To make that anew would take longer than an easy page, so pages hand it on.
  class Workshop;

  struct Rows {
    size_t planes;
    size_t bytes;     // of a row in one plane
    size_t in_strip;  // 0: all
    RowForm form;
    bool are_lent;  // they are read where they lie; others are copied as they come
  };
  // Answers the rows of a band, those of the first plane and then those of the next. Is called by
  // the thread that codes them, and throws when there are none.
  using Fetch = std::function<std::shared_ptr<const uint8_t>()>;
  using MakeCoder = std::function<std::unique_ptr<StripCoder>()>;
  // Is given each plane of a piece in turn, and may change the bytes.
  using Take = std::function<void(size_t plane, std::span<uint8_t> coded, bool ends_strip)>;

  // Throws std::bad_alloc.
  StripCrew(Workshop& workshop, const Rows& rows, MakeCoder make_coder, Take take);
  ~StripCrew();  // drops what is not handed over
  StripCrew(const StripCrew&) = delete;
  StripCrew& operator=(const StripCrew&) = delete;

  // These hand over what is finished, and wait when all threads are busy.
  void add_row(const uint8_t* row, size_t plane_stride);
  void end_strip();
  // In place of so many rows, which must not be mixed with others.
  void add_band(size_t rows, size_t row_stride, Fetch fetch, bool ends_strip);
  // Ends the last strip and hands over all.
  void finish();

  // How many of the last rows have not been handed over yet, and how many must stay as they are.
  size_t rows_out() const { return rows_out_; }
  size_t rows_in_use() const { return rows_.are_lent ? rows_out_ : 0; }
  // Waits until they are no more than `most`.
  void give_back_rows(size_t most);

 private:
  using Coders = std::vector<std::unique_ptr<StripCoder>>;
  struct Coded {
    std::vector<uint8_t> bytes;
    int zeros = 0;  // bits at the end that only fill the last byte
  };
  struct Row {
    const uint8_t* first_plane = nullptr;
    size_t plane_stride = 0;
  };
  struct Piece {
    uint8_t* copies = nullptr;  // of the row above it, then of its own unless they are lent
    Row above;
    std::vector<Row> rows;
    // Of a band: how its rows are got, the last of them for the next piece, and that of the last
    // one.
    Fetch fetch;
    size_t row_stride = 0;
    std::promise<std::vector<uint8_t>> last_row;
    std::future<std::vector<uint8_t>> row_above;
    bool begins_strip = true, ends_strip = false;
    Coders* coders = nullptr;
    std::shared_future<void> before;  // the piece that needs the same coders first
    std::vector<Coded> planes;
    std::shared_future<void> done;  // none when it was too small for a thread
  };

  Piece& piece(size_t number) { return ring_[number % ring_.size()]; }
  Row copy(Row row, uint8_t* to) const;
  Coders* fresh_coders();
  void code(Piece& piece) const;
  void begin_piece(bool ends_strip);
  std::shared_ptr<const uint8_t> fetch_rows(Piece& piece) const;
  void take_oldest();

  const Rows rows_;
  const size_t plane_bytes_, line_bytes_;  // of a row as it comes: one plane, and all
  MakeCoder make_coder_;
  Take take_;
  size_t piece_rows_;
  bool resumes_;  // a coder can begin in the middle of a strip
  Workshop& workshop_;
  std::span<Piece> ring_;
  size_t begun_ = 0, taken_ = 0;  // pieces; the one behind them is being filled
  size_t rows_out_ = 0;           // in those that are not taken yet
  std::deque<Coders> coders_;
  std::vector<Coders*> free_coders_;
  std::vector<BitWriter> joints_;  // for each plane
  std::vector<uint8_t> joined_;
  std::atomic<bool> dropped_ = false;
};

class StripCrew::Workshop {
 public:
  explicit Workshop(size_t threads) : size_(threads), threads_(threads) {}

 private:
  friend class StripCrew;

  const size_t size_;
  std::vector<Piece> pieces_;
  platform::LargeBuffers copies_;
  platform::TaskThreads threads_;  // the last, so that it is the first to go
};

}  // namespace rip::plugin::tiffout
