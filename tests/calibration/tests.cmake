add_dependencies(test_calibration runjob messages)
target_link_libraries(test_calibration PRIVATE GTest::gmock)
