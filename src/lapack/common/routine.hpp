#pragma once

#include <nuq/service.h>

#include <algorithm>
#include <initializer_list>

#include "blas/scalar.hpp"
#include "platform/core/lapack/services.hpp"

namespace nuq {

// What a driver does under its name, "DGETRF": it asks for tuning answers, reports wrong arguments and tells how far it is.
// routine<T>("GETRF"), or routine<T>("ORGQR", "UNGQR") where the complex routine has a name of its own.
template <class T>
class routine {
 public:
  constexpr explicit routine(const char* name) {
    name_[length_++] = upper(type_letter<T>);
    while (*name) name_[length_++] = *name++;
  }
  constexpr routine(const char* real, const char* complex) : routine(is_complex<T> ? complex : real) {}

  // `query` is one of nuq::query. What the sizes are, and which of them a routine gives, depends on the routine.
  index_t tuning(int query, const char* options, index_t n1, index_t n2 = -1, index_t n3 = -1, index_t n4 = -1) const {
    const index_t wide_query = query;
    return nuq_lapack_ilaenv(&wide_query, name_, options, &n1, &n2, &n3, &n4);
  }

  void report(index_t argument) const { nuq_serv_xerbla(name_, &argument, length_); }

  // Sets info, and reports the first argument that is wrong: if (self.refuses(info, {{1, *m < 0}, {2, *n < 0}})) return;
  struct check {
    int argument;
    bool wrong;
  };
  bool refuses(index_t* info, std::initializer_list<check> checks) const {
    const check* const found = std::find_if(checks.begin(), checks.end(), [](const check& each) { return each.wrong; });
    *info = found == checks.end() ? 0 : -found->argument;
    if (*info != 0) report(found->argument);
    return *info != 0;
  }

  // Tells the user that `columns` are done. True when the user wants the routine to stop.
  bool is_stopped(int thread, index_t columns) const {
    const int step = static_cast<int>(columns);
    return nuq_serv_progress(&thread, &step, name_, length_) != 0;
  }

 private:
  char name_[12] = {};
  int length_ = 0;
};

}  // namespace nuq
