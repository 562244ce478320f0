// XOR of ranges of memory, as fast as the processor can.
#include "firmware/board/hal_varkel/xor.h"

#include <cstring>
#include <emmintrin.h>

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

[[gnu::target("avx2")]] size_t xor_avx2(u8 *destination, const u8 *source, size_t bytes)
{
    return xor_vectors<32>(destination, source, bytes);
}

// Every x86-64 processor has vectors of 16 bytes. For wider ones it has to be asked.
size_t xor_widest(u8 *destination, const u8 *source, size_t bytes)
{
    return __builtin_cpu_supports("avx2") ? xor_avx2(destination, source, bytes)
                                          : xor_vectors<16>(destination, source, bytes);
}

constexpr size_t LINE_BYTES = 64;
constexpr size_t LINE_VECTORS = LINE_BYTES / sizeof(__m128i);
constexpr size_t PREFETCH_BYTES = 16 * LINE_BYTES;

// The sources are volatile to keep the compiler from reading them once for the copy and again for the parity.
void copy_byte_with_parity(std::span<const strip_copy> strips, u8 *parity, size_t at)
{
    u8 sum = 0;
    for (const strip_copy &strip : strips) {
        const u8 data = *static_cast<const volatile u8 *>(strip.source + at);
        strip.destination[at] = data;
        sum ^= data;
    }
    parity[at] = sum;
}

// Only the drives will read the results, so they go past the caches. An ordinary store would first have to win its
// line back from whoever read the buffer last, and that takes longer than all the rest.
void copy_line_with_parity(std::span<const strip_copy> strips, u8 *parity, size_t at)
{
    __m128i sum[LINE_VECTORS] = {};
    for (const strip_copy strip : strips) {
        __builtin_prefetch(strip.source + at + PREFETCH_BYTES);
#pragma GCC unroll 4
        for (size_t i = 0; i < LINE_VECTORS; i++) {
            const __m128i data = reinterpret_cast<const volatile __m128i_u *>(strip.source + at)[i];
            _mm_stream_si128(reinterpret_cast<__m128i *>(strip.destination + at) + i, data);
            sum[i] ^= data;
        }
    }
#pragma GCC unroll 4
    for (size_t i = 0; i < LINE_VECTORS; i++)
        _mm_stream_si128(reinterpret_cast<__m128i *>(parity + at) + i, sum[i]);
}

}  // namespace

void xor_into(u8 *destination, const u8 *source, size_t bytes)
{
    for (size_t i = xor_widest(destination, source, bytes); i < bytes; i++)
        destination[i] ^= source[i];
}

void copy_with_parity(std::span<const strip_copy> strips, u8 *parity, size_t bytes)
{
    size_t at = 0;
    for (; at < bytes && reinterpret_cast<uintptr_t>(parity + at) % LINE_BYTES != 0; at++)
        copy_byte_with_parity(strips, parity, at);
    for (; at + LINE_BYTES <= bytes; at += LINE_BYTES)
        copy_line_with_parity(strips, parity, at);
    for (; at < bytes; at++)
        copy_byte_with_parity(strips, parity, at);

    // Stores that pass the caches are not ordered with the one that will start a drive.
    _mm_sfence();
}

}  // namespace tarvo
