#pragma once

#include "direct_solver/disk/panels_on_disk.hpp"
#include "platform/core/solver/supernode/panel.hpp"

namespace nuq::solver {

// A panel whose values are in memory as long as this object lives, wherever the factor stands.
template <class T, class I>
class held_panel : public panel<T, I> {
 public:
  held_panel(const factor<T, I>& all, I s, bool is_changed)
      : panel<T, I>(panel_of(all, s)), on_disk_(all.on_disk), number_(s), is_changed_(is_changed) {
    if (on_disk_ == nullptr) return;
    this->values = static_cast<T*>(on_disk_->hold(number_));
    if (all.u_column_start != nullptr) this->u_values = this->values + this->height * this->width;
  }
  held_panel(held_panel&& other) noexcept
      : panel<T, I>(other),
        on_disk_(std::exchange(other.on_disk_, nullptr)),
        number_(other.number_),
        is_changed_(other.is_changed_) {}
  ~held_panel() {
    if (on_disk_ != nullptr) on_disk_->let_go(number_, is_changed_);
  }

 private:
  panels_on_disk* on_disk_;
  I number_;
  bool is_changed_;
};

}  // namespace nuq::solver
