// What the application lends the framework.
#include "framework/control.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <thread>
#include <utility>

namespace rip {
namespace {

struct Control {
  FcControlParams params;
  std::thread::id main_thread = std::this_thread::get_id();
};

Control& control() {
  static Control instance;
  return instance;
}

}  // namespace

void FpControlInit(FcControlParams params) {
  if (!params.allocate || !params.release) {
    params.allocate = std::malloc;
    params.release = std::free;
  }
  control() = {std::move(params), std::this_thread::get_id()};
}

const std::string& FcControlCaption() {
  return control().params.caption;
}

bool FpIsMainThread() {
  return std::this_thread::get_id() == control().main_thread;
}

bool FcControlHasPoll() {
  return control().params.poll != nullptr;
}

bool FcControlPoll(bool wait, bool may_abort) {
  auto poll = control().params.poll;
  return poll && poll(wait, may_abort);
}

void FcControlFatal(const std::string& text) {
  if (auto fatal = control().params.fatal) fatal(text);
  std::fprintf(stderr, "%s\n", text.c_str());
  std::exit(1);
}

void FcControlWarn(const std::string& text) {
  if (auto warning = control().params.warning) warning(text);
}

void* FcMemAlloc_INTERNAL(size_t size, unsigned flags) {
  auto allocate = control().params.allocate;
  void* block = allocate ? allocate(size) : std::malloc(size);
  if (!block && (flags & fcMemMustSucceed)) FcMemReportOutOfMemory();
  if (block && (flags & fcMemZero)) std::memset(block, 0, size);
  return block;
}

void FcMemFree_INTERNAL(void* block) {
  auto release = control().params.release;
  release ? release(block) : std::free(block);
}

void FcMemReportOutOfMemory() {
  FcControlFatal("Run out of memory");
}

}  // namespace rip
