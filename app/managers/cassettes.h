// The cassettes from which devices take their media, and how much is left in each. Lengths are
// inches. Number 0 is no cassette; a device that has none has a negative one.
#pragma once

#include <string_view>
#include <vector>

#include "framework/config/config_resources.h"

namespace rip {

struct OutputDeviceRecord;

struct Cassette {
  int32_t number = 0;
  int32_t pages_since_cut = 0;
  ConfigFlag just_cut = false;
  float width = 0;
  float remaining = 0;
  float exposed = 0;  // since the last cut
  ConfigName name;
  ConfigName media_type;
};

struct CassetteManager {
  int32_t current = 0;  // on the current output device
  int32_t last_new = 1;
  ConfigName units = "feet";
  ConfigName edit_units = "feet";
  std::vector<Cassette> cassettes = {
      {1, 0, false, 12, 0, 0, "Cassette 1", "No Media"}};  // by number

  Cassette* find(int32_t number);
  // The first number behind the last new one that no cassette has.
  int32_t free_number() const;
  // What is wrong with a cassette that is to be added, or to replace the one of its number; or
  // null.
  const char* refusal(const Cassette& cassette, bool is_new) const;
  void put(const Cassette& cassette);
};

// A dialog works on a copy, puts that in its place and saves it.
extern CassetteManager cassette_manager;
extern const FwCfgRecordDescriptor kCassetteManagerRecord, kCassetteRecord;

void LoadCassetteManager();
bool SaveCassetteManager();
bool ResetCassettesToFactory();

// 0 stands for the current one. One that doesn't exist is all zeros, and forgets what is done to
// it.
Cassette& GetCassette(int32_t number);
int32_t CassetteNumberAt(int index);  // -1 behind the last
int32_t CassetteNumberByName(std::string_view name);
inline int32_t GetCurrentCassetteNumber() {
  return cassette_manager.current;
}
bool IsMissingCassette(int32_t number);
int32_t GetMountedCassette(std::string_view device);

// On the current device. With `switching` the one that was there has lost its exposed media.
void SelectCassette(int32_t number, bool switching);
void ClearCurrentCassette();
void MountCassette(std::string_view device, int32_t number);

void ConsumeMedia(double length, bool cut, Cassette& cassette);
void ConsumeCurrentMedia(double length, bool cut);
// Takes over what the current device knows; with `recorded` it is told what is known here.
void RefreshCassetteFromDevice(bool recorded, Cassette& cassette);
// The operator has fed or cut by hand; he is asked whether that is so.
bool ManualMediaDone(Cassette& cassette, bool cut);
double ToCassetteUnits(double inches);

// Which cassette is on a device, in the device's own file.
void LoadActiveCassette(OutputDeviceRecord& device);
bool SaveActiveCassette(const OutputDeviceRecord& device);
void DeleteActiveCassette(std::string_view device);

}  // namespace rip
