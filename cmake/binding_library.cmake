# A library of typed clients and servers for the services that its schema files declare.
#
#   zyr_binding_library(marrowdb_rpc
#     torvix/zyr/marrowdb/marrowdb.proto)
#
# It links the library of the schema file, which brings those of its imports. What it loads are only the
# ones with the requests and responses.
function(zyr_binding_library name)
  zyr_generated_library(${name} .rpc.cc ${ARGN})
  target_link_libraries(${name} PUBLIC zyr::platform)

  foreach(schema IN LISTS ARGN)
    zyr_schema_target(${schema} messages)
    target_link_libraries(${name} PUBLIC ${messages})
    string(REGEX REPLACE "\\.proto$" ".rpc.h" header ${schema})
    cmake_path(GET schema PARENT_PATH folder)
    install(FILES ${ZYR_GENERATED}/${header} DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/${folder})
  endforeach()
  zyr_install_library(${name})
endfunction()
