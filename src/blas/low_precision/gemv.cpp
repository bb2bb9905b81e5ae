/*
 * Multiplies Bfloat16 or 8-bit integer matrices by vectors. Each entry point at the end fills a
 * product record, and gemv_bfloat16 or gemv_integer decides whether its whole() runs at once or
 * multiply_on_grid shares out the work. The grid knows nothing of element types: it asks the
 * record for finished elements of y, or, if sums are cut, for partial sums in a shared array,
 * which store() turns into y after the barrier. What may count only once, such as beta, is
 * therefore left out of partial sums and applied in store().
 */
#include <nuq/service.h>

#include "blas/exports.hpp"
#include "blas/kernels/stubs.hpp"
#include "blas/low_precision/rounding.hpp"
#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "blas/threads.hpp"
#include "threading/barrier.hpp"
#include "threading/processor.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

// Low-precision matrix-vector products. Threads take elements of y, or parts of the sums that make up all of y, or both: a grid
// of parts. Sums that are cut into parts are added up behind a barrier.
namespace nuq {
namespace {

// Below that a thread takes longer to start than its part on one thread.
constexpr index_t elements_a_thread = 32 * 1024;
index_t worthwhile_threads(index_t m, index_t n) {
  // A matrix of 256 by 512 has 131072 elements and gets 4 threads at most. Below 32768 the
  // quotient is 0, which callers treat like 1.
  return std::min<index_t>(blas_threads(0, static_cast<double>(m * n)), m * n / elements_a_thread);
}

struct cut {
  index_t total;
  index_t parts;
  index_t granule;

  // As many of the parts as rounding to whole granules leaves.
  cut without_empty() const {
    const index_t length = split::rounded_up(total, parts, 0, granule).length;
    // If the first part comes out at 32 elements, a total of 100 needs 4 parts, however many were
    // asked for. An empty total keeps one part, which also avoids dividing by zero.
    return {total, length > 0 ? quotient_up(total, length) : 1, granule};
  }
  range part(index_t i) const { return split::rounded_up(total, parts, i, granule); }
};

template <class Product>
void multiply_on_grid(const Product& product, const cut& elements, const cut& sums) {
  using Y = typename Product::result;
  const index_t length = elements.total;
  work_array<Y> partial;
  if (sums.parts > 1) {
    partial = make_work<Y>(sums.parts * length, 64);
    // Without memory the same number of parts is cut from the elements alone. That call has one
    // part of sums, so it allocates nothing and can't come back here.
    if (!partial)
      return multiply_on_grid(product, cut{length, elements.parts * sums.parts, elements.granule}, cut{sums.total, 1, 1});
  }
  const index_t parts = elements.parts * sums.parts;
  const int threads = static_cast<int>(std::min<index_t>(parts, nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS)));
  nuq_barrier complete;
  run_team(threads, [&](int rank, int size) {
    // The team may be smaller than the number of parts, so each thread takes every size-th one: of
    // 6 parts on 4 threads, rank 0 does 0 and 4, rank 1 does 1 and 5.
    for (index_t part = rank; part < parts; part += size) {
      const range mine = elements.part(part / sums.parts);
      if (mine.length < 1) continue;
      // Parts of one sum are numbered in a row: with 3 of them, part 7 is slot 1 of element part
      // 2. Each slot has its own stretch of partial, as long as y, so threads write without locks.
      const index_t slot = part % sums.parts;
      if (partial)
        product.partial_sums(mine, sums.part(slot), &partial[slot * length + mine.start]);
      else
        product.elements(mine);
    }
    if (!partial) return;
    // Any thread may have written a slot of the elements that this one adds up next, so all slots
    // must be complete first.
    nuq_barrier_wait(&complete, rank, size);
    const range mine = split::balanced(length, size, rank);
    for (index_t i = mine.start; i < mine.end(); ++i) {
      // The sum type can be wider than the parts: for integers it is double, which adds 32-bit
      // parts without overflow.
      typename Product::sum sum = partial[i];
      for (index_t slot = 1; slot < sums.parts; ++slot) sum += partial[slot * length + i];
      product.store(i, sum);
    }
  });
}

struct bfloat16_product {
  using result = float;
  using sum = float;

  const char* trans;
  const index_t *m, *n;
  const float* alpha;
  const std::uint16_t* a;
  const index_t* lda;
  const std::uint16_t* x;
  const index_t* incx;
  const float* beta;
  float* y;
  const index_t* incy;

