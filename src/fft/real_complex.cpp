// Transforms between reals and complex frequencies on several threads.

#include "fft/exports.hpp"
#include "fft/four_step.hpp"
#include "fft/kernels/stubs.hpp"
#include "fft/pass.hpp"
#include "fft/real_edges.hpp"
#include "fft/spectrum_copy.hpp"

namespace nuq {
namespace {

// Splits transforms between reals and complex frequencies among threads, with the kernels for one
// precision chosen by this table. The entry points made at the end go through compute() to
// real_driver::run, which either gives whole transforms to threads or puts the threads to work
// inside one transform. Inside one, each dimension or pair of dimensions is a pass of share_pass,
// and a pass must end before the next, as its lines cross the runs of the one before. Forward
// starts with the reals and backward ends with them. A status other than 0 ends the sequence of
// passes.
template <class R>
struct stubs {
  static constexpr auto* rows = nuq_dft_ddz2_c_out_dft;
  static constexpr auto* columns = nuq_dft_z2_r_dft;
  // Complex columns in, and out come columns of real pairs in the output: the step before
  // pairs_to_rows when going back.
  static constexpr auto* columns_to_pairs = nuq_dft_zzd2_r_out_dft;
  static constexpr auto* pairs_to_rows = nuq_dft_zzd2_c_dft;
  // This one and the next three return their status, while the four above write it to an address
  // they are given.
  static constexpr auto* plane = nuq_dft_ddz2_nd_out_par;
  static constexpr auto* dimension = nuq_dft_ddz1_nd_out_par;
  static constexpr auto* plane_back = nuq_dft_zzd2_nd_out_par;
  static constexpr auto* dimension_back = nuq_dft_zzd1_nd_out_par;
  static constexpr auto* frequencies = nuq_dft_xz_line_frequencies;
};
// The driver takes these by name for either precision, so both tables need the same members with
// matching arguments.
template <>
struct stubs<float> {
  static constexpr auto* rows = nuq_dft_ssc2_c_out_dft;
  static constexpr auto* columns = nuq_dft_c2_r_dft;
  static constexpr auto* columns_to_pairs = nuq_dft_ccs2_r_out_dft;
  static constexpr auto* pairs_to_rows = nuq_dft_ccs2_c_dft;
  static constexpr auto* plane = nuq_dft_ssc2_nd_out_par;
  static constexpr auto* dimension = nuq_dft_ssc1_nd_out_par;
  static constexpr auto* plane_back = nuq_dft_ccs2_nd_out_par;
  static constexpr auto* dimension_back = nuq_dft_ccs1_nd_out_par;
  static constexpr auto* frequencies = nuq_dft_xc_line_frequencies;
};

// `whole` makes some transforms on the calling thread: whole(descriptor, input, output, count, work).
template <class R, bool backward, class Whole>
class real_driver {
  using T = std::complex<R>;
  using input_type = std::conditional_t<backward, T, R>;
  using output_type = std::conditional_t<backward, R, T>;

 public:
  // The number of threads is settled once here. All passes ask for the same number, which
  // share_pass needs to cut the same runs each time.
  real_driver(dfti_descriptor* descriptor, bool in_place, void* work, const Whole& whole)
      : d_(descriptor), in_place_(in_place), work_(work), threads_(fft_threads(descriptor)), whole_(whole) {}

