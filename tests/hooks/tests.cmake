set(shapes graphics/drawings graphics/forms graphics/strokes pagedev/imposition pagedev/plates)
set(pictures images/sheet patterns/mixed patterns/tiles colour/managed)
set(text fonts/text_pages fonts/cid_fonts)
foreach(group shapes pictures text)
  add_test(NAME hooks.unchanged.${group}
           COMMAND ${CMAKE_CURRENT_LIST_DIR}/unchanged $<TARGET_FILE:runjob> ${${group}})
  set_tests_properties(hooks.unchanged.${group} PROPERTIES TIMEOUT 300)
endforeach()
foreach(case scene groff dvips cairo_page gnuplot pnmtops preflight previews)
  add_test(NAME hooks.exported.${case}
           COMMAND ${CMAKE_CURRENT_LIST_DIR}/exported $<TARGET_FILE:runjob> ${case})
  set_tests_properties(hooks.exported.${case} PROPERTIES TIMEOUT 300)
endforeach()
tests_need(hooks runjob)
