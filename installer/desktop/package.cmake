# Runs before the package is put together.

# What Debian asks of every package.
set(documents "${CPACK_TEMPORARY_DIRECTORY}/usr/share/doc/${CPACK_PACKAGE_NAME}")
file(COPY "${CMAKE_CURRENT_LIST_DIR}/copyright" DESTINATION "${documents}")
string(TIMESTAMP now "%a, %d %b %Y %H:%M:%S +0000" UTC)
file(WRITE "${documents}/changelog" "${CPACK_PACKAGE_NAME} (${CPACK_PACKAGE_VERSION}) unstable; urgency=medium

  * Version ${CPACK_PACKAGE_VERSION}.

 -- ${CPACK_PACKAGE_CONTACT}  ${now}
")
execute_process(COMMAND gzip -9nf "${documents}/changelog" "${CPACK_TEMPORARY_DIRECTORY}/usr/share/man/man1/tarvex.1"
  COMMAND_ERROR_IS_FATAL ANY)

# The web browser of some desktops, such as Ubuntu, may read nothing else of the system. Links to single files take
# the place of what an older package has there; links to folders wouldn't.
set(program "${CPACK_TEMPORARY_DIRECTORY}/usr/lib/tarvex")
file(GLOB_RECURSE pages RELATIVE "${program}" "${program}/help/*.html" "${program}/help/*.css")
foreach(page IN LISTS pages)
  get_filename_component(folder "${documents}/${page}" DIRECTORY)
  file(MAKE_DIRECTORY "${folder}")
  file(RENAME "${program}/${page}" "${documents}/${page}")
  file(RELATIVE_PATH target "${program}/${page}/.." "${documents}/${page}")
  file(CREATE_LINK "${target}" "${program}/${page}" SYMBOLIC)
endforeach()

# Everybody may look into its folders, however strict its builder's own are.
file(CHMOD_RECURSE "${CPACK_TEMPORARY_DIRECTORY}/usr" DIRECTORY_PERMISSIONS
  OWNER_READ OWNER_WRITE OWNER_EXECUTE GROUP_READ GROUP_EXECUTE WORLD_READ WORLD_EXECUTE)