  // Returns 0, or the status of a failure; missing arrays give 3 before anything is touched. In
  // place, arrays that don't fit the threaded layout are left to `whole` on the calling thread.
  int run(void* input, void* output) const {
    if (!input || !output) return 3;
    // Only arrays whose real and complex elements lie on each other bear threads in place.
    if (in_place_ && (input != output || !are_rows_on_each_other())) return whole_(d_, input, output, d_->transforms, work_);
    if (d_->transforms == 1) return one(input, output);

    // Fewer transforms than threads make a team of just that many, so nothing is left over then.
    const int team = static_cast<int>(std::clamp<index_t>(d_->transforms, 1, threads_));
    // 10 transforms on 8 threads leave 2, which is at most 4: 8 are shared and 2 go through one().
    // 14 leave 6, too many to defer: share_pass cuts all 14 into runs of 2, and the eighth run is
    // empty.
    const index_t rest = d_->transforms % team;
    // A few that are left over go one by one, with threads inside each.
    const bool defers = d_->rank != 1 && d_->is_worth_threads && rest > 0 && rest <= team / 2;
    const index_t together = d_->transforms - (defers ? rest : 0);
    int status = share_pass(d_, together, 1, threads_, work_, [&](range own, void* area) {
      return whole_(d_, input_at(input, own.start), output_at(output, own.start), own.length, area);
    });
    // These start after the shared ones are done, and a failure there or in one of these stops the
    // rest.
    for (index_t i = together; i < d_->transforms && status == 0; ++i) status = one(input_at(input, i), output_at(output, i));
    return status;
  }

 private:
  // Distances count elements of the side's own type: reals where reals are read, complex ones
  // where frequencies are. A driver for the other direction thus steps by another size.
  void* input_at(void* input, index_t transform) const { return moved<input_type>(input, transform * d_->input_distance); }
  void* output_at(void* output, index_t transform) const { return moved<output_type>(output, transform * d_->output_distance); }

  // True if each complex element covers exactly the two reals with twice its index, in all rows
  // and transforms. With 8 reals in a row there are 5 frequencies, so rows that are 5 complex
  // elements apart must be 10 reals apart. Then a thread that works on its own rows in place can't
  // write into those of another.
  bool are_rows_on_each_other() const {
    const auto real = [](const dfti_descriptor* node) { return backward ? node->output_stride : node->input_stride; };
    const auto complex = [](const dfti_descriptor* node) { return backward ? node->input_stride : node->output_stride; };
    if (d_->input_stride != 1 || d_->output_stride != 1) return false;
    for (const dfti_descriptor* node = d_->child; node; node = node->child) {
      if (real(node) != 2 * complex(node)) return false;
    }
    // The distance between transforms has no meaning for a single one, so it isn't compared then.
    const index_t reals = backward ? d_->output_distance : d_->input_distance;
    return d_->transforms == 1 || reals == 2 * (backward ? d_->input_distance : d_->output_distance);
  }

  // One transform, with threads inside it where that is possible. A single line needs a four-step
  // plan and more than one thread, otherwise `whole` does it.
  int one(void* input, void* output) const {
    if (d_->rank == 1) return d_->four_step && threads_ > 1 ? long_line(input, output) : whole_(d_, input, output, 1, work_);
    if (backward && d_->rank == 2 && d_->length == 1 && !in_place_) return whole_(d_, input, output, 1, work_);  // one line too
    if constexpr (backward)
      return d_->rank == 2 ? two_dimensions_back(input, output) : more_dimensions_back(input, output);
    else
      return d_->rank == 2 ? two_dimensions(input, output) : more_dimensions(input, output);
  }

