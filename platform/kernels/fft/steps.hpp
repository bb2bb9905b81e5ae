#pragma once

#include "platform/kernels/fft/lines.hpp"

// The steps of a group of lines side by side, each compiled for several kinds of processor: the way into vectors, the passes,
// the way back.
namespace nuq::fft {

// Neighbouring complex elements belong to neighbouring lines.
template <class R>
bool are_columns(const place<R>& p, index_t lines) {
  return lines == width<R> && p.line == 2 && (p.im == 1 || p.im == -1);
}

// The lower address of an element's parts that stand side by side.
template <class R>
NUQ_INLINE_IN_CLONES R* start_of_pairs(const place<R>& p) {
  return p.im < 0 ? p.at - 1 : p.at;
}
template <class R>
NUQ_INLINE_IN_CLONES bool are_pairs(const place<R>& p) {
  return p.im == 1 || p.im == -1;
}

// How one line is transformed: the passes of its columns, and where there are several, the factors for their rows.
template <class R>
struct single_plan {
  int columns;
  index_t rows;
  const pass_plan<R>* passes;
  int count;
  const R* factors;
};

#define NUQ_FOR_EACH_REAL(X) X(float) X(double)
#define NUQ_DECLARE_STEPS(R)                                                                                                 \
  /* Up to a group of neighbouring complex columns, whose rows begin so many numbers apart. */                               \
  void copy_columns(const R* from, index_t from_row, R* to, index_t to_row, int columns, index_t rows);                      \
  void load_lines(const place<R>& from, index_t length, int lines, cvec<R>* x);                                              \
  void store_lines(const cvec<R>* x, const place<R>& to, index_t length, int lines, R scale);                                \
  /* All passes from `first` to before `end`, to and fro; returns the buffer with the result. */                             \
  cvec<R>* run_passes(const pass_plan<R>* passes, int count, int first, int end, cvec<R>* x, cvec<R>* y);                    \
  /* One line, whose elements stand `step` numbers apart, with room for twice as many in `work`. */                          \
  void transform_single_line(const single_plan<R>& plan, const R* from, index_t from_step, R* to, index_t to_step,           \
                             bool backward, R scale, R* work);                                                               \
  /* Passes of radix 8 and 4 load columns and store them by themselves. */                                                   \
  void first_pass(const pass_plan<R>& pass, const place<R>& from, cvec<R>* x);                                               \
  void last_pass(const pass_plan<R>& pass, const cvec<R>* x, const place<R>& to, R scale);                                   \
  /* A group of columns, `lines` of `rows` elements, times factors, becomes a part of groups of rows `distance` apart. */    \
  void turn_columns(const cvec<R>* columns, const cvec<R>* factors, index_t rows, int lines, cvec<R>* to, index_t distance); \
  /* The same column of several lines times the factors in one lane; its elements go `distance` apart. */                    \
  void turn_column(const cvec<R>* column, const cvec<R>* factors, int lane, index_t rows, cvec<R>* to, index_t distance);    \
  /* Factors of `count` rows for a group of columns: those of its first column, and what leads from there to the others. */  \
  void turn_steps(const root_parts<R>* firsts, const cvec<R>* steps, index_t count, cvec<R>* factors);                       \
  /* x(i) times factor(i), its parts exchanged before or after or not at all. */                                             \
  void multiply(cvec<R>* x, const std::complex<R>* factors, index_t length, bool exchange_before, bool exchange_after);      \
  /* The same with a factor for each line; those of the first `skipped` lanes belong to nobody here. */                      \
  void multiply(cvec<R>* x, const cvec<R>* factors, index_t length, int skipped);                                            \
  /* The same with the elements of one line. */                                                                              \
  void multiply(std::complex<R>* x, const std::complex<R>* factors, index_t length);                                         \
  /* Odd lines of reals. Elements 1 to length / 2 of the transform of x (1 + i) become twice the frequencies of x. */        \
  void split_odd_frequencies(cvec<R>* x, index_t length);                                                                    \
  /* Elements 1 to length - 1 of transformed pairs of reals become twice the frequencies of the reals. */                    \
  void split_frequencies(cvec<R>* x, const std::complex<R>* factors, index_t length);                                        \
  /* And back, with exchanged parts. Element 0 has the first and the highest frequency. */                                   \
  void join_frequencies(cvec<R>* x, const std::complex<R>* factors, index_t length);                                         \
  /* The same with `count` elements of one line from k on and those that mirror them; on the way back they may move. */      \
  void split_frequencies(std::complex<R>* x, index_t length, index_t k, const std::complex<R>* factors, index_t count);      \
  void join_frequencies(const std::complex<R>* from, std::complex<R>* to, index_t length, index_t k,                         \
                        const std::complex<R>* factors, index_t count);
NUQ_FOR_EACH_REAL(NUQ_DECLARE_STEPS)

}  // namespace nuq::fft
