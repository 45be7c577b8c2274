# Copies the files of a folder that differ from those in another one, or are missing there. The others
# stay untouched, so that only what depends on a change is compiled again.
#
#   cmake -DFROM=folder -DTO=folder -P copy_changed.cmake
file(GLOB_RECURSE files RELATIVE ${FROM} ${FROM}/*)
foreach(file IN LISTS files)
  configure_file(${FROM}/${file} ${TO}/${file} COPYONLY)
endforeach()