  // Neighbouring reals are the parts of half as many complex elements. Of these, the first one has the first and the highest
  // frequency; the others and those that mirror them are converted together.
  int long_line(void* input, void* output) const {
    // The complex transform has this length, but the result has one element more, so a forward
    // output needs room for half + 1 of them.
    const index_t half = d_->length / 2;
    T* const elements = static_cast<T*>(output);
    const auto convert = [&](const void* from) {
      constexpr index_t grain = 512;  // a multiple of what kernels convert side by side: any team gets the same bits
      // The grain stays the same for any team: of 2048 elements, 3 threads get 1024, 1024 and
      // none.
      run_team(threads_, [&](int thread, int size) {
        const range own = run_of_items(half / 2, grain, size, thread);
        if (own.length > 0) stubs<R>::frequencies(d_->four_step, from, output, own.start, own.length, backward);
      });
    };
    if constexpr (backward) {
      const T* const from = static_cast<const T*>(input);
      // Both are read before elements[0] is written, because in place that is the same memory as
      // from[0]. Their imaginary parts don't count.
      const R zero = from[0].real(), highest = from[half].real();
      elements[0] = {zero + highest, zero - highest};
      convert(input);
      return transform_in_squares(d_, true, d_->scale<R>(true), output, output);
    }
    // Half the scale goes in here, and the factor 2 below makes up for it at both edges. Reals 1,
    // 2, 3, 4 with a scale of 1 are 1+2i and 3+4i; their sum 4+6i is halved to 2+3i. The first
    // frequency is then 2 * (2 + 3) = 10 and the highest 2 * (2 - 3) = -2.
    const int status = transform_in_squares(d_, false, d_->scale<R>(false) / 2, input, output);
    if (status != 0) return status;
    // Copies, since the next line overwrites the element that the highest frequency is made of
    // too.
    const R re = elements[0].real(), im = elements[0].imag();
    elements[0] = 2 * (re + im);
    elements[half] = 2 * (re - im);
    convert(output);
    return 0;
  }

  dft_compute_fn* complex_of(dfti_descriptor* node) const { return node->complex_functions.template of<R>(backward); }

  // First the real lines of the first dimension go to the output, shared by their index in the
  // second. Then the columns of frequencies are transformed where they stand. A column has an
  // element from every line, so the second pass can't begin earlier.
  int two_dimensions(void* input, void* output) const {
    dfti_descriptor* const second = d_->child;
    const index_t is1 = d_->input_stride, is2 = second->input_stride, os1 = d_->output_stride, os2 = second->output_stride;
    const int status = share_pass(d_, second->length, 1, threads_, work_, [&](range own, void* area) {
      int failure = 0;
      stubs<R>::rows(moved<R>(input, own.start * is2), moved<T>(output, own.start * os2), &is1, &is2, &os1, &os2, &own.length,
                     d_->real_functions.template of<R>(false), d_, &failure, area, 0);
      return failure;
    });
    if (status != 0 || second->length == 1) return status;
    // Columns next to each other are shared in whole cache lines, 4 complex doubles each. For 9
    // such columns and 8 threads there are 9 / 4 = 2 runs, of 8 columns and of 1.
    return share_pass(d_, d_->complex_length, grain_of<T>(os1), threads_, work_, [&](range own, void* area) {
      int failure = 0;
      stubs<R>::columns(moved<T>(output, own.start * os1), &os1, &os2, &own.length, complex_of(second), d_, &failure, area, 0);
      return failure;
    });
  }

