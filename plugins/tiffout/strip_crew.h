// Codes strips on threads of their own, and gives them back in their order.
//
// Strips don't depend on each other. An image of one strip is cut into pieces that follow each
// other through the same coders; then only the coding and the caller's own work go side by side.
#pragma once

#include <deque>
#include <functional>
#include <future>

#include "plugins/tiffout/strip_coder.h"

namespace rip::plugin::tiffout {

struct CodedPiece {
  bool begins_strip;
  std::vector<std::vector<uint8_t>> planes;
};

class StripCrew {
 public:
  using MakeCoder = std::function<std::unique_ptr<StripCoder>()>;
  using Take = std::function<void(CodedPiece& piece)>;

  StripCrew(size_t threads, size_t planes, size_t row_bytes, MakeCoder make_coder, Take take)
      : threads_(threads),
        planes_(planes),
        row_bytes_(row_bytes),
        make_coder_(std::move(make_coder)),
        take_(std::move(take)) {}

  // These hand over what is finished, and wait when all threads are busy.
  void add_row(const uint8_t* row, size_t plane_stride);
  void end_strip();
  // Ends the last strip and hands over all.
  void finish();

 private:
  using Coders = std::vector<std::unique_ptr<StripCoder>>;
  struct Work {
    std::vector<uint8_t> rows;  // those of all planes in turn
    std::future<CodedPiece> coded;
  };

  void begin_piece(bool ends_strip, std::launch how);
  void take_oldest();

  const size_t threads_, planes_, row_bytes_;
  MakeCoder make_coder_;
  Take take_;
  std::vector<uint8_t> rows_, spare_;
  std::shared_ptr<Coders> coders_;  // of a strip that has been begun
  std::deque<Work> at_work_;
};

}  // namespace rip::plugin::tiffout
