rip_plugin_module(stand_in_instrument ${CMAKE_CURRENT_LIST_DIR}/stand_in_instrument.cc)
target_include_directories(stand_in_instrument PRIVATE ${CMAKE_SOURCE_DIR})
target_link_libraries(test_calmeter PRIVATE calmeter_parts gui_driver)
add_dependencies(test_calmeter calmeter stand_in_instrument)
foreach(case layouts types strips switches failures stopping)
  add_test(NAME calmeter.command_line.${case}
           COMMAND ${CMAKE_CURRENT_LIST_DIR}/command_line ${CMAKE_BINARY_DIR} ${case})
  set_tests_properties(calmeter.command_line.${case} PROPERTIES TIMEOUT 300)
endforeach()
