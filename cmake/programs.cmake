# The programs, with their Messages beside them, and their installation: PREFIX/bin gets all that
# they need.
set(CMAKE_INSTALL_DEFAULT_COMPONENT_NAME rip)  # without the tools
set(messages ${CMAKE_SOURCE_DIR}/resources/Messages)
add_custom_target(messages
                  COMMAND ${CMAKE_COMMAND} -E copy_directory ${messages}
                          ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/Messages)

# The language for tests is made anew when a window changes.
set(inverted ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/Messages/Message/INV)
file(GLOB_RECURSE worded ${CMAKE_SOURCE_DIR}/app/*.cpp ${CMAKE_SOURCE_DIR}/resources/dialogs/*.dialog
     ${CMAKE_SOURCE_DIR}/resources/boot/*.ps)
add_custom_command(OUTPUT ${inverted}
                   COMMAND ${CMAKE_SOURCE_DIR}/tools/make_inverted_messages ${inverted}
                   DEPENDS ${CMAKE_SOURCE_DIR}/tools/make_inverted_messages ${worded} VERBATIM)
add_custom_target(inverted_messages DEPENDS ${inverted})

function(rip_program name)
  add_executable(${name} ${ARGN} ${CMAKE_SOURCE_DIR}/app/server/with_remote.cpp)
  target_link_libraries(${name} PRIVATE rip_app rip_remote)
  add_dependencies(${name} data_folder messages)
  install(TARGETS ${name} RUNTIME DESTINATION bin)
endfunction()

rip_program(ripserver app/server/main.cpp)
if(TARGET rip_shell_windows)
  rip_program(riphost app/host/main.cpp)
  target_link_libraries(riphost PRIVATE rip_shell_windows)
  add_dependencies(riphost inverted_messages)
  install(FILES ${inverted} DESTINATION bin/Messages/Message OPTIONAL)
endif()

install(DIRECTORY ${messages} DESTINATION bin)
install(CODE "set(DATA_FOLDER \"${DATA_FOLDER}\")")
install(SCRIPT ${CMAKE_SOURCE_DIR}/cmake/install_data_folder.cmake)
set(CMAKE_INSTALL_DEFAULT_COMPONENT_NAME Unspecified)
