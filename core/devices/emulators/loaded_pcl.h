// The fonts, macros and patterns that letters have loaded, as the commands that do it. Those that
// are to last are loaded again for the letters behind a document that was cut or is in another
// language.
#pragma once

#include <algorithm>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "core/devices/emulators/translation.h"

namespace rip::pcl {

struct Loaded {
  enum Kind : uint8_t { font, macro, pattern };
  struct Item {
    Kind kind;
    int64_t number;
    std::string commands;
    bool lasts = false;
  };
  // What the commands for fonts and patterns do; those for macros say 6 more, and have no
  // character.
  enum : int64_t { kDeleteAll, kDeleteTemporary, kDeleteOne, kDeleteCharacter, kExpire, kKeep };

  // No form is so large, and a job must not fill the memory with them.
  static constexpr size_t kMostItems = 4096, kMostBytes = size_t{64} << 20;

  int32_t stream = 0;  // that they are in
  std::vector<Item> items;
  int64_t chosen[3] = {};
  std::string name;                           // that is read, behind a byte that tells what for
  std::map<std::string, int64_t> numbers[3];  // of names

  // New ones count down from the highest, which letters hardly ever choose themselves.
  int64_t number_of(Kind kind, const std::string& named) {
    constexpr int64_t kHighest = 32767;
    const auto count = static_cast<int64_t>(numbers[kind].size());
    return numbers[kind].try_emplace(named, std::max<int64_t>(kHighest - count, 0)).first->second;
  }

  static std::string command(Kind kind, int64_t value, std::string_view terminators) {
    return (kind == macro ? "\33&f" : "\33*c") + std::to_string(value) + terminators[kind];
  }
  static std::string choice(Kind kind, int64_t number) { return command(kind, number, "DYG"); }

  void control(Kind kind, int64_t what) {
    std::erase_if(items, [&](const Item& item) {
      return item.kind == kind &&
             (what == kDeleteAll || (what == kDeleteTemporary && !item.lasts) ||
              (what == kDeleteOne && item.number == chosen[kind]));
    });
    for (Item& item : items) {
      if (item.kind == kind && item.number == chosen[kind] && what >= kExpire)
        item.lasts = what == kKeep;
    }
  }
  void begin(Kind kind) {
    control(kind, kDeleteOne);
    size_t bytes = 0;
    for (const Item& item : items) bytes += item.commands.size();
    if (items.size() >= kMostItems || bytes >= kMostBytes) items.clear();
    items.push_back({kind, chosen[kind], choice(kind, chosen[kind])});
  }
  // False where nothing has that number.
  bool resume(Kind kind) {
    const auto is_chosen = [&](const Item& item) {
      return item.kind == kind && item.number == chosen[kind];
    };
    const auto found = std::ranges::find_if(items, is_chosen);
    if (found == items.end()) return false;
    std::rotate(found, found + 1, items.end());
    return true;
  }
  // To what was begun or resumed last.
  void add(std::string_view commands) {
    std::string& all = items.back().commands;
    if (all.size() < kMostBytes) all += commands;
  }
  void add(const uint8_t* first, size_t count) {
    add({reinterpret_cast<const char*>(first), count});
  }
  void forget_temporary() {
    std::erase_if(items, [](const Item& item) { return !item.lasts; });
  }

  std::string commands() const {
    std::string all;
    for (const Item& item : items) {
      if (item.commands.size() >= kMostBytes) continue;  // not whole
      all += item.commands + choice(item.kind, item.number) +
             command(item.kind, item.kind == macro ? 10 : 5, "FXQ");
    }
    return all.empty() ? all : all + "\33E";
  }
};

}  // namespace rip::pcl
