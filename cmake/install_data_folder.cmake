# Installs DATA_FOLDER as bin/DV. What belongs to the version of the program is always replaced. All
# else is the shop's once it has changed it, such as a font of its own under a usual name, and stays
# when a newer version is installed. The list `Delivered` tells which: it has the digests of what
# was installed, as sha256sum writes them. Older versions left none: all that differs stays.
cmake_minimum_required(VERSION 3.25)
set(dv "$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}/bin/DV")
set(programs "^(ProcSet|Devices|Inputs|Extensions|Crdgen|Config/Factory Settings)/")
file(INSTALL "${DATA_FOLDER}/" DESTINATION "${CMAKE_INSTALL_PREFIX}/bin/DV"
     FILES_MATCHING REGEX "^$")  # the folders alone

set(delivered)
if(EXISTS "${dv}/Delivered")
  file(STRINGS "${dv}/Delivered" delivered)
endif()
set(list)
file(GLOB_RECURSE files RELATIVE "${DATA_FOLDER}" "${DATA_FOLDER}/*")
foreach(file IN LISTS files)
  file(SHA256 "${DATA_FOLDER}/${file}" new)
  string(APPEND list "${new}  ${file}\n")
  if(EXISTS "${dv}/${file}")
    file(SHA256 "${dv}/${file}" old)
    if(old STREQUAL new
       OR NOT (file MATCHES "${programs}" OR "${old}  ${file}" IN_LIST delivered))
      continue()
    endif()
  endif()
  message(STATUS "Installing: ${dv}/${file}")
  # Half a file, left by an installation that was broken off, would count as the shop's.
  file(COPY_FILE "${DATA_FOLDER}/${file}" "${dv}/Delivered.new")
  file(CHMOD "${dv}/Delivered.new" PERMISSIONS OWNER_READ OWNER_WRITE GROUP_READ WORLD_READ)
  file(RENAME "${dv}/Delivered.new" "${dv}/${file}")
endforeach()
file(WRITE "${dv}/Delivered" "${list}")
