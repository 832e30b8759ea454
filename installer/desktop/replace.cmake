# Runs when all files of the new version are there.

set(manifest)
foreach(file IN LISTS CMAKE_INSTALL_MANIFEST_FILES)
  string(REPLACE "/lib/tarvex.new/" "/lib/tarvex/" place "${file}")
  if(NOT place STREQUAL file)
    get_filename_component(folder "$ENV{DESTDIR}${place}" DIRECTORY)
    file(MAKE_DIRECTORY "${folder}")
    file(RENAME "$ENV{DESTDIR}${file}" "$ENV{DESTDIR}${place}")
  endif()
  list(APPEND manifest "${place}")
endforeach()
set(CMAKE_INSTALL_MANIFEST_FILES "${manifest}")
file(REMOVE_RECURSE "$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}/lib/tarvex.new")
