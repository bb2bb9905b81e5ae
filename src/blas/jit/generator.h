/*
 * Declares the template that turns one small matrix product into machine code, and the functions
 * that save and restore registers around it. The public part takes the product's description,
 * starts generation and holds the address to call. Underneath, work goes from the frame to the
 * loops over blocks of m and n, then to the sums over k in an axpy or a dot form, and on to the
 * update of C. Strategy and state pass through most of these steps by reference: one carries
 * decisions, the other the registers in use.
 */
#pragma once

#include <array>
#include <numeric>
#include <optional>
#include <utility>

#include "blas/jit/registers.h"

// The generator of one small product C := alpha * op(A) * op(B) + beta * C, and the owner of its code. Sizes, leading
// dimensions, scalars and transpositions are compiled into the kernel.
//
// Emitters run twice: with `dry_run` they take and give back the same registers as later, and emit nothing. What the first run
// finds out (which registers to save, how much stack to reserve) is needed at the start of the code that the second one writes.
// So decisions follow from the strategy and the state only, never from what has been emitted.
//
// The emitters stand in .ipp files; each element type has a source file that instantiates them all.
template <class T>
class NUQ_VISIBLE nuq_blas_jit_gemm_t : public nuq_blas_jit_code {
  using Address = nuq::jit::Address;
  using Operand = nuq::jit::Operand;
  using Opmask = nuq::jit::Opmask;
  using Reg64 = nuq::jit::Reg64;
  using Xmm = nuq::jit::Xmm;
  using Ymm = nuq::jit::Ymm;
  using Zmm = nuq::jit::Zmm;
  using RegExp = Xbyak::RegExp;
  using operand = nuq::jit::operand;
  using counted_loop = nuq::jit::counted_loop;
  using register_list = nuq::jit::register_list;
  using length_list = nuq::jit::length_list;
  using block_t = nuq::jit::accumulator_block<T>;
  using strategy_t = nuq_blas_jit_gemm_strategy;
  using state_t = nuq_blas_jit_gemm_state;

 public:
  // The leading dimensions come before the scalars, unlike in the exported functions. Neighbours
  // of equal type, such as alpha and beta, can be exchanged without the compiler noticing.
  nuq_blas_jit_gemm_t(long long m, long long n, long long k, long long lda, long long ldb, long long ldc, T alpha, T beta,
                      char transa, char transb, char layout, std::size_t max_code_size);
  // Virtual through the base, so an owner that knows only nuq_blas_jit_code can delete a kernel of
  // any element type, and the operator delete below is the one that runs.
  ~nuq_blas_jit_gemm_t() override;
  virtual std::uint32_t getErrorState() const;
  virtual void setErrorState(std::uint32_t state) const;
  // Being noexcept, it reports a lack of memory by null, and the new expression then skips the
  // constructor. Callers have to test the pointer.
  static void* operator new(std::size_t bytes) noexcept;
  static void operator delete(void* object);

  // Complex adds 2 and double precision adds 1: float is 201, double 202, cfloat 203 and cdouble
  // 204.
  int get_name() const { return (nuq::is_complex<T> ? 203 : 201) + !nuq::jit::is_single<T>; }
  long long get_m() const { return m_; }
  long long get_n() const { return n_; }
  long long get_k() const { return k_; }
  long long get_lda() const { return lda_; }
  long long get_ldb() const { return ldb_; }
  long long get_ldc() const { return ldc_; }
  T get_alpha() const { return alpha_; }
  T get_beta() const { return beta_; }
  int get_transa() const { return transa_; }
  int get_transb() const { return transb_; }
  int get_layout() const { return layout_; }

  // Both true when a kernel was made, which is usable if the error state is still 0. The second one leaves it to its caller to
  // exchange the operands for the transposed form.
  bool generate(strategy_t& strategy);
  bool generate_inner(strategy_t& strategy);
  // Transposing gives C^T = op(B)^T * op(A)^T, so m and n change places along with A and B: 3 by 5
  // with depth 7 becomes 5 by 3 with depth 7.
  void exchange_operands();

  std::uint64_t kernel_entry = 0;  // address of the kernel, or of the routine that stands in for it

