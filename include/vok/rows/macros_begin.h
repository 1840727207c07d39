/* From here to macros_end.h the names of the macros that list and declare routines belong to the header, even if the
 * program has macros of the same names. It gets them back there. */
#pragma push_macro("BATCH")
#pragma push_macro("BETWEEN_TYPES")
#pragma push_macro("BOTH_BASES")
#pragma push_macro("COMMIT")
#pragma push_macro("COMPACT")
#pragma push_macro("COMPLEX_RESULT")
#pragma push_macro("COMPUTE")
#pragma push_macro("CORE_ROW")
#pragma push_macro("DIRECT")
#pragma push_macro("EXPORTED")
#pragma push_macro("EXPORTED_NAMED")
#pragma push_macro("HANDLE")
#pragma push_macro("INTEGER")
#pragma push_macro("IN_PLACE_AND_OUT")
#pragma push_macro("LAYER")
#pragma push_macro("LAYER_NAMED")
#pragma push_macro("LAYER_ROW")
#pragma push_macro("NAMED")
#pragma push_macro("OWN")
#pragma push_macro("PACK")
#pragma push_macro("PAIRS")
#pragma push_macro("PRODUCT")
#pragma push_macro("ROUTINE")
#pragma push_macro("SCALED")
#pragma push_macro("SHORT")
#pragma push_macro("SOLVES")
#pragma push_macro("SPHERE")
#pragma push_macro("THREADER")
#pragma push_macro("TRANSFORMS")
#pragma push_macro("TRIG_TRANSFORM")
#undef BATCH
#undef BETWEEN_TYPES
#undef BOTH_BASES
#undef COMMIT
#undef COMPACT
#undef COMPLEX_RESULT
#undef COMPUTE
#undef CORE_ROW
#undef DIRECT
#undef EXPORTED
#undef EXPORTED_NAMED
#undef HANDLE
#undef INTEGER
#undef IN_PLACE_AND_OUT
#undef LAYER
#undef LAYER_NAMED
#undef LAYER_ROW
#undef NAMED
#undef OWN
#undef PACK
#undef PAIRS
#undef PRODUCT
#undef ROUTINE
#undef SCALED
#undef SHORT
#undef SOLVES
#undef SPHERE
#undef THREADER
#undef TRANSFORMS
#undef TRIG_TRANSFORM

/* Strict compilers complain about macros whose list of parameters may be empty. */
#ifdef __clang__
#pragma clang diagnostic push
#pragma clang diagnostic ignored "-Wpedantic"
#endif
