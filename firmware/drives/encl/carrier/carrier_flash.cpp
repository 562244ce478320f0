// Updates a carrier. Nothing is written to it before the whole image has been read and found sound.
#include "firmware/drives/encl/carrier/carrier_flash.h"

#include <cstdarg>
#include <cstdio>

#include "firmware/drives/encl/carrier/carrier_access.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/drives/encl/i2c_backplane/hex_image.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr const char *FLASH = "Vexal Carrier Flash";

constexpr size_t RECORDS_OFFSET = 32;
constexpr u8 FIRST_UPDATABLE_TYPE_1_VERSION = 5;
constexpr u32 BOOTLOADER_START_TICKS = 100;
constexpr u32 APPLICATION_START_TICKS = 20;

// Returns false, for the caller to pass on.
PRINTF_LIKE(1, 2) bool fail(const char *format, ...)
{
    char text[128];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    sob_error("%s: %s", FLASH, text);
    return false;
}

bool fail_transfer(const char *what, u32 handle, u32 moved)
{
    return fail("%s. handle = %u status = 0x%08X\n", what, handle, moved);
}

struct carrier_identity {
    carrier_type type;
    std::optional<u8> version;  // none: it is in its boot loader
};

bool identify(u32 handle, carrier_identity *carrier)
{
    carrier_registers registers;
    if (const u32 moved = i2c_backplane_read_device(handle, VC_STATUS_REG, 1, &registers.status); moved != 1)
        return fail_transfer("error reading Vexal Carrier status", handle, moved);

    if (!registers.status.has(CARRIER_IN_BOOTLOADER)) {
        if (const u32 moved = i2c_backplane_read_device(handle, 0, sizeof registers, &registers);
            moved != sizeof registers)
            return fail_transfer("error reading Vexal Carrier Registers", handle, moved);
        *carrier = {registers.type, registers.application_version};
        return true;
    }

    sob_info("%s: Vexal Carrier in bootloader mode.  handle = %u\n", FLASH, handle);
    *carrier = {CARRIER_TYPE_1};
    if (!registers.status.has(CARRIER_ENHANCED_BOOTLOADER))
        return true;
    const u32 moved = i2c_backplane_read_device(handle, VC_TYPE_REG, 1, &carrier->type);
    return moved == 1 || fail_transfer("error reading Vexal Carrier TYPE register", handle, moved);
}

// Nothing, after a message, unless the image is for this type.
std::optional<u8> image_version(std::string_view image, carrier_type type)
{
    const bool type_3 = type == CARRIER_TYPE_3;
    const std::optional<u8> version =
        hex_image_version(image, type_3 ? "Vexal Carrier Type3 Image Rev=" : "Vexal Carrier   Image Rev=");
    if (!version)
        fail(type_3 ? "Invalid image header.\n" : "Did not find proper header.\n");
    else if (type_3)
        sob_info("Vexal Carrier Type 3 Image is version = %u\n", *version);
    else
        sob_info("Vexal Carrier Type 1 Image in ROM is version = %u\n", *version);
    return version;
}

bool records_are_whole(std::string_view records)
{
    const hex_image_state state = check_hex_image(records, HEX_END_OF_CARRIER_IMAGE);
    if (state == hex_image_state::no_first_record)
        return fail("First data record not found.\n");
    return state == hex_image_state::whole || fail("The image is cut short or has a bad record.\n");
}

bool vexal_carrier_i2c_check_mode(u32 handle, bool bootloader)
{
    constexpr unsigned LOOKS = 3;
    constexpr u32 TICKS_BETWEEN_LOOKS = 100;

    std::optional<u8> status;
    for (unsigned look = 0; look < LOOKS; look++) {
        status = read_backplane_register(handle, VC_STATUS_REG);
        if (status && carrier_status{*status}.has(CARRIER_IN_BOOTLOADER) == bootloader)
            return true;
        OS_sleep(TICKS_BETWEEN_LOOKS);
    }
    return status ? false : fail_transfer("error reading PIC status", handle, 0);
}

bool enter_bootloader(u32 handle)
{
    if (const u32 moved = send_pic_bootloader_key(handle, VC_CONTROL_REG_2); moved != 1)
        return fail_transfer("error sending flash key", handle, moved);

    const std::optional<u8> answer = read_backplane_register(handle, VC_CONTROL_REG_2);
    if (!answer)
        return fail("error reading VC_CONTROL_REG_2 after sending flash key.\nhandle = %u status = 0x%02X\n", handle,
                    0);
    if (answer != PIC_KEY_ACCEPTED)
        return fail("error in response to sending flash key. response = 0x%02X\n", *answer);

    OS_sleep(BOOTLOADER_START_TICKS);
    return vexal_carrier_i2c_check_mode(handle, true) ||
           fail("PIC did not enter bootloader mode. handle = %u\n", handle);
}

bool application_starts(u32 handle)
{
    OS_sleep(APPLICATION_START_TICKS);
    return vexal_carrier_i2c_check_mode(handle, false) ||
           fail("PIC in bootloader mode after flashing. handle = %u\n", handle);
}

}  // namespace

bool vexal_carrier_flash(u32 handle, std::string_view image, bool force)
{
    interrupts_on unlocked;
    if (!is_carrier_handle(handle))
        return fail("bad handle.. handle = %u\n", handle);
    carrier_identity carrier;
    if (!identify(handle, &carrier))
        return false;

    const bool runs = carrier.version.has_value();
    if (carrier.type != CARRIER_TYPE_1 && carrier.type != CARRIER_TYPE_3) {
        sob_alert("Vexal Carrier Flash does not support Vexal Carrier type %u handle = %u\n", carrier.type, handle);
        return runs;
    }
    if (runs && (carrier.type == CARRIER_TYPE_1 ? carrier.version < FIRST_UPDATABLE_TYPE_1_VERSION : !image.data()))
        return true;

    const std::string_view records = image.substr(std::min(RECORDS_OFFSET, image.size()));
    const std::optional<u8> version = image_version(image, carrier.type);
    if (!version || !records_are_whole(records))
        return false;
    if (runs && !force && carrier.version >= version)
        return true;
    return (!runs || enter_bootloader(handle)) && send_hex_image(handle, records, HEX_END_OF_CARRIER_IMAGE, FLASH) &&
           application_starts(handle);
}

bool online_vexal_carrier_flash(u32 drive, std::string_view image)
{
    drive_parms &params = drive_params[drive];
    if (!vexal_carrier_flash(params.i2c_device_id, image, false))
        return false;

    if (carrier_registers registers; get_vexal_carrier_registers(carrier_of_drive(drive), &registers)) {
        params.vc_fw_version = registers.application_version;
        params.vc_bootloader_fw_version = registers.bootloader_version;
    }
    update_drive_leds(drive);  // a new application starts with them dark
    return true;
}

}  // namespace tarvo
