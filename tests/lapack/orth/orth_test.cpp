/*
 * Generates and applies the orthogonal factors of QR, QL, RQ and LQ and compares the library's
 * drivers with each form's own xgenerate and xapply. for_each_form runs one generic check for the
 * four forms, and reflectors makes up the input, so no factorization has to run first. The main
 * tests ask the drivers for the length of their work array with lwork = -1 and then call them with
 * what they answered. Further tests let allocations fail, compare the answers about work space
 * with known numbers, and check which argument is named when a call is refused.
 */
#include "lapack/check.hpp"
#include "lapack/drivers.hpp"
#include "lapack/orth/forms.hpp"
#include "platform/core/lapack/services.hpp"
#include "support/reports.hpp"
#include "support/teams.hpp"
#include "support/tuning.hpp"

namespace nuq::test {
namespace {

template <class T>
struct Orth : testing::Test {};
TYPED_TEST_SUITE(Orth, all_types);

// Runs check(form, name, generate, apply) for the four factorizations.
void for_each_form(const auto& check) {
  // The form object is passed for its type alone, from which the generic lambdas take the layout,
  // the direction and the reference routines.
  check(qr_form{}, "QR", driver::ungqr, driver::unmqr);
  check(ql_form{}, "QL", driver::ungql, driver::unmql);
  check(rq_form{}, "RQ", driver::ungrq, driver::unmrq);
  check(lq_form{}, "LQ", driver::unglq, driver::unmlq);
}

// Made-up reflectors as a factorization leaves them: k of them, in `lines` lines of `length` elements.
template <class T, class Form>
struct reflectors {
  // Form::by_columns decides whether a reflector lies in a column or in a row, so length and lines
  // trade places as the rows and columns of this matrix.
  matrix<T> stored;
  std::vector<T> tau;

