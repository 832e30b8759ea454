# Runs with the installation, when its folder is known: the entry in the menu, and what desktops remember of such files.

set(share "$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}/share")

# Packages install into a folder that isn't the real one. There the program is on the search path, and the package
# manager renews what desktops remember.
if(DEFINED ENV{DESTDIR})
  set(TARVEX_COMMAND tarvex)
else()
  get_filename_component(TARVEX_COMMAND "${CMAKE_INSTALL_PREFIX}/bin/tarvex" ABSOLUTE)
  string(REPLACE "%" "%%" TARVEX_COMMAND "${TARVEX_COMMAND}")
  # Once for the quotes, and once for the file.
  string(REGEX REPLACE "([\"`$\\\\])" "\\\\\\1" TARVEX_COMMAND "${TARVEX_COMMAND}")
  string(REPLACE "\\" "\\\\" TARVEX_COMMAND "\"${TARVEX_COMMAND}\"")
  # Desktops look for a program under its name as written here, with "%%", but hand "%" to env.
  if(TARVEX_COMMAND MATCHES "%")
    string(PREPEND TARVEX_COMMAND "env ")
  endif()
endif()
configure_file(${TARVEX_DESKTOP_FOLDER}/tarvex.desktop.in "${share}/applications/tarvex.desktop" @ONLY)
list(APPEND CMAKE_INSTALL_MANIFEST_FILES "${CMAKE_INSTALL_PREFIX}/share/applications/tarvex.desktop")

if(NOT DEFINED ENV{DESTDIR})
  file(TOUCH "${share}/icons/hicolor")  # or desktops trust what they remember of the icons
  foreach(command "update-mime-database;${share}/mime" "update-desktop-database;${share}/applications")
    execute_process(COMMAND ${command} OUTPUT_QUIET ERROR_QUIET)
  endforeach()
endif()
