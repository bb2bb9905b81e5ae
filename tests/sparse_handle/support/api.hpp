/*
 * Gives typed tests one set of names for the library's C functions, so that a test written once as
 * a template runs for several element types and index widths. A macro writes one specialization of
 * `api` for each combination that NUQ_SPARSE_EACH_TYPE lists, with constant pointers to the
 * functions as members. A typed test gets its pair from `handle_types`, `handle_test` picks the
 * matching `api` as `call`, and NUQ_HANDLE_TYPES brings the three names into the test's body. The
 * fixture also compares the allocation counter before and after each test.
 */
#pragma once

#include <nuq/sparse.h>

#include "sparse_handle/storage/services.hpp"
#include "support/numbers.hpp"
#include "support/switches.hpp"

// The handle functions by element type and index width: api<double, std::int32_t>::set_value is nuq_sparse_d_set_value_i4.
namespace nuq::test {

template <class T, class I>
struct api;

// The letter p and the suffix w are pasted into the function names: with p = d and w = i4, `mv` is
// nuq_sparse_d_mv_i4. Names without p depend on the index width alone, so `destroy`, `copy`,
// `spmm` and the hints are the same functions for all element types of one width. `auto` takes
// each signature from the library's header, so a changed parameter shows where a test makes the
// call.
#define NUQ_TEST_API(p, T, w, I)                                                          \
  template <>                                                                             \
  struct api<T, I> {                                                                      \
    static constexpr auto create_coo = nuq_sparse_##p##_create_coo_##w;                   \
    static constexpr auto create_csr = nuq_sparse_##p##_create_csr_##w;                   \
    static constexpr auto create_csc = nuq_sparse_##p##_create_csc_##w;                   \
    static constexpr auto create_bsr = nuq_sparse_##p##_create_bsr_##w;                   \
    static constexpr auto export_csr = nuq_sparse_##p##_export_csr_##w;                   \
    static constexpr auto export_csc = nuq_sparse_##p##_export_csc_##w;                   \
    static constexpr auto export_bsr = nuq_sparse_##p##_export_bsr_##w;                   \
    static constexpr auto set_value = nuq_sparse_##p##_set_value_##w;                     \
    static constexpr auto update_values = nuq_sparse_##p##_update_values_##w;             \
    static constexpr auto mv = nuq_sparse_##p##_mv_##w;                                   \
    static constexpr auto dotmv = nuq_sparse_##p##_dotmv_##w;                             \
    static constexpr auto mm = nuq_sparse_##p##_mm_##w;                                   \
    static constexpr auto trsv = nuq_sparse_##p##_trsv_##w;                               \
    static constexpr auto trsm = nuq_sparse_##p##_trsm_##w;                               \
    static constexpr auto symgs = nuq_sparse_##p##_symgs_##w;                             \
    static constexpr auto symgs_mv = nuq_sparse_##p##_symgs_mv_##w;                       \
    static constexpr auto lu_smoother = nuq_sparse_##p##_lu_smoother_##w;                 \
    static constexpr auto add = nuq_sparse_##p##_add_##w;                                 \
    static constexpr auto set_symgs_hint = nuq_sparse_set_symgs_hint_##w;                 \
    static constexpr auto set_lu_smoother_hint = nuq_sparse_set_lu_smoother_hint_##w;     \
    static constexpr auto copy = nuq_sparse_copy_##w;                                     \
    static constexpr auto spmm = nuq_sparse_spmm_##w;                                     \
    static constexpr auto sp2m = nuq_sparse_sp2m_##w;                                     \
    static constexpr auto syrk = nuq_sparse_syrk_##w;                                     \
    static constexpr auto sypr = nuq_sparse_sypr_##w;                                     \
    static constexpr auto spmmd = nuq_sparse_##p##_spmmd_##w;                             \
    static constexpr auto sp2md = nuq_sparse_##p##_sp2md_##w;                             \
    static constexpr auto syrkd = nuq_sparse_##p##_syrkd_##w;                             \
    static constexpr auto syprd = nuq_sparse_##p##_syprd_##w;                             \
    static constexpr auto order = nuq_sparse_order_##w;                                   \
    static constexpr auto optimize = nuq_sparse_optimize_##w;                             \
    static constexpr auto set_mv_hint = nuq_sparse_set_mv_hint_##w;                       \
    static constexpr auto set_dotmv_hint = nuq_sparse_set_dotmv_hint_##w;                 \
    static constexpr auto set_mm_hint = nuq_sparse_set_mm_hint_##w;                       \
    static constexpr auto set_sv_hint = nuq_sparse_set_sv_hint_##w;                       \
    static constexpr auto set_sm_hint = nuq_sparse_set_sm_hint_##w;                       \
    static constexpr auto set_memory_hint = nuq_sparse_set_memory_hint_##w;               \
    static constexpr auto transposed = nuq_sparse_##p##_transposeMatrix_##w;              \
    static constexpr auto pack = nuq_sparse_##p##_convert_4arrays_format_##w;             \
    static constexpr auto own = nuq_sparse_##p##_copy_sparse_matrix_##w;                  \
    static constexpr auto transpose_arrays = nuq_sparse_##p##_transpose_matrix_##w;       \
    static constexpr auto export_rows = nuq_sparse_##p##_export_csr_data_##w;             \
    static constexpr auto rows_of_coo = nuq_sparse_##p##_convert_coo_to_csr_##w;          \
    static constexpr auto entries_of_blocks = nuq_sparse_##p##_convert_bsr_to_csr_##w;    \
    static constexpr auto transposed_blocks = nuq_sparse_##p##_convert_bsr_transpose_##w; \
    static constexpr auto change_blocks = nuq_sparse_##p##_bsrbsr_##w;                    \
    static constexpr auto rows_of_arrays = nuq_sparse_##p##_coo_csr_new_omp_##w;          \
    static constexpr auto convert_coo_arrays = nuq_sparse_##p##_csrcoo_##w;               \
    static constexpr auto convert_block_arrays = nuq_sparse_##p##_csrbsr_##w;             \
    static constexpr auto put_block = nuq_sparse_##p##_put_block_in_bsr_lower2huge_##w;   \
    static constexpr auto take_block = nuq_sparse_##p##_put_block_in_bsr_huge2lower_##w;  \
    static constexpr auto convert_csr = nuq_sparse_convert_csr_##w;                       \
    static constexpr auto convert_bsr = nuq_sparse_convert_bsr_##w;                       \
    static constexpr auto destroy = nuq_sparse_destroy_##w;                               \
  };
// The list fills in letter, type, suffix and index type by position, so the macro's parameters
// have to keep their order. A function added above must be declared for all combinations of the
// list, or this line doesn't compile.
NUQ_SPARSE_EACH_TYPE(NUQ_TEST_API)
#undef NUQ_TEST_API

// Each type and each width, without all their pairs: one template makes them all.
template <class Value, class Index>
struct type_pair {
  using T = Value;
  using I = Index;
};
using handle_types = testing::Types<type_pair<float, std::int64_t>, type_pair<double, std::int32_t>,
                                    type_pair<cfloat, std::int32_t>, type_pair<cdouble, std::int64_t>>;

// A fixture for such pairs, which checks that a test leaves no memory behind.
template <class Pair>
class handle_test : public testing::Test {
 public:
  using T = typename Pair::T;
  using I = typename Pair::I;
  using call = api<T, I>;

  // The count is remembered and not expected to be zero, since something allocated earlier may
  // still be alive: with 3 before the test, 3 is right afterwards. A derived fixture with its own
  // SetUp has to call this one.
  void SetUp() override { before_ = controls().allocations; }
  // GoogleTest calls this after the test's body has returned, so handles in local variables are
  // gone by then. Members of a derived fixture are still alive here, and what they hold counts as
  // left behind unless it's released first.
  void TearDown() override { EXPECT_EQ(controls().allocations, before_); }

 private:
  std::int64_t before_;
};
// The fixture's types, by their names.
#define NUQ_HANDLE_TYPES                              \
  using T [[maybe_unused]] = typename TestFixture::T; \
  using I [[maybe_unused]] = typename TestFixture::I; \
  using call [[maybe_unused]] = typename TestFixture::call

}  // namespace nuq::test
