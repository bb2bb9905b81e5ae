# Approximate minimum degree, by which the direct solver orders light matrices: linked as a static archive, like the BLAS,
# since callers may have loaded the library that it comes from.
find_library(NUQ_AMD NAMES libamd.a REQUIRED)
find_path(NUQ_AMD_HEADERS amd.h PATH_SUFFIXES suitesparse REQUIRED)
add_library(nuq_minimum_degree INTERFACE)
target_include_directories(nuq_minimum_degree SYSTEM INTERFACE ${NUQ_AMD_HEADERS})
target_link_libraries(nuq_minimum_degree INTERFACE ${NUQ_AMD})
target_link_options(nuq_minimum_degree INTERFACE -Wl,--exclude-libs,ALL)