  // Needs k <= lines, because the backward forms take the last k lines, beginning at lines - k.
  reflectors(index_t length, index_t lines, index_t k)
      : stored(Form::by_columns ? length : lines, Form::by_columns ? lines : length,
               fractions<T>(length * lines, static_cast<unsigned>(lines + k))),
        tau(k) {
    for (index_t i = 0; i < k; ++i) {
      const index_t head = Form::is_forward ? i : length - k + i, line = Form::is_forward ? i : lines - k + i;
      double norm2 = 1;
      for (index_t place = 0; place < length; ++place) {
        const T value = Form::by_columns ? stored(place, line) : stored(line, place);
        // The head counts as the 1 that the sum begins with. Only places past it belong to a
        // forward reflector and only places before it to a backward one; what is stored on the
        // other side must not affect tau.
        if (place != head && (place > head) == Form::is_forward) norm2 += std::norm(value);
      }
      // With a real tau, I - tau v v^H is unitary when tau * |v|^2 = 2. Otherwise Q followed by
      // its adjoint would not give C back.
      tau[i] = static_cast<real_of<T>>(2 / norm2);
    }
  }
};

std::vector<tuning_answer> with_blocks(index_t nb) {
  std::vector<tuning_answer> answers;
  for (const char* kind : {"ORG", "UNG", "ORM", "UNM"}) {
    // Real types go by ORG and ORM, complex ones by UNG and UNM, so the block is set under all
    // sixteen names.
    for (const char* form : {"QR", "QL", "RQ", "LQ"}) answers.push_back({std::string(kind) + form, query::block, nb});
  }
  return answers;
}

template <class T>
index_t as_length(const T& answer) {
  // A work space answer comes back in the first element of work, in the matrix type, so its real
  // part holds the length.
  return static_cast<index_t>(std::real(answer));
}

TYPED_TEST(Orth, GeneratesWhatOneThreadGenerates) {
  using T = TypeParam;
  struct size {
    index_t length, lines, k;
  };
  const with_tuning tuning(with_blocks(16));
  in_every_team([] {
    for_each_form([]<class Form>(Form, const char* name, const auto& generate, const auto&) {
      for (const size s : {size{31, 20, 20},
                           {47, 20, 16},
                           {48, 48, 48},
                           {60, 60, 40},
                           {100, 53, 53},
                           {100, 53, 17},
                           {70, 50, 16},
                           {1500, 13, 13}}) {
        SCOPED_TRACE(testing::Message() << name << ", " << s.length << " by " << s.lines << ", " << s.k << " reflectors");
        const reflectors<T, Form> r(s.length, s.lines, s.k);
        // question = -1 asks for the length of work only; least is the shortest that the drivers
        // accept, one element for each line.
        const index_t *const m = r.stored.rows(), *const n = r.stored.columns(), question = -1, least = s.lines;
        matrix<T> expected = r.stored;
        std::vector<T> work(64 * s.length);
        const index_t enough = 64 * s.length;
        index_t info = 7;
        Form::xgenerate(m, n, &s.k, expected.data(), expected.ld(), r.tau.data(), work.data(), &enough, &info);

        T answer{};
        // The matrix and tau are null, so the question has to be answered without reading them.
        generate(m, n, &s.k, static_cast<T*>(nullptr), expected.ld(), static_cast<T*>(nullptr), &answer, &question, &info);
        // Runs once with the length that was answered and once with the least, where there is less
        // room for blocks.
        for (const index_t lwork : {std::max(as_length(answer), least), least}) {
          matrix<T> q = r.stored;
          work.assign(lwork, T{});
          info = 7;
          generate(m, n, &s.k, q.data(), q.ld(), r.tau.data(), work.data(), &lwork, &info);
          EXPECT_EQ(info, 0);
          EXPECT_LT(error(q, expected), sound);
        }
      }
    });
  });
}

TYPED_TEST(Orth, AppliesWhatOneThreadApplies) {
  using T = TypeParam;
  struct size {
    index_t order, others, k;
  };
  const char adjoint_letter = is_complex<T> ? 'C' : 'T';
  const with_tuning tuning(with_blocks(16));
  in_every_team([&] {
    for_each_form([&]<class Form>(Form, const char* name, const auto&, const auto& apply) {
      for (const size s :
           {size{31, 20, 20}, {47, 47, 30}, {48, 2, 48}, {100, 300, 53}, {60, 300, 11}, {60, 300, 1}, {60, 7, 11}}) {
        // Q has the order of the side it is applied to, and r holds one line for each reflector.
        const reflectors<T, Form> r(s.order, s.k, s.k);
        for (const char side : {'L', 'r'}) {
          const index_t m = side == 'L' ? s.order : s.others, n = side == 'L' ? s.others : s.order, question = -1;
          const matrix<T> c(m, n, fractions<T>(m * n, 1));
          matrix<T> product = c;
          for (const char trans : {'N', adjoint_letter}) {
            SCOPED_TRACE(testing::Message()
                         << name << ", " << side << trans << ", " << m << " by " << n << ", " << s.k << " reflectors");
            // Both start from what the driver left in product, so the second step compares one
            // application and not the errors of two.
            matrix<T> expected = product;
            std::vector<T> work(64 * 300);
            const index_t enough = 64 * 300;
            index_t info = 7;
            Form::xapply(&side, &trans, &m, &n, &s.k, r.stored.data(), r.stored.ld(), r.tau.data(), expected.data(), c.ld(),
                         work.data(), &enough, &info);

            T answer{};
            apply(&side, &trans, &m, &n, &s.k, static_cast<T*>(nullptr), r.stored.ld(), static_cast<T*>(nullptr),
                  static_cast<T*>(nullptr), c.ld(), &answer, &question, &info);
            const index_t lwork = as_length(answer);
            work.assign(lwork, T{});
            info = 7;
            apply(&side, &trans, &m, &n, &s.k, r.stored.data(), r.stored.ld(), r.tau.data(), product.data(), c.ld(),
                  work.data(), &lwork, &info);
            EXPECT_EQ(info, 0);
            EXPECT_LT(error(product, expected), sound);
          }
          EXPECT_LT(error(product, c), sound);  // Q and then its adjoint
        }
      }
    });
  });
}

// Reflectors that lie by rows are copied when they are long, and applied one by one where one thread has few columns.
TYPED_TEST(Orth, AppliesLongReflectorsToFewColumns) {
  using T = TypeParam;
  struct size {
    int threads;
    index_t m, n, k;
  };
  const char adjoint_letter = is_complex<T> ? 'C' : 'T';
  // The first size gives two reflectors of 140,000 elements on eight threads, the second 300
  // reflectors for two columns on one thread.
  for (const size s : {size{8, 140'000, 3, 2}, size{1, 1000, 2, 300}}) {
    const with_threads count(s.threads);
    const index_t lwork = 1000;
    const matrix<T> c(s.m, s.n, fractions<T>(s.m * s.n, 1));
    for_each_form([&]<class Form>(Form, const char* name, const auto&, const auto& apply) {
      const reflectors<T, Form> r(s.m, s.k, s.k);
      for (const char trans : {'N', adjoint_letter}) {
        SCOPED_TRACE(testing::Message() << name << ", " << trans << ", " << s.k << " reflectors");
        std::vector<T> work(lwork);
        index_t info = 7;
        matrix<T> expected = c, product = c;
        Form::xapply("L", &trans, &s.m, &s.n, &s.k, r.stored.data(), r.stored.ld(), r.tau.data(), expected.data(), c.ld(),
                     work.data(), &lwork, &info);
        apply("L", &trans, &s.m, &s.n, &s.k, r.stored.data(), r.stored.ld(), r.tau.data(), product.data(), c.ld(), work.data(),
              &lwork, &info);
        EXPECT_EQ(info, 0);
        EXPECT_LT(error(product, expected), sound);
      }
    });
  }
}

TYPED_TEST(Orth, NeedsNoMemoryOfItsOwn) {
  using T = TypeParam;
  const index_t length = 90, lines = 60, k = 60, others = 30;
  const with_tuning tuning(with_blocks(16));
  const with_threads count(4);
  for_each_form([&]<class Form>(Form, const char* name, const auto& generate, const auto& apply) {
    SCOPED_TRACE(name);
    const reflectors<T, Form> r(length, lines, k);
    const matrix<T> c(length, others, fractions<T>(length * others, 1));
    matrix<T> expected_q = r.stored, expected_c = c;
    std::vector<T> work(64 * length);
    const index_t enough = 64 * length;
    index_t info = 7;
    Form::xgenerate(r.stored.rows(), r.stored.columns(), &k, expected_q.data(), expected_q.ld(), r.tau.data(), work.data(),
                    &enough, &info);
    Form::xapply("L", "N", &length, &others, &k, r.stored.data(), r.stored.ld(), r.tau.data(), expected_c.data(), c.ld(),
                 work.data(), &enough, &info);
    // The least that is allowed, room for blocks of 3 and room for one reflector at a time.
    for (const index_t lwork : {lines, 3 * (length + lines + k), length + lines + k}) {
      // q, product, work and info are set afresh inside, so the closure can run more than once.
      // The lengths tried are 60, 630 and 210 elements.
      with_each_allocation_failing([&] {
        matrix<T> q = r.stored, product = c;
        work.assign(lwork, T{});
        info = 7;
        generate(r.stored.rows(), r.stored.columns(), &k, q.data(), q.ld(), r.tau.data(), work.data(), &lwork, &info);
        EXPECT_EQ(info, 0);
        EXPECT_LT(error(q, expected_q), sound);
        apply("L", "N", &length, &others, &k, r.stored.data(), r.stored.ld(), r.tau.data(), product.data(), c.ld(), work.data(),
              &lwork, &info);
        EXPECT_EQ(info, 0);
        EXPECT_LT(error(product, expected_c), sound);
      });
    }
  });
}

TYPED_TEST(Orth, TellsTheLengthOfItsWorkArray) {
  using T = TypeParam;
  const with_threads count(8);
  const with_tuning tuning(with_blocks(16));
  const index_t question = -1, limit = smallest_blocked_order<T>;
  for_each_form([&]<class Form>(Form, const char* name, const auto& generate, const auto& apply) {
    SCOPED_TRACE(name);
    const auto answer_to_generation = [&](index_t length, index_t lines, index_t k) {
      const index_t m = Form::by_columns ? length : lines, n = Form::by_columns ? lines : length;
      T answer{};
      index_t info = 7;
      generate(&m, &n, &k, static_cast<T*>(nullptr), &m, static_cast<T*>(nullptr), &answer, &question, &info);
      EXPECT_EQ(info, 0);
      return as_length(answer);
    };
    // Below the limit the driver asks only for the least, one element for each of the 20 lines.
    EXPECT_EQ(answer_to_generation(limit - 1, 20, 20), 20);
    // From the limit on it asks for length + lines + k elements for each of the 16 reflectors in a
    // block.
    EXPECT_EQ(answer_to_generation(limit, 20, 18), (limit + 20 + 18) * 16);
    const auto answer_to_application = [&](index_t m, index_t n, index_t k) {
      T answer{};
      index_t info = 7;
      apply("L", "N", &m, &n, &k, static_cast<T*>(nullptr), &m, static_cast<T*>(nullptr), static_cast<T*>(nullptr), &m, &answer,
            &question, &info);
      return as_length(answer);
    };
    EXPECT_EQ(answer_to_application(100, 0, 10), 1);
    EXPECT_EQ(answer_to_application(100, 20, 0), 20);  // less would be refused
    EXPECT_EQ(answer_to_application(limit - 1, 20, 20), 20);
    EXPECT_EQ(answer_to_application(limit, 20, 16), 20);  // one block
    // The 17th reflector starts a second block, and the answer goes from 20 to 2065 * 16 = 33040.
    EXPECT_EQ(answer_to_application(limit, 20, 17), (256 * 8 + 17) * 16);
  });
}

// A few reflectors make no block, whose work space would take many times the matrix.
TYPED_TEST(Orth, NarrowMatricesNeedNoMoreWorkSpaceThanTheyHave) {
  using T = TypeParam;
  const index_t length = 1'000'000, lines = 4, question = -1;
  T* const unread = nullptr;
  for (const int threads : {1, 8}) {
    const with_threads count(threads);
    const auto expect_little = [&](const char* name, const auto& ask) {
      T answer{};
      index_t info = 7;
      ask(&answer, &info);
      EXPECT_EQ(info, 0) << name;
      // The bound is 4,010,000 elements, the matrix and a little more. Room of length + lines + k
      // for each reflector in a block of 16 would come to about 16 million.
      EXPECT_LE(as_length(answer), length * lines + 10'000) << name << " on " << threads;
    };
    for_each_form([&]<class Form>(Form, const char* name, const auto& generate, const auto& apply) {
      const index_t m = Form::by_columns ? length : lines, n = Form::by_columns ? lines : length;
      expect_little(name, [&](T* work, index_t* info) { generate(&m, &n, &lines, unread, &m, unread, work, &question, info); });
      expect_little(name, [&](T* work, index_t* info) {
        // Q has order 4 here and C is 1,000,000 by 4, so the long side is in C and not in the
        // reflectors.
        apply("R", "N", &length, &lines, &lines, unread, &lines, unread, unread, &length, work, &question, info);
      });
    });
    // In this case and the next the reflectors have at most 4 elements, and the long side is the
    // one they are applied to, which alone calls for a work array of 1,000,000.
    expect_little("wide QR", [&](T* work, index_t* info) {
      driver::geqrf(&lines, &length, unread, &lines, unread, work, &question, info);
    });
    expect_little("tall LQ", [&](T* work, index_t* info) {
      driver::gelqf(&length, &lines, unread, &length, unread, work, &question, info);
    });
  }
}

TYPED_TEST(Orth, RefusesToGenerateFromWrongSizes) {
  using T = TypeParam;
  const with_reports reports;
  const with_threads count(4);
  // argument is the place in the driver's list: 2 is n, 3 is k, 5 is lda and 8 is lwork.
  struct wrong_case {
    index_t length, lines, k, lda_less, lwork;
    int argument;
  };
  for_each_form([&]<class Form>(Form, const char* name, const auto& generate, const auto&) {
    const std::string routine = std::string(1, upper(type_letter<T>)) + (is_complex<T> ? "UNG" : "ORG") + name;
    // In the first case there are more lines than places. By columns that means n > m and by rows
    // n < m, so n is to blame either way.
    for (const wrong_case& c :
         {wrong_case{50, 60, 30, 0, 60, 2}, {60, 50, 51, 0, 60, 3}, {60, 50, 50, 1, 60, 5}, {60, 50, 50, 0, 49, 8}}) {
      const index_t m = Form::by_columns ? c.length : c.lines, n = Form::by_columns ? c.lines : c.length, lda = m - c.lda_less;
      index_t info = 7;
      generate(&m, &n, &c.k, static_cast<T*>(nullptr), &lda, static_cast<T*>(nullptr), static_cast<T*>(nullptr), &c.lwork,
               &info);
      EXPECT_EQ(info, -c.argument);
      EXPECT_EQ(reports.take(), routine + " " + std::to_string(c.argument) + ";");
    }
  });
}

// On any number of threads, under the name of the routine that was called, with C as it was.
TYPED_TEST(Orth, RefusesToApplyWithWrongArguments) {
  using T = TypeParam;
  const with_reports reports;
  struct wrong_case {
    char side, trans;
    index_t m, n, k, lda_less, ldc_less, lwork;
    int argument;
  };
  for_each_form([&]<class Form>(Form, const char* name, const auto&, const auto& apply) {
    const std::string routine = std::string(1, upper(type_letter<T>)) + (is_complex<T> ? "UNM" : "ORM") + name;
    // The adjoint is 'C' for complex types and 'T' for real ones, and the other letter is refused.
    // 61 reflectors are too many for order 60 from the left, and 51 for order 50 from the right.
    for (const wrong_case& c : {wrong_case{'X', 'N', 60, 60, 20, 0, 0, 60, 1},
                                {'L', 'X', 60, 50, 20, 0, 0, 50, 2},
                                {'L', is_complex<T> ? 'T' : 'C', 60, 50, 20, 0, 0, 50, 2},
                                {'L', 'N', 60, 50, -1, 0, 0, 50, 5},
                                {'L', 'N', 60, 300, 61, 0, 0, 300, 5},
                                {'R', 'N', 60, 50, 51, 0, 0, 60, 5},
                                {'L', 'N', 60, 2, 20, 1, 0, 2, 7},
                                {'L', 'N', 60, 300, 50, 1, 0, 300, 7},
                                {'R', 'N', 60, 50, 20, 0, 1, 60, 10},
                                {'L', 'N', 60, 50, 20, 0, 0, 49, 12}}) {
      // The reflectors are stored order by k for the forms by columns and k by order for those by
      // rows. The lower bound of 1 keeps lda right when k = -1, so that k alone is wrong.
      const index_t order = c.side == 'L' ? c.m : c.n, rows = Form::by_columns ? order : std::max<index_t>(c.k, 1);
      const index_t lda = rows - c.lda_less, ldc = c.m - c.ldc_less;
      for (const int threads : {1, 4}) {
        SCOPED_TRACE(testing::Message() << routine << " on " << threads << ", argument " << c.argument);
        const with_threads count(threads);
        index_t info = 7;
        // All arrays are null, so the refusal must come before any of them is read.
        apply(&c.side, &c.trans, &c.m, &c.n, &c.k, static_cast<T*>(nullptr), &lda, static_cast<T*>(nullptr),
              static_cast<T*>(nullptr), &ldc, static_cast<T*>(nullptr), &c.lwork, &info);
        EXPECT_EQ(info, -c.argument);
        EXPECT_EQ(reports.take(), routine + " " + std::to_string(c.argument) + ";");
      }
    }
  });
}

}  // namespace
}  // namespace nuq::test
