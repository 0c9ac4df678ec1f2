target_sources(test_pagedev PRIVATE ${CMAKE_SOURCE_DIR}/tests/interp/fixture.cpp)
