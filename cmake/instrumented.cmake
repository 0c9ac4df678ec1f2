# Makes the builds under a sanitizer quicker, which are most of the time of ./check. The release build
# has no precompiled headers, so that a missing include is still found.
set(usual_headers <algorithm> <array> <cmath> <cstring> <functional> <map> <memory> <optional> <span>
                  <string> <vector>)
set(test_headers ${usual_headers} <gtest/gtest.h> <filesystem> <fstream> <random>)

foreach(target rip_framework rip_core rip_calibration rip_app rip_manager_windows rip_shell_windows)
  if(TARGET ${target})
    target_precompile_headers(${target} PRIVATE ${usual_headers})
  endif()
endforeach()

if(RIP_TESTS)
  get_directory_property(tests DIRECTORY tests BUILDSYSTEM_TARGETS)
  get_directory_property(fuzz_targets DIRECTORY tests/fuzz BUILDSYSTEM_TARGETS)
  list(FILTER tests INCLUDE REGEX "^test_")
  list(REMOVE_ITEM tests test_support)  # it decodes every page
  list(FILTER fuzz_targets INCLUDE REGEX "^fuzz_")
  foreach(target ${tests} ${fuzz_targets})
    target_compile_options(${target} PRIVATE -Og)
    get_target_property(sources ${target} SOURCES)
    list(LENGTH sources count)
    if(count GREATER 4)
      target_precompile_headers(${target} PRIVATE ${test_headers})
    endif()
  endforeach()
endif()
