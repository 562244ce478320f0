#include "firmware/drives/encl/i2c_backplane/tully_flash.h"

#include <cstring>

#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/drives/encl/i2c_backplane/hex_image.h"
#include "firmware/drives/encl/i2c_backplane/tully.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr const char *FLASH = "tully_backplane_pic_flash";

constexpr size_t RECORDS_OFFSET = 41;
constexpr u32 BOOTLOADER_START_TICKS = 100;
constexpr u32 APPLICATION_START_TICKS = 400;

constexpr struct {
    std::string_view id_string;
    std::string_view image_header;
} KINDS[] = {
    {"Tully Backplane", "Tully Backplane Type=1 Rev="},
    {"Tully 5 Bay", "Tully 5 Bay Type=2 Rev="},
};

// The image's version, if it is one for this microcontroller.
std::optional<u8> is_tully_pic_flash_supported(const tully_pic_registers &registers, std::string_view image)
{
    const std::string_view id(registers.id_string, strnlen(registers.id_string, sizeof registers.id_string));
    if (id.size() == sizeof registers.id_string) {
        sob_error("%s id string is greater than %d\n", __func__, int{sizeof registers.id_string});
        return std::nullopt;
    }

    for (const auto &kind : KINDS) {
        if (id != kind.id_string)
            continue;
        const std::optional<u8> version = hex_image_version(image, kind.image_header);
        if (!version)
            sob_error("%s: Did not find proper header.\n", __func__);
        return version;
    }
    sob_error("%s PIC id string is not supported\n", __func__);
    return std::nullopt;
}

bool records_are_whole(std::string_view records)
{
    const hex_image_state state = check_hex_image(records, HEX_END_OF_FILE);
    if (state == hex_image_state::no_first_record)
        sob_error("%s: First data record not found.\n", FLASH);
    else if (state == hex_image_state::damaged)
        sob_error("%s: The image is cut short or has a bad record.\n", FLASH);
    return state == hex_image_state::whole;
}

bool key_is_accepted(u32 handle)
{
    if (const u32 status = send_pic_bootloader_key(handle, QJ_PIC_CONTROL_REG_2); status != 1) {
        sob_error("%s: error sending flash key. handle = %u status = 0x%08X\n", FLASH, handle, status);
        return false;
    }

    u8 answer = 0;
    if (const u32 status = i2c_backplane_read_device(handle, QJ_PIC_CONTROL_REG_2, 1, &answer); status != 1) {
        sob_error("%s: error reading QJ_PIC_CONTROL_REG_2 after sending flash key.\n", FLASH);
        sob_error("handle = %u status = 0x%02X\n", handle, status);
    } else if (answer != PIC_KEY_ACCEPTED) {
        sob_error("%s: error in response to sending flash key. response = 0x%02X\n", FLASH, answer);
    }
    return answer == PIC_KEY_ACCEPTED;
}

bool enter_bootloader(u32 handle)
{
    if (!key_is_accepted(handle))
        return false;
    OS_sleep(BOOTLOADER_START_TICKS);

    tully_pic_registers registers;
    if (!get_tully_pic_registers(handle, &registers))
        sob_error("%s: error reading PIC register a second time. handle = %u\n", FLASH, handle);
    else if (!(registers.status & TULLY_STATUS_BOOTLOADER))
        sob_error("%s: PIC did not enter bootloader mode. handle = %u\n", FLASH, handle);
    else
        return true;
    return false;
}

bool application_starts(u32 handle, u32 group)
{
    OS_sleep(APPLICATION_START_TICKS);
    tully_pic_registers registers;
    if (!get_tully_pic_registers(handle, &registers)) {
        sob_error("%s: error reading PIC registers after flashing. handle = %u\n", FLASH, handle);
        return false;
    }
    if (registers.status & TULLY_STATUS_BOOTLOADER) {
        sob_error("%s: PIC in bootloader mode after flashing. handle = %u\n", FLASH, handle);
        return false;
    }

    tully_application_started(group, registers);
    return true;
}

}  // namespace

bool tully_backplane_pic_flash(u32 handle, std::string_view image, bool force)
{
    interrupts_on unlocked;
    tully_pic_registers registers;
    if (!image.data()) {
        sob_error("%s: image is NULL\n", FLASH);
        return false;
    }
    if (!validate_i2c_backplane_handle(handle)) {
        sob_error("%s: bad handle.. handle = %u\n", FLASH, handle);
        return false;
    }
    if (!is_tully_handle(handle)) {
        sob_error("%s: bad tully pic handle. handle = %d\n", "tully_pic_handle_to_box_index", handle);
        return false;
    }
    if (!get_tully_pic_registers(handle, &registers)) {
        sob_error("%s: error reading registers. handle = %u\n", FLASH, handle);
        return false;
    }

    const std::string_view records = image.substr(std::min(RECORDS_OFFSET, image.size()));
    const std::optional<u8> version = is_tully_pic_flash_supported(registers, image);
    if (!version || !records_are_whole(records))
        return false;

    const bool in_bootloader = registers.status & TULLY_STATUS_BOOTLOADER;
    if (in_bootloader)
        sob_info("%s: PIC in bootloader mode.  handle = %u\n", FLASH, handle);
    sob_info("%s New PIC image is version = %u\n", FLASH, *version);
    if (!in_bootloader && !force && registers.application_version >= *version)
        return true;

    // From the key on its boot loader may be running, and nothing else is to be written to it. Should it not say
    // afterwards which of the two runs, then it stays so.
    const u32 group = i2c_backplane_devices.devices[handle].signal_group;
    sas_enclosure[group].tully_pic_in_bootloader = 1;
    if (!in_bootloader && !enter_bootloader(handle)) {
        if (get_tully_pic_registers(handle, &registers) && !(registers.status & TULLY_STATUS_BOOTLOADER))
            tully_application_started(group, registers);
        return false;
    }
    return send_hex_image(handle, records, HEX_END_OF_FILE, FLASH) && application_starts(handle, group);
}

}  // namespace tarvo
