/* Typed prototypes of the rows in LAPACK_ROWS, a table that the includer names. Included once for each table. */
extern "C" {
#define NUQ_PROTOTYPE(name, type, family_type) NUQ_VISIBLE nuq::family::family_type<type> nuq_lapack_##name;
#define REAL_TYPES(prefix, routine, archive, family) \
  NUQ_PROTOTYPE(prefix##s##routine, float, family) NUQ_PROTOTYPE(prefix##d##routine, double, family)
#define COMPLEX_TYPES(prefix, routine, archive, family) \
  NUQ_PROTOTYPE(prefix##c##routine, nuq::cfloat, family) NUQ_PROTOTYPE(prefix##z##routine, nuq::cdouble, family)
#define ALL_TYPES(prefix, real, complex, real_archive, complex_archive, real_family, complex_family) \
  REAL_TYPES(prefix, real, real_archive, real_family) COMPLEX_TYPES(prefix, complex, complex_archive, complex_family)
#include LAPACK_ROWS
#undef REAL_TYPES
#undef COMPLEX_TYPES
#undef ALL_TYPES
#undef NUQ_PROTOTYPE
}
#undef LAPACK_ROWS
