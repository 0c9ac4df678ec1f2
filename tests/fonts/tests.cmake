target_sources(test_fonts PRIVATE ${CMAKE_SOURCE_DIR}/tests/interp/fixture.cpp)
