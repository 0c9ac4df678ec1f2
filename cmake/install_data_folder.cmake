# Installs DATA_FOLDER as bin/DV. What belongs to the version of the program is always replaced. All
# else is the shop's once it has changed it, such as a font of its own under a usual name, and stays
# when a newer version is installed. The list `Delivered` tells which: it has the digests of what
# was installed of it, as sha256sum writes them. Older versions left none: all that differs stays.
cmake_minimum_required(VERSION 3.25)
set(target "${CMAKE_INSTALL_PREFIX}/bin/DV")
set(dv "$ENV{DESTDIR}${target}")
set(programs "^(ProcSet|Devices|Inputs|Extensions|Crdgen|Config/Factory Settings)/")
file(INSTALL "${DATA_FOLDER}/" DESTINATION "${target}" FILES_MATCHING REGEX "^$")  # folders alone

set(delivered)
if(EXISTS "${dv}/Delivered")
  file(STRINGS "${dv}/Delivered" delivered)
endif()
set(list)
set(outdated)
file(GLOB_RECURSE files RELATIVE "${DATA_FOLDER}" "${DATA_FOLDER}/*")
foreach(file IN LISTS files)
  cmake_path(GET file PARENT_PATH folder)
  if(file MATCHES "${programs}")
    file(INSTALL "${DATA_FOLDER}/${file}" DESTINATION "${target}/${folder}")
    continue()
  endif()
  file(REMOVE "${dv}/${folder}/.new")  # of an installation that was broken off
  file(SHA256 "${DATA_FOLDER}/${file}" new)
  if(NOT file STREQUAL "FILEMAP.DAT")  # the program goes on writing it
    string(APPEND list "${new}  ${file}\n")
  endif()
  if(EXISTS "${dv}/${file}")
    file(SHA256 "${dv}/${file}" old)
    if(old STREQUAL new OR NOT "${old}  ${file}" IN_LIST delivered)
      continue()
    endif()
  endif()
  list(APPEND outdated "${file}")
endforeach()

# Until all are replaced, files of both versions are known as delivered: the installation may be
# broken off. Half a file would count as the shop's, so each is put in its place when it is whole.
file(WRITE "${dv}/Delivered.new" "${list}")
if(outdated)
  file(APPEND "${dv}/Delivered" "\n${list}")
endif()
foreach(file IN LISTS outdated)
  message(STATUS "Installing: ${dv}/${file}")
  cmake_path(GET file PARENT_PATH folder)
  set(new "${dv}/${folder}/.new")  # the folder may be a link to another disk
  file(COPY_FILE "${DATA_FOLDER}/${file}" "${new}" RESULT failure)
  if(failure)
    file(REMOVE "${new}")
    message(FATAL_ERROR "${dv}/${file}: ${failure}")
  endif()
  file(CHMOD "${new}" PERMISSIONS OWNER_READ OWNER_WRITE GROUP_READ WORLD_READ)
  file(RENAME "${new}" "${dv}/${file}")
endforeach()
file(RENAME "${dv}/Delivered.new" "${dv}/Delivered")
