# The PostScript in resources/boot becomes part of the program: one array for each file, listed by
# name in boot_files.cpp, behind core/devices/boot_files.h.
file(GLOB boot_sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/resources/boot/*.ps)
set(boot_cpp ${CMAKE_BINARY_DIR}/generated/boot_files.cpp)
add_custom_command(
  OUTPUT ${boot_cpp}
  COMMAND ${CMAKE_COMMAND} "-DSOURCES=${boot_sources}" -DOUTPUT=${boot_cpp}
          -DHEADER=core/devices/boot_files.h -DRECORD=BootFile -DFUNCTION=boot_files
          -P ${CMAKE_SOURCE_DIR}/cmake/embed.cmake
  DEPENDS ${boot_sources} ${CMAKE_SOURCE_DIR}/cmake/embed.cmake
  VERBATIM)
add_library(rip_boot STATIC ${boot_cpp})
target_include_directories(rip_boot PUBLIC ${CMAKE_SOURCE_DIR})
get_target_property(core_kind rip_core TYPE)
if(core_kind STREQUAL INTERFACE_LIBRARY)
  target_link_libraries(rip_core INTERFACE rip_boot)
else()
  target_link_libraries(rip_core PUBLIC rip_boot)
endif()
