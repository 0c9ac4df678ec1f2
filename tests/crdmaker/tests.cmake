target_link_libraries(test_crdmaker PRIVATE crdmaker_parts GTest::gmock)
add_dependencies(test_crdmaker runjob ripserver messages)
