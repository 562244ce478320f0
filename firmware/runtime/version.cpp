// The firmware's version, and the banner that shows it.
#include "firmware/runtime/version.h"

#include <algorithm>
#include <cstring>

#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/rom_layout.h"

namespace tarvo {

char bootblk_ver[VERSION_CHARACTERS];
u8 Active_Rom_Image;

namespace {

constexpr u8 ROM_IMAGE_B = 1;

// Just behind the first place where the range holds the text, or null.
const u8 *strnfind(const char *text, const u8 *range, size_t bytes)
{
    const size_t length = strlen(text);
    const u8 *found = std::search(range, range + bytes, text, text + length);
    // std::search returns the end of the range when nothing matches. With "FW=" found at offset
    // 100 the result points to offset 103.
    return found != range + bytes ? found + length : nullptr;
}

const u8 *find_version_in_rom()
{
    const u8 *image = ROM_layout_get_pointer_for_image(ROM_IMAGE_FIRMWARE, 0);
    const u32 bytes = ROM_layout_get_size_for_image(ROM_IMAGE_FIRMWARE, 0);
    // Sizes below four are refused here because the subtraction that follows is unsigned and would
    // wrap.
    if (!image || bytes == ROM_SIZE_UNKNOWN || bytes < VERSION_CHARACTERS)
        return nullptr;
    // The search stops four bytes early so that the version behind the match still lies inside the
    // image. In an image of 1000 bytes the last possible match starts at 993, and its version
    // fills 996 to 999.
    return strnfind("FW=", image, bytes - VERSION_CHARACTERS);
}

}  // namespace

void print_fw_and_rom_info()
{
    UART_Print(0, "  Firmware version          = %s\n", fw_version_string);
    UART_Print(0, "  Build number              = %u (standard build)\n", fw_build_num);
    UART_Print(0, "  Raidstack Firmware version= %s\n", rs_fw_version);
    UART_Print(0, "  Subversion                = %s\n", fw_svn_version);
    // The precision stops the print after four characters, as there is no terminator to end it.
    UART_Print(0, "  Bootblock version         = %.4s\n", bootblk_ver);
    UART_Print(0, "  HAL-PL version            = %s\n", fw_hal_rev);
    UART_Print(0, "  Build date & time         = %s %s\n", compile_date_string, compile_time_string);
}

void print_copyright_and_versions()
{
    UART_Print(0, "\n\n***** ZEK Storage Controller Firmware *****\n");
    print_fw_and_rom_info();
    UART_Print(0, "\n");
}

void print_compilation_options()
{
    UART_Print(0, "Compilation options: SW_RAID VIRTUAL_PAL TREAT_HAL_LIKE_STORAGE \n");
}

char fw_running_image()
{
    return Active_Rom_Image == ROM_IMAGE_B ? 'B' : 'A';
}

u8 fw_active_image_flag()
{
    return 0;
}

u32 fw_image_rom_version()
{
    return 0;
}

void get_firmware_version(char *running, char *in_rom, char *boot_block)
{
    // One null pointer is enough for none of the three to be written.
    if (!running || !in_rom || !boot_block)
        return;

    // Both get the same characters, read from the ROM image and copied without a terminator.
    if (const u8 *version = find_version_in_rom()) {
        memcpy(running, version, VERSION_CHARACTERS);
        memcpy(in_rom, version, VERSION_CHARACTERS);
    }
    memcpy(boot_block, bootblk_ver, VERSION_CHARACTERS);
}

}  // namespace tarvo
