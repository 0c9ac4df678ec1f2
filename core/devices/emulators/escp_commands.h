// The commands of ESC/P, with the names of their procedures.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace rip::escp {

// What a command needs beyond its parameters.
enum class Action : uint8_t {
  none,
  bit_image,
  fixed_image,  // its letter stands for a mode
  nine_pin_image,
  assign_mode,
  raster,
  ink_raster,
  units,
  graphics_mode,
  tab_stops,
  print_data,
  characters,
  kanji_character,
  clear_top_bit,
  set_top_bit,
  keep_top_bit,
  upper_controls,
  no_upper_controls,
  initialize,
};

struct Command {
  uint8_t code;
  const char* name;
  const char* sizes = "";  // a digit for each parameter: its bytes, the lowest first
  Action action = Action::none;
};

constexpr uint8_t kSo = 14, kSi = 15, kDc1 = 17, kDc2 = 18, kDc3 = 19, kDc4 = 20, kCan = 24,
                  kEm = 25, kFs = 28;

// clang-format off
constexpr Command kControlCodes[] = {
    {'\r', "cr"}, {'\n', "lf"}, {'\f', "ff"}, {'\t', "ht"}, {'\v', "vt"}, {'\b', "bs"},
    {kSi, "scp"}, {kDc2, "ccp"}, {kSo, "sdwp"}, {kDc4, "cdwp"}, {'\a', "bel"}, {kCan, "can"},
    {kDc1, "sp"}, {kDc3, "dp"},
};

// Behind ESC.
constexpr Command kEscapeCommands[] = {
    {'C', "spll", "1"}, {'N', "sbm", "1"}, {'O', "cbm"}, {'Q', "srm", "1"}, {'l', "slm", "1"},
    {'$', "sahp", "2"}, {'\\', "srhpp", "2"}, {'J', "appv", "1"}, {'j', "rpf", "1"},
    {'f', "hvs", "11"}, {'0', "s18ls"}, {'2', "s16ls"}, {'3', "sn180ls", "1"},
    {'+', "sn360ls", "1"}, {'A', "sn60ls", "1"}, {'1', "s772ls", "1"},
    {'D', "sht", "", Action::tab_stops}, {'B', "svt", "", Action::tab_stops},
    {'b', "sVFUt", "1", Action::tab_stops}, {'/', "svtc", "1"}, {'e', "sfti", "11"},
    {'a', "sj", "1"}, {'t', "sct", "1"}, {'R', "sict", "1"},
    {'&', "dudc", "111111", Action::characters}, {':', "cRORA", "111"}, {'%', "suds"},
    {'x', "sLQd", "1"}, {'k', "stf", "1"}, {'X', "sfpp", "12"}, {'c', "shmi", "2"},
    {'P', "s10cpi"}, {'M', "s12cpi"}, {'g', "s15cpi"}, {'p', "tpm", "1"}, {' ', "sics", "1"},
    {'E', "sbf"}, {'F', "cbf"}, {'4', "sif"}, {'5', "cif"}, {'!', "ms", "1"}, {'G', "sdsp"},
    {'H', "cdsp"}, {'-', "tul", "1"}, {'S', "ssp", "1"}, {'T', "csp"}, {'q', "scs", "1"},
    {kSi, "scp"}, {kSo, "sdwp"}, {'W', "tdwp", "1"}, {'w', "tdhp", "1"},
    {'6', "euccp", "", Action::no_upper_controls}, {'7', "eucc", "", Action::upper_controls},
    {'I', "epcc", "1"}, {'m', "spucc", "1"}, {kEm, "cpl", "1"}, {'U', "tum", "1"}, {'<', "um"},
    {'8', "dpod"}, {'9', "epod"}, {'s', "slsm", "1"}, {'.', "prg", "11112", Action::raster},
    {'*', "sbi", "12", Action::bit_image}, {'?', "rbim", "11", Action::assign_mode},
    {'K', "s60dpi", "2", Action::fixed_image}, {'L', "s120dpi", "2", Action::fixed_image},
    {'Y', "s120ddpi", "2", Action::fixed_image}, {'Z', "s240dpi", "2", Action::fixed_image},
    {'^', "s9p", "12", Action::nine_pin_image}, {'r', "spc", "1"},
    {'@', "ip", "", Action::initialize}, {'#', "cMSB", "", Action::keep_top_bit},
    {'=', "MSB0", "", Action::clear_top_bit}, {'>', "MSB1", "", Action::set_top_bit}, {'V', "rd"},
    {'i', "sipm", "1"},
};

// Behind ESC "(", where the first parameter counts the bytes that follow it, and ESC "C" NUL.
constexpr Command kCountedCommands[] = {
    {'C', "splu", "22"}, {'c', "spf", "222"}, {0, "spli", "1"}, {'V', "savp", "22"},
    {'v', "srvpp", "22"}, {'U', "su", "21", Action::units}, {'t', "atc", "2111"},
    {'-', "sls", "2111"}, {'^', "pd", "2", Action::print_data},
    {'G', "sgm", "21", Action::graphics_mode},
};

// Behind ESC, in graphics mode: printers without it have an older command of that letter.
constexpr Command kInkRaster = {'i', "pir", "11122", Action::ink_raster};

// Behind FS.
constexpr Command kKanjiCommands[] = {
    {'@', "ip", "", Action::initialize}, {'&', "kms"}, {'.', "kmc"}, {kSi, "hscs"}, {kSo, "sdwp"},
    {kDc2, "hscc"}, {kDc4, "cdwp"}, {'r', "qsct", "1"}, {'k', "kfs", "1"}, {'x', "sLQd", "1"},
    {'2', "ecd", "11", Action::kanji_character}, {'J', "vps"}, {'K', "hps"},
    {'D', "hsvdcps", "1111"}, {'W', "4xst", "1"}, {'-', "kult", "1"}, {'!', "kbs", "1"},
    {'S', "fscsvs", "11"}, {'T', "hscsvs", "11"},
};
// clang-format on

using CommandIndex = std::array<const Command*, 256>;

constexpr CommandIndex by_code(std::span<const Command> commands) {
  CommandIndex index{};
  for (const Command& command : commands) index[command.code] = &command;
  return index;
}

}  // namespace rip::escp
