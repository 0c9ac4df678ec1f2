foreach(case level2sep level1sep)
  add_test(NAME separation.real_files.${case}
           COMMAND ${CMAKE_CURRENT_LIST_DIR}/real_files $<TARGET_FILE:runjob> ${case})
  set_tests_properties(separation.real_files.${case} PROPERTIES TIMEOUT 300)
endforeach()
foreach(case groff dvips cairo_page pnmtops blends managed screens patterns shadings imposed spaces
             black trapped stepped axes placed left_out pictures random_plates
             cards tables covered finer advertisements mixed_spots around_pictures)
  add_test(NAME separation.recombined.${case}
           COMMAND ${CMAKE_CURRENT_LIST_DIR}/recombined $<TARGET_FILE:runjob> ${case})
  set_tests_properties(separation.recombined.${case} PROPERTIES TIMEOUT 300)
endforeach()
tests_need(separation runjob)
