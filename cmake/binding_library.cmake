# A library of typed clients and servers for the services that its schema files declare.
#
#   zyr_binding_library(marrowdb_rpc
#     torvix/zyr/marrowdb/marrowdb.proto)
#
# It links the libraries that hold the requests and responses, and no other.
function(zyr_binding_library name)
  set(sources)
  foreach(schema IN LISTS ARGN)
    zyr_generate(${schema} .rpc service_bindings sources)
  endforeach()
  add_library(${name} SHARED ${sources})
  add_library(zyr::${name} ALIAS ${name})
  target_compile_options(${name} PRIVATE ${ZYR_GENERATED_OPTIONS})
  target_link_libraries(${name} PUBLIC zyr::platform PRIVATE $<BUILD_INTERFACE:zyr_shared>)

  foreach(schema IN LISTS ARGN)
    zyr_message_schemas(${schema} messages)
    foreach(message_schema IN LISTS messages)
      zyr_schema_target(${message_schema} target)
      target_link_libraries(${name} PUBLIC ${target})
    endforeach()
    string(REGEX REPLACE "\\.proto$" ".rpc.h" header ${schema})
    cmake_path(GET schema PARENT_PATH folder)
    install(FILES ${ZYR_GENERATED}/${header} DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/${folder})
  endforeach()
  zyr_install_library(${name})
endfunction()

# The schema files that declare the requests and responses of the services in `schema`: the file
# itself or some of its imports.
function(zyr_message_schemas schema result)
  # A long method goes on in a second line, which starts with "returns".
  zyr_schema_lines(${schema} "^ *(rpc|returns) " methods)
  string(REGEX MATCHALL "[A-Za-z0-9_]+[)]" messages "${methods}")
  string(REPLACE ")" "" messages "${messages}")
  list(REMOVE_DUPLICATES messages)
  list(JOIN messages "|" messages)

  set(declaring)
  zyr_imports(${schema} imports)
  foreach(candidate IN LISTS schema imports)
    zyr_schema_lines(${candidate} "^message (${messages}) " found)
    if(found)
      list(APPEND declaring ${candidate})
    endif()
  endforeach()
  set(${result} ${declaring} PARENT_SCOPE)
endfunction()
