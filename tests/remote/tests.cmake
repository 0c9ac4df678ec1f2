idl_library(probe_idl ${CMAKE_CURRENT_LIST_DIR}/Probe.idl)
target_link_libraries(test_remote PRIVATE rip_remote probe_idl GTest::gmock)
add_dependencies(test_remote ripserver riphost softscreen)
