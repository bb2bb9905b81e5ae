/*
 * Holds the memory of generated code and its error state. The constructor obtains a written and an
 * executable region, the assembler emits into the first, and install_code copies the finished
 * bytes into the second. The first failure stays in error_, and install_code then does nothing. An
 * emission belongs between start_pass and finish_pass, since the assembler keeps its own error per
 * thread.
 */
#include "blas/jit/assembler.h"

#include "platform/core/services.h"

namespace nuq::jit {
namespace {

constexpr std::size_t largest_region = 131072;
constexpr std::size_t page = 4096;

// The assembler takes a null buffer as the wish to allocate its own, so one that can't be had is replaced by no bytes at all.
std::uint8_t no_buffer[1];

std::uint8_t* make_region(std::size_t bytes) {
  return bytes > largest_region ? nullptr : static_cast<std::uint8_t*>(nuq_serv_jit_alloc(bytes, page));
}

}  // namespace

// A size of 0 becomes 1, so a region is never asked for with no bytes.
region_pair::region_pair(std::size_t size)
    : region_bytes(std::max<std::size_t>(size, 1)), written(make_region(region_bytes)), executable(make_region(region_bytes)) {}

region_pair::~region_pair() {
  if (written) nuq_serv_jit_free(written, region_bytes);
  if (!executable) return;
  nuq_serv_jit_set_exec(executable, region_bytes, 0);
  nuq_serv_jit_free(executable, region_bytes);
}

}  // namespace nuq::jit

nuq_blas_jit_code::nuq_blas_jit_code(std::size_t max_code_size)
    : region_pair(max_code_size),
      CodeGenerator(written ? region_bytes : 0, written ? written : nuq::jit::no_buffer),
      error_(written && executable ? nuq::jit::no_error : nuq::jit::no_code_memory) {}

nuq_blas_jit_code::~nuq_blas_jit_code() = default;

void nuq_blas_jit_code::start_pass() const { Xbyak::ClearError(); }

void nuq_blas_jit_code::finish_pass() const {
  const int refusal = Xbyak::GetError();
  if (refusal && !error_) error_ = refusal == Xbyak::ERR_CODE_IS_TOO_BIG ? nuq::jit::buffer_full : nuq::jit::bad_operand;
}

void nuq_blas_jit_code::install_code() {
  if (error_) return;
  // Set in advance, so that a refusal at either protection change leaves it standing.
  error_ = nuq::jit::protection_refused;
  if (!nuq_serv_jit_set_exec(executable, getSize(), 0)) return;
  std::memcpy(executable, getCode(), getSize());
  if (nuq_serv_jit_set_exec(executable, getSize(), 1)) error_ = nuq::jit::no_error;
}
