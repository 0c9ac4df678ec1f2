// The measuring tool, whoever works it: reads a printed target through an instrument, and leaves
// the readings where the RIP imports them.
#pragma once

#include "tools/calmeter/instruments.h"

namespace rip {

struct Calmeter {
  // The folder of its files and plug-ins ends in a separator.
  Calmeter(std::string folder, Operator& op) : folder(std::move(folder)), op(op), instruments(op) {}

  std::string configuration_path() const { return folder + "cmconfig"; }
  // Reads all that it can, and answers whether that was all.
  bool start();
  // From the choice of a pending measurement to the file. False when there is no new file.
  bool read_target_command();

  std::string folder;
  Operator& op;
  Configuration configuration;
  MeasurementSystems systems;
  Instruments instruments;
};

}  // namespace rip
