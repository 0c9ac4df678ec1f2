# The programs, with their Messages beside them, and their installation: PREFIX/bin gets all that
# they need. Nothing that is installed is ever changed by a program, but for the mapping of names.
set(messages ${CMAKE_SOURCE_DIR}/resources/Messages)
add_custom_target(messages
                  COMMAND ${CMAKE_COMMAND} -E copy_directory ${messages}
                          ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/Messages)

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
endif()

install(DIRECTORY ${messages} DESTINATION bin)
install(DIRECTORY ${DATA_FOLDER}/ DESTINATION bin/DV PATTERN "FILEMAP.*" EXCLUDE)
install(CODE "
  foreach(map FILEMAP.DAT FILEMAP.PS)
    if(NOT EXISTS \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/bin/DV/\${map}\")
      file(INSTALL \"${DATA_FOLDER}/\${map}\" DESTINATION \"\${CMAKE_INSTALL_PREFIX}/bin/DV\")
    endif()
  endforeach()")
