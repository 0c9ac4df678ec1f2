// A message is a guard, then posted, then taken.
#include "memory/messages.h"

#include "memory/arena.h"
#include "memory/footing.h"
#include "memory/trace.h"

namespace rip {

// Carries a message through the lists of one queue: guards_ for objects still watched, posted_ for
// news that waits, taken_ for what the caller holds. A TraceEnd starts in posted_, while a
// Finalized starts in guards_ and moves on when a collection finds its object unreached. take()
// hands out the oldest posted message, whose record stays in use until discard() frees it.
const Message::Sizes& Message::sizes() const {
  if (kind() != Kind::TraceEnd) memory_fault("only TraceEnd has sizes");
  return sizes_;
}

void* Message::finalized() const {
  if (kind() != Kind::Finalized) memory_fault("only Finalized has an object");
  return object_;
}

Message* MessageQueue::add(List& list) {
  void* record = records_.allocate();
  if (!record) return nullptr;
  list.add_last(new (record) Message);
  return list.last();
}

Message* MessageQueue::take() {
  Message* message = posted_.first();
  if (!message) return nullptr;
  posted_.remove(message);
  taken_.add_last(message);
  return message;
}

void MessageQueue::discard(Message* taken) {
  taken_.remove(taken);
  records_.free(taken);
}

bool MessageQueue::guard(void* object) {
  const Segment* segment = arena_.segment_of(object);
  const bool has_extent = segment && segment->level < 0;
  Message* message = has_extent ? add(guards_) : nullptr;
  if (!message) return false;
  message->kind_ = Message::Kind::Finalized;
  message->object_ = object;
  return true;
}

void MessageQueue::post_trace_end(const Message::Sizes& sizes) {
  if (Message* message = add(posted_)) message->sizes_ = sizes;
}

void MessageQueue::post_finalized(ScanState& state) {
  for (Message& message : guards_) {
    void* reached = message.object_;
    // The fix works on a copy: a weak state nulls the reference to an unreached object, but the
    // message must keep its address.
    trace_fix(state, reached);
    if (reached) continue;
    guards_.remove(&message);
    posted_.add_last(&message);
  }
}

void MessageQueue::fix_finalized(ScanState& state) {
  for (List* list : {&posted_, &taken_}) {
    for (Message& message : *list) trace_fix(state, message.object_);
  }
}

void MessageQueue::forget(const void* base, const void* limit) {
  for (List* list : {&guards_, &posted_, &taken_}) {
    for (Message& message : *list) {
      if (message.object_ < base || message.object_ >= limit) continue;
      message.object_ = nullptr;
      // The caller still holds a taken message, so it only loses its object; discard() frees the
      // record later.
      if (list == &taken_) continue;
      list->remove(&message);
      records_.free(&message);
    }
  }
}

}  // namespace rip
