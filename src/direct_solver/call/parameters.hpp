#pragma once

#include "platform/core/solver/records.hpp"

namespace nuq::solver {

// The caller's parameters: as given, or the defaults where the caller sets none.
template <class I>
class call_parameters {
 public:
  explicit call_parameters(I* words) : words_(words) {}

  bool are_set() const { return words_ != nullptr && words_[parameter::are_set] != 0; }
  I operator[](int number) const {
    if (are_set()) return words_[number];
    switch (number) {
      case parameter::refinement_allowed: return 2;
      case parameter::scaling: return 1;
      default: return 0;
    }
  }
  int pivoting_of(matrix_kind kind) const {
    if (are_set()) return pivoting::from_parameter((*this)[parameter::pivoting_kind]);
    return is_unsymmetric(kind) ? pivoting::diagonal : pivoting::bunch_kaufman;
  }
  void report(int number, std::int64_t value) const {
    if (words_ != nullptr) words_[number] = static_cast<I>(value);
  }

  // Others would have to change what the arrays mean, or which results come back.
  bool are_supported() const { return (*this)[parameter::row_similarity] <= 0; }
  // The Schur complement, parts of solutions, or inverted blocks.
  bool want_more_than_a_factor() const {
    return (*this)[parameter::partial_solve] != 0 || (*this)[parameter::schur_complement] != 0 ||
           (*this)[parameter::inverted_blocks] != 0;
  }

 private:
  I* words_;
};

}  // namespace nuq::solver
