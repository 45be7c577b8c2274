# The schema files, on their way to code: one run of the schema compiler derives those that follow from
# the store's tables, another one writes the code of all.

find_program(ZYR_PROTOC protoc REQUIRED)

# The schema files that people write: the product's and the platform's. A platform without any takes
# those of the stand-in.
set(ZYR_WRITTEN_SCHEMAS ${PROJECT_SOURCE_DIR}/proto ${ZYR_PLATFORM}/proto)
if(NOT EXISTS ${ZYR_PLATFORM}/proto)
  set(ZYR_WRITTEN_SCHEMAS ${PROJECT_SOURCE_DIR}/proto ${PROJECT_SOURCE_DIR}/platform/proto)
endif()
set(ZYR_DERIVED_SCHEMAS ${PROJECT_BINARY_DIR}/proto)
set(ZYR_SCHEMA_ROOTS ${ZYR_WRITTEN_SCHEMAS} ${ZYR_DERIVED_SCHEMAS})
set(ZYR_GENERATED ${PROJECT_BINARY_DIR}/include)
file(MAKE_DIRECTORY ${ZYR_DERIVED_SCHEMAS} ${ZYR_GENERATED})

# The schema files, by their registered paths. Those that start with a dot are an editor's.
set(schemas)
foreach(root IN LISTS ZYR_WRITTEN_SCHEMAS)
  file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${root} ${root}/[^.]*.proto)
  list(APPEND schemas ${files})
  list(TRANSFORM files PREPEND ${root}/)
  list(APPEND ZYR_SCHEMA_FILES ${files})
endforeach()

# Runs generators on schema files, whenever one of ZYR_SCHEMA_FILES has changed. The target `name`
# stands for the `files` that they write to `folder`. A file that comes out as it was stays untouched,
# so a changed schema file recompiles what depends on the change and nothing else.
#
#   zyr_generate(talk_code talk.proto FOLDER "talk.pb.h;talk.pb.cc" cpp class_additions)
function(zyr_generate name schemas folder files)
  set(programs ${ARGN})
  list(REMOVE_ITEM programs cpp)  # is part of the schema compiler
  list(TRANSFORM programs REPLACE "(.+)" "--plugin=protoc-gen-\\1=$<TARGET_FILE:\\1>"
    OUTPUT_VARIABLE plugins)
  list(TRANSFORM ARGN REPLACE "(.+)" "--\\1_out=." OUTPUT_VARIABLE generators)
  list(TRANSFORM ZYR_SCHEMA_ROOTS PREPEND -I OUTPUT_VARIABLE roots)
  set(run ${CMAKE_CURRENT_BINARY_DIR}/${name})
  set(arguments ${run}.$<CONFIG>.arguments)  # each configuration has generators of its own
  string(REPLACE ";" "\n" lines "${roots};${plugins};${generators};${schemas}")
  file(GENERATE OUTPUT ${arguments} CONTENT "${lines}\n")

  # Code of a schema file that is gone would still compile.
  file(GLOB_RECURSE leftovers RELATIVE ${run}.fresh ${run}.fresh/*)
  list(REMOVE_ITEM leftovers ${files})
  foreach(file IN LISTS leftovers)
    file(REMOVE ${folder}/${file} ${run}.fresh/${file} ${run}.generated)
  endforeach()
  list(TRANSFORM files PREPEND ${folder}/)

  # Two steps: an error in a schema file is reported with the names of all that its step writes.
  set(scripts ${PROJECT_SOURCE_DIR}/cmake)
  add_custom_command(OUTPUT ${run}.generated
    COMMAND ${CMAKE_COMMAND} -E touch ${run}.started  # what is edited from here on is newer
    COMMAND ${CMAKE_COMMAND} -DPROTOC=${ZYR_PROTOC} -DARGUMENTS=${arguments} -DTO=${run}.fresh
      -P ${scripts}/generate.cmake
    COMMAND ${CMAKE_COMMAND} -E rename ${run}.started ${run}.generated
    DEPENDS ${arguments} ${ZYR_SCHEMA_FILES} ${programs} ${scripts}/generate.cmake
    COMMENT "Generating ${name}"
    VERBATIM)
  add_custom_command(OUTPUT ${run}.done BYPRODUCTS ${files}
    COMMAND ${CMAKE_COMMAND} -DFROM=${run}.fresh -DTO=${folder} -P ${scripts}/copy_changed.cmake
    COMMAND ${CMAKE_COMMAND} -E touch ${run}.done
    DEPENDS ${run}.generated ${scripts}/copy_changed.cmake
    COMMENT "Copying what has changed of ${name}"
    VERBATIM)
  add_custom_target(${name} DEPENDS ${run}.done)
endfunction()

# The classes and service bindings of schema files: a.pb.h, a.pb.cc, a.rpc.h and a.rpc.cc for a.proto.
function(zyr_generate_code name schemas folder)
  set(files)
  foreach(ending IN ITEMS .pb.h .pb.cc .rpc.h .rpc.cc)
    list(TRANSFORM schemas REPLACE "\\.proto$" ${ending} OUTPUT_VARIABLE code)
    list(APPEND files ${code})
  endforeach()
  zyr_generate(${name} "${schemas}" ${folder} "${files}" cpp class_additions service_bindings)
  add_dependencies(${name} zyr_store_schemas)  # among them are files to import
endfunction()

# What follows from the store's tables: their operation masks and the object types.
set(tables ${schemas})
list(FILTER tables INCLUDE REGEX /marrowdb_schema_)
list(TRANSFORM tables REPLACE marrowdb_schema_ marrowdb_ops_ OUTPUT_VARIABLE ZYR_STORE_MASKS)
set(derived ${ZYR_STORE_MASKS} torvix/zyr/marrowdb/marrowdb_types.proto)
zyr_generate(zyr_store_schemas "${tables}" ${ZYR_DERIVED_SCHEMAS} "${derived}" store_tables)

list(TRANSFORM derived PREPEND ${ZYR_DERIVED_SCHEMAS}/ OUTPUT_VARIABLE derived_files)
list(APPEND ZYR_SCHEMA_FILES ${derived_files})
set(ZYR_SCHEMAS ${schemas} ${derived})
zyr_generate_code(zyr_code "${ZYR_SCHEMAS}" ${ZYR_GENERATED})
