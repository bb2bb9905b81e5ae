#pragma once

#include "direct_solver/factor/sparse_schur.hpp"
#include "platform/core/solver/supernode/factor.hpp"

namespace nuq::solver {

// The last rows and columns, once all others are eliminated: dense, row by row, both triangles, or with the factor's structure.
template <class T, class I>
struct schur_part {
  I first_panel = std::numeric_limits<I>::max();  // beyond the last one: no such part
  I first_column = 0;
  I size = 0;
  T* values = nullptr;                      // null: nobody wants them
  bool is_factored = false;                 // afterwards
  const sparse_schur<I>* sparse = nullptr;  // takes the place of `values`

  void store(const panel<T, I>& p, const factor_rules& rules, position list) const {
    if (sparse != nullptr) return sparse->store(p, list);
    if (values == nullptr) return;
    for (I c = 0; c < p.column_count; ++c) {
      for (I r = rules.unsymmetric ? 0 : c; r < p.row_count; ++r) {
        const T value = p.values[c * p.height + r];
        at(p.rows[r], p.rows[c]) = value;
        if (!rules.unsymmetric && r > c) at(p.rows[c], p.rows[r]) = rules.hermitian ? conjugate(value) : value;
      }
      if (!rules.unsymmetric) continue;
      for (I r = p.column_count; r < p.row_count; ++r) {
        at(p.rows[c], p.rows[r]) = p.u_values[c * p.below() + r - p.column_count];
      }
    }
  }

  // What was stored belongs to a scaled matrix. Once all of it is there, the caller gets it in the matrix's own units.
  void unscale(const solver_record<I>& record, const factor_set<I>& set) const {
    const real_of<T>* const of_columns = record.template scaling_of<real_of<T>>(set);
    if (values == nullptr || of_columns == nullptr) return;
    const real_of<T>* const of_rows = of_columns + (is_unsymmetric(record.kind) ? record.scalar_order : 0);
    const I* const rows = record.permutation.data() + first_column - 1;
    for (I i = 0; i < size; ++i)
      for (I j = 0; j < size; ++j) (values[position{i} * size + j] /= of_rows[rows[i] - 1]) /= of_columns[rows[j] - 1];
  }

 private:
  T& at(I row, I column) const { return values[position{row - first_column} * size + (column - first_column)]; }
};

}  // namespace nuq::solver
