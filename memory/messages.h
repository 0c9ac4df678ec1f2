// What the collector has to tell: that a collection has ended, and that nothing refers to a guarded
// object any more.
#pragma once

#include <cstddef>

#include "memory/chain.h"
#include "memory/unit_pool.h"

namespace rip {

class Arena;
struct ScanState;

// Asking one for what only the other kind has ends the program.
class Message {
 public:
  enum class Kind { TraceEnd, Finalized };
  struct Sizes {
    size_t live;  // of the objects that were condemned and have survived
    size_t condemned;
    size_t not_condemned;
  };

  Kind kind() const { return kind_; }
  const Sizes& sizes() const;
  // The object lives until the message is discarded; null when a restore has freed it.
  void* finalized() const;

  Links<Message> in_queue;

 private:
  friend class MessageQueue;
  Kind kind_ = Kind::TraceEnd;
  Sizes sizes_ = {};
  void* object_ = nullptr;
};

// What is left in it goes with the arena.
class MessageQueue {
 public:
  MessageQueue(const Arena& arena, ControlMemory& memory)
      : arena_(arena), records_(memory, sizeof(Message)) {}

  // The oldest, or null.
  Message* take();
  void discard(Message* taken);

  // The first collection that finds the object dead keeps it and posts Finalized. The message is
  // made now, so that posting can't fail. False when there is no memory for it, and for what lies
  // in PostScript VM: nobody could tell how much of that there is to keep.
  [[nodiscard]] bool guard(void* object);

  // For the collector. Without memory for it, TraceEnd is not posted.
  void post_trace_end(const Message::Sizes& sizes);
  // With a weak state: posts those that have not been reached.
  void post_finalized(ScanState& state);
  // With an exact state: keeps the objects that messages speak of.
  void fix_finalized(ScanState& state);
  bool knows_objects() const { return guards_.first() || posted_.first() || taken_.first(); }
  // The objects in this range have been freed by other means.
  void forget(const void* base, const void* limit);

 private:
  using List = Chain<Message, &Message::in_queue>;
  Message* add(List& list);

  const Arena& arena_;
  UnitPool records_;
  List guards_;
  List posted_;
  List taken_;
};

}  // namespace rip
