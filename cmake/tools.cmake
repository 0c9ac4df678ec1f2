# The small programs beside the RIP. All of NAME but main.cpp is also a library NAME_parts, for tests.
# They link only what they call of the layers, which is never the interpreter.
function(rip_tool name)
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tools/${name}/*.cpp)
  list(FILTER sources EXCLUDE REGEX "/main\\.cpp$")
  add_library(${name}_parts STATIC ${sources})
  target_link_libraries(${name}_parts PUBLIC ${ARGN})
  if(TARGET rip_gui)
    add_executable(${name} tools/${name}/main.cpp)
    target_link_libraries(${name} PRIVATE ${name}_parts rip_gui)
    install(TARGETS ${name} RUNTIME DESTINATION bin)
  endif()
endfunction()

rip_tool(calmeter rip_calibration)
rip_tool(pluginstaller rip_framework)

configure_file(resources/calmeter.d/cmmeas ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/calmeter.d/cmmeas COPYONLY)
install(FILES resources/calmeter.d/cmmeas DESTINATION bin/calmeter.d)