 private:
  // frame.ipp
  void gemm(strategy_t& strategy, state_t& state, bool dry_run);
  bool can_scale_c_before_alpha(const strategy_t& strategy) const;
  void write_constants(const strategy_t& strategy, state_t& state);
  void write_gather_index(long long ld, bool wide, long long count);
  void take_pointers(const strategy_t& strategy, state_t& state);
  // Const, unlike take_pointers: giving registers back changes the state, not the code. The
  // pointers mustn't be used afterwards.
  void release_pointers(state_t& state) const;
  // EVEX instructions scale a one-byte displacement by the operand's size: with 64-byte vectors it
  // reaches 127 * 64 = 8128, in multiples of 64. Other offsets take four bytes and make the code
  // longer.
  bool shorten_displacements(const strategy_t& strategy, state_t& state, bool dry_run);
  void load_gather_index(const strategy_t& strategy, state_t& state, bool dry_run);
  void scale_c(strategy_t& strategy, state_t& state, bool dry_run);

  // loops.ipp
  void subgemm(long long level, long long m, long long n, long long k, strategy_t& strategy, state_t& state, bool dry_run);
  // In the loop methods m, n and k are the size of the piece in hand, which can be smaller than
  // m_, n_ and k_. The members would describe the whole product again.
  void m_loop(long long level, long long m, long long n, long long k, strategy_t& strategy, state_t& state, bool dry_run);
  void m_loop_inner(long long level, long long m, long long n, long long k, strategy_t& strategy, state_t& state, bool dry_run);
  void n_loop(long long level, long long m, long long n, long long k, strategy_t& strategy, state_t& state, bool dry_run);
  // The state is const but the strategy isn't: a choice may adjust the plan, yet takes no
  // registers. It has to come out the same in both runs, or the code wouldn't fit the registers
  // and stack that the dry run found.
  long long choose_m_block(long long m, long long columns, long long k, strategy_t& strategy, const state_t& state) const;
  long long choose_n_block(long long level, long long m, long long n, long long k, strategy_t& strategy,
                           const state_t& state) const;
  static void shift_rows(long long rows, state_t& state);
  static void get_m_vector_lengths(long long m, const strategy_t& strategy, length_list& pieces);
  counted_loop open_loop(long long count, const strategy_t& strategy, state_t& state, bool dry_run);
  void close_loop(const counted_loop& loop, state_t& state, bool dry_run);
  void declare_loop_cleanup(long long a, long long b, long long c, state_t& state);
  // The amounts are references here, while the other cleanup methods take copies. The caller's own
  // values may differ after this call, so one that needs the old ones later has to keep them.
  void defer_loop_cleanup(long long& a, long long& b, long long& c, state_t& state);
  void undefer_loop_cleanup(long long a, long long b, long long c, state_t& state);
  void perform_loop_cleanup(long long a, long long b, long long c, state_t& state, bool dry_run, bool do_a, bool do_b,
                            bool do_c);

  // budget.ipp
  long long inner_register_count(long long rows, long long columns, long long m, long long k, const strategy_t& strategy,
                                 const state_t& state) const;
  bool may_copy_c(long long m, const strategy_t& strategy) const;
  void adjust_C_copies(long long m, long long per_column, long long n, long long k, long long most, strategy_t& strategy,
                       const state_t& state) const;

  // pack.ipp
  void preload_or_copy_A(long long m, long long k, strategy_t& strategy_before, operand& a_before, strategy_t& strategy,
                         state_t& state, bool dry_run);
  void copy_A(long long m, long long k, const Reg64& buffer, long long ld, strategy_t& strategy, state_t& state, bool dry_run);
  void k_loop_body_copy(const length_list& pieces, long long count, const Reg64& buffer, long long ld, strategy_t& strategy,
                        state_t& state, bool dry_run);
  // Takes as const what preload_or_copy_A was given to fill in: the strategy and the operand A
  // from before. Both have to live in the caller between the two calls.
  void preload_copy_cleanup(const strategy_t& strategy_before, const operand& a_before, strategy_t& strategy, state_t& state,
                            bool dry_run);

