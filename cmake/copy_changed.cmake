# Copies the files of a folder that differ from those in another one, or are missing there. The others
# stay untouched, so that only what depends on a change is compiled again.
#
#   cmake -DFROM=folder -DTO=folder -P copy_changed.cmake
file(GLOB_RECURSE files RELATIVE ${FROM} ${FROM}/*)
foreach(file IN LISTS files)
  cmake_path(GET file PARENT_PATH folder)
  file(MAKE_DIRECTORY ${TO}/${folder})
  file(COPY_FILE ${FROM}/${file} ${TO}/${file} ONLY_IF_DIFFERENT)
endforeach()
