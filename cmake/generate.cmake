# Runs the schema compiler and takes over what it wrote. Files that came out as they were stay untouched,
# so that only what depends on a change is compiled again.
#
#   cmake -DPROTOC=protoc -DARGUMENTS=file -DFRESH=folder -DTO=folder -P generate.cmake
file(REMOVE_RECURSE ${FRESH})
file(MAKE_DIRECTORY ${FRESH})
execute_process(COMMAND ${PROTOC} @${ARGUMENTS} WORKING_DIRECTORY ${FRESH}
  RESULT_VARIABLE failed ERROR_VARIABLE messages)

# Some schema files import others without need. Their descriptors name these imports, so they stay.
string(REGEX REPLACE "[^\n]*warning: Import [^\n]* is unused\\.\n" "" messages "${messages}")
if(messages)
  message(NOTICE "${messages}")
endif()
if(failed)
  message(FATAL_ERROR "No code was generated: the schema files have errors.")
endif()

file(GLOB_RECURSE files RELATIVE ${FRESH} ${FRESH}/*)
foreach(file IN LISTS files)
  cmake_path(GET file PARENT_PATH folder)
  file(MAKE_DIRECTORY ${TO}/${folder})
  file(COPY_FILE ${FRESH}/${file} ${TO}/${file} ONLY_IF_DIFFERENT)
endforeach()
