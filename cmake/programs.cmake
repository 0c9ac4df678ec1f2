# The programs, with their Messages beside them, and their installation: PREFIX/bin gets all that
# they need. Nothing that is installed is ever changed by a program, but for the mapping of names.
set(CMAKE_INSTALL_DEFAULT_COMPONENT_NAME rip)  # without the tools
set(messages ${CMAKE_SOURCE_DIR}/resources/Messages)
add_custom_target(messages
                  COMMAND ${CMAKE_COMMAND} -E copy_directory ${messages}
                          ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/Messages)

# The language for tests is made anew when a window changes.
set(inverted ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/Messages/Message/INV)
file(GLOB_RECURSE worded ${CMAKE_SOURCE_DIR}/app/*.cpp ${CMAKE_SOURCE_DIR}/resources/dialogs/*.dialog)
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
install(DIRECTORY ${DATA_FOLDER}/ DESTINATION bin/DV PATTERN "FILEMAP.*" EXCLUDE)
install(CODE "
  foreach(map FILEMAP.DAT FILEMAP.PS)
    if(NOT EXISTS \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/bin/DV/\${map}\")
      file(INSTALL \"${DATA_FOLDER}/\${map}\" DESTINATION \"\${CMAKE_INSTALL_PREFIX}/bin/DV\")
    endif()
  endforeach()")
set(CMAKE_INSTALL_DEFAULT_COMPONENT_NAME Unspecified)
