// Carries the files that are being executed over a restore that would close them.
#pragma once

#include <string>
#include <vector>

#include "core/devices/files/file_record.h"

namespace rip {

class RunningFiles {
 public:
  // Takes the records newer than the level out of PostScript VM, and their objects off the
  // execution stack, as far as they are files on a device or sections of such.
  void lift(int level);
  // Gives them new records at the present level, and puts their objects back.
  [[nodiscard]] bool set_down();

 private:
  struct Lifted {
    file_record* place;  // the old one, and after set_down the new
    file_record record;
    std::string name;
    int underlying;  // among these; -1 when there is none or it stays
  };
  struct Entry {
    ps_object object;
    int file;
  };

  int lift_record(file_record* file, int level);
  [[nodiscard]] bool set_down(Lifted& lifted);

  std::vector<Lifted> files_;  // each behind the one that it reads from
  std::vector<Entry> entries_;
};

}  // namespace rip
