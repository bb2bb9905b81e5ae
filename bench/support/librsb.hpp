#pragma once

#include "support/sparse_matrices.hpp"
#include "support/turns.hpp"

namespace nuq::bench {

// Products and solves of Debian's librsb with a matrix of doubles, which it has brought into its own format before. Matrices
// beside it are dense, by rows or by columns. Its types are plain C ones; the numbers are those of its header.
class librsb {
 public:
  enum flags { general = 0, lower_triangular = 0x8 | 0x10, lower_symmetric = 0x400000 | 0x10 };

  librsb(const sparse_rows<std::int32_t>& a, int kind) : library_("librsb.so.0", "librsb0") {
    library_.get<int(void*)>("rsb_lib_init")(nullptr);
    constexpr int default_storage = 0x2000 | 0x2 | 0x100 | 0x4000;
    int status = 0;
    matrix_ = library_.get<void*(const void*, const int*, const int*, int, char, int, int, int, int, int, int*)>(
        "rsb_mtx_alloc_from_csr_const")(a.values.data(), a.starts.data(), a.indices.data(), static_cast<int>(a.entries()), 'D',
                                        static_cast<int>(a.rows), static_cast<int>(a.columns), 1, 1, default_storage | kind,
                                        &status);
    if (!matrix_ || status) std::fprintf(stderr, "librsb: error %d\n", status), std::_Exit(1);
    multiply_ =
        library_.get<int(int, const void*, const void*, int, int, const void*, int, const void*, void*, int)>("rsb_spmm");
    solve_ = library_.get<int(int, const void*, const void*, int, int, const void*, const void*, int, void*, int)>("rsb_spsm");
  }

  // c := op(A) * b.
  void multiply(bool transposed, int n, bool by_rows, const double* b, int ldb, double* c, int ldc) const {
    const double one = 1, zero = 0;
    multiply_(transposed ? 'T' : 'N', &one, matrix_, n, order(by_rows), b, ldb, &zero, c, ldc);
  }
  void solve(int n, bool by_rows, const double* b, int ldb, double* c, int ldc) const {
    const double one = 1, zero = 0;
    solve_('N', &one, matrix_, n, order(by_rows), &zero, b, ldb, c, ldc);
  }

 private:
  static int order(bool by_rows) { return by_rows ? 0 : 0x4000000; }

  reference_library library_;
  void* matrix_;
  int (*multiply_)(int, const void*, const void*, int, int, const void*, int, const void*, void*, int);
  int (*solve_)(int, const void*, const void*, int, int, const void*, const void*, int, void*, int);
};

}  // namespace nuq::bench
