// Data too long for one string, which a font therefore holds in an array of strings.
#pragma once

#include "core/fonts/font_bytes.h"
#include "core/interp/object.h"

namespace rip {

class StringSequence {
 public:
  // In `sfnts` a string of odd length ends in a byte that is no data.
  enum class Padding : bool { none, odd_strings };

  // A string, or an array of strings. False after invalidfont or VMerror.
  [[nodiscard]] bool open(const ps_object& strings, Padding padding);

  bool is_over(const ps_object& strings) const {
    return strings_.bits == strings.bits && strings_.length == strings.length;
  }
  uint64_t size() const { return starts_[starts_.size() - 1]; }
  // False when the bytes are not there, which raises nothing, and after VMerror.
  [[nodiscard]] bool read(uint64_t offset, size_t count, Fragment& fragment);
  // True when a restore to that save level takes away the array or any of its strings.
  bool discarded_by_restore(int level) const;

 private:
  std::span<const ps_object> elements() const;
  size_t data_length(const ps_object& string) const;
  bool index();
  bool is_as_indexed(size_t element) const;
  size_t element_at(uint64_t offset) const;

  ps_object strings_ = ps_null();
  Padding padding_ = Padding::none;
  // Where the data of each string begin, and behind them their end. The strings themselves are
  // always taken from the array: a job may put others there.
  GrowingArray<uint64_t, 8> starts_;
};

}  // namespace rip
