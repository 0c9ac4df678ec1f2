target_sources(test_graphics PRIVATE ${CMAKE_SOURCE_DIR}/tests/interp/fixture.cpp)
