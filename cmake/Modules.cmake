# How the program's modules are put together.

# Exports only what the version script lists, and binds the module to its own symbols, so that every module keeps its
# own kernel state.
function(tarvex_exports target script)
  target_link_options(${target} PRIVATE -Wl,-Bsymbolic -Wl,--version-script=${script})
  set_property(TARGET ${target} APPEND PROPERTY LINK_DEPENDS ${script})
  set_target_properties(${target} PROPERTIES PREFIX "")
endfunction()

function(tarvex_compile_resources container)
  set(sources ${ARGN})
  list(TRANSFORM sources PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/ REGEX "^[^/]")
  add_custom_command(OUTPUT ${container}
    COMMAND tarvexrc --version ${PROJECT_VERSION} --folder ${CMAKE_SOURCE_DIR} --folder ${CMAKE_CURRENT_BINARY_DIR}
      --depfile ${container}.d --output ${container} ${sources}
    DEPENDS tarvexrc ${sources} DEPFILE ${container}.d VERBATIM)
endfunction()

# Compiles resource sources and adds them to the finished module. Modules that build the kernel in, and so have it
# among their libraries, carry its resources, too.
function(tarvex_resources target)
  set(container ${CMAKE_CURRENT_BINARY_DIR}/${target}.resources)
  set(sources ${ARGN})
  get_target_property(libraries ${target} LINK_LIBRARIES)
  if("kernel" IN_LIST libraries)
    get_property(kernel_resources GLOBAL PROPERTY KERNEL_RESOURCES)
    list(APPEND sources ${kernel_resources})
  endif()
  if(NOT sources)
    return()
  endif()
  tarvex_compile_resources(${container} ${sources})
  target_sources(${target} PRIVATE ${container})
  set_property(TARGET ${target} APPEND PROPERTY LINK_DEPENDS ${container})
  add_custom_command(TARGET ${target} POST_BUILD
    COMMAND ${CMAKE_OBJCOPY} --add-section .resources=${container} $<TARGET_FILE:${target}>
    # objcopy aligns only sections that are there already.
    COMMAND ${CMAKE_OBJCOPY} --set-section-alignment .resources=16 $<TARGET_FILE:${target}> VERBATIM)
endfunction()

# The language module that lies beside a module and has its name.
function(tarvex_language_module target)
  set(container ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/${target}.LNG)
  tarvex_compile_resources(${container} ${ARGN})
  add_custom_target(${target}_language ALL DEPENDS ${container})
endfunction()

# A module's pages of help: they lie beside the program, in the folder of the module's name below "help".
function(tarvex_help target folder)
  set(book ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/help/${target})
  file(GLOB pages CONFIGURE_DEPENDS ${folder}/*)
  add_custom_command(OUTPUT ${book}.stamp
    COMMAND ${CMAKE_COMMAND} -E rm -rf ${book}
    COMMAND ${CMAKE_COMMAND} -E make_directory ${book}
    COMMAND ${CMAKE_COMMAND} -E copy ${pages} ${CMAKE_SOURCE_DIR}/cmake/help.css ${book}
    COMMAND ${CMAKE_COMMAND} -E touch ${book}.stamp
    DEPENDS ${pages} ${CMAKE_SOURCE_DIR}/cmake/help.css VERBATIM)
  add_custom_target(${target}_help ALL DEPENDS ${book}.stamp)
  add_dependencies(${target} ${target}_help)
  set_property(GLOBAL APPEND PROPERTY HELP_BOOKS ${book})
endfunction()

# The plug-in `module` out of `folder`, which holds module.cpp, its resources and its version script. It lies beside the
# program, and the tests find its code as the library `folder`. Further sources are built into the module alone.
function(tarvex_plugin module folder)
  file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cpp)
  list(FILTER sources EXCLUDE REGEX "/module\\.cpp$")
  file(GLOB resources CONFIGURE_DEPENDS ${folder}/*.rsc)
  add_library(${folder} OBJECT ${sources})
  target_link_libraries(${folder} PUBLIC plugin_framework)
  set_target_properties(${folder} PROPERTIES PLUGIN_RESOURCES "${resources}")
  add_library(${module} MODULE ${folder}/module.cpp ${ARGN})
  target_link_libraries(${module} PRIVATE ${folder} plugin_framework kernel)
  tarvex_exports(${module} ${CMAKE_CURRENT_SOURCE_DIR}/${folder}/${module}.map)
  tarvex_resources(${module} ${resources})
  set_property(GLOBAL APPEND PROPERTY PLUGIN_MODULES ${module})
  set_property(GLOBAL APPEND PROPERTY PLUGIN_FOLDERS ${folder})
endfunction()
