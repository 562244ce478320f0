// Compressed images: LZSS with adaptive Huffman codes, behind a header that may stand anywhere in the image.
// Nothing calls these.
#pragma once
#include "platform/types.h"

namespace tarvo {

// 0 when the image has no header.
u32 UnpackedImageSize(const u8 *image, size_t image_bytes);

// Task context. `output` has room for UnpackedImageSize bytes. A wrong checksum is a lock-up.
void Unpack(const u8 *image, size_t image_bytes, u8 *output);

}  // namespace tarvo
