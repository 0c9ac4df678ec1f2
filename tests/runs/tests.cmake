add_dependencies(test_runs runjob softscreen)
file(GLOB areas CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR}/tests/jobs
     ${CMAKE_SOURCE_DIR}/tests/jobs/*/*.txt)
list(TRANSFORM areas REPLACE "/.*" "")
list(REMOVE_DUPLICATES areas)
foreach(case ${areas} other_programs trapped ganged)
  add_test(NAME runs.both_ways.${case}
           COMMAND ${CMAKE_CURRENT_LIST_DIR}/both_ways $<TARGET_FILE:runjob> ${case})
  set_tests_properties(runs.both_ways.${case} PROPERTIES TIMEOUT 300)
endforeach()
