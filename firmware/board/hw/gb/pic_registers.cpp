// The backup microcontroller's registers.
#include "firmware/board/hw/gb/pic_registers.h"

#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/wait.h"

namespace tarvo {

pic_data gb_pic_data;

namespace {

constexpr u32 IDLE_WAIT_TICKS = 200;

OS_Mutex *dialogue_mutex;

}  // namespace

bool pic_read(u8 first, std::span<u8> bytes, unsigned tries)
{
    for (; tries > 0; tries--) {
        if (board_get_cache_pic_nv_data(bytes.data(), first, static_cast<u32>(bytes.size())) == bytes.size())
            return true;
    }
    return false;
}

// The bootloader takes a whole record at one register. The board's routine would warn that it runs past the last.
bool pic_write(u8 first, std::span<const u8> bytes, unsigned tries)
{
    const u32 length = static_cast<u32>(bytes.size());
    for (; tries > 0; tries--) {
        const u32 written = first == PIC_PROGRAM_DATA
                                ? HAL_API_I2C_Write(I2C_DEV_FBWC_REGISTERS, bytes.data(), first, length)
                                : board_write_cache_pic_nv_data(bytes.data(), first, length);
        if (written == length)
            return true;
    }
    return false;
}

bool gb_pic_read_pic_register(u8 which, u8 *value)
{
    if (pic_read_byte(which, value))
        return true;
    sob_alert("FAILED: FBWC - Error could not read register 0x%X. I2C read failure!\n", which);
    return false;
}

bool gb_pic_read_id_register(u8 *id)
{
    if (pic_read_byte(PIC_IMAGE_ID, id))
        return true;
    sob_alert("FAILED: FBWC - Error could not read id register. I2C read failure!\n");
    return false;
}

bool gb_pic_get_revision(u8 *version, u8 *subversion)
{
    if (pic_read_byte(PIC_VERSION, version, 1) && pic_read_byte(PIC_SUBVERSION, subversion, 1))
        return true;
    sob_alert("  FAILED: gb_pic_get_revision - Error reading revision register\n");
    return false;
}

bool gb_pic_verify_pic_loaded_image()
{
    u8 id;
    if (!gb_pic_read_id_register(&id)) {
        sob_alert("FAILED: FBWC - gb_pic_verify_pic_loaded_image: Could not read ID.\n");
        return true;
    }
    if (is_bootloader_id(id))
        UART_Print(0, "FBWC - gb_pic_verify_pic_loaded_image: PIC image id 0x%X\n", id);
    else if (id != PIC_APPLICATION)
        UART_Print(0, "FBWC - gb_pic_verify_pic_loaded_image - Image ID is not recognized 0x%X", id);
    return id == PIC_APPLICATION;
}

hal_status gb_pic_clear_reg_bit(u8 which, u8 mask)
{
    u8 value;
    if (pic_read_byte(which, &value)) {
        if (!pic_write_byte(which, mask)) {
            sob_alert("  FAILED: gb_pic_clear_reg_bit: Error writing Health register offset 0x%X, value 0x%X \n", which,
                      mask);
            return HAL_UNAVAILABLE;
        }
        if (pic_read_byte(which, &value))
            return HAL_OK;
    }
    sob_alert("  FAILED: gb_pic_clear_reg_bit: Error reading Health register offset 0x%X\n", which);
    return HAL_UNAVAILABLE;
}

bool gb_pic_clear_fcd_brn_bdtf_bits()
{
    if (!pic_write_byte(PIC_STATUS_1, PIC_RESTORED)) {
        sob_alert("FAILED: flshlt_clear_brnout_restore: Error writing control status 1 register FCD & BRN bit\n");
        return false;
    }
    pic_status status;
    if (!pic_read_status(&status)) {
        sob_alert("  FAILED: gb_pic_clear_fcd_brn_bdtf_bits: Error reading Health register(s).\n");
        return false;
    }

    bool answers = true;
    if (!wait_until([&] { return status.is_idle() || !answers; }, IDLE_WAIT_TICKS,
                    [&] { answers = pic_read_status(&status); }))
        sob_alert("FAILED: gb_pic_clear_fcd_brn_bdtf_bits: PIC Write cache non-idle timed out ...\n");
    else if (!answers)
        sob_alert("FAILED: gb_pic_clear_fcd_brn_bdtf_bits: Error reading control status 1 register\n");
    return answers && status.is_idle();
}

void gb_pic_set_brn_bit()
{
    constexpr unsigned ATTEMPTS = 2;
    for (unsigned attempt = 0; attempt < ATTEMPTS; attempt++) {
        if (pic_write_byte(PIC_STATUS_1, PIC_BROWNOUT, 1))
            return UART_Print(0, "FBWC - BRN bit has been set.\n");
        sob_alert("FAILED: FBWC write to set BRN bit.\n");
    }
}

void pic_dialogue::create_mutex()
{
    const bool created = dialogue_mutex || OS_mutex_create(&dialogue_mutex, "GB_PIC") == OS_SUCCESS;
    DEBUG_ASSERT(created);
}

// The longest holder is an update, which ends within seconds of its last record.
pic_dialogue::pic_dialogue()
{
    const os_status status = OS_mutex_get(dialogue_mutex, OS_WAIT_FOREVER);
    DEBUG_ASSERT(status == OS_SUCCESS);
}

pic_dialogue::~pic_dialogue()
{
    OS_mutex_put(dialogue_mutex);
}

}  // namespace tarvo
