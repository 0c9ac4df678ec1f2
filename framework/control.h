// What the application lends the framework: how to end, to warn, to stay responsive and to
// allocate.
#pragma once

#include <cstddef>
#include <string>

namespace rip {

struct FcControlParams {
  std::string caption;  // the product's name: the title of message boxes, the name of its settings
  void (*fatal)(const std::string& text) = nullptr;  // does not return
  void (*warning)(const std::string& text) = nullptr;
  // Keeps the rest of the program going. True asks for an abort, which comes only when `may_abort`.
  bool (*poll)(bool wait, bool may_abort) = nullptr;
  void* (*allocate)(size_t size) = nullptr;  // both or neither
  void (*release)(void* block) = nullptr;
};

// The first call of a program, made on its main thread before there is another.
void FpControlInit(FcControlParams params);
const std::string& FcControlCaption();

bool FpIsMainThread();
bool FcControlHasPoll();
// What long operations call between their steps; true when they are to stop.
bool FcControlPoll(bool wait, bool may_abort);

[[noreturn]] void FcControlFatal(const std::string& text);
void FcControlWarn(const std::string& text);

// Blocks that cross a C interface; everything else belongs to containers and smart pointers.
enum FcMemFlags : unsigned {
  fcMemMayFail = 1,
  fcMemMustSucceed = 2,  // running out of memory ends the program
  fcMemZero = 4,
  fcMemNoZero = 8,
};
void* FcMemAlloc_INTERNAL(size_t size, unsigned flags);
void FcMemFree_INTERNAL(void* block);
[[noreturn]] void FcMemReportOutOfMemory();

}  // namespace rip
