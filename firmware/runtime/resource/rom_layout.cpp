// The images that the firmware can ask for by number.
#include "firmware/runtime/resource/rom_layout.h"

#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

shared<const u8 *> RLOT_ADDR_FLASH_PIC_FW;
shared<const u8 *> RLOT_ADDR_VEXAL_CARRIER_PIC_FW;

const u8 *ROM_layout_get_pointer(u32 image)
{
    switch (image) {
    case ROM_IMAGE_FLASH_PIC_FW:
        return RLOT_ADDR_FLASH_PIC_FW;
    case ROM_IMAGE_CARRIER_PIC_FW:
        return RLOT_ADDR_VEXAL_CARRIER_PIC_FW;
    default:
        return nullptr;
    }
}

u32 ROM_layout_get_size(u32)
{
    return ROM_SIZE_UNKNOWN;
}

const u8 *ROM_layout_get_pointer_for_image(u32, u32)
{
    return nullptr;
}

u32 ROM_layout_get_size_for_image(u32, u32)
{
    return ROM_SIZE_UNKNOWN;
}

void ROM_layout_get_info_from_buffer(const u8 *, u32, const u8 **start, u32 *bytes)
{
    if (start)
        *start = nullptr;
    if (bytes)
        *bytes = ROM_SIZE_UNKNOWN;
}

void ROM_layout_dump_table()
{
    UART_Print(0, "\nROM Layout Offset Table:\n");
    UART_Print(0, "   ID    Offset      Length\n");
    UART_Print(0, "  ---  ----------  ----------\n");
    UART_Print(0, "\n");
}

}  // namespace tarvo