  // In place the columns stay where they are. Another output has room for reals only: its columns hold pairs of them meanwhile,
  // the parts of one frequency of the first dimension. The first frequency and an even length's highest one are real lines:
  // together they are a pair too. An odd length's first one leaves out its imaginary part.
  int two_dimensions_back(void* input, void* output) const {
    dfti_descriptor* const second = d_->child;
    if (!in_place_ && goes_through_copy()) return through_copy(input, output);
    const index_t n = d_->length, m = second->length, is1 = d_->input_stride, os1 = d_->output_stride;
    // Another output with n = 5 has 3 columns: the first gives real 0 alone, the next two give
    // reals 1, 2 and 3, 4. With n = 4 there are 2 columns, for reals 0, 1 and 2, 3. In place both
    // lengths have 3 columns.
    const index_t left_out = in_place_ ? 0 : n % 2;
    const index_t columns = in_place_ ? n / 2 + 1 : (n + 1) / 2;
    // The row kernel must be told which of the two layouts the first pass has left, or it would
    // take the parts for those of other frequencies.
    const int arrangement = in_place_ ? dft::packed_with_zeros : dft::packed_permuted;
    const int status = share_pass(d_, columns, grain_of<T>(is1), threads_, work_, [&](range own, void* area) {
      index_t done = 0;
      if (in_place_) {
        // Each run completes just the edges among its own columns, so no two threads write the
        // same one.
        dft::complete_edges(static_cast<T*>(input), is1, second->input_stride, n, m, own);
      } else if (own.start == 0) {
        // The run that starts at 0 takes its first columns through a buffer, because the first one
        // is joined with the highest or loses its imaginary part, and the input isn't to change.
        // The remaining columns go straight to the output.
        done = std::min(group, own.length);
        if (const int failure = first_columns(input, output, done, area); failure != 0 || done == own.length) return failure;
      }
      const index_t column = own.start + done, left = own.length - done;
      int failure = 0;
      // The shift by left_out closes the gap of the missing imaginary part: for n = 5, column 1
      // begins at real 2 * 1 - 1 = 1.
      stubs<R>::columns_to_pairs(moved<T>(input, column * is1), moved<R>(output, (2 * column - left_out) * os1), &left,
                                 complex_of(second), d_, &failure, area, 0);
      return failure;
    });
    // With n = 1 each row is a single real that the column pass has finished. Only in place does
    // such a length come here, as one() gives the others to `whole`.
    const bool is_scale_applied = m > 1;  // of two lengths of 1, the first one has it
    if (status != 0 || (n == 1 && is_scale_applied)) return status;
    return share_pass(d_, m, 1, threads_, work_, [&](range own, void* area) {
      int failure = 0;
      stubs<R>::pairs_to_rows(moved<R>(output, own.start * second->output_stride), &os1, &second->output_stride, &own.length,
                              d_->real_functions.template of<R>(true), d_, &failure, area, arrangement);
      return failure;
    });
  }

  // Rows of an odd length begin anywhere in a cache line, so that threads with neighbouring columns would write to the same
  // ones in every row. In a copy with whole lines they don't.
  bool goes_through_copy() const {
    // For doubles this allows up to 524288 elements.
    constexpr index_t largest = 1 << 22;  // bytes
    return d_->length % 2 != 0 && d_->elements * static_cast<index_t>(sizeof(R)) <= largest;
  }
  int through_copy(void* input, void* output) const {
    constexpr index_t one = 1;
    const index_t n = d_->length, m = d_->child->length, columns = n / 2 + 1, is1 = d_->input_stride;
    // In reals, and a whole number of cache lines: 5 doubles have 3 columns, rounded up to 4
    // complex elements, so rows are 8 reals apart.
    const index_t pitch = 2 * round_up(columns, grain_of<T>(1));
    const work_array<R> copy = make_work<R>(m * pitch, 64);
    if (!copy) return no_memory;
    // Kernels read the strides from the nodes, so copies of both nodes lead them into the buffer
    // while the caller's descriptor stays as it is. The child must be linked anew, or the second
    // stride would still be that of the output.
    dfti_descriptor into = *d_, into_second = *d_->child;
    into.child = &into_second;
    into.output_stride = 1;
    into_second.output_stride = pitch;
    const int status = share_pass(d_, columns, grain_of<T>(1), threads_, work_, [&](range own, void* area) {
      int failure = 0;
      // The first columns are transformed as complex ones right in the copy, which has room for
      // the imaginary parts. The length is odd here, so there is no highest frequency to join.
      const index_t done = own.start == 0 ? std::min(group, own.length) : 0;
      if (done > 0) {
        T* const first = reinterpret_cast<T*>(copy.get());
        const index_t line = pitch / 2;
        dft::take_first_columns(static_cast<const T*>(input), is1, d_->child->input_stride, n, m, done, first, line);
        stubs<R>::columns(first, &one, &line, &done, complex_of(d_->child), d_, &failure, area, 0);
      }
      const index_t column = own.start + done, left = own.length - done;
      if (left == 0 || failure != 0) return failure;
      stubs<R>::columns_to_pairs(moved<T>(input, column * is1), copy.get() + 2 * column, &left, complex_of(d_->child), &into,
                                 &failure, area, 0);
      return failure;
    });
    if (status != 0) return status;
    // Each thread turns its rows into reals within the copy and then moves n of them per row to
    // the output, leaving out the padding. Until this pass the output is untouched.
    return share_pass(d_, m, 1, threads_, work_, [&](range own, void* area) {
      int failure = 0;
      stubs<R>::pairs_to_rows(copy.get() + own.start * pitch, &one, &pitch, &own.length,
                              d_->real_functions.template of<R>(true), d_, &failure, area, dft::packed_with_zeros);
      for (index_t j = own.start; j < own.start + own.length; ++j)
        dft::copy_run(copy.get() + j * pitch, 1, moved<R>(output, j * d_->child->output_stride), d_->output_stride, n);
      return failure;
    });
  }

