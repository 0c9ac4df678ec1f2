idl_library(probe_idl ${CMAKE_CURRENT_LIST_DIR}/Probe.idl)
target_link_libraries(test_remote PRIVATE rip_remote probe_idl GTest::gmock)
add_dependencies(test_remote ripserver softscreen)
if(NOT RIP_THREAD_SANITIZE)
  add_dependencies(test_remote riphost)
endif()
add_test(NAME remote.long_day
         COMMAND ${CMAKE_CURRENT_LIST_DIR}/long_day ${CMAKE_BINARY_DIR} ${CMAKE_SOURCE_DIR})
set_tests_properties(remote.long_day PROPERTIES TIMEOUT 300 COST 100)  # begins first
