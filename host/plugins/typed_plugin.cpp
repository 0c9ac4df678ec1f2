// A plug-in of any kind but output devices.
#include "host/plugins/typed_plugin.h"

#include "core/host_services.h"
#include "platform/clock.h"

namespace rip {
namespace {

// The clock that plug-ins read.
const uint32_t* milliseconds() {
  static uint32_t now = 0;
  // Set before the tick exists, because the tick's callback reads it. The count therefore runs
  // from the first call of this function, and as 32 bits of milliseconds it wraps to 0 after about
  // 49.7 days.
  static const int64_t start = platform::monotonic_microseconds();
  static const platform::Tick tick([] {
    const auto passed = uint32_t((platform::monotonic_microseconds() - start) / 1000);
    __atomic_store_n(&now, passed, __ATOMIC_RELAXED);
  });
  return &now;
}

constexpr int64_t kMostPrivateData = 64 << 20;

}  // namespace

std::unique_ptr<TypedPlugin> TypedPlugin::load(const std::string& data_folder,
                                               const std::string& folder, const std::string& name,
                                               PluginKind kind, std::string& message) {
  std::unique_ptr<TypedPlugin> plugin(new TypedPlugin);
  // The context keeps a bare pointer to these characters, so the string has to sit in the plugin
  // before c_str() is taken.
  plugin->data_folder_ = data_folder;
  PluginContext& context = plugin->context_;
  context.milliseconds = milliseconds();
  context.data_folder = plugin->data_folder_.c_str();
  // std::string::copy adds no terminator. The last byte is left for it, and a longer folder is
  // cut.
  folder.copy(context.plugin_folder, sizeof(context.plugin_folder) - 1);
  context.kind = kind;

  PluginLibrary& library = plugin->library_;
  if (!library.open(data_folder + folder + name, message)) return nullptr;
  const auto refuse = [&](const std::string& problem) {
    message = problem;
    return nullptr;
  };
  if (const char* problem = library.identify(context, {kind})) {
    return refuse("Error loading plugin " + library.name() + " - " + problem);
  }
  InitialiseBlock needs;
  if (plugin->call(Selector::initialise, &needs) != 0) {
    return refuse("Error initializing plugin " + library.name());
  }
  if (needs.private_size < 0 || needs.private_size > kMostPrivateData) {
    return refuse("Out of memory while initializing plugin " + library.name() + ".");
  }
  // Elements of max_align_t give the block the strictest ordinary alignment. The division rounds
  // down and the 1 makes up for it: with elements of 16 bytes, 100 bytes get 100 / 16 + 1 = 7
  // elements, or 112 bytes.
  plugin->private_data_.resize(size_t(needs.private_size) / sizeof(max_align_t) + 1);
  if (needs.private_size > 0) context.private_data = plugin->private_data_.data();

  StartBlock start;
  // Recorded before the services are offered. If that offer fails, returning null destroys the
  // plugin, and the destructor still sends it the stop that a started plug-in is owed.
  plugin->started_ = plugin->call(Selector::start, &start) == 0 && !start.failed;
  // A plug-in that has no messages needs no services either.
  if (!plugin->started_ ||
      (plugin->supports(Selector::messages) && !library.offer_services(context))) {
    return refuse("Error initializing plugin " + library.name());
  }
  return plugin;
}

TypedPlugin::~TypedPlugin() {
  if (started_ && call(Selector::stop) != 0 && host_services.alert) {
    host_services.alert("Failed to shutdown plugin");
  }
}

}  // namespace rip
