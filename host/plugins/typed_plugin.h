// A plug-in of any kind but output devices: those are called with a context of their own.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "host/plugins/plugin_library.h"

namespace rip {

class TypedPlugin {
 public:
  // Null, with a message, when the file is no plug-in of this kind that the program can use. The
  // folder is where it lies below the data folder; both end in a separator.
  static std::unique_ptr<TypedPlugin> load(const std::string& data_folder,
                                           const std::string& folder, const std::string& name,
                                           PluginKind kind, std::string& message);
  ~TypedPlugin();
  TypedPlugin(const TypedPlugin&) = delete;
  TypedPlugin& operator=(const TypedPlugin&) = delete;

  const std::string& name() const { return library_.name(); }
  PluginKind kind() const { return context_.kind; }
  std::string folder() const { return context_.plugin_folder; }  // below the data folder
  PluginContext& context() { return context_; }

  bool supports(Selector selector) { return library_.supports(selector, context_); }
  int16_t call(Selector selector, void* parameters = nullptr) {
    return library_.call(selector, context_, parameters);
  }

 private:
  TypedPlugin() = default;

  std::string data_folder_;
  PluginLibrary library_;
  PluginContext context_;
  std::vector<max_align_t> private_data_;
  bool started_ = false;
};

}  // namespace rip