  // k_axpy.ipp
  void k_loop_axpy(long long m, long long n, long long k, strategy_t& strategy, state_t& state, bool dry_run);
  void accumulate(block_t& block, long long k, strategy_t& strategy, state_t& state, bool dry_run);
  // Code in a loop is the same on every pass, so a first step that overwrites the sums instead of
  // adding to them works only without a loop. Sums that a loop adds to need a defined value before
  // it.
  void clear_accumulators(block_t& block, bool has_loop, bool dry_run);
  bool preloads_C(T alpha, const strategy_t& strategy, const state_t& state) const;
  T factor_of_preloaded_C(const state_t& state) const;
  void preload_C(block_t& block, strategy_t& strategy, state_t& state, bool dry_run);
  // Neither this nor join_parts has a dry_run to tell the runs apart, so the caller has to leave
  // out of the dry run whatever they would emit.
  void add_copies(const block_t& block);
  void join_parts(const block_t& block, const state_t& state);

  // k_axpy_body.ipp
  void k_loop_body_axpy(const block_t& block, long long steps, bool last, strategy_t& strategy, state_t& state, bool dry_run);
  void alloc_A_columns(long long m, long long count, strategy_t& strategy, state_t& state);
  void release_A_columns(state_t& state);
  void load_A_columns(long long count, long long position, long long group, long long offset, long long first_reg,
                      const length_list& pieces, strategy_t& strategy, state_t& state, bool dry_run);
  void load_due_columns(const block_t& block, nuq::jit::column_buffers& a, long long step, long long steps, bool last,
                        strategy_t& strategy, state_t& state, bool dry_run);
  void multiply_column(const block_t& block, long long sums, long long first_a, long long b_reg, long long b_offset,
                       long long product_reg, bool starts, const strategy_t& strategy, state_t& state);
  void multiply_add(const Xmm& sum, const Xmm& a, const Operand& b, const Xmm& product, long long count, bool starts, T alpha,
                    const strategy_t& strategy, state_t& state);

  // k_dot.ipp
  void k_loop_dot(long long m, long long n, long long k, strategy_t& strategy, state_t& state, bool dry_run);
  void k_loop_body_dot(const block_t& block, long long depth, strategy_t& strategy, state_t& state, bool dry_run);
  void preload_C_elements(block_t& block, strategy_t& strategy, state_t& state, bool dry_run);
  long long rows_together(long long left, long long vl) const;
  // The dot form leaves partial sums of one element of C in the lanes of a register: 1, 2, 3 and 4
  // have to become 10. Halving does it in few steps, as eight lanes shrink to four, two and one.
  void add_lanes(const block_t& block, long long vl, int scratch);
  void vshiftr_half(long long n, const Xmm& to, const Xmm& from);

  // c_update.ipp
  void update_C(const block_t& block, strategy_t& strategy, state_t& state, bool dry_run);
  void update_transposed_C(const block_t& block, long long m, strategy_t& strategy, state_t& state, bool dry_run);
  void update_C_vector(const block_t& block, long long offset, long long index, long long count, bool keep, T alpha,
                       strategy_t& strategy, state_t& state, bool dry_run);
  void multiply_by_alpha(const block_t& block, long long index, long long count, T alpha, const state_t& state);
  bool is_masked_tail(long long count, const Xmm& sum, const strategy_t& strategy) const;
  bool needs_copy_of_c(long long count, const Xmm& sum, bool keep, T alpha, const strategy_t& strategy) const;
  bool multiplies_on_load(T alpha, const strategy_t& strategy) const;
  T load_C(const Xmm& to, const Address& memory, long long offset, long long count, T alpha, strategy_t& strategy,
           state_t& state, bool dry_run);
  // alpha and beta are parameters although the object has them, because a part may have been
  // applied before. After multiply_by_alpha the factor left is 1: a sum of 3 with alpha 2 must end
  // as 6, not as 12.
  void combine(const Xmm& result, const Xmm& sum, const Operand& c, long long count, bool masked, T alpha, T beta,
               const strategy_t& strategy, const state_t& state);
  void scale_by_complex_beta(const block_t& block, long long index, long long count, const Xmm& c, T alpha, state_t& state,
                             bool dry_run);

