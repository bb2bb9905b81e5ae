// All eigenvalues of an interval. A small matrix is solved as a dense one. Otherwise factors of A - shift B tell how many
// eigenvalues lie below a shift, which cuts the interval into slices of about a hundred. In each, a Krylov space of the inverse
// grows until it has shown as many eigenvalues as there are.

#include <new>

#include "platform/core/eigen/pencil.hpp"
#include "platform/core/eigen/routines.hpp"
#include "sparse_handle/eigen/symmetric.hpp"

namespace nuq::core {
namespace {

constexpr index_t slice_size = 100;
constexpr index_t no_memory = -2, not_found = 2;

template <class T>
struct eigenpairs {
  index_t room, found = 0;
  T *values, *vectors, *residuals;

  // In increasing order of what the vectors say of their values: that may exchange close ones.
  void add(const pencil<T>& m, index_t count, T* columns) {
    std::vector<std::pair<T, index_t>> order;
    std::vector<T> left(count), product(m.n), work(m.n);
    for (index_t i = 0; i < count; ++i) {
      T value, *const x = columns + i * m.n;
      divide(m.n, x, static_cast<T>(norm_of(m.n, x)), x);
      left[i] = m.refine(value, x, product.data(), work.data());
      order.emplace_back(value, i);
    }
    std::sort(order.begin(), order.end());
    for (const auto& [value, i] : order) {
      values[found] = value;
      residuals[found] = left[i];
      std::copy_n(columns + i * m.n, m.n, vectors + found++ * m.n);
    }
  }
};

// What a slice holds: vectors that are finished, and behind them the basis of the Krylov space at work. All are orthogonal in
// the sense of B.
template <class T>
class slice {
 public:
  slice(pencil<T>& matrices, T shift, T lower, T upper, index_t count, double accuracy)
      : m_(matrices),
        n_(matrices.n),
        shift_(shift),
        lower_(lower),
        upper_(upper),
        count_(count),
        accuracy_(accuracy),
        least_margin_(100 *
                      static_cast<double>(std::numeric_limits<T>::epsilon() * std::max(std::abs(lower), std::abs(upper)))),
        room_(std::min(n_, 4 * count + 60)),
        columns_((room_ + 1) * n_),
        product_(n_),
        work_(n_),
        projections_(room_ + 1) {}

  // One vector shows one copy of a multiple eigenvalue. The next ones begin where the finished vectors don't reach.
  index_t solve(eigenpairs<T>& result) {
    while (finished_ < count_) {
      const index_t before = finished_;
      if (const index_t error = grow()) return error;
      if (finished_ > before) continue;
      if (least_margin_ < 0) return not_found;
      least_margin_ = -least_margin_;
    }
    result.add(m_, count_, columns_.data());
    return 0;
  }

 private:
  T* column(index_t i) { return columns_.data() + i * n_; }

  // Takes out of a vector what `columns` columns have of it, twice, and gives it the length 1. The answer is what length it
  // had.
  T orthonormalise(index_t columns, T* x, T* last_projection) {
    for (int pass = 0; pass < 2 && columns > 0; ++pass) {
      const T one{1}, zero{}, minus{-1};
      m_.multiply_b(x, product_.data());
      driver::gemv("T", &n_, &columns, &one, column(0), &n_, product_.data(), &unit, &zero, projections_.data(), &unit);
      driver::gemv("N", &n_, &columns, &minus, column(0), &n_, projections_.data(), &unit, &one, x, &unit);
      if (last_projection) *last_projection += projections_[columns - 1];
    }
    m_.multiply_b(x, product_.data());
    const T length = std::sqrt(std::max(dot(n_, x, product_.data()), T{}));
    divide(n_, x, length, x);
    return length;
  }

  index_t grow() {
    random_.fill(3, n_, column(finished_));
    orthonormalise(finished_, column(finished_), nullptr);
    std::vector<T> alpha, beta;
    for (index_t size = 1, next_look = 10;; ++size) {
      const index_t last = finished_ + size - 1;
      T* const next = column(last + 1);
      m_.multiply_b(column(last), next);
      if (m_.solve(next, work_.data()) != NUQ_PDS_DONE) return not_found;
      T projection{};
      const T length = orthonormalise(last + 1, next, &projection);
      alpha.push_back(projection);
      beta.push_back(length);
      const bool is_full = last + 1 >= room_ || length <= 10 * std::numeric_limits<T>::epsilon() * std::abs(alpha[0]);
      if (size < next_look && !is_full) continue;
      next_look = std::max(size + 10, size * 5 / 4);
      if (const index_t answer = look(alpha, beta, is_full); answer != 0) return std::max<index_t>(answer, 0);
    }
  }

