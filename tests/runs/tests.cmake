add_dependencies(test_runs runjob softscreen)
add_test(NAME runs.both_ways COMMAND ${CMAKE_CURRENT_LIST_DIR}/both_ways $<TARGET_FILE:runjob>)
set_tests_properties(runs.both_ways PROPERTIES TIMEOUT 900)
