# What the fonts need of other people's data, taken from Debian's packages.
set(glyph_list ${CMAKE_BINARY_DIR}/generated/fonts/glyph_list.inc)
add_custom_command(OUTPUT ${glyph_list} ${DATA_FOLDER}/Licences/GlyphList
                   COMMAND ${CMAKE_SOURCE_DIR}/tools/make_glyph_list ${glyph_list}
                           ${DATA_FOLDER}/Licences/GlyphList
                   DEPENDS ${CMAKE_SOURCE_DIR}/tools/make_glyph_list VERBATIM)
target_sources(rip_core PRIVATE ${glyph_list})
set_source_files_properties(${CMAKE_SOURCE_DIR}/core/fonts/truetype/glyph_list.cpp
                            PROPERTIES INCLUDE_DIRECTORIES ${CMAKE_BINARY_DIR}/generated/fonts)

set(cmaps_made ${CMAKE_BINARY_DIR}/generated/fonts/cmaps_made)
add_custom_command(OUTPUT ${cmaps_made} ${DATA_FOLDER}/CMap/UniJIS-UTF16-H
                   COMMAND ${CMAKE_SOURCE_DIR}/tools/make_cmaps ${DATA_FOLDER}/CMap
                   COMMAND ${CMAKE_COMMAND} -E touch ${cmaps_made}
                   DEPENDS ${CMAKE_SOURCE_DIR}/tools/make_cmaps VERBATIM)
data_folder_needs(cmaps ${cmaps_made})