  // Finishes what has converged if the space has no more to show: then the answer is -1. It is 0 if the space should grow.
  index_t look(const std::vector<T>& alpha, const std::vector<T>& beta, bool is_full) {
    const index_t size = static_cast<index_t>(alpha.size());
    std::vector<T> d = alpha, e = beta, s(size * size), work(2 * size);
    index_t info = 0;
    steqr("I", &size, d.data(), e.data(), s.data(), &size, work.data(), &info);
    if (info != 0) return not_found;

    std::vector<std::pair<double, index_t>> inside;
    index_t unfinished = 0;
    for (index_t i = 0; i < size; ++i) {
      if (d[i] == T{}) continue;
      const double value = static_cast<double>(shift_) + 1 / static_cast<double>(d[i]);
      const double margin = std::min(value - static_cast<double>(lower_), static_cast<double>(upper_) - value);
      if (margin < least_margin_) continue;
      const double error = std::abs(static_cast<double>(beta.back()) * static_cast<double>(s[size - 1 + i * size]));
      const bool has_converged = error <= accuracy_ * std::abs(static_cast<double>(d[i]));
      if (has_converged) inside.emplace_back(-margin, i);
      unfinished += !has_converged;
    }
    const index_t missing = count_ - finished_, converged = static_cast<index_t>(inside.size());
    if (converged < missing && !is_full && (unfinished > 0 || converged == 0)) return 0;

    std::sort(inside.begin(), inside.end());
    inside.resize(std::min(converged, missing));
    std::vector<T> chosen;
    for (const auto& [margin, i] : inside) chosen.insert(chosen.end(), s.begin() + i * size, s.begin() + (i + 1) * size);
    const index_t taken = static_cast<index_t>(inside.size());
    std::vector<T> vectors(n_ * taken);
    if (taken > 0) multiply("N", n_, taken, size, column(finished_), n_, chosen.data(), size, vectors.data(), n_);
    std::copy(vectors.begin(), vectors.end(), column(finished_));
    finished_ += taken;
    return -1;
  }

  pencil<T>& m_;
  index_t n_;
  T shift_, lower_, upper_;
  index_t count_;
  double accuracy_;
  // A cut may touch an eigenvalue, of which only the number tells on what side it is. Such ones are taken last.
  double least_margin_;
  index_t room_, finished_ = 0;
  std::vector<T> columns_, product_, work_, projections_;
  random_numbers random_{{1, 2, 3, 5}};
};

template <class T>
class interval {
 public:
  interval(pencil<T>& matrices, double accuracy, eigenpairs<T>& result) : m_(matrices), accuracy_(accuracy), result_(result) {}

  index_t solve(T lower, T upper) {
    if (const index_t error = m_.factor(upper)) return error;
    const index_t below_upper = m_.below();
    if (const index_t error = m_.factor(lower)) return error;
    const index_t below_lower = m_.below();
    if (below_upper - below_lower > result_.room) return not_enough_room;
    return cut(lower, below_lower, upper, below_upper);
  }

 private:
  index_t cut(T lower, index_t below_lower, T upper, index_t below_upper) {
    const index_t count = below_upper - below_lower;
    if (count <= 0) return 0;
    // Eigenvalues like to lie in the middle, where a factor says little.
    const T shift = lower + static_cast<T>(0.4871) * (upper - lower);
    if (const index_t error = m_.factor(shift)) return error;
    const index_t below = m_.below();
    const T size = std::max(std::abs(lower), std::abs(upper));
    const bool is_narrow = upper - lower <= std::sqrt(std::numeric_limits<T>::epsilon()) * size;
    if (count <= slice_size || is_narrow) {
      const bool is_outside = below == below_lower || below == below_upper;
      const index_t error =
          solve_slice(is_outside && !is_narrow ? nearer_shift(lower, shift, upper) : shift, lower, upper, count);
      if (error != not_found || is_narrow) return error;
    }
    if (const index_t error = cut(lower, below_lower, shift, below)) return error;
    return cut(shift, below, upper, below_upper);
  }

  index_t solve_slice(T shift, T lower, T upper, index_t count) {
    if (shift != m_.shift())
      if (const index_t error = m_.factor(shift)) return error;
    return slice<T>(m_, shift, lower, upper, count, accuracy_).solve(result_);
  }

  // With all eigenvalues on one side of the last shift, and far from it, none would stand out. Most of the way to the nearest
  // ones, by inverse iteration.
  T nearer_shift(T lower, T shift, T upper) {
    std::vector<T> x(m_.n), y(m_.n), work(m_.n);
    random_numbers{{1, 2, 3, 5}}.fill(3, m_.n, x.data());
    for (int step = 0; step < 8; ++step) {
      m_.multiply_b(x.data(), y.data());
      if (m_.solve(y.data(), work.data()) != NUQ_PDS_DONE) return shift;
      divide(m_.n, y.data(), static_cast<T>(norm_of(m_.n, y.data())), x.data());
    }
    T nearest;
    m_.refine(nearest, x.data(), y.data(), work.data());
    return nearest > lower && nearest <= upper ? shift + static_cast<T>(0.99) * (nearest - shift) : shift;
  }

