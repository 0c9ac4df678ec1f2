foreach(case cairo_scene pdftops from_pdf spot_inks gnuplot)
  add_test(NAME patterns.real_files.${case}
           COMMAND ${CMAKE_CURRENT_LIST_DIR}/real_files $<TARGET_FILE:runjob> ${case})
  set_tests_properties(patterns.real_files.${case} PROPERTIES TIMEOUT 300)
endforeach()
tests_need(patterns runjob)
