# What `cmake --install` lays down: the libraries, their headers and schema files, and the package
# that find_package(zyr) reads.

include(CMakePackageConfigHelpers)
set(ZYR_INSTALLED_PACKAGE ${CMAKE_INSTALL_LIBDIR}/cmake/zyr)
set(ZYR_INSTALLED_SCHEMAS ${CMAKE_INSTALL_DATADIR}/zyr/proto)

# The first thing that an installation does.
install(SCRIPT ${PROJECT_BINARY_DIR}/check_build.cmake)

function(zyr_install_library name)
  install(TARGETS ${name} EXPORT zyr LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
  set_property(GLOBAL APPEND PROPERTY ZYR_LIBRARIES ${name})
endfunction()

function(zyr_install_schema schema)
  cmake_path(GET schema PARENT_PATH folder)
  string(REGEX REPLACE "\\.proto$" ".pb.h" header ${schema})
  install(FILES ${ZYR_GENERATED}/${header} DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/${folder})
  # It lies in one of the roots.
  list(TRANSFORM ZYR_SCHEMA_ROOTS APPEND /${schema} OUTPUT_VARIABLE files)
  install(FILES ${files} DESTINATION ${ZYR_INSTALLED_SCHEMAS}/${folder} OPTIONAL)
endfunction()

# Removes libraries that are gone: they would still load, and bring their schema files a second time.
# The platform may have put others beside them, so each configuration notes which ones it builds.
function(zyr_remove_leftovers libraries)
  set(list ${PROJECT_BINARY_DIR}/libraries.list)
  set(leftovers)
  if(EXISTS ${list})
    file(STRINGS ${list} leftovers)
  endif()
  set(files)
  foreach(library IN LISTS libraries)
    get_target_property(name ${library} OUTPUT_NAME)
    if(NOT name)
      set(name ${library})
    endif()
    list(APPEND files ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/lib${name}.so)
  endforeach()
  list(REMOVE_ITEM leftovers ${files})
  if(leftovers)
    file(REMOVE ${leftovers})
  endif()
  list(JOIN files "\n" files)
  file(WRITE ${list} "${files}\n")
endfunction()

# Lets an installation take from the sources only what all libraries were built from. A build notes that
# before anything else, since files may be edited while it runs, and confirms it at its end.
function(zyr_check_installation libraries)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/generators/[^.]*
    ${PROJECT_SOURCE_DIR}/rpc/*.h ${ZYR_PLATFORM}/*.h ${PROJECT_BINARY_DIR}/platform/*.h)
  list(APPEND sources ${ZYR_WRITTEN_SCHEMA_FILES})
  set(noted ${PROJECT_BINARY_DIR}/libraries.sources)
  set(built ${PROJECT_BINARY_DIR}/libraries.built)
  set(check ${PROJECT_BINARY_DIR}/check_build.cmake)
  configure_file(cmake/check_build.cmake.in ${check} @ONLY)

  add_custom_command(OUTPUT ${noted}
    COMMAND ${CMAKE_COMMAND} -E rm -f ${built}
    COMMAND ${CMAKE_COMMAND} -DNOTE=${noted} -P ${check}
    DEPENDS ${sources} ${check}
    VERBATIM)
  add_custom_target(zyr_sources DEPENDS ${noted})
  foreach(target IN LISTS libraries ITEMS zyr_store_schemas)
    add_dependencies(${target} zyr_sources)
  endforeach()

  add_custom_command(OUTPUT ${built}
    COMMAND ${CMAKE_COMMAND} -E copy ${noted} ${built}
    DEPENDS ${libraries} ${noted}
    VERBATIM)
  add_custom_target(zyr_libraries ALL DEPENDS ${built})
endfunction()

function(zyr_install_package)
  get_property(libraries GLOBAL PROPERTY ZYR_LIBRARIES)
  zyr_remove_leftovers("${libraries}")
  zyr_check_installation("${libraries}")

  install(FILES proto/README.md DESTINATION ${ZYR_INSTALLED_SCHEMAS} OPTIONAL)
  install(EXPORT zyr NAMESPACE zyr:: FILE zyr-targets.cmake DESTINATION ${ZYR_INSTALLED_PACKAGE})
  configure_package_config_file(cmake/zyr-config.cmake.in ${PROJECT_BINARY_DIR}/zyr-config.cmake
    INSTALL_DESTINATION ${ZYR_INSTALLED_PACKAGE}
    PATH_VARS ZYR_INSTALLED_SCHEMAS)
  write_basic_package_version_file(${PROJECT_BINARY_DIR}/zyr-config-version.cmake
    COMPATIBILITY SameMajorVersion)
  install(FILES ${PROJECT_BINARY_DIR}/zyr-config.cmake ${PROJECT_BINARY_DIR}/zyr-config-version.cmake
    DESTINATION ${ZYR_INSTALLED_PACKAGE})
endfunction()
