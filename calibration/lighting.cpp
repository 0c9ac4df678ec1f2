// The reader of lighting files.
#include "calibration/lighting.h"

#include "calibration/record_text.h"

namespace rip {
namespace {

// Reads a lighting record from a resource or from a text: it parses the nodes, checks that
// /Lighting and a dictionary come first, then fills the record's fields from the dictionary's
// keys. A failure leaves its reason in lighting_error, one string shared by all calls, so it has
// to be fetched before the next parse clears it.
std::string lighting_error;

std::nullopt_t lighting_set_error(std::string_view reason) {
  lighting_error = "Error processing lighting file - " + std::string(reason);
  return std::nullopt;
}

template <typename Value>
bool read_key(const FwCfgNode& dictionary, const char* key, bool (*read)(const FwCfgNode&, Value&),
              Value& value) {
  const FwCfgNode* node = FwCfgNodeFind(dictionary, key);
  // A missing key and a value of the wrong form end in the same message, with the key's name.
  if (node && read(*node, value)) return true;
  lighting_set_error(std::string("syntax error in construct /") + key);
  return false;
}

}  // namespace

std::optional<lighting_record> lighting_parse(std::string_view text) {
  lighting_error.clear();
  FwCfgNode root;
  if (FwCfgError error; FwCfgParse(text, root, error) != FwCfgResult::ok) {
    return lighting_set_error(parse_failure_text(error));
  }
  const std::vector<const FwCfgNode*> items = items_of(root);
  if (items.size() < 2 || !is_name(*items[0], "Lighting")) {
    return lighting_set_error("missing /Lighting key");
  }
  const FwCfgNode& keys = *items[1];
  if (keys.type != FwCfgNode::Type::dictionary) {
    return lighting_set_error("missing top level dictionary");
  }
  lighting_record lighting;
  // The chain stops at the first key that fails, so the error names that one, and a half-filled
  // record isn't handed out.
  const bool whole = read_key(keys, "LightingName", read_string, lighting.name) &&
                     read_key(keys, "LightingStandard", read_string, lighting.standard) &&
                     read_key(keys, "LightingXYZ", read_triple, lighting.xyz) &&
                     read_key(keys, "LightingSpectral", read_pairs, lighting.spectrum);
  return whole ? std::optional(std::move(lighting)) : std::nullopt;
}

std::optional<lighting_record> lighting_read(std::string_view path) {
  const std::optional<std::string> text = read_record_text(path);
  return text ? lighting_parse(*text) : lighting_set_error(parse_failure_text());
}

const std::string& lighting_error_text() {
  return lighting_error;
}

}  // namespace rip
