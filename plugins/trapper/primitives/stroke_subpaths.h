// Stroking each subpath of the current path on its own. The path is then a new one.
#pragma once

namespace rip::plugin::trapper {

// With `close`, a subpath that ends where it began is closed.
void veStrokePathIndividually(bool close);
// The same, but where a miter between two lines is too long the join is round.
void veStrokePathIndividuallyTest(bool close);

}  // namespace rip::plugin::trapper