  // As many columns as kernels take side by side, in a buffer meanwhile.
  static constexpr index_t group = dft::run_bytes / sizeof(T);
  // Handles columns 0 to count - 1 for two_dimensions_back. The buffer holds m rows of `count`
  // complex elements, without gaps, and belongs to this call; if there is no memory for it,
  // nothing has been written.
  int first_columns(void* input, void* output, index_t count, void* area) const {
    dfti_descriptor* const second = d_->child;
    const index_t m = second->length, one = 1, is1 = d_->input_stride, os1 = d_->output_stride;
    const work_array<T> columns = make_work<T>(m * count);
    if (!columns) return no_memory;
    dft::take_first_columns(static_cast<const T*>(input), is1, second->input_stride, d_->length, m, count, columns.get(),
                            count);
    int failure = 0;
    stubs<R>::columns(columns.get(), &one, &count, &count, complex_of(second), d_, &failure, area, 0);
    const index_t left_out = d_->length % 2;
    for (index_t j = 0; j < m; ++j) {
      const auto* const from = reinterpret_cast<const R*>(columns.get() + j * count);
      R* const to = moved<R>(output, j * second->output_stride);
      // For an odd length the first column is real, so one part of it is stored and the others
      // move up by one: with 3 columns a row gets 1 + 4 = 5 reals. For an even length both parts
      // count, the second being the highest frequency's.
      if (left_out) to[0] = from[0];
      dft::copy_run(from + 2 * left_out, 1, to + left_out * os1, os1, 2 * (count - left_out));
    }
    return failure;
  }

  // The first pass makes frequencies of the first two dimensions, and the later ones work on the
  // output in place, from the third dimension on.
  int more_dimensions(void* input, void* output) const {
    dfti_descriptor *const last = last_dimension(d_), *const before = last->parent;
    int status = share_pass(d_, last->length, 1, threads_, work_, [&](range own, void* area) {
      return stubs<R>::plane(moved<R>(input, own.start * last->input_stride), moved<T>(output, own.start * last->output_stride),
                             &own.length, d_->real_functions.template of<R>(false), complex_of(d_->child), d_, area, 0);
    });
    for (dfti_descriptor* node = d_->child->child; node && status == 0; node = node->child) {
      // A pass can't be shared along the dimension it transforms, as that would cut its lines. So
      // the last dimension is shared by the one before it, and the others by the last.
      const dfti_descriptor* const shared = node == last ? before : last;
      status = share_pass(d_, shared->length, 1, threads_, work_, [&](range own, void* area) {
        return stubs<R>::dimension(moved<T>(output, own.start * shared->output_stride), &own.length, &node->dimension, d_,
                                   complex_of(node), node, area, 0);
      });
    }
    return status;
  }

  // Out of place the steps before the final one need room for a whole spectrum, and the input must
  // survive, so they work in a buffer. The copied nodes and the buffer live until all passes are
  // done.
  int more_dimensions_back(void* input, void* output) const {
    if (in_place_) return more_dimensions_back(input, input, output, d_, d_);
    spectrum_copy copy(d_);
    const work_array<T> spectrum = make_work<T>(copy.elements());
    if (!spectrum) return no_memory;
    return more_dimensions_back(input, spectrum.get(), output, copy.into(), copy.out_of());
  }

