# rip_gui is the Qt half of the dialog kit, with the layouts and pictures of resources/dialogs. Only
# programs with windows link it; all others build where there is no Qt.
find_package(Qt6 QUIET COMPONENTS Widgets Svg)
if(NOT Qt6_FOUND)
  message(STATUS "Without Qt 6 Widgets and Svg, the programs with windows are not built")
  return()
endif()

file(GLOB_RECURSE dialog_files CONFIGURE_DEPENDS
     ${CMAKE_SOURCE_DIR}/resources/dialogs/*.dialog ${CMAKE_SOURCE_DIR}/resources/dialogs/*.svg)

# The sixteen effects of a page setup are one picture, turned and then mirrored.
foreach(sign p n)
  foreach(side r m)
    set(DEGREES 0)
    foreach(turn u r d l)
      set(MIRROR 1)
      set(PAPER "#fff")
      set(INK "#000")
      if(side STREQUAL m)
        set(MIRROR -1)
      endif()
      if(sign STREQUAL n)
        set(PAPER "#000")
        set(INK "#fff")
      endif()
      set(picture ${CMAKE_BINARY_DIR}/generated/psueffects_${sign}${side}${turn}.svg)
      configure_file(${CMAKE_SOURCE_DIR}/resources/dialogs/pictures/psueffects.svg.in ${picture} @ONLY)
      list(APPEND dialog_files ${picture})
      math(EXPR DEGREES "${DEGREES} + 90")
    endforeach()
  endforeach()
endforeach()

# So are the eight frames of each busy indicator.
foreach(busy inpm interp printer)
  foreach(frame RANGE 1 8)
    math(EXPR DEGREES "${frame} * 45")
    set(picture ${CMAKE_BINARY_DIR}/generated/${busy}_busy_${frame}.svg)
    configure_file(${CMAKE_SOURCE_DIR}/resources/dialogs/pictures/${busy}_busy.svg.in ${picture} @ONLY)
    list(APPEND dialog_files ${picture})
  endforeach()
endforeach()

set(dialogs_cpp ${CMAKE_BINARY_DIR}/generated/dialog_resources.cpp)
add_custom_command(
  OUTPUT ${dialogs_cpp}
  COMMAND ${CMAKE_COMMAND} "-DSOURCES=${dialog_files}" -DOUTPUT=${dialogs_cpp}
          -DHEADER=framework/gui/toolkit.h -DRECORD=FxResource -DFUNCTION=dialog_resources
          -P ${CMAKE_SOURCE_DIR}/cmake/embed.cmake
  DEPENDS ${dialog_files} ${CMAKE_SOURCE_DIR}/cmake/embed.cmake
  VERBATIM)

# What includes Qt is a library, and so gets -fPIC. With -fPIE it would build, and compare its own
# copies of Qt's objects with Qt's.
file(GLOB qt_sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/framework/gui/qt/*.cpp)
add_library(rip_gui STATIC ${qt_sources} ${dialogs_cpp})
target_compile_definitions(rip_gui PRIVATE QT_NO_KEYWORDS)
target_link_libraries(rip_gui PUBLIC rip_framework PRIVATE Qt6::Widgets Qt6::Svg)

file(GLOB manager_windows CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/app/managers/windows/*.cpp)
add_library(rip_manager_windows STATIC ${manager_windows})
target_link_libraries(rip_manager_windows PUBLIC rip_app rip_gui)
rip_units(rip_manager_windows)

file(GLOB shell_windows CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/app/shell/windows/*.cpp)
add_library(rip_shell_windows STATIC ${shell_windows})
target_link_libraries(rip_shell_windows PUBLIC rip_manager_windows)
rip_units(rip_shell_windows)
