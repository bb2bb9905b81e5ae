/*
 * Runs one call from eight threads at once on one handle and holds each thread's status and
 * numbers against a reference found without rivals. The typed test walks a list of named
 * operations over three ways of storing the matrix. The reference comes from a handle of its own
 * and each round makes a new one, so the threads also race for whatever a first call leaves
 * behind. Results that are handles become dense numbers, so that everything compares as plain
 * vectors. The second test shares one QR factor, which has to be reordered and factorized before
 * any thread solves with it.
 */
#include <barrier>
#include <functional>
#include <thread>

#include "sparse_handle/support/factors.hpp"
#include "sparse_handle/support/products.hpp"
#include "support/switches.hpp"

// Several threads read one handle: every operation that takes a constant one answers each of them as if he were alone, also
// where all are the first to need something that stays on the handle.
namespace nuq::test {
namespace {

template <class Pair>
class HandleReaders : public handle_test<Pair> {
 public:
  using T = typename Pair::T;
  using I = typename Pair::I;
  using call = typename handle_test<Pair>::call;
  using handle = sparse_matrix_handle<I>;

  struct operation {
    const char* name;
    // Returns the status of the call. The numbers go to result, which dense operations fill in
    // place and take() replaces, length included.
    std::function<int(const handle* a, std::vector<T>& result)> run;
  };

  // As much as is there of a new handle, which goes.
  static int take(int status, handle* made, std::vector<T>& result) {
    // A failed call is reported as it is: made is read and destroyed only after success.
    if (status) return status;
    const matrix<T> dense = dense_of<T>(made);
    // Copies the whole dense storage, ld * columns numbers, so result may change its length. The
    // reference goes the same way, so both lengths still agree.
    result.assign(dense.data(), dense.data() + *dense.ld() * *dense.columns());
    call::destroy(made);
    return status;
  }

  static std::vector<operation> operations() {
    std::vector<operation> all;
    const nuq_sparse_descriptor lower{NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_LOWER, NUQ_SPARSE_UNIT},
        symmetric{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_UPPER, NUQ_SPARSE_NON_UNIT},
        hermitian{NUQ_SPARSE_HERMITIAN, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT};
    for (const int op : every_operation) {
      // The lambdas outlive this turn of the loop, so they capture by copy: x, op and the
      // descriptors, also the one that the loop further down names by reference.
      const auto x = some_values();
      all.push_back(
          {"mv", [=](const handle* a, auto& y) { return call::mv(op, T{1}, a, symmetric, x.data(), T{}, y.data()); }});
      all.push_back({"dotmv", [=](const handle* a, auto& y) {
                       // The dot product goes to the last of the 145 places, well past the 12 that
                       // the product takes.
                       return call::dotmv(op, T{1}, a, as_stored, x.data(), T{}, y.data(), &y.back());
                     }});
      all.push_back({"mm", [=](const handle* a, auto& y) {
                       // Three right-hand sides, stored by rows with a stride of 3: 12 * 3 = 36
                       // places of y.
                       return call::mm(op, T{1}, a, as_stored, NUQ_SPARSE_ROW_MAJOR, x.data(), 3, 3, T{}, y.data(), 3);
                     }});
      all.push_back({"trsv", [=](const handle* a, auto& y) { return call::trsv(op, T{1}, a, lower, x.data(), y.data()); }});
      all.push_back({"trsm", [=](const handle* a, auto& y) {
                       return call::trsm(op, T{1}, a, lower, NUQ_SPARSE_ROW_MAJOR, x.data(), 3, 3, y.data(), 3);
                     }});
      all.push_back({"spmm", [=](const handle* a, auto& y) {
                       handle* c = nullptr;
                       return take(call::spmm(op, a, a, &c), c, y);
                     }});
      all.push_back({"syrk", [=](const handle* a, auto& y) {
                       handle* c = nullptr;
                       return take(call::syrk(op, a, &c), c, y);
                     }});
      for (const nuq_sparse_descriptor& of : {symmetric, hermitian})
        all.push_back({"sypr", [=](const handle* a, auto& y) {
                         handle* c = nullptr;
                         return take(call::sypr(op, a, a, of, &c, NUQ_SPARSE_WHOLE), c, y);
                       }});
      all.push_back({"sp2md", [=](const handle* a, auto& y) {
                       // A dense result of 12 * 12 takes 144 places. The last one keeps its zero.
                       return call::sp2md(NUQ_SPARSE_AS_IS, as_stored, a, op, as_stored, a, T{1}, T{}, y.data(),
                                          NUQ_SPARSE_ROW_MAJOR, order);
                     }});
      all.push_back({"syrkd", [=](const handle* a, auto& y) {
                       return call::syrkd(op, a, T{1}, T{}, y.data(), NUQ_SPARSE_ROW_MAJOR, order);
                     }});
      all.push_back({"syprd", [=](const handle* a, auto& y) {
                       // Here x is read as a dense matrix of 12 * 12, which is why some_values()
                       // makes that many.
                       return call::syprd(op, a, x.data(), NUQ_SPARSE_ROW_MAJOR, order, T{1}, T{}, y.data(),
                                          NUQ_SPARSE_ROW_MAJOR, order);
                     }});
      all.push_back({"add", [=](const handle* a, auto& y) {
                       handle* c = nullptr;
                       return take(call::add(op, a, T{2}, a, &c), c, y);
                     }});
      all.push_back({"convert_csr", [=](const handle* a, auto& y) {
                       handle* c = nullptr;
                       return take(call::convert_csr(a, op, &c), c, y);
                     }});
      all.push_back({"convert_bsr", [=](const handle* a, auto& y) {
                       handle* c = nullptr;
                       return take(call::convert_bsr(a, 3, NUQ_SPARSE_ROW_MAJOR, op, &c), c, y);
                     }});
    }
    // The solution of the step takes the first 12 places of y, the product the next 12.
    all.push_back({"symgs_mv", [=, b = some_values()](const handle* a, auto& y) {
                     return call::symgs_mv(NUQ_SPARSE_AS_IS, a, symmetric, T{}, b.data(), y.data(), y.data() + order);
                   }});
    all.push_back({"lu_smoother", [=, b = some_values()](const handle* a, auto& y) {
                     // The same b serves as added blocks, inverses and right-hand side. The
                     // outcome has no meaning of its own, it just has to be the same for all
                     // readers.
                     return call::lu_smoother(NUQ_SPARSE_AS_IS, a, as_stored, b.data(), b.data(), y.data(), b.data());
                   }});
    return all;
  }

