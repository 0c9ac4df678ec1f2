// Asks GTK, where Qt has loaded it, for the colours that every theme names.
#include "framework/gui/qt/desktop_colours.h"

#include <QApplication>
#include <QLibrary>
#include <QLibraryInfo>
#include <QPalette>
#include <QPluginLoader>

namespace rip {
namespace {

class GtkTheme {
 public:
  ~GtkTheme() {
    if (context_ && release_) release_(context_);
  }

  // Not valid where the theme has no such colour.
  QColor colour(const char* name) const {
    double rgba[4] = {};
    if (!context_ || !look_up_ || !look_up_(context_, name, rgba)) return {};
    return QColor::fromRgbF(float(rgba[0]), float(rgba[1]), float(rgba[2]));
  }

 private:
  template <typename Function>
  static Function* find(const char* name) {
    return reinterpret_cast<Function*>(QLibrary::resolve("gtk-3", 0, name));
  }

  void* (*make_)() = find<void*()>("gtk_style_context_new");
  int (*look_up_)(void*, const char*, double*) =
      find<int(void*, const char*, double*)>("gtk_style_context_lookup_color");
  void (*release_)(void*) = find<void(void*)>("g_object_unref");
  void* context_ = make_ ? make_() : nullptr;
};

struct Role {
  QPalette::ColorGroup group;
  QPalette::ColorRole role;
  const char* name;
};
constexpr Role kRoles[] = {{QPalette::All, QPalette::WindowText, "theme_fg_color"},
                           {QPalette::All, QPalette::ButtonText, "theme_fg_color"},
                           {QPalette::All, QPalette::Text, "theme_text_color"},
                           {QPalette::All, QPalette::Base, "theme_base_color"},
                           {QPalette::All, QPalette::Highlight, "theme_selected_bg_color"},
                           {QPalette::All, QPalette::HighlightedText, "theme_selected_fg_color"},
                           {QPalette::Disabled, QPalette::WindowText, "insensitive_fg_color"},
                           {QPalette::Disabled, QPalette::ButtonText, "insensitive_fg_color"},
                           {QPalette::Disabled, QPalette::Text, "insensitive_fg_color"},
                           {QPalette::Disabled, QPalette::Base, "insensitive_bg_color"}};

}  // namespace

void take_desktop_colours() {
  if (QLibraryInfo::version() >= QVersionNumber(6, 5)) return;
  const QString plugins = QLibraryInfo::path(QLibraryInfo::PluginsPath);
  if (!QPluginLoader(plugins + "/platformthemes/libqgtk3.so").isLoaded()) return;
  const GtkTheme theme;
  const QColor background = theme.colour("theme_bg_color");
  if (!background.isValid()) return;
  QPalette palette(background, background);
  for (const Role& role : kRoles) {
    const QColor colour = theme.colour(role.name);
    if (colour.isValid()) palette.setColor(role.group, role.role, colour);
  }
  QApplication::setPalette(palette);
}

}  // namespace rip
