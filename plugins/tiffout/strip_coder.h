// How the rows of an image become the bytes of a TIFF strip.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace rip::plugin::tiffout {

enum class TiffCompression : uint16_t {
  none = 1,
  huffman = 2,  // the first three for bilevel images only
  group3 = 3,
  group4 = 4,
  lzw = 5,
  packbits = 32773,
};

class StripCoder {
 public:
  virtual ~StripCoder() = default;
  // Both append to `out`. What lies in a row's last byte past its last pixel does not count.
  virtual void code_row(const uint8_t* row, std::vector<uint8_t>& out) = 0;
  // The next row begins another strip. Answers how many bits of the last byte are only there to
  // fill it.
  virtual int end_strip(std::vector<uint8_t>& /*out*/) { return 0; }

  // Whether a new coder can go on in the middle of a strip, when it is shown the row above.
  virtual bool can_resume() const { return true; }
  virtual void resume(const uint8_t* /*above*/) {}
  // Leaves the rest of the strip to such a one; answers as `end_strip` does. The next row begins
  // another strip here, too.
  virtual int break_off(std::vector<uint8_t>& /*out*/) { return 0; }
};

std::unique_ptr<StripCoder> make_packbits_coder(size_t row_bytes);
std::unique_ptr<StripCoder> make_lzw_coder(size_t row_bytes);
std::unique_ptr<StripCoder> make_fax_coder(TiffCompression compression, int32_t width);

}  // namespace rip::plugin::tiffout
