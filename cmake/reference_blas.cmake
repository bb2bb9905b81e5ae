# The unthreaded BLAS and LAPACK behind our core layer and kernel library: OpenBLAS with 64-bit integers, linked as a
# static archive. Its names equal those of the 32-bit-integer BLAS that a caller may have loaded, so none may be visible.
find_library(NUQ_OPENBLAS64 NAMES libopenblas64.a
             PATH_SUFFIXES openblas64-pthread HINTS /usr/lib/${CMAKE_LIBRARY_ARCHITECTURE} REQUIRED)
add_library(nuq_reference_blas INTERFACE)
find_library(NUQ_GFORTRAN NAMES gfortran libgfortran.so.5 PATHS /usr/lib/gcc/x86_64-linux-gnu/12 REQUIRED)
target_link_libraries(nuq_reference_blas INTERFACE ${NUQ_OPENBLAS64} ${NUQ_GFORTRAN} m)
target_link_options(nuq_reference_blas INTERFACE -Wl,--exclude-libs,ALL)
