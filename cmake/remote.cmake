# rip_remote is the CORBA server. Only the programs that serve clients link it, and its own tests; the
# shell knows no more than remote/hooks.
find_program(OMNIIDL omniidl REQUIRED)
find_path(OMNIORB_IDL Naming.idl PATHS /usr/share/idl/omniORB REQUIRED)
find_path(OMNIORB_INCLUDE omniORB4/CORBA.h REQUIRED)

# A library of the stubs and skeletons of IDL files. They only copy arguments, and are long: nothing is
# spent on optimising or checking them.
function(idl_library name)
  set(folder ${CMAKE_BINARY_DIR}/generated/${name})
  file(MAKE_DIRECTORY ${folder})
  set(sources)
  foreach(idl ${ARGN})
    get_filename_component(stem ${idl} NAME_WE)
    add_custom_command(OUTPUT ${folder}/${stem}.hh ${folder}/${stem}SK.cc
                       COMMAND ${OMNIIDL} -bcxx -I${OMNIORB_IDL} -I${OMNIORB_IDL}/COS -C${folder} ${idl}
                       DEPENDS ${ARGN} VERBATIM)
    list(APPEND sources ${folder}/${stem}SK.cc)
  endforeach()
  add_library(${name} STATIC ${sources})
  target_compile_options(${name} PRIVATE -O0 -g0 -w -fno-sanitize=all)
  target_include_directories(${name} SYSTEM PUBLIC ${folder} ${OMNIORB_INCLUDE}/omniORB4
                             ${OMNIORB_INCLUDE}/COS)
  # Of the standard services two small ones are needed, and the shared library has them all.
  target_link_libraries(${name} PUBLIC libCOS4.a omniDynamic4 omniORB4 omnithread)
endfunction()

file(GLOB idl_files CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/remote/idl/*.idl)
idl_library(rip_idl ${idl_files})
rip_layer(rip_remote FOLDERS remote/system remote/host remote/notify remote/bridge remote/server
          NEEDS rip_remote_hooks rip_idl)
