#pragma once

// NUQ_EXPORT_AS(nuq_blas_daxpy, nuq::axpy<double>) defines the exported function, which a header has declared, as a call of the
// other one. It stands outside of all namespaces.
//
// A friend that a class template defines takes its parameters from the declaration, so that their list isn't written again.
// Compilers leave it out where nothing asks for its address.
#define NUQ_EXPORT_AS(name, ...)                                                     \
  template <class>                                                                   \
  struct name##_definition;                                                          \
  template <class Result, class... Arguments>                                        \
  struct name##_definition<Result(Arguments...)> {                                   \
    friend Result name(Arguments... arguments) { return __VA_ARGS__(arguments...); } \
    static constexpr auto* address = name;                                           \
  };                                                                                 \
  template struct name##_definition<decltype(name)>;
