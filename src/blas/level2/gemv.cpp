#include "blas/exports.hpp"
#include "blas/kernels.hpp"
#include "blas/level1/frame.hpp"
#include "blas/level2/gemv_choice.hpp"
#include "blas/level2/letters.hpp"
#include "blas/level2/partial_sums.hpp"
#include "blas/split.hpp"
#include "threading/free_cores.hpp"
#include "threading/reproducibility.hpp"
#include "threading/work_array.hpp"

// y := alpha * op(A) * x + beta * y. `outer` counts the elements of y, `inner` the products in each of them.
namespace nuq {
namespace {

// The scalars are copies: a caller's may stand in y, which the threads write.
template <class T>
struct gemv_call {
  const char* trans;
  const index_t *m, *n;
  T alpha;
  const T* a;
  const index_t* lda;
  const T* x;
  const index_t* incx;
  T beta;
  T* y;
  const index_t* incy;

  bool transposed() const { return !same_letter(trans, 'N'); }
  index_t outer() const { return transposed() ? *n : *m; }
  index_t inner() const { return transposed() ? *m : *n; }
  index_t bytes() const { return *m * *n * index_t{sizeof(T)}; }

  void whole() const { xgemv(trans, m, n, &alpha, a, lda, x, incx, &beta, y, incy); }

  void elements_of_y(range part) const {
    T* result = part_of(y, outer(), part, *incy);
    if (transposed())
      xgemv(trans, m, &part.length, &alpha, a + part.start * *lda, lda, x, incx, &beta, result, incy);
    else
      xgemv(trans, &part.length, n, &alpha, a + part.start, lda, x, incx, &beta, result, incy);
  }

  // All of y without its old values, from a part of x.
  void part_of_the_sums(range part, T* result) const {
    const T zero{};
    const index_t one = 1;
    const T* factors = part_of(x, inner(), part, *incx);
    std::fill_n(result, outer(), zero);  // a kernel without columns, or one that refuses a wrong argument, writes nothing
    if (transposed())
      xgemv(trans, &part.length, n, &alpha, a + part.start, lda, factors, incx, &zero, result, &one);
    else
      xgemv(trans, m, &part.length, &alpha, a + part.start * *lda, lda, factors, incx, &zero, result, &one);
  }

  // One isn't multiplied by: a complex product would make NaN of the part beside an infinite one.
  void add_to_y(index_t i, T sum) const {
    T& element = *part_of(y, outer(), {i, 1}, *incy);
    element = beta == T{} ? sum : (beta == T{1} ? element : beta * element) + sum;
  }
};

// With real elements and y contiguous, no two threads write to one cache line. Where results must not depend on addresses, the
// cuts don't: kernels add up the last rows of a part in another order.
template <class T>
void split_result(index_t threads, const gemv_call<T>& call) {
  constexpr index_t line = 64 / sizeof(T);
  const bool aligned = !is_complex<T> && *call.incy == 1 && reproducibility::is_off();
  const index_t skew = aligned ? reinterpret_cast<std::uintptr_t>(call.y) / sizeof(T) % line : 0;
  // A kernel copies x for each piece of columns.
  constexpr index_t least_rows = 64;
  const index_t pieces = call.transposed() ? threads : pieces_of(threads, call.outer(), least_rows);
  for_each_piece(threads, pieces, call.bytes(), [&](index_t piece) {
    call.elements_of_y(call.transposed() ? split::balanced(call.outer(), pieces, piece)
                                         : split::rounded_up(call.outer(), pieces, piece, line, skew));
  });
}

template <class T>
void split_sums(index_t threads, const gemv_call<T>& call) {
  constexpr index_t least = 16;  // products behind each partial sum, which is added too
  const index_t outer = call.outer(), pieces = pieces_of(threads, call.inner(), least);
  const work_array<T> partial = make_work<T>(pieces * outer, 64);
  if (!partial) return call.whole();
  for_each_piece(threads, pieces, call.bytes(), [&](index_t piece) {
    call.part_of_the_sums(split::balanced(call.inner(), pieces, piece), &partial[piece * outer]);
  });
  add_partial_sums<T>(threads, pieces, outer, [&](range share) {
    for (index_t i = share.start; i < share.end(); ++i) {
      T sum = partial[i];
      for (index_t piece = 1; piece < pieces; ++piece) sum += partial[piece * outer + i];
      call.add_to_y(i, sum);
    }
  });
}

template <class T>
void gemv_omp(index_t threads, const char* trans, const index_t* m, const index_t* n, const T* alpha, const T* a,
              const index_t* lda, const T* x, const index_t* incx, const T* beta, T* y, const index_t* incy) {
  const gemv_call<T> call{known_trans(trans), m, n, *alpha, a, lda, x, incx, *beta, y, incy};
  if (threads <= 1 || *incy == 0) return call.whole();
  if (splits_sums<T>(call.transposed(), *m, *n, threads, nuq_serv_cpu_detect()))
    split_sums(threads, call);
  else
    split_result(threads, call);
}

template <class T>
void gemv(const char* trans, const index_t* m, const index_t* n, auto... others) {
  if (*m < 1 || *n < 1) return;
  constexpr index_t small_everywhere = 32;  // not worth asking for the processor
  if (*m <= small_everywhere && *n <= small_everywhere) return xgemv(known_trans(trans), m, n, others...);
  out_of_line([=] {
    const int cpu_class = nuq_serv_cpu_detect();
    if (is_small<T>(*m, *n, cpu_class)) return gemv_omp<T>(1, trans, m, n, others...);
    const machine_state machine{cpu_class, nuq_serv_orvex_cpu() != 0, reproducibility::off,
                                nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS)};
    const index_t threads = gemv_threads<T>(!same_letter(trans, 'N'), *m, *n, machine, nuq_serv_get_dynamic() == 1);
    const double bytes = static_cast<double>(*m * *n * index_t{sizeof(T)});
    gemv_omp<T>(paying_parts(static_cast<int>(threads), bytes), trans, m, n, others...);
  });
}

}  // namespace
}  // namespace nuq

NUQ_EXPORT_OMP_SDCZ(, gemv, gemv)