  void whole() const { nuq_blas_xgemv_bf16bf16f32(trans, m, n, alpha, a, lda, x, incx, beta, y, incy, 1); }

  void elements(range part) const {
    bfloat16_product block = *this;
    // An element of y belongs to a row of A as stored, but to a column of A transposed. So the
    // part replaces m and steps a by 1, or replaces n and steps by lda.
    const bool as_stored = same_letter(trans, 'N');
    (as_stored ? block.m : block.n) = &part.length;
    block.a += part.start * (as_stored ? 1 : *lda);
    block.y += part.start * *incy;
    block.whole();
  }

  // Of A as it is stored, of which all rows are in one part.
  void partial_sums(range, range columns, float* sums) const {
    static constexpr float no_beta = 0;
    static constexpr index_t one = 1;
    bfloat16_product block = *this;
    block.n = &columns.length;
    block.a += columns.start * *lda;
    block.x += columns.start * *incx;
    // The array of sums holds no old y, and beta times y may be added only once, in store(). Alpha
    // is already in each partial sum.
    block.beta = &no_beta;
    block.y = sums;
    block.incy = &one;
    block.whole();
  }
  void store(index_t i, float sum) const {
    float& target = y[i * *incy];
    // With beta 0 the old y isn't used, so a NaN in it can't get into the result.
    target = *beta == 0 ? sum : sum + *beta * target;
  }
};

void gemv_bfloat16(const bfloat16_product& product) {
  const bool as_stored = same_letter(product.trans, 'N');
  const index_t length = as_stored ? *product.m : *product.n, terms = as_stored ? *product.n : *product.m;
  const index_t threads = std::min(worthwhile_threads(length, terms), quotient_up(length, 32));
  // With incy 0 all elements of y share one place, which threads would write at the same time.
  if (threads <= 1 || *product.incy == 0) return product.whole();
  // Parts of sums take memory as long as y for each thread: that doesn't pay for a tall A.
  constexpr index_t line = 16;
  // partial_sums cuts the columns of A as stored. The sums of a transposed product run down those
  // columns instead, so it is always cut by elements.
  if (as_stored && terms > length)
    multiply_on_grid(product, {length, 1, 1}, {terms, threads, 1});
  else
    multiply_on_grid(product, {length, threads, line}, {terms, 1, 1});
}

// The elements that make up one sum lie in a column of the matrix.
struct integer_product {
  using result = std::int32_t;
  using sum = double;

  const char *trans, *offsetc;
  const index_t *m, *n;
  const float* alpha;
  const char* a;
  const index_t* lda;
  const std::int8_t* ao;
  const char* x;
  const index_t* incx;
  const std::int8_t* bo;
  const float* beta;
  std::int32_t* y;
  const index_t* incy;
  const std::int32_t* co;
  // If it isn't 0, the letter for one offset per element is R instead of C.
  index_t swapped;

  void whole() const {
    nuq_blas_xgemv_s8u8s32(trans, offsetc, m, n, alpha, a, lda, ao, x, incx, bo, beta, y, incy, co, swapped, 1, 1);
  }
  // One offset for each element, instead of one for all.
  bool offset_for_each() const { return same_letter(offsetc, swapped ? 'R' : 'C'); }

  void elements(range part) const {
    integer_product block = *this;
    block.m = &part.length;
    // The terms of element i start at a + i * lda, so a step of one element is a whole column,
    // whatever trans says.
    block.a += part.start * *lda;
    block.y += part.start * *incy;
    if (offset_for_each()) block.co += part.start;
    block.whole();
  }

