/*
 * Wraps open direct solvers in small classes, so that benchmarks can time them on the same matrix
 * as ours. A constructor fetches functions from a library loaded at run time, describes its own
 * copy of the matrix and runs the analysis; the calls after that only reuse this state. The
 * descriptions hold pointers into the copy and the vectors beside it, so these must neither move
 * nor change size. Classes exist only where the headers of their library were found, and users
 * have to test the same macros.
 */
#pragma once

#include "support/turns.hpp"
#include "tests/direct_solver/matrices.hpp"

#if __has_include(<suitesparse/cholmod.h>) && __has_include(<suitesparse/umfpack.h>)
#include <suitesparse/cholmod.h>
#include <suitesparse/umfpack.h>
#define NUQ_HAS_SUITESPARSE 1
#endif
#if __has_include(<mumps_seq/mpi.h>) && __has_include(<dmumps_c.h>)
#include <dmumps_c.h>
#define NUQ_HAS_MUMPS 1
#endif

// Open solvers beside which ours is measured. Each is made in a reference process, where its library is loaded, and has
// analysed the matrix when it stands: factor() and solve() can then be called again and again. The matrix counts from 0, and is
// symmetric in its pattern.
namespace nuq::bench {

using real_matrix = test::sparse_matrix<double, std::int32_t>;

// The grid in space on which all are measured. Unsymmetric ones have a dominant diagonal: the references need no pivots then.
inline real_matrix grid(std::int64_t side, int kind) {
  // Kind 11 is made as such; other kinds get the matrix of kind 2. So -2 has the same values as 2
  // and differs only in the label set at the end, which makes the solver take another method.
  real_matrix a = test::make_matrix<double, std::int32_t>(test::grid_pattern(side, side, side), kind == 11 ? 11 : 2);
  for (std::int32_t i = 0; kind == 11 && i < a.n; ++i) {
    // Adds 8 to the diagonal entry of each row and 0 to the others.
    for (std::int32_t p = a.row_start[i]; p < a.row_start[i + 1]; ++p) a.values[p] += a.columns[p] == i ? 8 : 0;
  }
  a.kind = kind;
  return a;
}

#ifdef NUQ_HAS_SUITESPARSE
// `matrix_` borrows the arrays of `a_`, and `factor_` comes from the analysis of `matrix_`.
// factor() fills `factor_` with numbers, so it has to run before the first solve().
class cholmod_reference {
 public:
  explicit cholmod_reference(const real_matrix& a) : library_("libcholmod.so.3", "libsuitesparse-dev"), a_(a) {
    library_.get<decltype(cholmod_start)>("cholmod_start")(&common_);
    // Chosen before the analysis, which lays out the factor by it: dense blocks of columns rather
    // than single ones.
    common_.supernodal = CHOLMOD_SUPERNODAL;
    matrix_.nrow = matrix_.ncol = a_.n;
    matrix_.nzmax = a_.values.size();
    matrix_.p = a_.row_start.data();
    matrix_.i = a_.columns.data();
    matrix_.x = a_.values.data();
    matrix_.stype = -1;  // upper triangle by rows is the lower one by columns
    matrix_.itype = CHOLMOD_INT;
    matrix_.xtype = CHOLMOD_REAL;
    matrix_.dtype = CHOLMOD_DOUBLE;
    matrix_.sorted = matrix_.packed = 1;
    factor_ = library_.get<decltype(cholmod_analyze)>("cholmod_analyze")(&matrix_, &common_);
    factorize_ = library_.get<decltype(cholmod_factorize)>("cholmod_factorize");
    solve_ = library_.get<decltype(cholmod_solve)>("cholmod_solve");
    free_ = library_.get<decltype(cholmod_free_dense)>("cholmod_free_dense");
  }
  void factor() { factorize_(&matrix_, factor_, &common_); }
  void solve(std::vector<double>& b) {
    cholmod_dense rhs{};
    rhs.nrow = rhs.d = a_.n;
    // The number of columns follows from the length of b, which must be a multiple of n: 1024000
    // values for n = 64000 are 16 columns.
    rhs.ncol = b.size() / a_.n;
    rhs.nzmax = b.size();
    rhs.x = b.data();
    rhs.xtype = CHOLMOD_REAL;
    rhs.dtype = CHOLMOD_DOUBLE;
    // CHOLMOD puts the solution into an array of its own, which is freed at once. b keeps its
    // right-hand sides, so each call solves the same systems.
    cholmod_dense* x = solve_(CHOLMOD_A, factor_, &rhs, &common_);
    free_(&x, &common_);
  }

