/* Sets the row macros of signature.h so that each row makes an inline C++ overload that takes plain
 * values and calls the C function VOK_NAME. It is included anew for each list of rows. */
#define ROUTINE(letters, result, name, ...)                                        \
    inline result name(VOK_LIST(VALUES, __VA_ARGS__))                              \
    {                                                                              \
        return VOK_##letters(VOK_NAME, name)(VOK_LIST(ADDRESSES, __VA_ARGS__));    \
    }
#define COMPLEX_RESULT(letters, type, name, ...)                                   \
    inline type name(VOK_LIST(VALUES, __VA_ARGS__))                                \
    {                                                                              \
        type result;                                                               \
        VOK_##letters(VOK_NAME, name)(&result, VOK_LIST(ADDRESSES, __VA_ARGS__));  \
        return result;                                                             \
    }
#define OWN ROUTINE
