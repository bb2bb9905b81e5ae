# Compiler-wide settings: warnings, sanitizers, the compiler cache and the linker.

# Debian's packages of clang's OpenMP runtime exclude each other, and each compiler looks for that of its own version only. Ours
# takes whichever is there.
file(GLOB header /usr/lib/llvm-*/lib/clang/*/include/omp.h)
if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang" AND header MATCHES "^(/usr/lib/llvm-[0-9]+/lib)/[^;]*$")
  file(MAKE_DIRECTORY ${PROJECT_BINARY_DIR}/openmp)  # the header alone: those beside it belong to its compiler
  file(CREATE_LINK ${header} ${PROJECT_BINARY_DIR}/openmp/omp.h SYMBOLIC)
  set(OpenMP_CXX_INCLUDE_DIR ${PROJECT_BINARY_DIR}/openmp)
  set(OpenMP_CXX_FLAGS -fopenmp)
  set(OpenMP_CXX_LIB_NAMES omp)
  set(OpenMP_omp_LIBRARY ${CMAKE_MATCH_1}/libomp.so)
endif()
find_package(OpenMP REQUIRED COMPONENTS CXX)
find_package(Threads REQUIRED)

find_program(NUQ_CCACHE ccache)
if(NUQ_CCACHE)
  set(CMAKE_C_COMPILER_LAUNCHER ${NUQ_CCACHE})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${NUQ_CCACHE})
endif()

add_compile_options($<$<COMPILE_LANGUAGE:C,CXX>:-Wall> $<$<COMPILE_LANGUAGE:C,CXX>:-Wextra>)
if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
  # Complex scalars travel by value through C functions, in the registers that C++ gives them too.
  add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-Wno-return-type-c-linkage>)
  add_link_options(-fuse-ld=lld)
else()
  # g++ 12 takes joined strings for copies that overlap.
  add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-Wno-attributes=clang::> $<$<COMPILE_LANGUAGE:CXX>:-Wno-restrict>)
endif()

# A sanitizer watches the tests and those of the library's files that NUQ_SANITIZED names. The others are compiled as for a
# release: the compiler cache has them from there.
set(NUQ_SANITIZER "" CACHE STRING "Value of -fsanitize, empty for none")
set(NUQ_SANITIZED "." CACHE STRING "The library's files that the sanitizer watches: a regular expression for their paths")
set(NUQ_NO_UNDEFINED -Wl,--no-undefined)
if(NUQ_SANITIZER)
  # The sanitizer's own functions stand in the program, not in our libraries.
  set(NUQ_NO_UNDEFINED "")
  # Undefined behaviour ends a test, but for places in operands that are null because nobody reads them. Loops with checks in
  # them needn't become vector code.
  set(NUQ_SANITIZE -fsanitize=${NUQ_SANITIZER} -fno-sanitize=pointer-overflow -fno-sanitize-recover=undefined -Wno-pass-failed
                   -O1 -gline-tables-only -fno-omit-frame-pointer -UNDEBUG)
  add_link_options(-fsanitize=${NUQ_SANITIZER})
endif()
function(nuq_sanitize)
  foreach(source IN LISTS ARGN)
    cmake_path(RELATIVE_PATH source BASE_DIRECTORY ${PROJECT_SOURCE_DIR} OUTPUT_VARIABLE path)
    if(path MATCHES "${NUQ_SANITIZED}")
      set_property(SOURCE ${source} APPEND PROPERTY COMPILE_OPTIONS ${NUQ_SANITIZE})
    endif()
  endforeach()
endfunction()