  pencil<T>& m_;
  double accuracy_;
  eigenpairs<T>& result_;
};

// Works on all eigenvalues, and not on those inside alone: where an end of the interval parts a cluster, the vectors of some of
// its eigenvalues can't be told.
template <class T>
index_t solve_dense(const pencil<T>& matrices, const triangle<T>& a, const triangle<T>& b, T lower, T upper,
                    eigenpairs<T>& result) {
  const index_t n = matrices.n;
  const auto dense = [&](const triangle<T>& from) {
    std::vector<T> full(n * n);
    from.for_each_entry(n, [&](index_t i, index_t j, T value) {
      full[i + j * n] += value;
      if (i != j) full[j + i * n] += value;
    });
    return full;
  };
  std::vector<T> full_a = dense(a), factor, vectors(n * n), values(n), beside_diagonal(n);
  const T one{1};
  // With B = U'U, the eigenvalues are those of the one matrix U'⁻¹ A U⁻¹.
  if (b.values) {
    factor = dense(b);
    index_t info = 0;
    driver::potrf("U", &n, factor.data(), &n, &info);
    if (info != 0) return not_found;
    driver::trsm("L", "U", "T", "N", &n, &n, &one, factor.data(), &n, full_a.data(), &n);
    driver::trsm("R", "U", "N", "N", &n, &n, &one, factor.data(), &n, full_a.data(), &n);
  }
  if (!std::all_of(full_a.begin(), full_a.end(), [](T element) { return std::isfinite(element); })) return not_found;
  if (make_tridiagonal(n, full_a.data(), n, vectors.data(), values.data(), beside_diagonal.data()) != NUQ_SPARSE_SUCCESS ||
      diagonalise(n, values.data(), beside_diagonal.data(), vectors.data()) != NUQ_SPARSE_SUCCESS)
    return not_found;
  if (b.values) driver::trsm("L", "U", "N", "N", &n, &n, &one, factor.data(), &n, vectors.data(), &n);

  const auto first = std::upper_bound(values.begin(), values.end(), lower), last = std::upper_bound(first, values.end(), upper);
  if (last - first > result.room) return not_enough_room;
  result.add(matrices, last - first, vectors.data() + (first - values.begin()) * n);
  return 0;
}

template <class T>
void solve(index_t n, const triangle<T>& a, const triangle<T>& b, const index_t* parameters, T* accuracy, index_t* loops,
           const T* lower, const T* upper, const index_t* m0, T* values, T* vectors, index_t* m, T* residuals, index_t* info) {
  eigenpairs<T> result{.room = *m0, .values = values, .vectors = vectors, .residuals = residuals};
  try {
    pencil<T> matrices(n, a, b);
    const double digits = static_cast<double>(std::min<index_t>(parameters[2], sizeof(T) == 8 ? 12 : 5));
    *info = n <= dense_order ? solve_dense(matrices, a, b, *lower, *upper, result)
                             : interval<T>(matrices, std::pow(10, -digits), result).solve(*lower, *upper);
  } catch (const std::bad_alloc&) {
    *info = no_memory;
  }
  *m = result.found;
  *loops = 1;
  *accuracy = result.found > 0 ? *std::max_element(residuals, residuals + result.found) : T{};
}

}  // namespace
}  // namespace nuq::core

extern "C" void nuq_feast_feastinit(nuq::index_t* parameters) { std::fill_n(parameters, nuq::core::feast_words, 0); }

#define NUQ_INTERVALS(p, T)                                                                                                \
  extern "C" void nuq_feast_##p##feast_scsrev(NUQ_FEAST_ARGS_scsrev(T)) {                                                  \
    nuq::core::solve<T>(*n, {a, a_rows, a_columns}, {}, parameters, accuracy, loops, lower, upper, m0, values, vectors, m, \
                        residuals, info);                                                                                  \
  }                                                                                                                        \
  extern "C" void nuq_feast_##p##feast_scsrgv(NUQ_FEAST_ARGS_scsrgv(T)) {                                                  \
    nuq::core::solve<T>(*n, {a, a_rows, a_columns}, {b, b_rows, b_columns}, parameters, accuracy, loops, lower, upper, m0, \
                        values, vectors, m, residuals, info);                                                              \
  }
NUQ_INTERVALS(s, float)
NUQ_INTERVALS(d, double)
