/*
 * Builds one constant table of stubs by including the .def lists with a K macro that turns each
 * entry into an initializer. A row holds the two halves of the stub's name and the rule for its
 * kernel's name, so tests can find the stub by name() and foretell with kernel() what it looks up.
 */
#pragma once

#include <string>

#include "sparse_blas/kernels/grammar.h"
#include "threading/dispatch/precisions.h"

// Every dispatch stub of the library, from the tables that make them.
namespace nuq::test {

// Where the processor branch goes in a kernel's name: between prefix and rest, at the end, or
// nowhere.
enum class design { infix, suffix, solver };

struct stub {
  const char* prefix;
  const char* rest;
  design kind;
  // Rows that give no form are plain. A length1 stub hands its kernel 1 as the seventh integer
  // argument, whatever it got; a twice stub looks its kernel up two times.
  enum { plain, length1, twice } form = plain;

  std::string name() const { return std::string(prefix) + rest; }

  // What the stub asks the core layer for, on a processor of that branch.
  std::string kernel(const std::string& branch) const {
    // For branch "avx2", "nuq_blas_" and "xdgemm" give "nuq_blas_avx2_xdgemm", while a suffix stub
    // "nuq_graph_x" would give "nuq_graph_x_avx2". A solver stub asks for its own name.
    switch (kind) {
      case design::infix: return prefix + branch + "_" + rest;
      case design::suffix: return name() + "_" + branch;
      default: return name();
    }
  }
};

// Each K ends in a comma, as the lists are pasted straight into the initializer, and is undefined
// before the next one, which may take other parameters. Where K holds two rows, one entry makes
// two stubs, the second with "lp64" in its prefix.
inline constexpr stub all_stubs[] = {
#define K(name, type, family) {"nuq_blas_", #name, design::infix},
#define K_TWICE(name, type, family) {"nuq_blas_", #name, design::infix, stub::twice},
#include "blas/kernels/kernels.def"
#include "blas/kernels/shared/kernels.def"
#undef K_TWICE
#undef K
#define K(name, type, arguments) {"nuq_xblas_", "blas_" #name, design::infix},
#include "blas/extended/kernels.def"
#undef K
#define K(name, type, family) {"nuq_lapack_ps_", #name, design::infix},
#define K_LENGTH1(name, type, family) {"nuq_lapack_ps_", #name, design::infix, stub::length1},
#include "lapack/kernels/kernels.def"
#undef K_LENGTH1
#undef K
#define K(name, type, family) {"nuq_dft_", #name, design::infix},
#include "fft/kernels/kernels.def"
#undef K
#define K(name, type, arguments) {"nuq_pdepl_", #name, design::infix},
#define K_PRINT(name) {"nuq_pdepl_", #name, design::infix},
#include "poisson/kernels/solvers.def"
#undef K_PRINT
#undef K
#define K(name, type, family) {"nuq_pdett_", #name, design::infix},
#include "poisson/kernels/transforms.def"
#undef K
#define K(name, type, family) {"nuq_trans_", #name, design::infix},
#include "small_domains/kernels/transposition.def"
#undef K
#define K(name, type, family) {"nuq_conv_", #name, design::infix},
#include "small_domains/kernels/convolution.def"
#undef K
#define K(name, type, family) {"nuq_spblas_", #name, design::infix}, {"nuq_spblas_lp64_", #name, design::infix},
#include "sparse_blas/kernels/kernels.def"
#undef K
#define K(name, type, index, family) {"nuq_sparse_", #name, design::suffix},
#include "sparse_handle/kernels/kernels.def"
#undef K
#define K(name, pointer, index, value, family) {"nuq_graph_", #name, design::suffix},
#include "graph/kernels/kernels.def"
#undef K
#define K(name, arguments) {"nuq_pds_", #name, design::solver}, {"nuq_pds_lp64_", #name, design::solver},
#include "direct_solver/call/public_functions.def"
#undef K
};

}  // namespace nuq::test
