// The ORB tells of each call's connection, and closes that when the call fails.
#include "remote/system/calls.h"

#include <omniORB4/CORBA.h>
#include <omniORB4/giopEndpoint.h>
#include <omniORB4/omniInterceptors.h>
#include <omniORB4/omniTransport.h>
// Each of these needs those before it.
// clang-format off
#include <omniORB4/internal/giopStrand.h>
#include <omniORB4/internal/giopStream.h>
#include <omniORB4/internal/GIOP_C.h>
// clang-format on

#include <utility>

namespace rip {
namespace {

thread_local Calls* calls_of_thread;

// On its way out a call may open a connection or take one that is there.
template <typename Info>
CORBA::Boolean call_begins(Info& info) {
  omni::giopStrand& strand = info.giop_c.strand();
  if (calls_of_thread) calls_of_thread->note(strand.connection ? &strand : nullptr);
  return true;
}

CORBA::Boolean call_ends(omni::omniInterceptors::clientReceiveReply_T::info_T&) {
  if (calls_of_thread) calls_of_thread->note(nullptr);
  return true;
}

}  // namespace

void Calls::give_up() {
  std::scoped_lock lock(mutex_);
  given_up_ = true;
  if (strand_) strand_->connection->Shutdown();
}

void Calls::note(omni::giopStrand* strand) {
  std::scoped_lock lock(mutex_);
  {
    omni_tracedmutex_lock transport(*omni::omniTransportLock);
    if (strand) strand->connection->incrRefCount();
    // When the call has failed, the ORB leaves both to whoever lets go last.
    if (strand_) strand_->deleteStrandAndConnection();
    strand_ = strand;
  }
  if (strand_ && given_up_) strand_->connection->Shutdown();
}

CallsOfThread::CallsOfThread(std::shared_ptr<Calls> calls) : calls_(std::move(calls)) {
  calls_of_thread = calls_.get();
}

CallsOfThread::~CallsOfThread() {
  calls_of_thread = nullptr;
  calls_->note(nullptr);
}

void watch_calls() {
  using omni::omniInterceptors;
  omniInterceptors& all = *omniORB::getInterceptors();
  all.clientOpenConnection.add(call_begins<omniInterceptors::clientOpenConnection_T::info_T>);
  all.clientSendRequest.add(call_begins<omniInterceptors::clientSendRequest_T::info_T>);
  all.clientReceiveReply.add(call_ends);
}

}  // namespace rip
