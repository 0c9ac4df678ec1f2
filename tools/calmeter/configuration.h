// The tool's two files: "cmconfig" says what it works with, and "cmmeas" under which names
// instruments and profiles know each type of measurement.
#pragma once

#include <string>
#include <vector>

#include "framework/config/config_fields.h"
#include "framework/config/config_tree.h"
#include "tools/calmeter/operator.h"

namespace rip {

enum class MeasurementType {
  unknown = -1,
  status_t = 0,
  plus_dot = 1,
  minus_dot = 2,
  lab = 3,
  xyz = 4,
  yxy = 5,
  xyy = 6,
  reflectance = 7,
  hunter_lab = 9,
  luv = 10,
  lch_ab = 11,
  lch_uv = 12,
  lch_cmc = 13,
  visual = 18,
};
MeasurementType measurement_type_named(std::string_view name);
std::vector<std::string> measurement_type_names();

constexpr const char* kMedia[] = {"Press Paper", "Imagesetter Paper", "Imagesetter Film"};
constexpr const char* kChannels[] = {"COM1", "COM2"};

struct Configuration {
  ConfigName instrument = "X-Rite DTP32";
  ConfigName measurement_type = "StatusT";
  ConfigName media = kMedia[0];
  ConfigName channel = kChannels[0];
  ConfigText<1024> dv_folder = "DV";  // that one stands for the RIP's own

  // Of the folder "caldata", with a separator at its end; empty when there is no RIP.
  std::string caldata() const;
};
constexpr ConfigKey kConfigurationKeys[] = {
    RIP_KEY(Configuration, instrument, "/MeasuringInstrument"),
    RIP_KEY(Configuration, measurement_type, "/MeasurementType"),
    RIP_KEY(Configuration, media, "/Media"),
    RIP_KEY(Configuration, channel, "/CommsChannel"),
    RIP_KEY(Configuration, dv_folder, "/DravinelFolder"),
};

// `key` is one of those above. False for a value that is too long.
bool set_configuration_key(Configuration& configuration, std::string_view key,
                           const std::string& value, Operator& op);
// Without a file, and after a failure, it stays as it is.
bool read_configuration(const std::string& path, Configuration& configuration, Operator& op);
bool write_configuration(const std::string& path, const Configuration& configuration, Operator& op);

class MeasurementSystems {
 public:
  [[nodiscard]] bool read(std::string_view text);
  MeasurementType measurement_type_for(std::string_view system, std::string_view instrument) const;

 private:
  struct Name {
    std::string instrument;  // "Any", or empty for the type's own name
    std::string system;
    MeasurementType type;
  };
  std::vector<Name> names_;
};

// The file's one record, or null.
const FwCfgNode* parse_record(std::string_view text, std::string_view name, FwCfgNode& root);

}  // namespace rip
