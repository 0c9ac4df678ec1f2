target_link_libraries(test_gui PRIVATE gui_driver made_up_values)

add_test(NAME gui.desktop COMMAND ${CMAKE_CURRENT_LIST_DIR}/desktop.sh ${CMAKE_BINARY_DIR})
# GTK and X keep much until the end; the tests off the screen look for leaks.
set_tests_properties(gui.desktop PROPERTIES TIMEOUT 300 ENVIRONMENT ASAN_OPTIONS=detect_leaks=0)
tests_need(gui showdialog)
