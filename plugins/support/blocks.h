// Parameter blocks, which come to a plug-in without their types.
#pragma once

namespace rip::plugin {

template <class Block>
Block& block_of(void* parameters) {
  return *static_cast<Block*>(parameters);
}

}  // namespace rip::plugin
