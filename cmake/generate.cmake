# Runs the schema compiler, which writes to the folder.
#
#   cmake -DPROTOC=protoc -DARGUMENTS=file -DTO=folder -P generate.cmake
file(MAKE_DIRECTORY ${TO})
execute_process(COMMAND ${PROTOC} @${ARGUMENTS} WORKING_DIRECTORY ${TO}
  RESULT_VARIABLE failed ERROR_VARIABLE messages)

# Some schema files import others without need. Their descriptors name these imports, so they stay.
string(REGEX REPLACE "[^\n]*warning: Import [^\n]* is unused\\.\n" "" messages "${messages}")
if(messages)
  message(NOTICE "${messages}")
endif()
if(failed)
  message(FATAL_ERROR "No code was generated: the schema files have errors.")
endif()
