# A shared library of generated code: the sources with that ending of each schema file.
#
#   zyr_generated_library(marrowdb_rpc .rpc.cc torvix/zyr/marrowdb/marrowdb.proto)
function(zyr_generated_library name ending)
  list(TRANSFORM ARGN REPLACE "(.+)\\.proto$" "${ZYR_GENERATED}/\\1${ending}" OUTPUT_VARIABLE sources)
  add_library(${name} SHARED ${sources})
  add_dependencies(${name} zyr_code)
  add_library(zyr::${name} ALIAS ${name})
  target_compile_options(${name} PRIVATE ${ZYR_GENERATED_OPTIONS})
  target_link_libraries(${name} PRIVATE $<BUILD_INTERFACE:zyr_shared>)
  set(private_names ${PROJECT_SOURCE_DIR}/cmake/private_names.map)
  target_link_options(${name} PRIVATE LINKER:--version-script=${private_names})
  set_target_properties(${name} PROPERTIES LINK_DEPENDS ${private_names})
endfunction()