  // transpose.ipp
  void transpose_in_place(long long width, long long count, long long phase, const register_list& registers, long long first,
                          long long stride, state_t& state, bool dry_run);
  void transpose_A_work(long long rows, long long depth, long long phase, long long count, long long period, long long offset,
                        long long first, long long stride, T scale, strategy_t& strategy, state_t& state, bool dry_run);
  static std::array<Xmm, 4> group_of(const register_list& registers, long long first, long long stride, long long width);
  static std::array<Xmm, 4> by_pairs(const std::array<Xmm, 4>& r);
  void interleave(const Xmm& to, const Xmm& a, const Xmm& b, bool second);
  void join_pairs(const Xmm& to, const Xmm& a, const Xmm& b, bool second);
  void regroup_two(const Xmm& r0, const Xmm& r1, const Xmm& a, long long width);
  void finish_four(const std::array<Xmm, 4>& r, const Xmm& even, const Xmm& odd, long long width);
  void bring_down(const Xmm& r, bool whole_register, long long phase, long long width);
  template <class Row, class Load>
  void regroup_four_rows(const std::array<Xmm, 4>& r, const Xmm& t0, const Xmm& t1, long long rows, long long depth,
                         const Row& row, const Load& load);
  template <class Row>
  void collect_column(int reg, int scratch, long long rows, const Row& row);
  template <class Row>
  void load_four_pairs(const std::array<Xmm, 4>& r, const Xmm& t0, long long rows, const Row& row);
  void take_position(const std::array<Xmm, 4>& r, long long i, long long phase, long long period, long long chunk,
                     long long first, long long stride, const strategy_t& strategy, const state_t& state);

  // memory.ipp
  RegExp evex_compress(const Reg64& base, long long offset, const state_t& state) const;
  // There are two kinds of mask: before AVX-512 a vector register, here given by its number vmask,
  // and with AVX-512 the opmask k. Under an opmask, zeroing clears the elements left out, where
  // merging keeps what the register held.
  void load_masked(const Xmm& to, const Address& from, long long n, long long vmask, Opmask k, const strategy_t& strategy,
                   bool zeroing);
  // A partial vector mustn't be written whole: with ldc 10 and m 7, storing eight elements from
  // the top of a column would overwrite one that isn't part of C.
  void store_masked(const Address& to, const Xmm& from, long long n, long long vmask, Opmask k, const strategy_t& strategy);
  void store_unmasked(const Address& to, long long reg, long long n, const strategy_t& strategy);
  void load_mul_masked(const Xmm& to, const Address& from, long long n, long long vmask, Opmask k, T scalar,
                       long long scalar_reg, const strategy_t& strategy, state_t& state);
  Xmm gather_index(long long n, bool wide, const state_t& state) const;
  void gather_mul_masked(const Xmm& to, const Reg64& base, long long disp, long long stride, long long n, bool wide, T scalar,
                         long long scalar_reg, strategy_t& strategy, state_t& state, bool dry_run);
  void gather(const Xmm& to, const Address& from, bool wide, bool partial, const strategy_t& strategy, const state_t& state);
  void scatter_masked(const Reg64& base, long long disp, long long stride, const Xmm& from, long long n, bool wide,
                      strategy_t& strategy, state_t& state, bool dry_run);
  // Gather instructions clear their mask as the elements arrive, so it has to be set again before
  // the next gather. With an empty mask nothing would be loaded.
  void restore_gather_mask(bool partial, strategy_t& strategy, state_t& state, bool dry_run);

  // masks.ipp
  static Opmask gather_tail_k();
  // Bit i stands for element i, so a tail of 3 needs the value 7. No instruction puts an immediate
  // into an opmask; the value has to pass through a general register or memory.
  void set_opmask(Opmask k, std::uint32_t value, state_t& state, bool dry_run);
  void load_mask(strategy_t& strategy, state_t& state, bool dry_run);
  void load_mask_work(strategy_t& strategy, state_t& state, bool dry_run);
  void reload_mask(strategy_t& strategy, state_t& state, bool dry_run);
  // Belongs in the same places in both runs, like the load, or the second run would find other
  // registers free than the first.
  void release_mask(strategy_t& strategy, state_t& state, bool dry_run);
  void load_maskk(strategy_t& strategy, state_t& state, bool dry_run);
  void release_maskk(strategy_t& strategy, state_t& state, bool dry_run);
  void load_mask1(strategy_t& strategy, state_t& state, bool dry_run);
  void reload_mask1(strategy_t& strategy, state_t& state, bool dry_run);
  void release_mask1(strategy_t& strategy, state_t& state, bool dry_run);
  void load_blend_mask(strategy_t& strategy, state_t& state, bool dry_run);

