#include "sparse_handle/eigen/projected.hpp"

#include "sparse_handle/eigen/symmetric.hpp"

namespace nuq {
namespace {

// Moves the `count` wanted eigenvalues to the front of a triangular H.
template <class T>
class front_selection {
 public:
  front_selection(const char* which, index_t m, T* h, index_t ldh, T* q, T* real, T* imaginary)
      : largest_(*which == 'L'), m_(m), h_(h), ldh_(ldh), q_(q), real_(real), imaginary_(imaginary) {}

  bool make_room() {
    selected_ = make_work<index_t>(m_);
    integers_ = make_work<index_t>(m_);
    work_ = make_work<T>(m_);
    return selected_ && integers_ && work_;
  }

  index_t select(index_t count) {
    std::sort(real_, real_ + m_);
    count = std::min(count, m_);
    const T limit = largest_ ? real_[m_ - std::max<index_t>(count, 1)] : real_[std::max<index_t>(count, 1) - 1];
    // What lies beyond the limit, then as many as are missing of those that are equal to it.
    index_t missing = count;
    for (index_t i = 0; i < m_; ++i) {
      const T value = h_[i + i * ldh_];
      selected_[i] = count > 0 && (largest_ ? value > limit : value < limit);
      missing -= selected_[i];
    }
    for (index_t i = 0; i < m_ && missing > 0; ++i) {
      if (h_[i + i * ldh_] != limit) continue;
      selected_[i] = 1;
      --missing;
    }
    index_t moved;
    const index_t info = move_selected(moved);
    if (info != 0 || moved <= count) return info;
    // A complex pair came as a whole. It has to be the last, or another wanted one would stand behind the front.
    T farthest = h_[0];
    for (index_t i = 1; i < moved; ++i) {
      const T value = h_[i + i * ldh_];
      farthest = largest_ ? std::min(farthest, value) : std::max(farthest, value);
    }
    for (index_t i = 0; i < m_; ++i) selected_[i] = i < moved && h_[i + i * ldh_] != farthest;
    return move_selected(moved);
  }

 private:
  index_t move_selected(index_t& moved) {
    index_t info = 0;
    T unused;
    core::trsen("N", "V", selected_.get(), &m_, h_, &ldh_, q_, &m_, real_, imaginary_, &moved, &unused, &unused, work_.get(),
                &m_, integers_.get(), &m_, &info);
    return info;
  }

  bool largest_;
  index_t m_;
  T* h_;
  index_t ldh_;
  T *q_, *real_, *imaginary_;
  work_array<index_t> selected_, integers_;
  work_array<T> work_;
};

}  // namespace

template <class T>
int reduce_to_diag_form(const char* which, index_t m, T* h, index_t ldh, T* q, index_t iteration) {
  const auto d = make_work<T>(m), e = make_work<T>(m);
  if (!d || !e) return NUQ_SPARSE_NO_MEMORY;
  if (iteration <= 1) {
    for (index_t i = 0; i < m; ++i) {
      d[i] = h[i + i * ldh];
      if (i + 1 < m) e[i] = h[i + (i + 1) * ldh];
      q[i + i * m] = T{1};
    }
  } else if (const int status = make_tridiagonal(m, h, ldh, q, d.get(), e.get())) {
    return status;
  }
  if (const int status = diagonalise(m, d.get(), e.get(), q)) return status;

  std::fill_n(h, ldh * ldh, T{});
  const bool descending = *which == 'L';
  for (index_t i = 0; i < m; ++i) h[i + i * ldh] = d[descending ? m - 1 - i : i];
  if (!descending) return NUQ_SPARSE_SUCCESS;
  for (index_t j = 0; j < m / 2; ++j) std::swap_ranges(q + j * m, q + (j + 1) * m, q + (m - 1 - j) * m);
  return NUQ_SPARSE_SUCCESS;
}

template <class T>
int reduce_to_shur_form(const char* which, index_t k, index_t m, T* h, index_t ldh, T* q) {
  const auto real = make_work<T>(m), imaginary = make_work<T>(m);
  front_selection<T> front(which, m, h, ldh, q, real.get(), imaginary.get());
  if (!real || !imaginary || !front.make_room()) return NUQ_SPARSE_NO_MEMORY;
  const int status = with_work<T>([&](T* work, const index_t* lwork, index_t* info) {
    index_t unused;
    core::gees("V", "N", nullptr, &m, h, &ldh, &unused, real.get(), imaginary.get(), q, &m, work, lwork, &unused, info);
  });
  if (status != NUQ_SPARSE_SUCCESS) return status;

  // First more of them than wanted: a restart keeps these too.
  const index_t near_the_end = std::min(std::max(m / 3, k) + 2 * (k / 3), 3 * m / 5);
  if (front.select(near_the_end) != 0) return NUQ_SPARSE_INTERNAL;
  return status_of(front.select(k));
}

#define NUQ_INSTANTIATE(T)                                                          \
  template int reduce_to_diag_form(const char*, index_t, T*, index_t, T*, index_t); \
  template int reduce_to_shur_form(const char*, index_t, index_t, T*, index_t, T*);
NUQ_INSTANTIATE(float)
NUQ_INSTANTIATE(double)
#undef NUQ_INSTANTIATE

}  // namespace nuq
