// The two functions of the program that this layer needs, and the report of damaged memory.
#include "memory/footing.h"

#include <cstdio>
#include <cstdlib>
#include <string>

#include "memory/mm.h"

namespace rip {

namespace {

// Tells whoever looks into a program which memory manager it has.
[[gnu::used]] const char kVersionStamp[] = "@(#)QLN memory manager, release 1, Linux";

void print_on_standard_error(std::string_view text) {
  fwrite(text.data(), 1, text.size(), stderr);
}

void (*print)(std::string_view text) = print_on_standard_error;
void (*fatal)(std::string_view report) = nullptr;

}  // namespace

void mm_set_footing(void (*new_print)(std::string_view text),
                    void (*new_fatal)(std::string_view report)) {
  print = new_print ? new_print : print_on_standard_error;
  fatal = new_fatal;
}

void memory_print(std::string_view text) {
  print(text);
}

void memory_fault(const char* condition, std::source_location where) {
  const std::string report = std::string("\nQLN ASSERTION FAILURE\n\nId:        ") +
                             where.function_name() + "\nFile:      " + where.file_name() +
                             "\nLine:      " + std::to_string(where.line()) +
                             "\nCondition: " + condition + "\n\n";
  if (fatal) fatal(report);
  print_on_standard_error(report);
  abort();
}

}  // namespace rip
