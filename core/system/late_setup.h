// The page setup of a job that has left its save. What that makes there stays until the server
// restarts, so it waits for the first operator that could tell the difference. Programs that only
// define things, as fonts do, never run one.
#pragma once

namespace rip {

[[nodiscard]] bool late_setup_init();

// Runs serverdict's `setupjob` at once. It may leave anything on the stacks.
[[nodiscard]] bool run_page_setup(bool lasting);
// What has been set up is what `grestoreall` and a `grestore` too many lead back to. Clears the
// stacks.
[[nodiscard]] bool lay_ground();

// The next operator that depends on a page setup runs that first.
void await_setup();
// At the end of the job, and before it is set up in its save.
void forget_setup();

}  // namespace rip
