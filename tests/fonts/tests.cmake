find_package(Freetype REQUIRED)
target_link_libraries(test_fonts PRIVATE Freetype::Freetype)

add_test(NAME fonts.real_jobs
         COMMAND ${CMAKE_CURRENT_LIST_DIR}/real_jobs $<TARGET_FILE:runjob>)
set_tests_properties(fonts.real_jobs PROPERTIES TIMEOUT 300)
tests_need(fonts runjob)
