foreach(case mono gray rgb cmyk dark_page channels margins tile_files real_pages whole_pages register)
  add_test(NAME flats.sheets.${case}
           COMMAND ${CMAKE_CURRENT_LIST_DIR}/sheets $<TARGET_FILE:runjob> ${case})
  set_tests_properties(flats.sheets.${case} PROPERTIES TIMEOUT 300)
endforeach()
add_dependencies(test_flats runjob ripserver)
target_link_libraries(test_flats PRIVATE GTest::gmock)
