foreach(check rulings tones thresholds few_levels kept_screens grains)
  add_test(NAME halftone.plates.${check}
           COMMAND ${CMAKE_CURRENT_LIST_DIR}/plates.py $<TARGET_FILE:runjob> ${check})
  set_tests_properties(halftone.plates.${check} PROPERTIES TIMEOUT 300)
endforeach()
tests_need(halftone runjob)
