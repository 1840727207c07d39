// A sparse matrix from its coordinates, in the formats that the library knows.
#include <vok/sparse.h>

#include <cstdio>
#include <cstdlib>
#include <vector>

// Every routine says how it went.
static void check(int status)
{
    // Any other status ends the program, so the handles and pointers that a call fills are used
    // only after it succeeded.
    if (status == VOK_SPARSE_SUCCESS) return;
    std::fprintf(stderr, "failed with status %d\n", status);
    std::exit(1);
}

static void print(const char* name, const int32_t* values, int32_t count)
{
    std::printf("  %-14s", name);
    for (int32_t i = 0; i < count; ++i) std::printf(" %d", values[i]);
    std::printf("\n");
}

int main()
{
    // 4 x 6, the entries in any order, rows and columns counted from 0.
    int32_t rows[] = {3, 0, 0, 1, 2, 2, 0}, columns[] = {4, 1, 0, 1, 3, 2, 5};
    // Position k of the three arrays makes one entry: rows[1] = 0, columns[1] = 1 and values[1] =
    // 2 put a 2 at (0, 1).
    double values[] = {8, 2, 1, 4, 7, 6, 3};

    // This handle uses the three arrays above. The handles that follow own theirs.
    vok_sparse_handle_i4 *coordinates = nullptr, *by_rows = nullptr, *transposed = nullptr, *blocks = nullptr;
    check(vok_sparse_d_create_coo_i4(&coordinates, 0, 4, 6, 7, rows, columns, values));
    check(vok_sparse_convert_csr_i4(coordinates, VOK_SPARSE_NON_TRANSPOSE, &by_rows));
    check(vok_sparse_convert_csr_i4(coordinates, VOK_SPARSE_TRANSPOSE, &transposed));
    // Blocks of 2 x 2 turn 4 x 6 into 2 x 3 blocks. The seven entries touch four of them: 0 and 2
    // in the first block row, 1 and 2 in the second.
    check(vok_sparse_convert_bsr_i4(by_rows, 2, VOK_SPARSE_ROW_MAJOR, VOK_SPARSE_NON_TRANSPOSE, &blocks));
    // Row 0 was given as columns 1, 0, 5. Ordering comes before the export, so that they print as
    // 0 1 5.
    check(vok_sparse_order_i4(by_rows));

    int32_t indexing, layout, height, width, size, *starts, *ends, *indices;
    double* numbers;
    check(vok_sparse_d_export_csr_i4(by_rows, &indexing, &height, &width, &starts, &ends, &indices, &numbers));
    std::printf("compressed rows\n");
    print("starts", starts, height + 1);
    // Counting from 0, the last start is also the number of entries: starts are 0 3 4 6 7, so 7
    // columns follow.
    print("columns", indices, starts[height]);

    // The same variables are filled again, and height and width now count blocks.
    check(vok_sparse_d_export_bsr_i4(blocks, &indexing, &layout, &height, &width, &size, &starts, &ends, &indices,
                                     &numbers));
    std::printf("%d x %d blocks of %d x %d\n", height, width, size, size);
    print("starts", starts, height + 1);
    print("block columns", indices, starts[height]);

    std::vector<double> dense(6 * 4);
    const vok_sparse_descr general = {VOK_SPARSE_GENERAL, 0, 0};
    // The transpose has 6 rows of 4, so the 8 from (3, 4) lands in dense[4 * 4 + 3].
    check(vok_sparse_d_convert_dense_i4(transposed, general, VOK_SPARSE_ROW_MAJOR, 4, dense.data()));
    std::printf("the transpose, dense\n");
    for (int i = 0; i < 6; ++i)
        std::printf("  %g %g %g %g\n", dense[4 * i], dense[4 * i + 1], dense[4 * i + 2], dense[4 * i + 3]);

    for (vok_sparse_handle_i4* handle : {coordinates, by_rows, transposed, blocks}) vok_sparse_destroy_i4(handle);
}
