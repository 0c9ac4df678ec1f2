// What can go wrong with a page: a text for the operator, and a code for the program.
#pragma once

#include <cstdint>

namespace rip::plugin::jetprint {

enum class Status {
  none = 0,
  not_ready = 100,
  paper_jam,
  out_of_paper,
  does_not_fit,
  communication,
  toner_low,
  cover_open,
  no_cassette,
  resolution,
  raster_format,
  unknown = 999,
};

struct StatusReport {
  const char* text;
  int64_t code;
};

constexpr StatusReport report_of(Status status) {
  constexpr int64_t kOther = 0x3FFE;
  switch (status) {
    case Status::none:
      return {"", 0};
    case Status::not_ready:
      return {"Printer is not ready. Please check the printer status.\n", 0x3010};
    case Status::paper_jam:
      return {"Paper jammed!\n", 0x3050};
    case Status::out_of_paper:
      return {"Out of paper / media.\n", 0x3031};
    case Status::does_not_fit:
      return {"The image does not fit to print on the selected media.\n", kOther};
    case Status::communication:
      return {"Communication fail.\n", 0x3061};
    case Status::toner_low:
      return {"Toner low.\n", 0x3032};
    case Status::cover_open:
      return {"Cover open.\n", 0x3014};
    case Status::no_cassette:
      return {"No cassette.\n", kOther};
    case Status::resolution:
      return {"Invalid resolution combination.\n", 0x3080};
    case Status::raster_format:
      return {"Invalid raster format.\n", kOther};
    case Status::unknown:
      return {"Unknown error has occured.\n", kOther};
  }
  return {"Unknown error.\n", kOther};
}

}  // namespace rip::plugin::jetprint
