# The host and the judges, which the fuzz targets and the bench use too.
file(GLOB trapper_support CONFIGURE_DEPENDS ${CMAKE_CURRENT_LIST_DIR}/support/*.cc)
find_package(Freetype REQUIRED)
find_path(CLIPPER_HEADERS polyclipping/clipper.hpp REQUIRED)
find_library(CLIPPER polyclipping REQUIRED)
add_library(trapper_testing STATIC ${trapper_support})
target_link_libraries(trapper_testing PUBLIC trapper_parts Freetype::Freetype ${CLIPPER})

target_link_libraries(test_trapper PRIVATE trapper_testing)
add_dependencies(test_trapper trapper runjob)
