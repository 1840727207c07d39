/* What a handle is: for our own C++ code the record itself, so that an exported function takes it as it comes, and for
 * callers a struct that they know nothing of. They get what C sees here, whichever of the two languages they write. */

#ifdef __cplusplus
namespace vok::sparse {
template <class> struct Handle;
}
typedef vok::sparse::Handle<int32_t> vok_sparse_handle_i4;
typedef vok::sparse::Handle<int64_t> vok_sparse_handle_i8;
#else
typedef struct vok_sparse_handle_i4 vok_sparse_handle_i4;
typedef struct vok_sparse_handle_i8 vok_sparse_handle_i8;
#endif
