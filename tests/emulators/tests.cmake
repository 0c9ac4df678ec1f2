add_test(NAME emulators.printed_files
         COMMAND ${CMAKE_CURRENT_LIST_DIR}/printed_files.py $<TARGET_FILE:runjob>)
set_tests_properties(emulators.printed_files PROPERTIES TIMEOUT 600)
tests_need(emulators runjob)
