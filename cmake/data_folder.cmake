# The one data folder of a build, build/PRESET/dv: every file below resources/dv, the fonts and the
# plug-ins. No program runs in it; each takes a copy. The target data_folder lays it out.
set(DATA_FOLDER ${CMAKE_BINARY_DIR}/dv)
add_custom_target(data_folder ALL)

# Makes the data folder wait for files that commands of the calling folder's CMakeLists.txt write.
function(data_folder_needs name)
  add_custom_target(data_folder_${name} DEPENDS ${ARGN})
  add_dependencies(data_folder data_folder_${name})
endfunction()

# Copies a file, which may be a target's, to a place in the data folder.
function(data_folder_file name source place)
  add_custom_command(OUTPUT ${DATA_FOLDER}/${place}
                     COMMAND ${CMAKE_COMMAND} -E copy ${source} ${DATA_FOLDER}/${place}
                     DEPENDS ${source} VERBATIM)
  data_folder_needs(${name} ${DATA_FOLDER}/${place})
endfunction()

set(delivered ${CMAKE_SOURCE_DIR}/resources/dv)
file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${delivered} ${delivered}/*)
# What has left resources/dv leaves the data folder.
foreach(file IN LISTS DELIVERED_FILES)
  if(NOT file IN_LIST files)
    file(REMOVE ${DATA_FOLDER}/${file})
  endif()
endforeach()
set(DELIVERED_FILES "${files}" CACHE INTERNAL "")
set(copies)
foreach(file IN LISTS files)
  add_custom_command(OUTPUT ${DATA_FOLDER}/${file}
                     COMMAND ${CMAKE_COMMAND} -E copy ${delivered}/${file} ${DATA_FOLDER}/${file}
                     DEPENDS ${delivered}/${file} VERBATIM)
  list(APPEND copies ${DATA_FOLDER}/${file})
endforeach()
data_folder_needs(resources ${copies})

add_custom_command(OUTPUT ${DATA_FOLDER}/fonts/ZapfDingbats
                   COMMAND ${CMAKE_SOURCE_DIR}/tools/make_fonts ${DATA_FOLDER}/fonts
                   DEPENDS ${CMAKE_SOURCE_DIR}/tools/make_fonts VERBATIM)
data_folder_needs(fonts ${DATA_FOLDER}/fonts/ZapfDingbats)
