// The interpreter's fixture with a graphics state on top.
#pragma once

#include "core/graphics/gstate.h"
#include "tests/interp/fixture.h"

namespace rip {

class GraphicsTest : public InterpreterTest {
 protected:
  GraphicsTest() {
    EXPECT_TRUE(gstate_stack_init());
    EXPECT_TRUE(gstate_push(PushKind::save));
    current_gstate->device.width = 1000;
    current_gstate->device.height = 1000;
  }
};

}  // namespace rip
