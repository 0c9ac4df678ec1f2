// Reading the entries of CIE dictionaries. Every function answers false after raising an error, and
// leaves the default where the entry is absent.
#pragma once

#include "core/colour/cie/cie_stages.h"
#include "core/colour/cie/parsed_record.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"

namespace rip {

// Exactly as many numbers as there is room for; `wrong_length` is the error otherwise.
[[nodiscard]] bool array_to_floats(const ps_object& array, std::span<float> numbers,
                                   PsError wrong_length = PsError::rangecheck);

// rangecheck unless each has some width.
[[nodiscard]] bool cie_ranges_check(std::span<const cie_range> ranges);

class cie_dictionary {
 public:
  // What the record keeps of the dictionary is noted there.
  cie_dictionary(const ps_object& dict, parsed_record& record,
                 PsError wrong_length = PsError::rangecheck)
      : dict_(dict), record_(record), wrong_length_(wrong_length) {}

  // That it is a dictionary, and the types of UniqueID and XUID. Their values tell nothing: what
  // was made from two profiles can have the same.
  [[nodiscard]] bool check() const;
  const ps_object* find(sys::Number key) const;

  // Readable; null when it is absent.
  [[nodiscard]] bool array(sys::Number key, const ps_object*& value,
                           KeyPresence presence = kOptional) const;
  [[nodiscard]] bool numbers(sys::Number key, std::span<float> numbers,
                             KeyPresence presence = kOptional) const;
  [[nodiscard]] bool ranges(sys::Number key, std::span<cie_range> ranges) const;
  [[nodiscard]] bool procedure(const ps_object& object, cie_procedure& procedure) const;
  // An array of as many procedures.
  [[nodiscard]] bool procedures(sys::Number key, std::span<cie_procedure> procedures) const;
  // The relative ones are the others unless they are given.
  [[nodiscard]] bool points(cie_points& points) const;
  // The same for a colour space, whose whites are divided by.
  [[nodiscard]] bool source_points(cie_points& points) const;

 private:
  ps_object dict_;
  parsed_record& record_;
  PsError wrong_length_;
};

}  // namespace rip