  // scalars.ipp
  void load_scalar(nuq::jit::shared_scalar& scalar, T value, const strategy_t& strategy, state_t& state, bool dry_run);
  void release_scalar(nuq::jit::shared_scalar& scalar, state_t& state);
  void load_alpha(strategy_t& strategy, state_t& state, bool dry_run);
  void release_alpha(strategy_t& strategy, state_t& state, bool dry_run);
  // A beta of 0 is more than a factor: in BLAS it means that C is written without being read,
  // since 0 times a NaN left in C would still be NaN.
  bool needs_beta(const strategy_t& strategy) const;
  void load_beta(strategy_t& strategy, state_t& state, bool dry_run);
  void release_beta(strategy_t& strategy, state_t& state, bool dry_run);
  bool needs_altsign(const strategy_t& strategy) const;
  void load_altsign(strategy_t& strategy, state_t& state, bool dry_run);
  void release_altsign(strategy_t& strategy, state_t& state, bool dry_run);
  void load_B(long long n, long long k, strategy_t& strategy, state_t& state, bool dry_run);
  void release_B(strategy_t& strategy, state_t& state, bool dry_run);
  void take_registers(register_list& list, long long count, state_t& state);
  void give_back(register_list& list, state_t& state);

  // instructions.ipp
  template <class Emit>
  void arithmetic(const nuq::jit::instruction<Emit>& operation, const Xmm& x1, const Xmm& x2, const Operand& op, long long n,
                  bool masked, const Opmask& k);
  // The short forms pass k0 with masked as false. In an EVEX mask field k0 means no mask, so it
  // can't serve as a real one.
  void vadd(const Xmm& x1, const Xmm& x2, const Operand& op, long long n) { vadd_masked(x1, x2, op, n, false, k0); }
  void vsub(const Xmm& x1, const Xmm& x2, const Operand& op, long long n) { vsub_masked(x1, x2, op, n, false, k0); }
  void vmul(const Xmm& x1, const Xmm& x2, const Operand& op, long long n) { vmul_masked(x1, x2, op, n, false, k0); }
  void vxor(const Xmm& x1, const Xmm& x2, const Operand& op, long long n) { vxor_masked(x1, x2, op, n, false, k0); }
  // The digits give the operands' roles: 213 is x1 = x2 * x1 + op, 231 is x1 = x2 * op + x1. With
  // x1 = 2, x2 = 3 and op = 4 they give 10 and 14, and vfnmadd231, which subtracts the product,
  // gives -10.
  void vfmadd213(const Xmm& x1, const Xmm& x2, const Operand& op, long long n) { vfmadd213_masked(x1, x2, op, n, false, k0); }
  void vfmadd231(const Xmm& x1, const Xmm& x2, const Operand& op, long long n) { vfmadd231_masked(x1, x2, op, n, false, k0); }
  void vfnmadd231(const Xmm& x1, const Xmm& x2, const Operand& op, long long n) {
    arithmetic(nuq::jit::fnmadd231, x1, x2, op, n, false, k0);
  }
  void vadd_masked(const Xmm& x1, const Xmm& x2, const Operand& op, long long n, bool masked, Opmask k) {
    arithmetic(nuq::jit::add, x1, x2, op, n, masked, k);
  }
  void vsub_masked(const Xmm& x1, const Xmm& x2, const Operand& op, long long n, bool masked, Opmask k) {
    arithmetic(nuq::jit::subtract, x1, x2, op, n, masked, k);
  }
  void vmul_masked(const Xmm& x1, const Xmm& x2, const Operand& op, long long n, bool masked, Opmask k) {
    arithmetic(nuq::jit::multiply, x1, x2, op, n, masked, k);
  }
  void vxor_masked(const Xmm& x1, const Xmm& x2, const Operand& op, long long n, bool masked, Opmask k);
  void vfmadd213_masked(const Xmm& x1, const Xmm& x2, const Operand& op, long long n, bool masked, Opmask k) {
    arithmetic(nuq::jit::fmadd213, x1, x2, op, n, masked, k);
  }
  void vfmadd231_masked(const Xmm& x1, const Xmm& x2, const Operand& op, long long n, bool masked, Opmask k) {
    arithmetic(nuq::jit::fmadd231, x1, x2, op, n, masked, k);
  }
  void vfmsub213_masked(const Xmm& x1, const Xmm& x2, const Operand& op, long long n, bool masked, Opmask k) {
    arithmetic(nuq::jit::fmsub213, x1, x2, op, n, masked, k);
  }
  void vaddp(const Xmm& x1, const Xmm& x2, const Xmm& x3) { arithmetic(nuq::jit::add, x1, x2, x3, 0, false, k0); }
  void vmulp(const Xmm& x1, const Xmm& x2, const Xmm& x3) { arithmetic(nuq::jit::multiply, x1, x2, x3, 0, false, k0); }
  void vxorp(const Xmm& x1, const Xmm& x2, const Xmm& x3) { arithmetic(nuq::jit::exclusive_or, x1, x2, x3, 0, false, k0); }
  void move(const Xmm& to, const Operand& from);
  void move(const Address& to, const Xmm& from);
  void vbroadcastd(const Xmm& x, const Operand& op);
  void broadcast_real(const Xmm& x, const Operand& op);
  void swap_parts(const Xmm& to, const Xmm& from);
  // To rotate is to multiply by i, which takes (re, im) to (-im, re): 4 + 8i becomes -8 + 4i. The
  // parts change places and one sign flips.
  void add_rotated(const Xmm& y, const Xmm& x, const Xmm& altsign);
  void vshuff128(const Ymm& to, const Ymm& a, const Operand& b, std::uint8_t lanes);
  void vswap128(const Ymm& to, const Ymm& from);
  void vinsert128(const Ymm& to, const Ymm& from, const Operand& part, std::uint8_t lane);
  void vextractf256(const Ymm& to, const Zmm& from, std::uint8_t half);
  // x86 unpack instructions work within each 128-bit lane: the low form for eight floats gives a0
  // b0 a1 b1 a4 b4 a5 b5. A whole transposition therefore also needs steps that move lanes, such
  // as vshuff128.
  void vunpck2lpd(const Xmm& to, const Xmm& a, const Xmm& b);
  void vunpck2hpd(const Xmm& to, const Xmm& a, const Xmm& b);
  void vunpck2lp(const Xmm& to, const Xmm& a, const Xmm& b);
  void vunpck2hp(const Xmm& to, const Xmm& a, const Xmm& b);
  void vunpcklpz(const Xmm& to, const Xmm& a, const Xmm& b);
  void vunpckhpz(const Xmm& to, const Xmm& a, const Xmm& b);
  void df(T value);
  // An x86 add holds a sign-extended 32-bit immediate, so not every long long fits into one
  // instruction: 2147483648 is the first positive value that doesn't.
  void add_immediate(const Reg64& reg, long long value);
  // The register's width follows from the bytes, not the count: four floats take 16, four doubles
  // 32.
  static Xmm vmm(long long count, long long number) { return nuq::jit::vmm_bytes(count * sizeof(T), number); }
  // Negative zero has the sign bit set and no other, so an exclusive or with it turns 1.5 into
  // -1.5. Complex elements need it in both parts; a plain 0.0 would change nothing.
  static T sign_bits() {
    if constexpr (nuq::is_complex<T>)
      return T(-0.0f, -0.0f);
    else
      return T(-0.0f);
  }

