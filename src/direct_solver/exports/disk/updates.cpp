#include "direct_solver/exports/disk/updates.hpp"

#include "threading/exported_function.hpp"

namespace nuq::solver {
namespace {

// Arguments by their places, from 1. Those of the buffers and of the thread come last, in the same order for all.
template <class T, class I>
class update_arguments {
 public:
  update_arguments(void* const* arguments, int count, matrix_kind kind)
      : arguments_(arguments), tail_(count - 9), kind_(kind) {}

  void run() const {
    const factor_rules rules(kind_, is_indefinite() && number(13) != 0 ? pivoting::diagonal : pivoting::bunch_kaufman);
    const I count = number(8);
    const panel<T, I> target = find_target(), source = find_source(rules, count);
    position* const map = array<position>(tail_ + 4);
    const I* const rows = source.rows + (source.row_count - count);
    turn(map, rows, count);
    update_panel(target, source, count, rules, blocks{}, map, array<position>(tail_ + 5), array<T>(tail_ + 7));
    turn(map, rows, count);
  }

 private:
  template <class Value>
  Value* array(int place) const {
    return static_cast<Value*>(arguments_[place - 1]);
  }
  I number(int place) const { return *array<I>(place); }
  // What stands at a place of a buffer, which an argument names.
  template <class Value>
  Value* at(int buffer, int place) const {
    return array<Value>(buffer) + (*array<position>(place) - 1);
  }
  bool is_indefinite() const { return !is_unsymmetric(kind_) && !is_positive(kind_); }

  // Places count from 1 in callers' maps, downwards from -1 in ours.
  static void turn(position* map, const I* rows, I count) {
    for (I i = 0; i < count; ++i) map[rows[i] - 1] = -map[rows[i] - 1];
  }

  panel<T, I> find_target() const {
    panel<T, I> p;
    p.height = p.row_count = number(1);
    p.width = p.column_count = number(2);
    p.first_column = number(3);
    p.values = at<T>(tail_ + 1, 6);
    p.rows = at<const I>(tail_ + 2, 7);
    if (is_unsymmetric(kind_)) p.u_values = at<T>(20, 17);
    return p;
  }

  // The caller points to the first row that takes part. A leading dimension of just these rows means that no others are there.
  panel<T, I> find_source(const factor_rules& rules, I count) const {
    panel<T, I> p;
    p.height = *array<position>(12);
    p.row_count = static_cast<I>(p.height);
    p.width = p.column_count = number(9);
    p.first_column = number(15);
    p.has_own_rows = p.height != count;
    const position before = p.height - count;
    p.values = at<T>(tail_ + 1, 10) - before;
    p.rows = at<const I>(tail_ + 2, 11) - before;
    if (is_unsymmetric(kind_)) p.u_values = at<T>(20, 18) - (*array<position>(21) - count);
    if (!is_indefinite()) return p;
    p.pivots = array<I>(14) + (p.first_column - 1);
    p.diagonal = array<T>(16) + (rules.bunch_kaufman() ? 2 : 1) * (p.first_column - 1);
    return p;
  }

  void* const* arguments_;
  int tail_;
  matrix_kind kind_;
};

template <matrix_kind Kind, class T, class I>
void update_by_name(auto*... addresses) {
  void* const all[] = {addresses...};
  update_arguments<T, I>(all, sizeof...(addresses), Kind).run();
}

}  // namespace
}  // namespace nuq::solver

#define K(name, count, kind, T, I) NUQ_EXPORT_AS(name, nuq::solver::update_by_name<nuq::solver::matrix_kind::kind, T, I>)
#include "direct_solver/exports/disk/updates.def"
#undef K
