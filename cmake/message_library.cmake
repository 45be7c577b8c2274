# A library of typed records: the classes of its schema files, with the registration of each file.
#
#   zyr_message_library(core_types_msgs
#     torvix/zyr/core_field_options.proto
#     torvix/zyr/core_types.proto)
#
# It links the libraries that hold the schema files that its own ones import. What a derived schema
# file imports is not known before the build: name those libraries with target_link_libraries().
function(zyr_message_library name)
  zyr_generated_library(${name} .pb.cc ${ARGN})
  target_link_libraries(${name} PUBLIC protobuf::libprotobuf)

  foreach(schema IN LISTS ARGN)
    # Importers link a schema file by its name and needn't know its library.
    zyr_schema_target(${schema} target)
    add_library(${target} ALIAS ${name})
    zyr_imports(${schema} imports)
    foreach(import IN LISTS imports)
      if(NOT import IN_LIST ZYR_SCHEMAS)
        message(FATAL_ERROR "${schema} imports ${import}, but there is no such schema file.")
      endif()
      if(NOT import IN_LIST ARGN)
        zyr_schema_target(${import} target)
        target_link_libraries(${name} PUBLIC ${target})
      endif()
    endforeach()
  endforeach()
  zyr_install_library(${name})
endfunction()

# The build's name for a schema file: torvix/zyr/core_types.proto -> schema::torvix.zyr.core_types
function(zyr_schema_target schema result)
  string(REGEX REPLACE "\\.proto$" "" target ${schema})
  string(REPLACE / . target ${target})
  set(${result} schema::${target} PARENT_SCOPE)
endfunction()

# The schema files that `schema` imports. None if the build derives it.
function(zyr_imports schema result)
  set(imports)
  foreach(root IN LISTS ZYR_WRITTEN_SCHEMAS)
    set(file ${root}/${schema})
    if(EXISTS ${file})
      set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${file})
      file(STRINGS ${file} imports REGEX "^ *import[ \"']")
    endif()
  endforeach()
  list(TRANSFORM imports REPLACE "^[^\"']*[\"']([^\"']*).*" "\\1")
  list(FILTER imports EXCLUDE REGEX "^google/protobuf/")
  set(${result} ${imports} PARENT_SCOPE)
endfunction()

# Stops when a schema file belongs to no library. (One that belongs to two stops CMake by itself.)
function(zyr_check_schema_files)
  foreach(schema IN LISTS ZYR_SCHEMAS)
    zyr_schema_target(${schema} target)
    if(NOT TARGET ${target})
      message(FATAL_ERROR "${schema} belongs to no library: name it in one of msgs/CMakeLists.txt.")
    endif()
  endforeach()
endfunction()
