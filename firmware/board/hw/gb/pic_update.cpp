// Giving the backup microcontroller new firmware.
//
// From the key on the microcontroller has no application, until the last record is in and the bootloader has been told
// to start it. So the whole image is checked before the key is sent, and any failure after that is a hardware error,
// which only a later update takes back.
#include "firmware/board/hw/gb/pic_update.h"

#include "firmware/board/hal_varkel/companion.h"
#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/board/hw/cache_module.h"
#include "firmware/board/hw/gb/pic_backend.h"
#include "firmware/board/hw/gb/pic_image.h"
#include "firmware/board/hw/gb/pic_registers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/rom_layout.h"

namespace tarvo {
namespace {

constexpr unsigned POLLS = 100;
constexpr u32 POLL_US = 1000;
constexpr unsigned BOOTLOADER_ATTEMPTS = 3;
constexpr u32 BOOTLOADER_START_MS = 500;
constexpr unsigned RECORD_ROUNDS = 3;
constexpr u32 RECORD_US = 4000;
constexpr unsigned COMPLETION_ROUNDS = 2;
constexpr u32 APPLICATION_START_TICKS = 500;

pic_data &pic = gb_pic_data;

// Of the image that was validated last.
u8 new_flashg_version;
u8 new_flashg_subversion;

u32 rom_layout_id()
{
    constexpr u32 ids[] = {ROM_IMAGE_FLASH_PIC_FW, 19, 20};
    return cache_module_type() < count_of(ids) ? ids[cache_module_type()] : 0;
}

const pic_image_header *find_image()
{
    return reinterpret_cast<const pic_image_header *>(ROM_layout_get_pointer(rom_layout_id()));
}

bool check_image(const pic_image_header &image)
{
    if (!is_pic_image(image) || !pic_image_is_complete(image)) {
        UART_Print(0, "  PIC Flash Image is invalid...exiting.\n");
        return false;
    }
    new_flashg_version = pic_image_number(image.version);
    new_flashg_subversion = pic_image_number(image.subversion);
    return true;
}

// A version that can't be read is no obstacle.
bool gb_pic_check_min_ver()
{
    u8 version, subversion;
    if (!gb_pic_get_revision(&version, &subversion)) {
        sob_alert("  FAILED: gb_pic_check_min_ver: Error reading revision register\n");
        return true;
    }
    pic.version = version;
    if (cache_module_firmware_flashable(version))
        return true;
    UART_Print(0, "  FBWC - PIC running version less than the minimum required for flashing.\n");
    UART_Print(0, "  FBWC - PIC running version %d.%02d\n", version, subversion);
    return false;
}

// ---- Into the bootloader

bool gb_pic_check_for_idle_state()
{
    for (unsigned polls = 0; polls < POLLS; polls++) {
        pic_status status{};
        if (!pic_read_byte(PIC_STATUS_1, &status.status_1)) {
            sob_alert("  FAILED: %s - could not read control/status 1 register. I2C read failure!\n", __func__);
            return false;
        }
        if (status.is_idle())
            return true;
        OS_StallExecution(POLL_US);
    }
    return false;
}

bool send_key()
{
    pic_key_block block = {.new_version = new_flashg_version};
    memcpy(block.key, TARVO_BOOTLOADER_KEY, sizeof block.key);
    const std::span bytes(reinterpret_cast<const u8 *>(&block), sizeof block);

    if (!pic_write(PIC_KEY, bytes.first(1)))
        sob_alert("  FAILED: gb_pic_enter_program_state: Error could not write to flash mic register.  I2C write "
                  "failure!\n");
    else if (!pic_write(PIC_KEY, bytes))
        sob_alert("  FAILED: gb_pic_enter_program_state: Error could not write the key.  I2C write failure!\n");
    else
        return true;
    return false;
}

bool gb_pic_enter_program_state()
{
    for (unsigned attempt = 0; attempt < BOOTLOADER_ATTEMPTS && send_key(); attempt++) {
        i2c_waitTechnique(BOOTLOADER_START_MS);
        u8 id = 0;
        for (unsigned polls = 0; polls < POLLS; polls++) {
            if (pic_read_byte(PIC_IMAGE_ID, &id, 1) && is_bootloader_id(id))
                return true;
            OS_StallExecution(POLL_US);
        }
        sob_alert("  FAILED: %s - Failed to enter bootloader mode%s - ID 0x%X.\n", __func__,
                  id == PIC_APPLICATION ? ". Still in Main code" : "", id);
    }
    return false;
}

// ---- The records

// The last record's status is that of the completion.
bool send_record_once(std::span<const u8> record, u32 line, bool is_last)
{
    I2C_Dev_State_Update(I2C_DEV_FBWC_REGISTERS, record.data(), PIC_PROGRAM_DATA, true);
    if (!pic_write(PIC_PROGRAM_DATA, record)) {
        UART_Print(0, "  FAILED: Flash PIC writing program data. Image line number %u\n", line);
        return false;
    }
    OS_StallExecution(RECORD_US);
    if (is_last)
        return true;

    u8 status = 0;
    I2C_Dev_State_Update(I2C_DEV_FBWC_REGISTERS, &status, PIC_PROGRAM_DATA, true);
    if (!pic_read_byte(PIC_PROGRAM_DATA, &status))
        UART_Print(0, "FAILED:  PIC Status Read. Image line number %u\n", line);
    else if (status != PIC_ACCEPTED)
        UART_Print(0, "  PIC Flash Status 0x%X for line 0x%X\n", status, line);
    else
        return true;
    return false;
}

bool send_record(const pic_image_reader &reader, bool is_last)
{
    for (unsigned round = 0; round < RECORD_ROUNDS; round++) {
        if (send_record_once(reader.record(), reader.line_number(), is_last))
            return true;
    }
    sob_alert("  FAILED: PIC writing program line. Image line %u\n", reader.line_number());
    return false;
}

bool send_records(const pic_image_header &image)
{
    using enum pic_image_reader::result;
    pic_image_reader reader(image);
    bool sent = true;
    for (pic_image_reader::result kind = record; sent && kind != last_record;) {
        kind = reader.next();
        sent = kind != malformed && send_record(reader, kind == last_record);
    }
    I2C_Dev_State_Update(I2C_DEV_FBWC_REGISTERS, nullptr, 0, false);
    return sent;
}

// ---- Out of the bootloader

bool start_application()
{
    u8 status, id;
    if (!pic_write_byte(PIC_PROGRAM_DONE, PIC_START_APPLICATION)) {
        UART_Print(0, "    FAILED: gb_pic_program_pic_done: Flash PIC re-initialize\n");
    } else if (!pic_read_byte(PIC_PROGRAM_DONE, &status)) {
        UART_Print(0, "    FAILED: gb_pic_program_pic_done: Read status 0x3C\n");
    } else if (status != PIC_ACCEPTED) {
        UART_Print(0, "    FAILED: gb_pic_program_pic_done: status 0x%X\n", status);
    } else {
        OS_sleep(APPLICATION_START_TICKS);
        if (!gb_pic_read_id_register(&id))
            return false;
        if (id == PIC_APPLICATION)
            return true;
    }
    UART_Print(0, "    FAILED: PIC flashing.\n");
    return false;
}

bool gb_pic_program_pic_done()
{
    for (unsigned round = 0; round < COMPLETION_ROUNDS; round++) {
        if (start_application()) {
            UART_Print(0, "    PIC flashed successfully.\n");
            return true;
        }
    }
    return false;
}

hal_status fail_update(pic_silence left_as = {})
{
    pic.hardware_error = true;
    pic.silence |= left_as;
    return HAL_FAILED;
}

hal_status write_image(const pic_image_header &image, bool force)
{
    if (!gb_pic_check_for_idle_state() && !force) {
        sob_alert("  FAILED: gb_pic_program_pic - State not IDLE.\n");
        return fail_update();
    }
    if (!gb_pic_enter_program_state())
        return fail_update();
    if (!send_records(image)) {
        UART_Print(0, "Setting FBWC bootloader error\n");
        return fail_update(PIC_NOT_RESPONDING | PIC_IN_BOOTLOADER);
    }
    if (!gb_pic_program_pic_done()) {
        sob_alert("  FAILED: gb_pic_program_pic: Hardware failure. Can't configure PIC\n");
        return fail_update(PIC_NOT_RESPONDING | PIC_IN_BOOTLOADER);
    }

    u8 version, subversion;
    if (!gb_pic_get_revision(&version, &subversion)) {
        sob_alert("  FAILED: gb_pic_program_pic: Error after programming. reading revision register\n");
        return HAL_FAILED;
    }
    UART_Print(0, "PIC flash complete, new version = %d.%02d\n", version, subversion);
    pic.version = version;
    if (pic.silence.has(PIC_IN_BOOTLOADER))
        gb_pic_recheck_in_dialogue();
    return HAL_OK;
}

}  // namespace

bool gb_pic_validate_flash_fw(bool force)
{
    UART_Print(0, "  ROM Layout ID for PIC: %d\n", rom_layout_id());
    const pic_dialogue dialogue;
    const pic_image_header *image = find_image();
    if (!image || !check_image(*image))
        return false;
    UART_Print(0, "   PIC version in ROM=%02d.%02d\n", new_flashg_version, new_flashg_subversion);
    return force || gb_pic_check_min_ver();
}

hal_status gb_pic_program_pic(bool force)
{
    const pic_dialogue dialogue;
    const pic_image_header *image = find_image();
    if (!image || !check_image(*image))
        return HAL_FAILED;
    if (force) {
        UART_Print(0, "\n  Updating PIC Firmware To Version %02u\n", new_flashg_version);
        return write_image(*image, force);
    }

    u8 version, subversion;
    if (!gb_pic_get_revision(&version, &subversion)) {
        sob_alert("  FAILED: gb_pic_program_pic - Error reading revision register\n");
        return HAL_FAILED;
    }
    if (std::pair(version, subversion) >= std::pair(new_flashg_version, new_flashg_subversion))
        return HAL_OK;
    UART_Print(0, "\n  Updating PIC Firmware From Version %02u To Version %02u\n", version, new_flashg_version);
    return write_image(*image, force);
}

}  // namespace tarvo
