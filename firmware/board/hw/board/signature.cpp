// RSA with the public exponent 65537, in schoolbook arithmetic.
#include "firmware/board/hw/board/signature.h"

#include "firmware/base/wire.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace tarvo {
namespace {

using number = std::array<u16, RSA_WORDS>;

constexpr unsigned WORD_BITS = 16;
constexpr unsigned EXPONENT_SQUARINGS = 16;

constexpr number RSA_MODULUS = {
    0xFB99, 0xA939, 0x14A4, 0x28D7, 0xB17B, 0x995B, 0x0D38, 0xB14F, 0x9244, 0xAD46, 0xC747, 0x685F, 0xC7EA,
    0x2CCA, 0x6FC3, 0xB0AE, 0xD2F5, 0xFC20, 0x155D, 0x963B, 0x1F2F, 0x6EF6, 0x86A8, 0xB634, 0xA0C1, 0xAB64,
    0x94EE, 0x3D2F, 0x8276, 0xA30E, 0xDBDC, 0x319C, 0xF984, 0x9F0B, 0x7319, 0xDCDB, 0xC291, 0xDD19, 0xBD2F,
    0x043C, 0xA908, 0xEDA9, 0x11B4, 0x832B, 0xA744, 0x8059, 0xB6C0, 0xFCCE, 0xF322, 0xE025, 0x7884, 0x3450,
    0x1943, 0xCDBA, 0xB485, 0xAF9A, 0x640B, 0xB613, 0x5F1A, 0xAEB6, 0xFE8B, 0xC841, 0xFE34, 0x3B62, 0xE08D,
    0xDAE5, 0xD4B0, 0xCF54, 0x32A5, 0x9F0B, 0x7B05, 0xDD98, 0xA0FB, 0xB204, 0xDB52, 0xE517, 0x17B6, 0x1425,
    0x48C4, 0x4975, 0xAA5F, 0x7484, 0x8A70, 0xB903, 0xD7E4, 0x2616, 0x797F, 0xAB4C, 0x4A43, 0x0CA7, 0xA71B,
    0xDD94, 0xB473, 0x5849, 0x220B, 0x7071, 0xB905, 0x1CC9, 0xF0D9, 0x52BC, 0x3616, 0xF985, 0x68D7, 0xC085,
    0xF964, 0x2198, 0x8A77, 0xD4BA, 0x1674, 0x7F1C, 0xBBEC, 0xC885, 0x22AC, 0x86A4, 0x6F98, 0x786F, 0xCE52,
    0x0009, 0xFAEA, 0x01DA, 0xB194, 0x36BC, 0x5190, 0x7BC9, 0xCEB6, 0x1DE8, 0x2F91, 0xD58A};
static_assert(RSA_MODULUS.back() >> (WORD_BITS - 1), "the estimate of a quotient digit relies on the top bit");

// What names SHA-256 in front of a digest.
constexpr u8 DIGEST_INFO[] = {0x30, 0x31, 0x30, 0x0D, 0x06, 0x09, 0x60, 0x86, 0x48, 0x01,
                              0x65, 0x03, 0x04, 0x02, 0x01, 0x05, 0x00, 0x04, 0x20};

// Adds `factor` times `addend` to the RSA_WORDS + 1 words at `sum`, and returns what they can't hold.
s64 add_multiple(u16 *sum, const number &addend, s64 factor)
{
    s64 carry = 0;
    for (unsigned i = 0; i <= RSA_WORDS; i++) {
        carry += sum[i] + (i < RSA_WORDS ? factor * addend[i] : 0);
        sum[i] = static_cast<u16>(carry);
        carry >>= WORD_BITS;
    }
    return carry;
}

// One step of a long division. The digit is estimated from the top words, and may be up to two too large.
void reduce(u16 *remainder)
{
    const u32 top = u32{remainder[RSA_WORDS]} << WORD_BITS | remainder[RSA_WORDS - 1];
    const s64 digit = std::min<u32>(top / RSA_MODULUS.back(), UINT16_MAX);
    for (s64 sign = add_multiple(remainder, RSA_MODULUS, -digit); sign < 0;)
        sign += add_multiple(remainder, RSA_MODULUS, 1);
}

// `a` and `b` are below the modulus.
number multiply_modulo(const number &a, const number &b)
{
    u16 product[2 * RSA_WORDS] = {};
    for (unsigned i = 0; i < RSA_WORDS; i++)
        add_multiple(product + i, a, b[i]);
    for (unsigned i = RSA_WORDS; i-- > 0;)
        reduce(product + i);

    number result;
    std::copy_n(product, RSA_WORDS, result.begin());
    return result;
}

number expected_message(const u8 *digest)
{
    struct {
        u8 block_type[2] = {0x00, 0x01};
        u8 padding[RSA_BYTES - sizeof(block_type) - 1 - sizeof(DIGEST_INFO) - SHA256_BYTES];
        u8 separator = 0x00;
        u8 digest_info[sizeof(DIGEST_INFO)];
        u8 digest[SHA256_BYTES];
    } message;
    static_assert(sizeof(message) == RSA_BYTES);
    std::ranges::fill(message.padding, 0xFF);
    std::ranges::copy(DIGEST_INFO, message.digest_info);
    memcpy(message.digest, digest, SHA256_BYTES);

    number words;
    RsaSignature_CopyConv(words.data(), reinterpret_cast<const u8 *>(&message));
    return words;
}

}  // namespace

void RsaSignature_CopyConv(u16 *words, const u8 *signature)
{
    for (unsigned i = 0; i < RSA_WORDS; i++)
        words[i] = load_be16(signature + RSA_BYTES - (i + 1) * sizeof(u16));
}

bool RsaSignature_Verify(const u8 *digest, u16 *signature)
{
    number base;
    std::copy_n(signature, RSA_WORDS, base.begin());
    if (!std::lexicographical_compare(base.rbegin(), base.rend(), RSA_MODULUS.rbegin(), RSA_MODULUS.rend()))
        return false;

    number power = base;
    for (unsigned i = 0; i < EXPONENT_SQUARINGS; i++)
        power = multiply_modulo(power, power);
    power = multiply_modulo(power, base);

    std::ranges::copy(power, signature);
    return power == expected_message(digest);
}

}  // namespace tarvo
