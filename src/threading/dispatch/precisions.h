/* Rows for several element types at once. The includer of a table defines K(name, type, family): the stub's name behind its
 * domain's prefix, its element type, and the alias template (families.hpp) that gives its function type.
 * `a` and `b` are the parts of the name before and behind the type's letter. */
#define NUQ_SD(a, b, family) K(a##s##b, float, family) K(a##d##b, double, family)
#define NUQ_CZ(a, b, family) K(a##c##b, std::complex<float>, family) K(a##z##b, std::complex<double>, family)
#define NUQ_SDCZ(a, b, family) NUQ_SD(a, b, family) NUQ_CZ(a, b, family)
/* A real result or a real factor with a complex vector. */
#define NUQ_SC_DZ(a, b, family) K(a##sc##b, std::complex<float>, family) K(a##dz##b, std::complex<double>, family)
#define NUQ_CS_ZD(a, b, family) K(a##cs##b, std::complex<float>, family) K(a##zd##b, std::complex<double>, family)
#define NUQ_LOW(a, b, family) \
  K(a##bf16bf16f32##b, nuq::bf16bf16f32, family) K(a##s16s16s32##b, nuq::s16s16s32, family) K(a##s8u8s32##b, nuq::s8u8s32, family)
