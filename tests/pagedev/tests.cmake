target_sources(test_pagedev PRIVATE
  ${CMAKE_SOURCE_DIR}/tests/interp/fixture.cpp ${CMAKE_SOURCE_DIR}/tests/tools/page_buffer_reader.cpp)
