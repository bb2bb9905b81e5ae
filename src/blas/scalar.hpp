#pragma once

#include <complex>
#include <cstdint>
#include <type_traits>

// Element types of the BLAS domain, and what depends on them alone.
namespace nuq {

using index_t = std::int64_t;
using cfloat = std::complex<float>;
using cdouble = std::complex<double>;

template <class T>
struct element {
  using real = T;
  static constexpr bool is_complex = false;
};
template <class R>
struct element<std::complex<R>> {
  using real = R;
  static constexpr bool is_complex = true;
};

template <class T>
using real_of = typename element<T>::real;
template <class T>
inline constexpr bool is_complex = element<T>::is_complex;

// The letter that stands for the type in routine names.
template <class T>
inline constexpr char type_letter = is_complex<T> ? (sizeof(real_of<T>) == 4 ? 'c' : 'z') : (sizeof(T) == 4 ? 's' : 'd');

// Its column in tables of s, d, c and z.
template <class T>
inline constexpr int type_index = (is_complex<T> ? 2 : 0) + (sizeof(real_of<T>) == 4 ? 0 : 1);

template <class T>
T conjugate(T value) {
  if constexpr (is_complex<T>) return std::conj(value);
  return value;
}

// Option letters are compared without case: bit 0x20 is all that tells the cases apart.
constexpr char upper(char letter) { return static_cast<char>(letter & ~0x20); }
constexpr bool same_letter(const char* letter, char wanted) { return upper(*letter) == wanted; }

}  // namespace nuq
