target_sources(test_colour PRIVATE ${CMAKE_SOURCE_DIR}/tests/interp/fixture.cpp
                                   ${CMAKE_SOURCE_DIR}/tests/pagedev/kept_pages.cpp)
