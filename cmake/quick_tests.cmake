# Most tests run for a moment: what the compiler saves by improving them less is more.
get_directory_property(tests DIRECTORY tests BUILDSYSTEM_TARGETS)
get_directory_property(fuzz_targets DIRECTORY tests/fuzz BUILDSYSTEM_TARGETS)
list(FILTER tests INCLUDE REGEX "^test_")
list(REMOVE_ITEM tests test_support)  # it decodes every page
list(FILTER fuzz_targets INCLUDE REGEX "^fuzz_")
foreach(target ${tests} ${fuzz_targets})
  target_compile_options(${target} PRIVATE -Og)
endforeach()
