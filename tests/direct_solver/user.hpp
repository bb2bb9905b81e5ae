#pragma once

#include <gtest/gtest.h>
#include <nuq/direct_solver.h>

#include "direct_solver/matrices.hpp"

namespace nuq::test {

inline std::int64_t call_solver(void* handle, const std::int64_t* factors, const std::int64_t* factor, const std::int64_t* kind,
                                const std::int64_t* phase, const std::int64_t* n, const void* a, const std::int64_t* rows,
                                const std::int64_t* columns, std::int64_t* permutation, const std::int64_t* nrhs,
                                std::int64_t* parameters, const std::int64_t* level, void* b, void* x, std::int64_t* error) {
  return nuq_pds_zarelo(handle, factors, factor, kind, phase, n, a, rows, columns, permutation, nrhs, parameters, level, b, x,
                        error);
}
inline std::int64_t call_solver(void* handle, const std::int32_t* factors, const std::int32_t* factor, const std::int32_t* kind,
                                const std::int32_t* phase, const std::int32_t* n, const void* a, const std::int32_t* rows,
                                const std::int32_t* columns, std::int32_t* permutation, const std::int32_t* nrhs,
                                std::int32_t* parameters, const std::int32_t* level, void* b, void* x, std::int32_t* error) {
  return nuq_pds_lp64_zarelo(handle, factors, factor, kind, phase, n, a, rows, columns, permutation, nrhs, parameters, level, b,
                             x, error);
}

// A caller's program: a matrix, its handle, and two right-hand sides.
template <class T, class I>
class user {
 public:
  static constexpr I columns = 2;

  user(const pattern& rows, int kind, I base = 1) : a_(make_matrix<T, I>(rows, kind)), given_(base == 1 ? a_.one_based() : a_) {
    parameters[NUQ_PDS_ARE_SET] = 1;
    parameters[NUQ_PDS_REFINEMENT_ALLOWED] = 3;
    parameters[NUQ_PDS_SCALING] = 1;
    parameters[NUQ_PDS_PIVOTING] = 1;
    parameters[NUQ_PDS_SINGLE_PRECISION] = sizeof(real_of<T>) == 4;
    parameters[NUQ_PDS_ZERO_BASED] = base == 0;
    for (I i = 0; i < columns * a_.n; ++i) b.push_back(T(static_cast<real_of<T>>(i % 7) - 2));
    x.resize(b.size());
  }
  user(const user&) = delete;
  ~user() { run(NUQ_PDS_RELEASE); }

  std::int64_t run(I phase, I factor = 1) {
    const I kind = a_.kind, silent = 0;
    I error = 77;
    const std::int64_t result =
        call_solver(handle, &factors, &factor, &kind, &phase, &a_.n, given_.values.data(), given_.row_start.data(),
                    given_.columns.data(), changes.data(), &columns, parameters, &silent, b.data(), x.data(), &error);
    EXPECT_EQ(result, error);
    return result;
  }

  // Of both columns, in units of rounding error.
  double backward_error_of_x() const { return std::max(error_of(0), error_of(1)); }
  std::vector<T>& values() { return given_.values; }

  void* handle[64] = {};
  I factors = 1;
  I parameters[64] = {};
  std::vector<T> b, x;
  std::vector<I> changes;

 private:
  double error_of(I c) const {
    sparse_matrix<T, I> a = a_;
    a.values = given_.values;
    const I trans = parameters[NUQ_PDS_TRANSPOSED];
    if (trans != 0) a = transposed(a, trans == 1);
    const auto column = [&](const std::vector<T>& v) { return std::vector<T>(v.begin() + c * a.n, v.begin() + (c + 1) * a.n); };
    return backward_error(a, column(x), column(b));
  }

  sparse_matrix<T, I> a_, given_;
};

}  // namespace nuq::test
