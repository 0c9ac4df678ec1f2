foreach(case level2sep level1sep)
  add_test(NAME separation.real_files.${case}
           COMMAND ${CMAKE_CURRENT_LIST_DIR}/real_files $<TARGET_FILE:runjob> ${case})
  set_tests_properties(separation.real_files.${case} PROPERTIES TIMEOUT 300)
endforeach()
tests_need(separation runjob)