 private:
  reference_library library_;
  real_matrix a_;
  cholmod_common common_{};
  cholmod_sparse matrix_{};
  cholmod_factor* factor_;
  decltype(cholmod_factorize)* factorize_;
  decltype(cholmod_solve)* solve_;
  decltype(cholmod_free_dense)* free_;
};

// Measures the factorisation alone. UMFPACK expects compressed columns but is given compressed
// rows, so it factors the transpose; with a pattern that is symmetric this is a matrix of the same
// structure.
class umfpack_reference {
 public:
  explicit umfpack_reference(const real_matrix& a) : library_("libumfpack.so.5", "libsuitesparse-dev"), a_(a) {
    numeric_ = library_.get<decltype(umfpack_di_numeric)>("umfpack_di_numeric");
    free_ = library_.get<decltype(umfpack_di_free_numeric)>("umfpack_di_free_numeric");
    library_.get<decltype(umfpack_di_symbolic)>("umfpack_di_symbolic")(a_.n, a_.n, a_.row_start.data(), a_.columns.data(),
                                                                       a_.values.data(), &symbolic_, nullptr, nullptr);
  }
  // Each call makes a new numeric factor and frees it within the time measured, so repeated calls
  // don't pile up memory. Null in place of the controls means the defaults of UMFPACK.
  void factor() {
    void* factor = nullptr;
    numeric_(a_.row_start.data(), a_.columns.data(), a_.values.data(), symbolic_, &factor, nullptr, nullptr);
    free_(&factor);
  }

 private:
  reference_library library_;
  real_matrix a_;
  void* symbolic_ = nullptr;
  decltype(umfpack_di_numeric)* numeric_;
  decltype(umfpack_di_free_numeric)* free_;
};
#endif

#ifdef NUQ_HAS_MUMPS
// One MUMPS instance, driven by job numbers that must come in order: -1 sets it up, 1 analyses, 2
// factors, 3 solves. `id_` points to the vectors beside it through all of these.
class mumps_reference {
 public:
  // With `chosen` rows it gives their Schur complement.
  explicit mumps_reference(const real_matrix& a, bool is_on_disk = false, const std::vector<std::int32_t>& chosen = {})
      : library_("libdmumps_seq-5.5.so", "libmumps-seq-dev"),
        a_(a.one_based()),
        chosen_(chosen),
        schur_(chosen.size() * chosen.size()) {
    call_ = library_.get<decltype(dmumps_c)>("dmumps_c");
    id_.par = 1;
    // MUMPS has its own numbers: 1 for positive definite, 2 for general symmetric, 0 for
    // unsymmetric. So 2 becomes 1, -2 becomes 2 and 11 becomes 0. It has to be set before job -1,
    // which reads it.
    id_.sym = a.kind == 2 ? 1 : a.kind == -2 ? 2 : 0;
    id_.comm_fortran = -987654;
    run(-1);
    // After job -1, since that fills icntl with defaults and would undo it. The first three are
    // output streams, closed by -1; the fourth is the level of printing.
    for (int output : {0, 1, 2, 3}) id_.icntl[output] = output == 3 ? 0 : -1;
    // MUMPS wants a row number for each entry instead of row starts. A first row with 4 entries
    // gives 1, 1, 1, 1.
    for (std::int32_t i = 0; i < a.n; ++i) rows_.insert(rows_.end(), a.row_start[i + 1] - a.row_start[i], i + 1);
    id_.n = a.n;
    id_.nnz = static_cast<std::int64_t>(a.values.size());
    id_.irn = rows_.data();
    id_.jcn = a_.columns.data();
    id_.a = a_.values.data();
    // The manual counts from 1, so this is its ICNTL(22), the factor on disk, and the next one
    // ICNTL(19), the Schur complement.
    id_.icntl[21] = is_on_disk;
    id_.icntl[18] = !chosen_.empty();
    id_.size_schur = static_cast<int>(chosen_.size());
    id_.listvar_schur = chosen_.data();
    id_.schur = schur_.data();
    // The analysis needs the structure and the Schur rows, so all of them are set before it.
    run(1);
  }
  void factor() { run(2); }
  void solve(std::vector<double>& b) {  // b becomes the solution
    id_.rhs = b.data();
    id_.nrhs = static_cast<int>(b.size() / a_.n);
    id_.lrhs = a_.n;
    run(3);
  }

 private:
  void run(int job) {
    id_.job = job;
    call_(&id_);
    // Negative values are errors, positive ones warnings. An error is only reported, and the
    // caller goes on.
    if (id_.infog[0] < 0) std::fprintf(stderr, "MUMPS: job %d failed with %d\n", job, id_.infog[0]);
  }

  reference_library library_;
  real_matrix a_;
  std::vector<std::int32_t> rows_, chosen_;
  std::vector<double> schur_;
  DMUMPS_STRUC_C id_{};
  decltype(dmumps_c)* call_;
};
#endif

}  // namespace nuq::bench
