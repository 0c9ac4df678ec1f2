# Makes the tests' builds under a sanitizer quicker; the programs' sources are compiled folder by folder
# there, RIP_UNITS. The release build has neither, so that a missing include is still found.
set(test_headers <algorithm> <array> <cmath> <cstring> <functional> <map> <memory> <optional> <span>
                 <string> <vector> <gtest/gtest.h> <filesystem> <fstream> <random>)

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
