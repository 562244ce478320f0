// Checks the signature of a firmware image: RSASSA-PKCS1-v1_5 with SHA-256, under the key that is built in.
// Nothing calls it.
#pragma once
#include "platform/types.h"

namespace tarvo {

constexpr unsigned RSA_BYTES = 256;
constexpr unsigned SHA256_BYTES = 32;

// Numbers are arrays of so many words, the least significant first.
constexpr unsigned RSA_WORDS = RSA_BYTES / sizeof(u16);

// From a signature as it is stored, the most significant byte first.
void RsaSignature_CopyConv(u16 *words, const u8 *signature);

// Overwrites the signature with the message that it holds.
bool RsaSignature_Verify(const u8 *digest, u16 *signature);

}  // namespace tarvo
