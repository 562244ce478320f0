// The images that the firmware can ask for by number. There is no ROM: only those supplied at run time exist.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

enum rom_image : u32 { ROM_IMAGE_FLASH_PIC_FW = 15, ROM_IMAGE_CARRIER_PIC_FW = 16, ROM_IMAGE_FIRMWARE = 30 };

constexpr u32 ROM_SIZE_UNKNOWN = 0xFFFFFFFF;

// Set while an update with an image of the host's is under way.
extern shared<const u8 *> RLOT_ADDR_FLASH_PIC_FW;
extern shared<const u8 *> RLOT_ADDR_VEXAL_CARRIER_PIC_FW;

// Null and ROM_SIZE_UNKNOWN for an image that isn't there.
const u8 *ROM_layout_get_pointer(u32 image);
u32 ROM_layout_get_size(u32 image);
const u8 *ROM_layout_get_pointer_for_image(u32 image, u32 instance);  // nothing that runs calls it
u32 ROM_layout_get_size_for_image(u32 image, u32 instance);           // nothing that runs calls it
void ROM_layout_get_info_from_buffer(const u8 *buffer, u32 image, const u8 **start, u32 *bytes);  // nothing calls it

void ROM_layout_dump_table();

}  // namespace tarvo
