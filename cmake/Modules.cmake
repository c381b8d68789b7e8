# The program finds its modules beside itself, in the build tree as when installed:
#   ostrel/ostrel                    the program
#   ostrel/<kind>/<name>.so          its modules
set(OSTREL_PROGRAM_DIR ${CMAKE_BINARY_DIR}/ostrel)

# ostrel_module(<kind> <name> SOURCES <files…> [LIBRARIES <targets…>] [DIRECTORY <dir>])
#
# A plug-in module: kind is FileFilters, DeviceDrivers, ConversionFilters or
# CompressionFilters, name is its file's stem. DIRECTORY puts it below another
# folder than the program's (the tests' own modules). The program's modules of a kind
# are in the global property OSTREL_<kind>, for the tests and benchmarks of all of them.
# A driver's description and notes, <name>.inf, .txt or .pdf, are put beside it.
function(ostrel_module kind name)
  cmake_parse_arguments(MODULE "" "DIRECTORY" "SOURCES;LIBRARIES" ${ARGN})
  add_library(${name} MODULE ${MODULE_SOURCES} $<TARGET_OBJECTS:ostrel_stamp>)
  if(NOT MODULE_DIRECTORY)
    set(MODULE_DIRECTORY ${OSTREL_PROGRAM_DIR})
  endif()
  if(MODULE_DIRECTORY STREQUAL "${CMAKE_BINARY_DIR}/ostrel")
    add_dependencies(ostrel ${name})
    set_property(GLOBAL APPEND PROPERTY OSTREL_${kind} ${name})
  endif()
  target_link_libraries(${name} PRIVATE ostrel_common ${MODULE_LIBRARIES})
  set_target_properties(${name} PROPERTIES
    PREFIX "" SUFFIX ".so" AUTOMOC ON
    LIBRARY_OUTPUT_DIRECTORY ${MODULE_DIRECTORY}/${kind})
  set_property(GLOBAL APPEND PROPERTY OSTREL_MODULES ${name})
  file(GLOB texts RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} CONFIGURE_DEPENDS ${name}.inf ${name}.txt ${name}.pdf)
  foreach(text ${texts})
    configure_file(${text} ${MODULE_DIRECTORY}/${kind}/${text} COPYONLY)
  endforeach()
endfunction()

# What an earlier build has left of modules that are no longer made would still be offered to users.
function(ostrel_remove_old_modules)
  get_property(targets GLOBAL PROPERTY OSTREL_MODULES)
  foreach(target ${targets})
    get_target_property(folder ${target} LIBRARY_OUTPUT_DIRECTORY)
    get_target_property(name ${target} OUTPUT_NAME)
    if(NOT name)
      set(name ${target})
    endif()
    list(APPEND modules ${folder}/${name})
  endforeach()
  foreach(program ${OSTREL_PROGRAM_DIR} ${CMAKE_BINARY_DIR}/tests/program)
    file(GLOB files ${program}/*Filters/*.so ${program}/DeviceDrivers/*.so)
    foreach(file ${files})
      cmake_path(REMOVE_EXTENSION file LAST_ONLY OUTPUT_VARIABLE module)
      if(NOT module IN_LIST modules)
        file(REMOVE ${file} ${module}.inf ${module}.txt ${module}.pdf)
      endif()
    endforeach()
  endforeach()
endfunction()
