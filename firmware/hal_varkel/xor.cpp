// XOR of one range of memory into another, as fast as the processor can.
#include "firmware/hal_varkel/xor.h"

#include <cstring>

namespace tarvo {

namespace {

// Works through whole rounds of four vectors and returns the bytes done. The compiler turns the copies into unaligned
// vector loads and stores.
template <size_t VectorBytes>
[[gnu::always_inline]] inline size_t xor_vectors(u8 *destination, const u8 *source, size_t bytes)
{
    using vector [[gnu::vector_size(VectorBytes)]] = u8;
    constexpr size_t ROUND_BYTES = 4 * VectorBytes;

    const size_t whole = bytes - bytes % ROUND_BYTES;
    for (size_t round = 0; round < whole; round += ROUND_BYTES) {
#pragma GCC unroll 4
        for (size_t lane = 0; lane < ROUND_BYTES; lane += VectorBytes) {
            vector a, b;
            memcpy(&a, destination + round + lane, VectorBytes);
            memcpy(&b, source + round + lane, VectorBytes);
            a ^= b;
            memcpy(destination + round + lane, &a, VectorBytes);
        }
    }
    return whole;
}

#if defined(__x86_64__)

[[gnu::target("avx2")]] size_t xor_avx2(u8 *destination, const u8 *source, size_t bytes)
{
    return xor_vectors<32>(destination, source, bytes);
}

// Every such processor has vectors of 16 bytes. For wider ones it has to be asked.
size_t xor_widest(u8 *destination, const u8 *source, size_t bytes)
{
    return __builtin_cpu_supports("avx2") ? xor_avx2(destination, source, bytes)
                                          : xor_vectors<16>(destination, source, bytes);
}

#else

size_t xor_widest(u8 *destination, const u8 *source, size_t bytes)
{
    return xor_vectors<16>(destination, source, bytes);
}

#endif

}  // namespace

void xor_into(u8 *destination, const u8 *source, size_t bytes)
{
    for (size_t i = xor_widest(destination, source, bytes); i < bytes; i++)
        destination[i] ^= source[i];
}

}  // namespace tarvo
