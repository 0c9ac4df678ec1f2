// Calibration: a curve for each ink that corrects its tints for the device and the press.
//
// Like everything behind the transfer functions the curves are additive: 0 is full ink.
#pragma once

#include <array>
#include <string_view>

#include "core/colour/shared_record.h"
#include "core/colour/tones/calibration_warnings.h"
#include "core/interp/object.h"

namespace rip {

struct colorant_set;

// The kinds of curves that make up an ink's calibration.
enum CurveType { kDeviceCurve, kToneCurve, kIntendedPressCurve, kActualPressCurve, kCurveTypes };

// The value at each 255th.
using calibration_table = std::array<float, 256>;

class calibration_record : public shared_record {
 public:
  // The operand of setcalibration. False after raising an error.
  [[nodiscard]] bool read(const ps_object& operand, const colorant_set& page);

  // Null where the colorant is left as it is. Curves that the criteria speak of and the colorant
  // lacks are reported, each kind once; false where that is to end the job.
  [[nodiscard]] bool table_for(const colorant_set& page, int32_t colorant,
                               const calibration_table*& table);

  ps_object operand = ps_null();
  uint64_t fingerprint = 0;
  warnings_criteria criteria;

 private:
  enum class Origin : uint8_t { own, none, black };  // of a curve
  struct Entry {
    const name_record* name;  // null in the array forms
    bool identity;
    std::array<Origin, kCurveTypes> origin;
    calibration_table table;
  };
  struct Fallbacks;

  bool read_arrays();
  bool read_dictionary(const colorant_set& page);
  bool add_entry(const ps_object& name, const ps_object& dict, const Fallbacks& fallbacks);
  const Entry* entry_of(std::string_view ink, bool process) const;
  bool report_missing(const Entry* entry);

  PoolArray<Entry> entries_;
  int count_ = 0;
  int default_ = -1, black_ = -1;  // entries
  bool reported_[kCurveTypes] = {};
};

}  // namespace rip