  // Members are initialised in this order, not in that of the constructor's parameters, where the
  // leading dimensions precede the scalars.
  long long m_, n_, k_;
  T alpha_, beta_;
  long long lda_, ldb_, ldc_;
  char transa_, transb_, layout_;
};

// Sources that include this header don't instantiate the members that aren't inline. Each type
// therefore needs its one explicit instantiation, or linking fails.
extern template class nuq_blas_jit_gemm_t<float>;
extern template class nuq_blas_jit_gemm_t<double>;
extern template class nuq_blas_jit_gemm_t<nuq::cfloat>;
extern template class nuq_blas_jit_gemm_t<nuq::cdouble>;

// Registers that a kernel has to leave as it found them. The sets tell which were taken; returned are the bytes on the stack.
NUQ_VISIBLE long long nuq_blas_save_gpr_regs(nuq::jit::CodeGenerator& code, const nuq_blas_register_allocator& registers);
NUQ_VISIBLE long long nuq_blas_save_vec_regs(nuq::jit::CodeGenerator& code, const nuq_blas_register_allocator& registers);
// Restoring needs the same sets as saving did: a register marked as taken in between would be read
// from a place where it was never stored.
NUQ_VISIBLE void nuq_blas_restore_gpr_regs(nuq::jit::CodeGenerator& code, const nuq_blas_register_allocator& registers);
NUQ_VISIBLE void nuq_blas_restore_vec_regs(nuq::jit::CodeGenerator& code, const nuq_blas_register_allocator& registers);
