/*
 * Solves systems whose one long equation tests how single precision adds up many terms.
 * `crossed_lines` builds the arrays for one position and direction of that equation, and `make`
 * passes them to a handle in the wanted format. The tests solve with `right_hand_side`, with and
 * without a hint and `optimize`, and look at the one unknown that must be minus `total`. The
 * arrays belong to the `crossed_lines` object, so it has to outlive its handles.
 */
#include "sparse_handle/support/api.hpp"

// Systems with one equation of many terms. The first of them is so large that single precision has no digits for the others, if
// they join the sum one by one.
namespace nuq::test {
namespace {

using I = std::int32_t;
constexpr I order = 70000, last = order - 1;
// One term of 2^24 = 16777216 and 69998 ones make 16847214. In float 2^24 + 1 rounds back to 2^24,
// so a running sum that starts with the large term ends at about 0.996 of the total, outside the
// tolerance.
constexpr double large = 1 << 24, total = large + order - 2;
constexpr double tolerance = 1e-3;  // of the total, of which the small terms are 4e-3

// Ones on the diagonal, and line `full` has all entries (along), or each line has one there (across).
template <class T>
struct crossed_lines {
  using call = api<T, I>;
  using handle = std::unique_ptr<sparse_matrix_handle<I>, decltype(call::destroy)>;

  std::vector<I> starts{0}, indices, lines;
  std::vector<T> values, blocks;

  crossed_lines(I full, bool along, bool across) {
    for (I line = 0; line < order; ++line) {
      if (along && line == full) {
        for (I i = 0; i < order; ++i) add(line, i);
      } else {
        // The entry goes before or after the diagonal so that indices ascend within the line.
        if (across && full < line) add(line, full);
        add(line, line);
        if (across && full > line) add(line, full);
      }
      starts.push_back(static_cast<I>(indices.size()));
    }
  }
  void add(I line, I i) {
    lines.push_back(line);
    indices.push_back(i);
    // Only corners get the large value: for full = 0 that is (0, 69999) along and (69999, 0)
    // across.
    values.push_back(static_cast<real_of<T>>(i != line && i + line == last ? large : 1));
  }

