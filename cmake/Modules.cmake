# How the program's modules are put together.

# Exports only what the version script lists, so that every module keeps its own kernel state.
function(tarvex_exports target script)
  target_link_options(${target} PRIVATE -Wl,--version-script=${script})
  set_property(TARGET ${target} APPEND PROPERTY LINK_DEPENDS ${script})
endfunction()