  // Plain sums: rounded once, when they are complete.
  void partial_sums(range part, range terms, std::int32_t* sums) const {
    static constexpr float no_factor = 1, no_beta = 0;
    static constexpr index_t one = 1;
    static constexpr std::int32_t no_offset = 0;
    // With lda 100, a part from element 2 and terms from 64 start at a + 264. The offsets ao and
    // bo belong to every term and stay in; alpha, beta and co wait for store().
    const integer_product block{trans,         "F",        &part.length,
                                &terms.length, &no_factor, a + part.start * *lda + terms.start,
                                lda,           ao,         x + terms.start * *incx,
                                incx,          bo,         &no_beta,
                                sums,          &one,       &no_offset,
                                swapped};
    block.whole();
  }
  void store(index_t i, double sum) const {
    std::int32_t& target = y[i * *incy];
    const double before = *beta == 0 ? 0 : static_cast<double>(*beta) * target;
    // Everything is added in double and rounded once, so cutting the sums brings in no extra
    // rounding.
    target = rounded(static_cast<double>(*alpha) * sum + before + co[offset_for_each() ? i : 0]);
  }
};

struct grid_of_parts {
  cut elements;
  cut sums;
};

// Cuts elements first, at about 64 or more a part, and spends the threads left over on cutting
// sums. For m = 256, n = 12288 and 16 threads that is 4 parts of elements by 4 of sums, each with
// 3072 terms.
grid_of_parts choose_parts(index_t m, index_t n, index_t lda, index_t threads, int cpu_class) {
  constexpr index_t few_terms = 3072;    // at least, in every part of a sum
  constexpr index_t most_terms = 16384;  // that 32 bits surely hold, with the largest offsets
  // For example n = 100 with lda = 110: columns are less than 128 bytes apart, and parts then go
  // by 64 elements.
  const bool crowded = n % 64 != 0 && lda < round_up(n, 64);
  const cut elements = cut{m, std::clamp<index_t>(m / 64, 1, threads),
                           crowded                          ? 64
                           : cpu_class == processor::avx512 ? 16
                                                            : 8}
                           .without_empty();
  index_t parts = std::max<index_t>(std::min(threads / elements.parts, n / few_terms), 1);
  // Once sums are cut, each part must fit 32 bits, even if that makes more parts than threads: n =
  // 100000 needs at least 7. multiply_on_grid deals the surplus out in turns.
  if (parts > 1) parts = std::max(parts, n / most_terms + 1);
  return {elements, cut{n, parts,
                        cpu_class == processor::avx512 ? 64
                        : cpu_class == processor::avx2 ? 32
                                                       : 16}
                        .without_empty()};
}

void gemv_integer(integer_product product) {
  const index_t n = *product.n, step = *product.incx;
  static constexpr index_t one = 1;
  // The vector is read for each element of y: a scattered one is brought together first, if there is memory.
  const work_array<char> together = step == 1 ? nullptr : make_work<char>(std::max<index_t>(n, 1), 64);
  // If there was no memory, x and incx stay as they were, and the product still reads the
  // scattered vector correctly.
  if (together) {
    for (index_t i = 0; i < n; ++i) together[i] = product.x[i * step];
    product.x = together.get();
    product.incx = &one;
  }
  const index_t threads = worthwhile_threads(*product.m, n);
  const bool small = *product.m <= 256 && n <= 512;
  // Both elements() and partial_sums() take the terms of a sum from a column of A, which doesn't
  // hold for N, so that case isn't cut.
  if (threads <= 1 || small || same_letter(product.trans, 'N') || *product.incy == 0) return product.whole();
  const grid_of_parts grid = choose_parts(*product.m, n, *product.lda, threads, nuq_serv_cpu_detect());
  if (grid.elements.parts * grid.sums.parts == 1) return product.whole();
  multiply_on_grid(product, grid.elements, grid.sums);
}

}  // namespace
}  // namespace nuq

extern "C" {

NUQ_VISIBLE void nuq_blas_gemv_bf16bf16f32(const char* trans, const std::int64_t* m, const std::int64_t* n, const float* alpha,
                                           const std::uint16_t* a, const std::int64_t* lda, const std::uint16_t* x,
                                           const std::int64_t* incx, const float* beta, float* y, const std::int64_t* incy) {
  // The braces fill the record in the order of its fields, so a field moved there must move here
  // too.
  nuq::gemv_bfloat16({trans, m, n, alpha, a, lda, x, incx, beta, y, incy});
}

NUQ_VISIBLE void nuq_blas_gemv_s8u8s32(const char* trans, const char* offsetc, const std::int64_t* m, const std::int64_t* n,
                                       const float* alpha, const void* a, const std::int64_t* lda, const std::int8_t* ao,
                                       const void* x, const std::int64_t* incx, const std::int8_t* bo, const float* beta,
                                       int32_t* y, const std::int64_t* incy, const int32_t* co, std::int64_t swapped) {
  // The elements of a and x are one byte wide, so as char pointers they can be stepped by element
  // counts.
  nuq::gemv_integer({trans, offsetc, m, n, alpha, static_cast<const char*>(a), lda, ao, static_cast<const char*>(x), incx, bo,
                     beta, y, incy, co, swapped});
}
}
