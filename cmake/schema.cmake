# The schema files, on their way to classes.
#
# One run of the schema compiler reads them all into one descriptor set, and all code is generated
# from that. Whatever comes out as it was before is left alone, so a changed schema file recompiles
# what depends on the change and nothing else.

find_program(ZYR_PROTOC protoc REQUIRED)

set(ZYR_DERIVED_SCHEMAS ${PROJECT_BINARY_DIR}/proto)
set(ZYR_SCHEMA_ROOTS
  ${PROJECT_SOURCE_DIR}/proto ${PROJECT_SOURCE_DIR}/platform/proto ${ZYR_DERIVED_SCHEMAS})
set(ZYR_DESCRIPTOR_SET ${PROJECT_BINARY_DIR}/schema.pb)
set(ZYR_GENERATED ${PROJECT_BINARY_DIR}/include)
file(MAKE_DIRECTORY ${ZYR_DERIVED_SCHEMAS} ${ZYR_GENERATED})

# The schema files below `root` that match `pattern`, by their registered paths.
function(zyr_find_schemas result root pattern)
  file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${root} ${root}/${pattern})
  set(${result} ${files} PARENT_SCOPE)
endfunction()

# Writes the descriptors of `schemas` and of all that they import to `output`. The compiler reads
# them as imports of a file made here: so it reports errors, but not the unused imports that are part
# of some descriptors.
function(zyr_descriptor_set output schemas)
  cmake_path(GET output STEM name)
  set(umbrella ${PROJECT_BINARY_DIR}/${name}_umbrella.proto)
  list(TRANSFORM schemas REPLACE "(.+)" "import public \"\\1\"\\\\;\n" OUTPUT_VARIABLE imports)
  list(JOIN imports "" imports)
  file(CONFIGURE OUTPUT ${umbrella} CONTENT "syntax = \"proto2\";\n${imports}" @ONLY)

  list(TRANSFORM ZYR_SCHEMA_ROOTS PREPEND -I OUTPUT_VARIABLE roots)
  add_custom_command(OUTPUT ${output}
    COMMAND ${ZYR_PROTOC} ${roots} -I${PROJECT_BINARY_DIR} --include_imports
      --descriptor_set_out=${output} --dependency_out=${output}.d ${umbrella}
    DEPENDS ${umbrella} ${ARGN}
    DEPFILE ${output}.d
    COMMENT "Reading the schema files of ${name}.pb"
    VERBATIM)
endfunction()

# What follows from the store's tables: their operation masks and the object types.
zyr_find_schemas(tables ${PROJECT_SOURCE_DIR}/proto torvix/zyr/marrowdb/marrowdb_schema_*.proto)
list(TRANSFORM tables REPLACE marrowdb_schema_ marrowdb_ops_ OUTPUT_VARIABLE ZYR_STORE_MASKS)
set(ZYR_STORE_TYPES torvix/zyr/marrowdb/marrowdb_types.proto)
list(TRANSFORM ZYR_STORE_MASKS PREPEND ${ZYR_DERIVED_SCHEMAS}/ OUTPUT_VARIABLE derived)
list(APPEND derived ${ZYR_DERIVED_SCHEMAS}/${ZYR_STORE_TYPES})

zyr_descriptor_set(${PROJECT_BINARY_DIR}/tables.pb "${tables}")
add_custom_command(OUTPUT ${derived}
  COMMAND ${ZYR_PROTOC} --descriptor_set_in=${PROJECT_BINARY_DIR}/tables.pb
    --plugin=protoc-gen-store=$<TARGET_FILE:store_tables> --store_out=${ZYR_DERIVED_SCHEMAS}
    ${tables}
  DEPENDS ${PROJECT_BINARY_DIR}/tables.pb store_tables
  COMMENT "Deriving operation masks and object types from the store's tables"
  VERBATIM)

zyr_find_schemas(schemas ${PROJECT_SOURCE_DIR}/proto *.proto)
zyr_find_schemas(platform_schemas ${PROJECT_SOURCE_DIR}/platform/proto *.proto)
zyr_descriptor_set(${ZYR_DESCRIPTOR_SET}
  "${schemas};${platform_schemas};${ZYR_STORE_MASKS};${ZYR_STORE_TYPES}" ${derived})
add_custom_target(zyr_schema DEPENDS ${ZYR_DESCRIPTOR_SET})

# Runs a generator on `schema`. It writes a source and a header, named like the schema file but for the
# ending; the source is appended to the list `result`. What follows are options for the compiler.
function(zyr_generate schema ending generator result)
  string(REGEX REPLACE "\\.proto$" ${ending} unit ${schema})
  cmake_path(GET unit PARENT_PATH folder)
  set(fresh ${CMAKE_CURRENT_BINARY_DIR}/fresh)
  file(MAKE_DIRECTORY ${fresh} ${ZYR_GENERATED}/${folder})
  add_custom_command(OUTPUT ${ZYR_GENERATED}/${unit}.h ${ZYR_GENERATED}/${unit}.cc
    COMMAND ${ZYR_PROTOC} --descriptor_set_in=${ZYR_DESCRIPTOR_SET} ${ARGN}
      --plugin=protoc-gen-${generator}=$<TARGET_FILE:${generator}> --${generator}_out=. ${schema}
    COMMAND ${CMAKE_COMMAND} -E copy_if_different
      ${unit}.h ${unit}.cc ${ZYR_GENERATED}/${folder}
    WORKING_DIRECTORY ${fresh}
    DEPENDS ${ZYR_DESCRIPTOR_SET} ${generator}
    COMMENT "Generating ${unit}.cc"
    VERBATIM)
  list(APPEND ${result} ${ZYR_GENERATED}/${unit}.cc)
  set(${result} ${${result}} PARENT_SCOPE)
endfunction()
