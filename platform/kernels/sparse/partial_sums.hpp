#pragma once

#include "platform/kernels/sparse/meant.hpp"

// Small kernels around the products: scalars, cleared arrays, and what threads have summed up apart, which is added to y in the
// order of the threads.
namespace nuq::sparse {

template <class T, class I>
void ones(T* value) {
  *value = T{1};
}

template <class T, class I>
void neones(T* value) {
  *value = -*value;
}

template <class T, class I>
void zeros(T* first, const I* count) {
  if (*count > 0) std::fill_n(first, *count, T{});
}

template <class T, class I>
void zerocheck(const T* value, I* nonzero) {
  *nonzero = *value != T{};
}

// c := work + beta * c: the second half of a buffered product.
template <class T, class I>
void matcopy(const I* m, const I* n, T* c, const I* ldc, const T* work, const I* ldwork, const T* beta) {
  for (index_t j = 0; j < *n; ++j)
    for (index_t i = 0; i < *m; ++i) update(c[i + j * *ldc], *beta, work[i + j * *ldwork]);
}

template <class T>
void add_to(T* y, const T* part, index_t count) {
  for (index_t i = 0; i < count; ++i) y[i] += part[i];
}

// All threads but the last have a whole copy.
template <class T, class I>
void split_par(const I* first, const I* last, const I* threads, const I* length, const T* copies, T* y) {
  for (index_t t = 0; t + 1 < *threads; ++t)
    add_to(y + *first - 1, copies + t * *length + *first - 1, index_t{*last} - *first + 1);
}

// All threads but the last have the elements up to their own last one; slice s begins at the chunk of thread s - 1.
template <class T, class I>
void split_syml_par(const I* threads, const I* chunk, const I* slice, const I*, const T* const* buffers, T* y) {
  for (index_t t = *slice - 1; t + 1 < *threads; ++t) add_to(y, buffers[t] + (index_t{*slice} - 1) * *chunk, *chunk);
}

// All threads but the first have the elements from their own first one on.
template <class T, class I>
void split_symu_par(const I* count, const I* chunk, const I* slice, const I*, const T* const* buffers, T* y) {
  for (index_t t = 1; t <= *slice; ++t) add_to(y, buffers[t] + (*slice - t) * *chunk, *count);
}

}  // namespace nuq::sparse
