target_link_libraries(test_host PRIVATE plugin_support)

rip_plugin_module(sample_plugin ${CMAKE_CURRENT_LIST_DIR}/sample_plugin.cc)
target_link_libraries(sample_plugin PRIVATE plugin_support)
rip_plugin_module(sample_device ${CMAKE_CURRENT_LIST_DIR}/sample_device.cc)
target_link_libraries(sample_device PRIVATE plugin_support)
add_dependencies(test_host tiffout sample_device sample_plugin)