  // From the last dimension to the third one by one, then the first two at once. `into` describes the way from the input to the
  // spectrum, `out_of` that from there to the output; in place they are the same.
  int more_dimensions_back(void* input, void* spectrum, void* output, dfti_descriptor* into, dfti_descriptor* out_of) const {
    dfti_descriptor *const into_last = last_dimension(into), *const last = last_dimension(out_of);
    const dfti_descriptor *const from = into_last->parent, *const to = last->parent;
    // The last dimension goes first and also carries the data from the input to the spectrum,
    // which is why both strides are needed. Its runs lie along the dimension before it.
    int status = share_pass(d_, from->length, 1, threads_, work_, [&](range own, void* area) {
      return stubs<R>::dimension_back(moved<T>(input, own.start * from->input_stride),
                                      moved<T>(spectrum, own.start * to->input_stride), &own.length, &into_last->dimension,
                                      complex_of(into_last), into, into_last, area, 0);
    });
    // Nothing to do for three dimensions; for five, these are the third and the fourth. The last
    // one is finished, so runs along it are free to go on independently.
    for (dfti_descriptor* node = out_of->child->child; node != last && status == 0; node = node->child) {
      status = share_pass(d_, last->length, 1, threads_, work_, [&](range own, void* area) {
        T* const share = moved<T>(spectrum, own.start * last->input_stride);
        return stubs<R>::dimension_back(share, share, &own.length, &node->dimension, complex_of(node), out_of, node, area, 0);
      });
    }
    if (status != 0) return status;
    // The conversion to reals comes at the end, since every other dimension needs complex
    // elements. In place, a run's reals cover its own frequencies, so threads stay apart.
    return share_pass(d_, last->length, 1, threads_, work_, [&](range own, void* area) {
      return stubs<R>::plane_back(moved<T>(spectrum, own.start * last->input_stride),
                                  moved<R>(output, own.start * last->output_stride), &own.length, out_of, last, area, 0);
    });
  }

  dfti_descriptor* const d_;
  const bool in_place_;
  // The caller's work area, which share_pass hands to the calling thread alone.
  void* const work_;
  const int threads_;
  // A reference, so the kernel must outlive the driver; compute() keeps the driver for one call.
  const Whole& whole_;
};

template <class R, bool backward, class Whole>
int compute(dfti_descriptor* descriptor, bool in_place, void* input, void* output, void* work, const Whole& whole) {
  return real_driver<R, backward, Whole>(descriptor, in_place, work, whole).run(input, output);
}

}  // namespace
}  // namespace nuq

// Defines two C functions, in place and with another output, that differ in the flag and in the
// kernel for whole transforms. With sc and forward the first is nuq_dft_compute_forward_sc_par and
// uses nuq_dft_xscforward. `direction` just forms names while `backward` selects the code, so the
// two must agree, as must `types` and R.
#define NUQ_REAL_DRIVERS(types, R, direction, backward)                                                                        \
  extern "C" int nuq_dft_compute_##direction##_##types##_par(nuq::dfti_descriptor** handle, void* in, void* out, void* work) { \
    return nuq::compute<R, backward>(*handle, true, in, out, work, nuq_dft_x##types##direction);                               \
  }                                                                                                                            \
  extern "C" int nuq_dft_compute_##direction##_##types##_out_par(nuq::dfti_descriptor** handle, void* in, void* out,           \
                                                                 void* work) {                                                 \
    return nuq::compute<R, backward>(*handle, false, in, out, work, nuq_dft_x##types##direction##_out);                        \
  }
NUQ_REAL_DRIVERS(sc, float, forward, false)
NUQ_REAL_DRIVERS(dz, double, forward, false)
NUQ_REAL_DRIVERS(cs, float, backward, true)
NUQ_REAL_DRIVERS(zd, double, backward, true)