  // A multiple of both block sizes in use, 2 for the stored blocks and 3 in convert_bsr.
  static constexpr I order = 12;
  static std::vector<T> some_values() { return whole_numbers<T>(order * order, 3); }
};
TYPED_TEST_SUITE(HandleReaders, handle_types);

TYPED_TEST(HandleReaders, DoNotDisturbEachOther) {
  NUQ_HANDLE_TYPES;
  constexpr int readers = 8, rounds = 2;
  matrix<T> stored = some_entries<T>(this->order, this->order, 1);
  // Gives solves and steps a diagonal entry to divide by in each row.
  for (index_t i = 0; i < this->order; ++i) stored(i, i) = T{2};
  for (const storage_case& c : {storage_case{}, storage_case{.format = storage_format::csc, .gaps = true},
                                storage_case{.format = storage_format::bsr, .block_size = 2}})
    for (const auto& operation : this->operations()) {
      SCOPED_TRACE(testing::Message() << c << ", " << operation.name);
      const std::vector<T> before(this->order * this->order + 1);
      std::vector<T> expected = before;
      // The temporary handle is gone after this line, so the readers inherit nothing from it. The
      // status need not be 0: where a storage is refused, each reader has to get the same refusal.
      const int status = operation.run(matrix_under_test<T, I>(stored, c).handle(), expected);
      for (int round = 0; round < rounds; ++round) {
        const matrix_under_test<T, I> a(stored, c);
        std::barrier start(readers);
        std::vector<std::vector<T>> results(readers, before);
        std::vector<int> statuses(readers);
        {
          // The threads join at the end of this block, before anyone reads the results.
          std::vector<std::jthread> team;
          for (int i = 0; i < readers; ++i)
            team.emplace_back([&, i] {
              // Comes before the barrier, so that nothing but the operation itself is left to do
              // once all have arrived.
              const with_threads alone(1);
              start.arrive_and_wait();
              // Each reader writes to its own element, so the two vectors need no lock.
              statuses[i] = operation.run(a.handle(), results[i]);
            });
        }
        EXPECT_EQ(statuses, std::vector<int>(readers, status));
        EXPECT_EQ(results, std::vector<std::vector<T>>(readers, expected));
      }
    }
}

// Solutions from one factor.
TEST(SparseQrReaders, KeepTheirNumbersApart) {
  constexpr int order = 60, readers = 8;
  matrix<double> stored(order, order);
  // 7 shares no factor with 60, so each column gets exactly one of the added ones, and never on
  // the diagonal: row 0 has it in column 1, row 9 in column 64 % 60 = 4. With 2 against 1 in each
  // row the matrix is regular.
  for (int i = 0; i < order; ++i) stored(i, i) = 2, stored(i, (i * 7 + 1) % order) += 1;
  const matrix_under_test<double, std::int32_t> a(stored, {});
  ASSERT_EQ(nuq_sparse_qr_reorder_i4(a.handle(), as_stored), 0);
  ASSERT_EQ(nuq_sparse_d_qr_factorize_i4(a.handle(), nullptr), 0);
  // Solves once in one call and once in two steps, where rsolve takes what qmult has left in
  // product. All vectors are local, so the handle is the only thing that readers share.
  const auto solve = [&](int reader) {
    const auto b = whole_numbers<double>(order, reader);
    std::vector<double> x(order), product(order), in_steps(order);
    int status = nuq_sparse_d_qr_solve_i4(10, a.handle(), nullptr, 102, 1, x.data(), order, b.data(), order);
    status += nuq_sparse_d_qr_qmult_i4(10, a.handle(), 102, 1, product.data(), order, b.data(), order);
    status += nuq_sparse_d_qr_rsolve_i4(10, a.handle(), 102, 1, in_steps.data(), order, product.data(), order);
    x.insert(x.end(), in_steps.begin(), in_steps.end());
    // The sum of the three statuses travels as the last of 121 numbers, so one comparison covers
    // it too.
    x.push_back(status);
    return x;
  };
  std::vector<std::vector<double>> expected;
  // Taken from the shared handle one after the other, before any thread exists.
  for (int i = 0; i < readers; ++i) expected.push_back(solve(i));
  std::barrier start(readers);
  // Declared after the barrier and the expected numbers, so it is destroyed, and joined, before
  // them.
  std::vector<std::jthread> team;
  for (int i = 0; i < readers; ++i)
    team.emplace_back([&, i] {
      start.arrive_and_wait();
      // Many rounds keep the threads overlapping. A failed assertion leaves just this lambda, so
      // the other readers go on.
      for (int round = 0; round < 200; ++round) ASSERT_EQ(solve(i), expected[i]);
    });
}

}  // namespace
}  // namespace nuq::test
