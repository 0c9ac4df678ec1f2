// The parameterized commands of PCL, with the names of their procedures.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

namespace rip::pcl {

enum class Value : uint8_t {
  plain,
  may_be_relative,  // with a sign it is, and the name gets an "R" before it
  counts_data,
};

struct Command {
  const char* letters;  // the parameter character, the group character and the terminator
  const char* name;
  Value value = Value::plain;
  bool in_units = false;  // of measure, which the job chooses
};

// clang-format off
constexpr Command kCommands[] = {
    {"&lX", "ncopies"}, {"&lS", "nplex"}, {"&lU", "leor"}, {"&lZ", "seor"}, {"&aG", "dpss"},
    {"&lT", "jsep"}, {"&lA", "psz"}, {"&lH", "psrc"}, {"&lG", "pdest"}, {"&lP", "plen"},
    {"&lO", "orient"}, {"&aP", "pdir"}, {"&aL", "lm"}, {"&aM", "rm"}, {"&lE", "tm"},
    {"&lF", "tl"}, {"&lL", "pskip"}, {"&kH", "hmi"}, {"&lC", "vmi"}, {"&lD", "ls"},
    {"&aC", "xcol", Value::may_be_relative}, {"&aH", "xdp", Value::may_be_relative},
    {"*pX", "xdt", Value::may_be_relative, true}, {"&aR", "ycol", Value::may_be_relative},
    {"&aV", "ydp", Value::may_be_relative}, {"*pY", "ydt", Value::may_be_relative, true},
    {"&kG", "lnt"}, {"&fS", "ppcp"}, {"(sP", "pfspc"}, {")sP", "sfspc"}, {"(sH", "pfptch"},
    {")sH", "sfptch"}, {"&kS", "psfptch"}, {"(sV", "pfht"}, {")sV", "sfht"}, {"(sS", "pfstl"},
    {")sS", "sfstl"}, {"(sB", "pfwt"}, {")sB", "sfwt"}, {"(sT", "pftpfc"}, {")sT", "sftpfc"},
    {"&pX", "tpd", Value::counts_data}, {"&dD", "ulen"}, {"&d@", "uldis"}, {"*cD", "fid"},
    {"*cF", "fc"}, {"*cR", "ssid"}, {"(fW", "dss", Value::counts_data}, {"*cS", "ssm"},
    {")sW", "fdscr", Value::counts_data}, {"*cE", "ccode"}, {"(sW", "cdata", Value::counts_data},
    {"&fY", "macid"}, {"&fX", "macc"}, {"*vN", "stmode"}, {"*vO", "ptmode"}, {"*cG", "pafid"},
    {"*vT", "spat"}, {"*cH", "hrsdp"}, {"*cA", "hrsdt", Value::plain, true}, {"*cV", "vrsdp"}, {"*cB", "vrsdt", Value::plain, true},
    {"*pR", "sprp"}, {"*cP", "fra"}, {"*cW", "udpat", Value::counts_data}, {"*cQ", "patctl"},
    {"*tR", "rgr"}, {"*rF", "rgp"}, {"*rT", "rh"}, {"*rS", "rw"}, {"*rA", "srg"}, {"*bY", "yoff"},
    {"*bM", "scm"}, {"*bW", "trd", Value::counts_data}, {"*rB", "erg"},
    {"*rC", "erg 0 scm"},  // the rows of the next picture are plain again
    {"*cX", "pfhs"}, {"*cY", "pfvs"}, {"*cT", "spfap"}, {"*cK", "hpglhs"}, {"*cL", "hpglvs"},
    {"&sC", "eolnwrp"},
};
// clang-format on

// A hash table, in which a command stands at its place or close behind it.
constexpr size_t kPlaces = 512;

constexpr size_t place_of(int parameter, int group, int terminator) {
  return static_cast<size_t>(parameter * 89 + group * 29 + terminator) % kPlaces;
}

constexpr auto kIndex = [] {
  std::array<const Command*, kPlaces> index{};
  std::array<bool, kPlaces> taken{};
  for (const Command& command : kCommands) {
    size_t place = place_of(command.letters[0], command.letters[1], command.letters[2]);
    while (taken[place]) place = (place + 1) % kPlaces;
    taken[place] = true;
    index[place] = &command;
  }
  return index;
}();

// The terminator is a capital. Null for a command that has no name.
inline const Command* find_command(uint8_t parameter, uint8_t group, uint8_t terminator) {
  size_t place = place_of(parameter, group, terminator);
  for (; kIndex[place]; place = (place + 1) % kPlaces) {
    const char* letters = kIndex[place]->letters;
    if (letters[0] == parameter && letters[1] == group && letters[2] == terminator) break;
  }
  return kIndex[place];
}

// Whether data follow, as many bytes as the value says. Those of other printers' commands, which
// have no name, do so too.
inline bool counts_data(const Command* command, uint8_t parameter, uint8_t group,
                        uint8_t terminator) {
  if (command) return command->value == Value::counts_data;
  const bool colour_plane = parameter == '*' && group == 'b' && terminator == 'V';
  const bool head_direction = parameter == '&' && group == 'k';  // of ink printers
  return (terminator == 'W' && !head_direction) || colour_plane;
}

}  // namespace rip::pcl
