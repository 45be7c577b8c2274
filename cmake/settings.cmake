# What holds for everything that is built here.

set(CMAKE_CXX_STANDARD 17)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_UNITY_BUILD OFF)  # generated files use the same names within

set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/lib)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bin)

# A library finds the others beside it, in the build tree and wherever it is installed.
set(CMAKE_BUILD_RPATH_USE_ORIGIN ON)
set(CMAKE_INSTALL_RPATH $ORIGIN)

include(GNUInstallDirs)
set(CMAKE_FIND_PACKAGE_TARGETS_GLOBAL ON)  # for projects that add this one
if(POLICY CMP0167)
  cmake_policy(SET CMP0167 OLD)  # for ARM, Boost's headers may come without a package file
endif()
find_package(Boost REQUIRED)
find_package(Protobuf REQUIRED)
if(NOT Protobuf_VERSION MATCHES "^3\\.21\\.")
  message(FATAL_ERROR "Protocol buffers 3.21 are needed, as in Debian 12, not ${Protobuf_VERSION}: "
    "generators/class_additions.cc completes the code that this version writes.")
endif()

# Code that people write here compiles without a warning. Generated code is exempt.
add_library(zyr_warnings INTERFACE)
target_compile_options(zyr_warnings INTERFACE -Wall -Wextra -Wpedantic -Werror)

set(ZYR_SANITIZE "" CACHE STRING "Sanitizers to build with, such as address,undefined")
if(ZYR_SANITIZE)
  add_compile_options(-fsanitize=${ZYR_SANITIZE} -fno-omit-frame-pointer -g1)
  add_link_options(-fsanitize=${ZYR_SANITIZE})
endif()

# For generated code. Its warnings help nobody, and these checks make it build much more slowly.
set(ZYR_GENERATED_OPTIONS -w -fno-sanitize=vptr,null,alignment,object-size)

# How the shared libraries of the product are made.
add_library(zyr_shared INTERFACE)
target_compile_options(zyr_shared INTERFACE
  -fno-plt                        # calls other libraries without a detour
  -fvisibility=default            # a project that adds this one may hide its own names
  -fvisibility-inlines-hidden     # they come with the headers: no library has to export its copies
  -fno-semantic-interposition)    # nobody replaces a function, so the compiler may build on it
target_link_options(zyr_shared INTERFACE
  LINKER:--as-needed  # a library loads what it uses, not all that stands behind it
  LINKER:-z,now       # a missing symbol shows at load, not in the middle of the night
  LINKER:-z,nodelete  # its descriptors stay registered, so the library has to stay in memory
  LINKER:-Bsymbolic-functions)  # loads a little faster

if(PROJECT_IS_TOP_LEVEL)
  target_link_options(zyr_shared INTERFACE
    LINKER:-z,defs)  # a library names all that it needs, so it can be loaded alone
else()
  # A project that adds this one may ask for more warnings, or for a sanitizer that only its program
  # brings. That doesn't stop it here, and its own code isn't warned of these headers.
  target_compile_options(zyr_warnings INTERFACE -w)
  set_directory_properties(PROPERTIES SYSTEM ON)
endif()
