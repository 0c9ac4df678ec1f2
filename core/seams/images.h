// Images: not built, so there is no store to purge and nothing to release.
#pragma once

#include "core/interp/dict.h"

namespace rip {

inline void image_store_files_close() {}
[[nodiscard]] inline bool image_compression_params_set(const ps_object& /*dict*/) {
  return true;
}
[[nodiscard]] inline bool image_compression_params_get(ps_object& dict) {
  return dict_create(0, dict);
}

}  // namespace rip
