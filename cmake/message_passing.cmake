# MPICH: the core layer is compiled against its header alone, programs of several processes are linked with it. Open MPI may be
# installed too, and own the plain names. Without MPICH everything is built all the same, for processes that work alone.
find_path(NUQ_MPICH_HEADERS mpi_proto.h PATH_SUFFIXES mpich)
find_library(NUQ_MPICH_LIBRARY mpich)
find_program(NUQ_MPIEXEC mpiexec.mpich)
if(NUQ_MPICH_HEADERS AND NUQ_MPICH_LIBRARY AND NUQ_MPIEXEC)
  add_library(nuq_mpich INTERFACE)
  target_include_directories(nuq_mpich SYSTEM INTERFACE ${NUQ_MPICH_HEADERS})
  target_compile_definitions(nuq_mpich INTERFACE MPICH_SKIP_MPICXX)
  target_link_libraries(nuq_mpich INTERFACE ${NUQ_MPICH_LIBRARY})
endif()
