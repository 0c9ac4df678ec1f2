// From the paths of resources to files.
#include "framework/resource_paths.h"

#include <algorithm>
#include <array>
#include <utility>

#include "framework/dv_files.h"
#include "framework/dv_paths.h"
#include "framework/locale.h"
#include "framework/ps_path.h"
#include "framework/stream.h"
#include "platform/files.h"

namespace rip {

ResourceHomes resource_homes;

// What follows the word of a kind.
enum class ResourceForm {
  // Nothing may follow the word; take_elements refuses a path that goes on.
  alone,
  leaf,
  optional_leaf,  // with it the first pattern holds, without it the second
  calibration,    // sub-kind, [device,] leaf
  device_leaf,    // [device,] leaf
  device,         // [device]
  plugin_misc,    // [[device,] leaf]
  type_leaf,      // type, [leaf]
  type,           // [type]
  plugin_leaf,    // plug-in, [leaf]
};

// In a pattern %f is the folder of factory settings where those are meant, %l the leaf, %d the
// device, %t its type, %h its home, %c the colour space, %s the sub-kind and %o the language. One
// that begins with '!' is only there to be read.
struct ResourceKind {
  std::string_view word;
  ResourceForm form;
  // Tried from the front. The first empty one ends the search, so a gap would hide the patterns
  // behind it. Only optional_leaf picks one by its position instead.
  std::array<std::string_view, 5> patterns;
};

namespace {

using enum ResourceForm;

// Profile and ProfileDT look into the same folders; they differ in whether find_home takes the
// name for a device or first for a type.
constexpr std::array<std::string_view, 5> kProfiles = {
    "%h%fProfiles/%c/%t/%l", "%h%fProfiles/%t/%l", "Config/%fProfiles/%c/%l"};
constexpr std::array<std::string_view, 5> kTargets = {"%h%fTargets/%c/%t", "%h%fTargets/%t",
                                                      "%h%fTargets/%c/Target", "%h%fTargets/Target",
                                                      "!Config/%fTargets/Device%c"};

// Words are compared exactly. A pattern that ends in %l can be listed as a folder; others are
// tested as a single file. Those with '!' have to come last, because for operations other than
// open they end the search.
constexpr ResourceKind kResourceKinds[] = {
    {"CSSManager", optional_leaf, {"Config/%fDevices/DevCSS/%l", "Config/%fCSSManager"}},
    {"Calibration", calibration, {"Config/%fDevices/%s/%d/%c/%l", "Config/%fDevices/%s/%l"}},
    {"CassetteManager", alone, {"Config/%fCassette Manager"}},
    {"ColorRenderingIntents", alone, {"Config/%fColorRenderingIntents"}},
    {"ConfigDIR", leaf, {"Config/%f%l"}},
    {"ConfigureRIP", alone, {"Config/%fConfigureRIP"}},
    {"DeviceLinkCMYK",
     device_leaf,
     {"%h%fcolorspaces/DeviceLinkCMYK/%t/%l", "colorspaces/%fDeviceLinkCMYK/%l"}},
    {"DeviceLinkRGB",
     device_leaf,
     {"%h%fcolorspaces/DeviceLinkRGB/%t/%l", "colorspaces/%fDeviceLinkRGB/%l"}},
    {"Edgeward", alone, {"Config/Trapping/Edgeward"}},
    {"Emulation", leaf, {"Config/%fProfiles/Emulations/%l"}},
    {"FixedCRI",
     device,
     {"%h%fFixedCRI/%c/%t", "%h%fFixedCRI/%t", "%h%fFixedCRI/%c/FixedCRI", "%h%fFixedCRI/FixedCRI",
      "!Config/%fFixedCRI"}},
    {"ICCcrd", device_leaf, {"%h%fcolorrenderings/%t/%l", "icccrd/%l"}},
    {"InterpretCMYK", leaf, {"colorspaces/%fDeviceCMYK/%l"}},
    {"InterpretGray", leaf, {"colorspaces/%fDeviceGray/%l"}},
    {"InterpretRGB", leaf, {"colorspaces/%fDeviceRGB/%l"}},
    {"Lighting", leaf, {"Config/%fLighting/%l"}},
    {"MAPPING", leaf, {"%l"}},
    {"MediaConfig", optional_leaf, {"Config/Devices/DevMedia/%l", "Config/%fMedia Manager"}},
    // The third is the second's factory setting.
    {"Page Setup",
     optional_leaf,
     {"Config/%fPage Setups/%l", "Config/Page Setup", "Config/%fDefault Page Setup"}},
    {"PageFeature", leaf, {"Page Features/%l"}},
    {"PageSetupManager", alone, {"Config/%fPageSetupManager"}},
    {"PluginMisc", plugin_misc, {"%hMisc/%l"}},
    {"Profile", device_leaf, kProfiles},
    {"ProfileDT", type_leaf, kProfiles},
    {"RIPInstance", alone, {"Config/RIPInstance"}},
    {"ScreenNames",
     device,
     {"%h%fScreen Names/%t", "%h%fScreen Names/Screen Names", "!Config/%fScreen Names"}},
    {"Seamfold", alone, {"Config/Trapping/Seamfold"}},
    {"SepFeature", leaf, {"Separation Features/%l"}},
    {"Setup",
     device,
     {"%h%fSetups/%c/%t", "%h%fSetups/%t", "%h%fSetups/%c/Setup", "%h%fSetups/Setup",
      "!Config/%fSetups/Device%c"}},
    {"Target", device, kTargets},
    {"TargetDT", type, kTargets},
    {"TargetEPS", device_leaf, {"%h%ftargeteps/%l", "targeteps/%l"}},
    {"ThroughPutInfo", alone, {"Config/%fThroughPutInfo"}},
    {"WindowPositions", alone, {"Config/%fWindowPositions"}},
    {"XResource", plugin_leaf, {"%h%l.%o", "%h%l", "%h%l.app"}},
    {"tmp", leaf, {"tmp//%l"}},
};

// In bytes, after the escapes are gone. The first holds for the device, type or plug-in, and not
// for the leaf.
constexpr size_t kLongestResource = 31, kLongestColourSpace = 63;

// ---------------------------------------------------------------- reading a path

using Elements = std::vector<std::string>;

Elements elements_of(std::string_view path) {
  Elements elements;
  while (!path.empty()) {
    // Escapes are removed only after the split, so a\/b is one element that contains a '/'. An
    // empty element between two slashes is kept, but a '/' at the end adds none.
    elements.push_back(FwPsPathUnescaped(FwPsPathTakeElement(path)));
    if (!path.empty()) path.remove_prefix(1);
  }
  return elements;
}

// Takes the kind off the elements, and what may stand before it.
bool take_kind(Elements& elements, ResourceRequest& request) {
  // "Factory" and one colour space may come in either order before the kind.
  // Factory/DeviceCMYK/Profile/TIFF/Linear leaves TIFF and Linear in the elements. Running out of
  // elements before a kind is found makes the answer false.
  for (bool space_given = false; !elements.empty() && !request.kind;) {
    std::string word = std::move(elements.front());
    elements.erase(elements.begin());
    const ResourceKind* kind = std::ranges::find(kResourceKinds, word, &ResourceKind::word);
    if (kind != std::end(kResourceKinds)) {
      request.kind = kind;
    } else if (word == "Factory") {
      request.factory = true;
    } else if (std::exchange(space_given, true) || word.size() > kLongestColourSpace) {
      // A second word that is neither a kind nor "Factory" can't be a colour space too, so the
      // path is refused.
      return false;
    } else {
      request.colour_space = word;
    }
  }
  return request.kind;
}

bool take_elements(Elements elements, ResourceRequest& request) {
  ResourceForm form = request.kind->form;
  if (form == calibration) {
    if (elements.empty()) return false;
    // The reference is to request.sub_kind and not to the element, so it outlives the erase.
    std::string& sub = request.sub_kind = elements.front();
    elements.erase(elements.begin());
    if (sub != "Deleted" && sub != "Modified" && sub != "Original") return false;
  }
  bool names_only = form == device || form == type;
  size_t most = form == alone ? 0 : (names_only || form == leaf || form == optional_leaf ? 1 : 2);
  bool optional = form == alone || form == optional_leaf || form == plugin_misc || names_only;
  // No elements will do where the form makes them optional; too many never do.
  if (elements.empty() || elements.size() > most) return elements.empty() && optional;
  bool two = elements.size() == 2;
  // One element alone is the name for some forms and the leaf for others. Profile/Linear sets only
  // rest, and the device is then the current one; Profile/TIFF/Linear sets both. ProfileDT/TIFF
  // puts TIFF into both.
  if (two || names_only || form == type_leaf || form == plugin_leaf) request.named = elements[0];
  if (two || !(names_only || form == plugin_leaf)) request.rest = elements.back();
  return request.named.size() <= kLongestResource;
}

std::optional<ResourceHome> home_of(const ResourceHomes::Finder& finder, std::string_view name) {
  return finder ? finder(name) : std::nullopt;
}

bool find_home(ResourceRequest& request) {
  const ResourceForm form = request.kind->form;
  // The patterns of these forms use no %h, %t or %d. A kind that needs one of them must have
  // another form, or the code expands to nothing.
  if (form == alone || form == leaf || form == optional_leaf) return true;
  std::string name = request.named;
  // request.named stays empty, so resource_name leaves the device out again and a listed path
  // still means the current one. Whoever sets current_device has to set current_colour_space as
  // well, since only the first is tested.
  if (name.empty() && resource_homes.current_device) {
    name = resource_homes.current_device();
    if (request.colour_space.empty()) request.colour_space = resource_homes.current_colour_space();
  }
  std::optional<ResourceHome> home;
  if (form == plugin_leaf) {
    home = home_of(resource_homes.of_plugin, name);
  } else if (name == "Press" || name == "Curves") {
    // These two need no finder. With DeviceCMYK and the leaf Linear, the first profile pattern for
    // Press becomes Config/Press/Profiles/CMYK/Press/Linear.
    home = {name, name, "Config/" + name + "/"};
  } else {
    // A type that isn't known may still be the name of a device, which then lends its home.
    if (form == type || form == type_leaf) home = home_of(resource_homes.of_device_type, name);
    if (!home) home = home_of(resource_homes.of_device, name);
  }
  if (home) request.home = *home;
  return home.has_value();
}

// ---------------------------------------------------------------- its files

std::string code_text(char code, const ResourceRequest& request) {
  const std::string& space = request.colour_space;
  bool usual = space == "DeviceGray" || space == "DeviceRGB" || space == "DeviceCMYK";
  switch (code) {
    case 'f':
      return request.factory ? "Factory Settings/" : "";
    case 'l':
      return FwPsPathEscaped(request.rest);
    case 't':
      return FwPsPathEscaped(request.home.type);
    case 'd':
      return FwPsPathEscaped(request.home.device);
    case 'c':
      // DeviceCMYK becomes CMYK, but a space outside the three, such as DeviceN, keeps its whole
      // name.
      return FwPsPathEscaped(usual ? space.substr(std::string_view("Device").size()) : space);
    case 's':
      return request.sub_kind == "Original" ? "DevCalibration" : request.sub_kind;
    case 'h':
      // Not escaped, unlike the names around it: this is a path whose slashes must go on
      // separating folders.
      return request.home.folder;
    default:
      return FwLocaleCode();
  }
}

std::string expanded(std::string_view pattern, const ResourceRequest& request) {
  std::string name;
  for (size_t i = 0; i < pattern.size(); ++i) {
    // The letter after '%' is read without a test for the end, so a pattern must never end in a
    // lone '%'.
    name += pattern[i] == '%' ? code_text(pattern[++i], request) : std::string(1, pattern[i]);
  }
  return name;
}

std::string_view pattern_for(size_t attempt, const ResourceRequest& request) {
  const auto& patterns = request.kind->patterns;
  if (request.kind->form != optional_leaf)
    return attempt < patterns.size() ? patterns[attempt] : "";
  // The leaf, not the attempt, chooses among these patterns, so there is a single try.
  if (attempt > 0) return "";
  if (!request.rest.empty()) return patterns[0];
  // Factory/Page Setup gets the third pattern. CSSManager has no third, so its second is used with
  // the factory folder in it.
  return request.factory && !patterns[2].empty() ? patterns[2] : patterns[1];
}

// The path that leads to a file which was found; `name` has its escapes.
std::string resource_name(const ResourceRequest& request, std::string_view name) {
  const std::string factory = request.factory ? "Factory/" : "", word(request.kind->word);
  const std::string named = FwPsPathEscaped(request.named);
  // Without a colour space this begins with '/' or "Factory//"; take_kind reads the empty element
  // back as an empty space.
  const std::string space = factory + FwPsPathEscaped(request.colour_space) + "/" + word + "/";
  const std::string last(name), named_last = named.empty() ? last : named + "/" + last;
  switch (request.kind->form) {
    case alone:
      return factory + word;
    case leaf:
    case optional_leaf:
      return factory + word + (request.rest.empty() ? "" : "/" + last);
    case calibration:
      return space + request.sub_kind + "/" + named_last;
    case device:
    case type:
      // Without a name this ends in '/', which elements_of ignores when the path is parsed again.
      return space + named;
    case plugin_misc:
    case plugin_leaf:
      return word + "/" + named_last;
    default:
      return space + named_last;
  }
}

}  // namespace

bool ParseResourcePath(std::string_view path, ResourceRequest& request) {
  // Nothing of an earlier path may survive. After a failure the request is filled only in part and
  // not to be used.
  request = {};
  Elements elements = elements_of(path);
  bool climbs = std::ranges::count(elements, "..") > 0;
  // The order matters: take_elements needs the kind, and find_home needs the name that
  // take_elements sets.
  return !climbs && take_kind(elements, request) && take_elements(elements, request) &&
         find_home(request);
}

bool BuildResourcePath(ResourceOperation operation, size_t attempt, const ResourceRequest& request,
                       std::string& name) {
  std::string_view pattern = pattern_for(attempt, request);
  if (pattern.starts_with('!'))
    pattern = operation == ResourceOperation::open ? pattern.substr(1) : "";
  // Written even when the answer is false, so name means something only after true.
  name = expanded(pattern, request);
  // Where nothing is mapped, a '/' in the leaf would lead to another folder.
  bool escapes = pattern.find("//") != pattern.npos && request.rest.find('/') != std::string::npos;
  return !pattern.empty() && !escapes;
}

std::string FindResourceFile(std::string_view path) {
  ResourceRequest request;
  std::string name;
  if (!ParseResourcePath(path, request)) return {};
  for (size_t i = 0; BuildResourcePath(ResourceOperation::open, i, request, name); ++i) {
    std::string file = build_dv_path(name, PathUse::exact);
    if (NativeFileExists(file)) return file;
  }
  return {};
}

std::string ResourceFileToWrite(std::string_view path) {
  ResourceRequest request;
  std::string name;
  // Only the first pattern is written to, whichever file was read before; FindResourceFile looks
  // there first as well.
  bool known = ParseResourcePath(path, request) &&
               BuildResourcePath(ResourceOperation::open, 0, request, name);
  return known ? build_dv_path(name) : "";
}

std::vector<std::string> ListResources(const ResourceRequest& request,
                                       const std::function<void(const std::string&)>& trying) {
  std::vector<std::string> found;
  std::string name;
  for (size_t i = 0; BuildResourcePath(ResourceOperation::list, i, request, name); ++i) {
    if (trying) trying(name);
    std::string_view pattern = pattern_for(i, request);
    if (!pattern.ends_with("%l")) {
      if (DvFileExists(name))
        found.push_back(resource_name(request, FwPsPathEscaped(request.rest)));
      // Such a pattern names one file, so there is no folder to go through.
      continue;
    }
    // Cutting off %l leaves the folder with its '/'. Its length is then cut from each file:
    // Config/Page Setups/Proof becomes Proof, and the path Page Setup/Proof.
    const std::string folder = expanded(pattern.substr(0, pattern.size() - 2), request);
    for (const std::string& file : DvFolderFiles(folder)) {
      // What the operator had mistyped is kept for him, and is no resource.
      if (!file.ends_with(".bad"))
        found.push_back(resource_name(request, file.substr(folder.size())));
    }
  }
  return found;
}

bool BootFsDeleteFile(std::string_view path) {
  ResourceRequest request;
  std::string name;
  if (!ParseResourcePath(path, request)) return false;
  // A failed deletion leads on to the next pattern, and the first success ends the loop, so one
  // call removes one file at most.
  for (size_t i = 0; BuildResourcePath(ResourceOperation::remove, i, request, name); ++i) {
    if (platform::delete_file(build_dv_path(name, PathUse::exact)) == platform::Error::none) {
      return true;
    }
  }
  return false;
}

bool DeleteBootFsFiles(std::string_view folder) {
  ResourceRequest request;
  // The "*" only fills the place of the leaf so that the path parses. For Page Setup it also
  // selects the pattern with the folder rather than the single file.
  if (!ParseResourcePath(std::string(folder) + (folder.ends_with('/') ? "*" : "/*"), request)) {
    return false;
  }
  bool all = true;
  // A resource that lies under two patterns is listed twice, and each call removes one of its
  // files, so duplicates must stay in the list. A failure doesn't keep the rest from being tried.
  for (const std::string& path : ListResources(request)) all &= BootFsDeleteFile(path);
  return all;
}

std::vector<std::string> ListBootFsNames(std::string_view pattern) {
  ResourceRequest request;
  if (!ParseResourcePath(pattern, request)) return {};
  return ListNamesEx(ListResources(request));
}

bool IsIccProfileResource(std::string_view path) {
  constexpr int kLines = 11;
  fwError error;
  FcBufferedStream reader;
  std::string file = FindResourceFile(path), line;
  if (file.empty() || !reader.open(error, file)) return false;
  // The mark counts only at the start of one of the first eleven lines; further down it isn't
  // seen.
  for (int i = 0; i < kLines && reader.read_line(error, line); ++i) {
    if (line.starts_with("%%ICC Profile")) return true;
  }
  return false;
}

std::string FormatProfilePath(std::string_view colour_space, std::string_view device,
                              std::string_view leaf, bool device_type) {
  // The leaf goes in as it is, so a '/' or '%' in it must already have its backslash. An empty
  // device gives "/Profile//Linear" after the space, which find_home takes for the current device.
  return std::string(colour_space) + (device_type ? "/ProfileDT/" : "/Profile/") +
         FwPsPathEscaped(device) + "/" + std::string(leaf);
}

std::vector<std::string> ListProfileNames(std::string_view colour_space, std::string_view device,
                                          bool device_type) {
  std::vector<std::string> names;
  for (auto& name : ListBootFsNames(FormatProfilePath(colour_space, device, "*", device_type))) {
    // A profile may lie both in the folder of its colour space and in the common one; it is named
    // once, at its first place.
    if (std::ranges::count(names, name) == 0) names.push_back(std::move(name));
  }
  return names;
}

}  // namespace rip