  handle make(storage_format format, I block_size = 1) {
    sparse_matrix_handle<I>* made = nullptr;
    const I count = static_cast<I>(values.size());
    if (format == storage_format::coo) {
      call::create_coo(&made, 0, order, order, count, lines.data(), indices.data(), values.data());
    } else if (format == storage_format::bsr) {
      // Diagonal blocks repeat the value along their diagonal, others fill only their first place.
      // So only the first equation of block line `full` is long. For block size 2, entry p fills
      // place 4p, and on the diagonal 4p + 3 too.
      blocks.assign(values.size() * block_size * block_size, T{});
      for (I p = 0; p < count; ++p)
        for (I i = 0; i < (lines[p] == indices[p] ? block_size : 1); ++i)
          blocks[(p * block_size + i) * block_size + i] = values[p];
      call::create_bsr(&made, 0, NUQ_SPARSE_ROW_MAJOR, order, order, block_size, starts.data(), &starts[1], indices.data(),
                       blocks.data());
    } else {
      // Lines are rows for CSR and columns for CSC, so the same arrays give a matrix or its
      // transpose.
      const auto create = format == storage_format::csc ? call::create_csc : call::create_csr;
      create(&made, 0, order, order, starts.data(), &starts[1], indices.data(), values.data());
    }
    return {made, call::destroy};
  }
};

template <class T>
struct LongSolves : testing::Test {
  // All unknowns but one are 1; that one is minus the total.
  static std::vector<T> right_hand_side(I full, I block_size = 1) {
    std::vector<T> b(order * block_size, T{1});
    b[full * block_size] = T{};
    return b;
  }
};
using single_types = testing::Types<float, cfloat>;
TYPED_TEST_SUITE(LongSolves, single_types);

TYPED_TEST(LongSolves, Triangles) {
  using T = TypeParam;
  using call = api<T, I>;
  for (const I full : {I{0}, last})
    for (const bool along : {true, false}) {
      crossed_lines<T> lines(full, along, !along);
      for (const storage_format format : {storage_format::csr, storage_format::csc, storage_format::coo, storage_format::bsr})
        for (const bool is_prepared : {false, true}) {
          SCOPED_TRACE(testing::Message() << "format " << static_cast<int>(format) << ", full " << (along ? "line " : "place ")
                                          << full << (is_prepared ? ", prepared" : ""));
          const I size = format == storage_format::bsr ? 2 : 1;
          const auto a = lines.make(format, size);
          // The long line must be a row of the system. CSR has it as a row when along and as a
          // column when across, which needs transposing; for CSC it is the other way round.
          const int operation = along == (format == storage_format::csc) ? NUQ_SPARSE_TRANSPOSED : NUQ_SPARSE_AS_IS;
          // The descriptor names the stored triangle. A full last row makes the system lower
          // triangular, but if it comes from transposing, the entries are stored in the upper one.
          const bool lower = (full == last) == (operation == NUQ_SPARSE_AS_IS);
          const nuq_sparse_descriptor of{NUQ_SPARSE_TRIANGULAR, lower ? NUQ_SPARSE_LOWER : NUQ_SPARSE_UPPER,
                                         NUQ_SPARSE_NON_UNIT};
          if (is_prepared) {
            call::set_sv_hint(a.get(), operation, of, 1000);
            call::optimize(a.get());
          }
          const auto b = this->right_hand_side(full, size);
          std::vector<T> x(b.size());
          ASSERT_EQ(call::trsv(operation, T{1}, a.get(), of, b.data(), x.data()), 0);
          EXPECT_NEAR(-std::real(x[full * size]) / total, 1, tolerance);
        }
    }
}

TYPED_TEST(LongSolves, Smoothers) {
  using T = TypeParam;
  using call = api<T, I>;
  for (const I full : {I{0}, last}) {
    // Row and column `full` are both filled, so the matrix is symmetric and each fill below
    // describes the same system.
    crossed_lines<T> lines(full, true, true);
    for (const bool is_prepared : {false, true}) {
      for (const int fill : {NUQ_SPARSE_FULL, NUQ_SPARSE_LOWER, NUQ_SPARSE_UPPER}) {
        SCOPED_TRACE(testing::Message() << "line " << full << ", fill " << fill << (is_prepared ? ", prepared" : ""));
        const nuq_sparse_descriptor of{NUQ_SPARSE_SYMMETRIC, fill, NUQ_SPARSE_NON_UNIT};
        const auto a = lines.make(storage_format::csr);
        if (is_prepared) {
          call::set_symgs_hint(a.get(), NUQ_SPARSE_AS_IS, of, 1000);
          call::optimize(a.get());
        }
        std::vector<T> x(order);
        // For full = 0, the forward sweep from x = 0 leaves x[0] at 0 and sets the others to 1;
        // the backward sweep then finds x[0] = -total.
        ASSERT_EQ(call::symgs(NUQ_SPARSE_AS_IS, a.get(), of, T{}, this->right_hand_side(full).data(), x.data()), 0);
        EXPECT_NEAR(-std::real(x[full]) / total, 1, tolerance);
      }
      if constexpr (!is_complex<T>) {
        constexpr I size = 4;
        const nuq_sparse_descriptor of{NUQ_SPARSE_GENERAL, 0, 0};
        const auto a = lines.make(storage_format::bsr, size);
        if (is_prepared) {
          call::set_lu_smoother_hint(a.get(), NUQ_SPARSE_AS_IS, of, 1000);
          call::optimize(a.get());
        }
        std::vector<T> x(order * size), added(x.size() * size), inverses(x.size() * size);
        for (std::size_t i = 0; i < x.size(); ++i) inverses[i * size + i % size] = T{1};
        ASSERT_EQ(call::lu_smoother(NUQ_SPARSE_AS_IS, a.get(), of, added.data(), inverses.data(), x.data(),
                                    this->right_hand_side(full, size).data()),
                  0);
        EXPECT_NEAR(-x[full * size] / total, 1, tolerance);
      }
    }
  }
}

}  // namespace
}  // namespace nuq::test
