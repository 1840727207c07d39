/* Includes VOK_FILE once for each value type: float, double and their complex numbers.
 * each_sd.h and each_cz.h do the same for the real and for the complex types.
 *
 * Set before:   VOK_FILE, and VOK_NAME(p, name), which makes a full name from the type's letter.
 * Inside it:    T is the value type, R its real type, and P(axpy) the name with the type's letter.
 *               VOK_P, VOK_RP, VOK_PR, VOK_IP and VOK_VP hand the letters of daxpy, dzasum, zdscal,
 *               idamax and vok_dgemm to another name-making macro.
 *
 * A file that is included this way includes nothing itself. Definitions in it must stand inside
 * extern "C": outside it, a slip in a parameter's type makes a C++ overload and not an error. */
#include <vok/rows/each_sd.h>
#include <vok/rows/each_cz.h>
