// Part of each program that is a RIP, and of nothing else: tests and tools that share the shell do
// without the ORB.
#include "remote/server/server.h"

namespace rip {
namespace {

[[maybe_unused]] const bool linked = (remote_server = &corba_server);

}  // namespace
}  // namespace rip
