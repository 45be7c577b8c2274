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

function(zyr_install_package)
  get_property(libraries GLOBAL PROPERTY ZYR_LIBRARIES)

  # A library that is gone would still load, and bring its schema files a second time.
  set(folder ${CMAKE_LIBRARY_OUTPUT_DIRECTORY})
  file(GLOB leftovers ${folder}/*_msgs.so ${folder}/*_rpc.so)
  foreach(library IN LISTS libraries)
    get_target_property(name ${library} OUTPUT_NAME)
    if(NOT name)
      set(name ${library})
    endif()
    list(REMOVE_ITEM leftovers ${folder}/lib${name}.so)
  endforeach()
  if(leftovers)
    file(REMOVE ${leftovers})
  endif()

  # Tells when all libraries were built. What was added since isn't, so each configuration starts anew.
  set(generated ${PROJECT_BINARY_DIR}/zyr_code.generated)
  set(built ${PROJECT_BINARY_DIR}/libraries.built)
  file(REMOVE ${built})
  add_custom_command(OUTPUT ${built}
    COMMAND ${CMAKE_COMMAND} -E touch ${built}
    DEPENDS ${libraries} ${PROJECT_BINARY_DIR}/zyr_code.done)
  add_custom_target(zyr_libraries ALL DEPENDS ${built})
  configure_file(cmake/check_build.cmake.in check_build.cmake @ONLY)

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
