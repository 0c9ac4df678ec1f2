// The parameters of DCTEncode: the shape of the image and the tables to write it with.
#pragma once

#include <array>
#include <vector>

#include "core/devices/filters/jpeg/jpeg.h"
#include "core/interp/errors.h"

namespace rip::jpeg {

struct EncoderParams {
  int columns = 0, rows = 0, colors = 0;
  int color_transform = 0;  // not 0: the samples are RGB or CMYK and are stored as YCC or YCCK
  Component components[4];
  int max_h = 1, max_v = 1;
  std::vector<std::array<uint8_t, 64>> quant;  // in zigzag order
  std::vector<HuffmanSpec> dc, ac;
};

// False with the error in `error` or pending.
[[nodiscard]] bool read_encoder_params(const ps_object* dict, EncoderParams& params,
                                       PsError& error);

}  // namespace rip::jpeg
