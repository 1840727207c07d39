// How many processes of an MPI job share this machine. The launchers say so in the environment, each in
// a variable of its own; the first that gives a count of 1 or more decides for the life of the process.
#include <vok/service.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <limits>

using vok::i32;

namespace {

// The variable's leading integer, if the text ends there or goes on with `next`; else -1.
i32 integer_from(const char* variable, char next = '\0')
{
    const char* const text = std::getenv(variable);
    if (!text) return -1;
    char* end;
    errno = 0;
    const long value = std::strtol(text, &end, 10);
    const bool whole = end != text && *end == next;
    return whole && errno == 0 && value >= 0 && value <= std::numeric_limits<i32>::max() ? i32(value) : -1;
}

i32 processes_per_node()
{
    if (const i32 n = integer_from("VOK_MPI_PPN"); n > 0) return n;
    if (const i32 n = integer_from("Q_MPI_NUMBER_OF_MPI_PROCESSES_PER_NODE"); n > 0) return n;
    if (const i32 n = integer_from("Q_MPI_PIN_MAPPING", ':'); n > 0) return n;  // count:mapping
    if (const i32 n = integer_from("OMPI_COMM_WORLD_LOCAL_SIZE"); n > 0) return n;
    if (const i32 n = integer_from("MPI_LOCALNRANKS"); n > 0) return n;
    return -1;
}

}  // namespace

extern "C" i32 vok_serv_mpi_get_ppn(void)
{
    static constinit std::atomic<i32> known = 0;
    if (known == 0) known = processes_per_node();
    return known;
}
