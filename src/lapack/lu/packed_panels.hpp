#pragma once

#include "blas/shared_kernels.hpp"
#include "lapack/sched/panel_teams.hpp"

// Factored panels that the kernel library keeps in packed form, so that each is packed once for the products of all teams. It
// has room for a few, and a new one takes the place of the oldest. All members of a team call each function together; those
// that return a bool do so for the team's leader.
namespace nuq {

template <class T>
class packed_panels {
 public:
  // For panels of `width` columns below the first `width` rows of a.
  packed_panels(index_t m, index_t width, T* a, index_t lda, index_t places, index_t teams)
      : m_(m), width_(width), a_(a), lda_(lda), places_(std::max<index_t>(places, 1)), teams_(teams) {}
  ~packed_panels() {
    const team_member alone{0, 1, &alone_};
    if (handle_) call(free, alone, 0, 0, {m_ - width_, width_, width_}, a_ + width_, a_, a_);
  }
  packed_panels(const packed_panels&) = delete;
  packed_panels& operator=(const packed_panels&) = delete;

  // A library without this kernel does nothing and reports no failure either.
  bool set_up(const team_member& member) {
    const sizes whole{m_ - width_, width_, width_};
    return call(init, member, 0, 0, whole, a_ + width_, a_, a_) == 0 && __atomic_load_n(&handle_, __ATOMIC_RELAXED) != 0;
  }

  // The rows of a panel below its diagonal block.
  bool pack(const team_member& member, index_t team, index_t panel, index_t rows, index_t columns, T* below) {
    return call(pack_a, member, team, panel, {rows, columns, columns}, below, a_, a_) == 0;
  }

  // C -= panel * B.
  struct sizes {
    index_t m, n, k;
  };
  void multiply(const team_member& member, index_t team, index_t panel, const sizes& product, T* below, T* b, T* c) {
    call(compute, member, team, panel, product, below, b, c);
  }

  // Nobody needs the panel any more.
  void drop(const team_member& member, index_t team, index_t panel, const sizes& product, T* below, T* b, T* c) {
    call(drop_a, member, team, panel, product, below, b, c);
  }

 private:
  enum operation : index_t { init, pack_a, compute, drop_a, free };

  index_t call(index_t operation, const team_member& member, index_t team, index_t panel, const sizes& product, const T* a,
               const T* b, T* c) {
    static constexpr detail::kernel_family<nuq_blas_xsgemm_internal_team, nuq_blas_xdgemm_internal_team,
                                           nuq_blas_xcgemm_internal_team, nuq_blas_xzgemm_internal_team>
        xgemm_internal_team;
    const T minus_one = -1, one = 1;
    const index_t place = panel % places_, rank = member.rank, size = member.size;
    return xgemm_internal_team("N", "N", &product.m, &product.n, &product.k, &minus_one, a, &lda_, b, &lda_, &one, c, &lda_,
                               &operation, &handle_, &place, &places_, &team, &teams_, &rank, &size, &member.room->barrier);
  }

  const index_t m_, width_;
  T* const a_;
  const index_t lda_, places_, teams_;
  index_t handle_ = 0;
  team_room alone_;
};

}  // namespace nuq
