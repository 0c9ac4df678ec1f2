target_sources(test_devices PRIVATE ${CMAKE_SOURCE_DIR}/tests/interp/fixture.cpp)
