# What `cmake --install` lays down: the libraries, their headers and schema files, and the package
# that find_package(zyr) reads.

include(CMakePackageConfigHelpers)
set(ZYR_INSTALLED_PACKAGE ${CMAKE_INSTALL_LIBDIR}/cmake/zyr)
set(ZYR_INSTALLED_SCHEMAS ${CMAKE_INSTALL_DATADIR}/zyr/proto)

function(zyr_install_library name)
  install(TARGETS ${name} EXPORT zyr LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
  set_property(GLOBAL APPEND PROPERTY ZYR_LIBRARIES ${name})
endfunction()

function(zyr_install_package)
  install(DIRECTORY ${ZYR_GENERATED}/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}
    FILES_MATCHING PATTERN *.pb.h)
  list(TRANSFORM ZYR_SCHEMA_ROOTS APPEND / OUTPUT_VARIABLE roots)
  install(DIRECTORY ${roots} DESTINATION ${ZYR_INSTALLED_SCHEMAS}
    FILES_MATCHING PATTERN README.md PATTERN [^.]*.proto)
  install(EXPORT zyr NAMESPACE zyr:: FILE zyr-targets.cmake DESTINATION ${ZYR_INSTALLED_PACKAGE})
  configure_package_config_file(cmake/zyr-config.cmake.in ${PROJECT_BINARY_DIR}/zyr-config.cmake
    INSTALL_DESTINATION ${ZYR_INSTALLED_PACKAGE}
    PATH_VARS ZYR_INSTALLED_SCHEMAS)
  write_basic_package_version_file(${PROJECT_BINARY_DIR}/zyr-config-version.cmake
    COMPATIBILITY SameMajorVersion)
  install(FILES ${PROJECT_BINARY_DIR}/zyr-config.cmake ${PROJECT_BINARY_DIR}/zyr-config-version.cmake
    DESTINATION ${ZYR_INSTALLED_PACKAGE})
endfunction()
