foreach(case pnmtops tiff2ps jpeg cairo_scene pdftops dvips)
  add_test(NAME images.real_files.${case}
           COMMAND ${CMAKE_CURRENT_LIST_DIR}/real_files $<TARGET_FILE:runjob> ${case})
  set_tests_properties(images.real_files.${case} PROPERTIES TIMEOUT 300)
endforeach()
tests_need(images runjob)
