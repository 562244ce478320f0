// The flash that takes the backup.
#include "firmware/board/hw/gb/pic_flash_memory.h"

#include "firmware/board/hal_varkel/gpio.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/gb/pic_registers.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

pic_data &pic = gb_pic_data;

bool gb_pic_check_flash_memory_present()
{
    u32 absent;
    return HAL_API_GPIO_Read_Pin(HAL_GPIO_FLASH_ABSENT, &absent) == HAL_OK && absent == 0;
}

// In doubt it is.
bool gb_pic_check_flash_memory_erase_needed()
{
    u8 status;
    if (!gb_pic_read_pic_register(PIC_STATUS_3, &status) || status & PIC_ERASE_NEEDED)
        return gb_pic_flash_memory_present();

    // The microcontroller doesn't know what a part from another module holds.
    if (!pic.removable_flash_found)
        return false;
    fbwc_flash_status flash;
    return !query_flash(&flash) ||
           (flash.valid_status & FLASH_ERASE_INFORMATION_VALID && flash.fbwc_status & FLASH_ERASE_NEEDED);
}

void gb_pic_enable_preservation()
{
    const u32 size_MiB = get_backup_ram_size();
    if (const hal_status status = HAL_API_FBWC_Flash_SetCacheRegionForBackup(size_MiB)) {
        pic.hardware_error = true;
        sob_alert("FAILED: FBWC - %s: Failed to set cache memory region to backup. (0x%x, %d)\n", __func__, size_MiB,
                  status);
    } else if (HAL_API_FBWC_Flash_EnablePreservation() != HAL_OK) {
        pic.hardware_error = true;
        sob_alert("FAILED: FBWC - gb_pic_enable_preservation: Preservation Enabled failure.\n");
    }
}

// The error comes first, so that nobody finds the erase over and nothing wrong.
void fail_erase(pic_erase how, const char *message)
{
    pic.hardware_error = true;
    pic.erase = how;
    sob_alert("FAILED: FBWC - %s\n", message);
}

void finish_erase()
{
    UART_Print(0, "FBWC - Flash memory erase has completed.\n");
    if (gb_pic_clear_reg_bit(PIC_STATUS_3, PIC_ERASE_NEEDED) != HAL_OK)
        return fail_erase(pic_erase::bit_stuck, "Error clearing Erase bit.");
    if (pic.source_present)
        gb_pic_enable_preservation();
    pic.erase = pic_erase::none;
}

void follow_erase()
{
    fbwc_flash_status flash;
    if (!query_flash(&flash)) {
        if (!pic.source_present)
            pic.erase = pic_erase::none;
        return;
    }

    switch (flash.erase_status) {
    case ERASE_COMPLETED:
        return finish_erase();
    case ERASE_RUNNING:
    case ERASE_UNCHANGED:
        return;
    case ERASE_FAILED:
        return fail_erase(pic_erase::failed, "Flash memory erase failed.");
    case ERASE_VERIFIED:
        return UART_Print(0, "FBWC - Flash memory erase verifcation completed.\n");
    case ERASE_VERIFICATION_FAILED:
        return fail_erase(pic_erase::failed, "Flash memory erase verification failed.");
    }
    UART_Print(0, "FBWC - Flash memory erase status value 0x%X not supported.\n", flash.erase_status);
}

bool flash_holds_something_of_use()
{
    return pic.event != pic_event::none || fbwcflsh_brnout_restore || pic.transfer_failed;
}

}  // namespace

void gb_pic_init_transportable_flash_mem_support()
{
    pic.flash_is_removable = board_has_removeable_flash_memory();
    pic.removable_flash_found = pic.flash_is_removable && gb_pic_check_flash_memory_present();
}

bool gb_pic_flash_memory_present()
{
    return board_supports_data_preservation() && (!pic.flash_is_removable || pic.removable_flash_found);
}

bool gb_pic_clear_error_flash_mem_present()
{
    interrupts_off lock;
    return gb_pic_flash_memory_present() && cache_nvram_contents.cache_nvram_flags & CACHE_NVRAM_FLASH_MISSING;
}

void gb_pic_if_flash_not_present_set_flag()
{
    if (gb_pic_flash_memory_present())
        return;
    {
        interrupts_off lock;
        cache_nvram_contents.cache_nvram_flags |= CACHE_NVRAM_FLASH_MISSING;
    }
    cache_nvram_write();
}

bool query_flash(fbwc_flash_status *status)
{
    if (HAL_API_FBWC_Flash_GetStatus(status) == HAL_OK)
        return true;
    sob_alert("FAILED: FBWC - Error call to HAL_API_FBWC_Flash_GetStatus.\n");
    return false;
}

void gb_pic_flash_memory_erase_and_enable_preservation()
{
    if (HAL_API_FBWC_Flash_StartErase() != HAL_OK) {
        pic.hardware_error = pic.erase_refused = true;
        return sob_alert("FAILED: %s:  HAL_API_FBWC_Flash_StartErase failed.\n", __func__);
    }
    pic.erase = pic_erase::running;
    UART_Print(0, "FBWC -  Flash memory erase has started.\n");
}

void attend_to_flash_erase()
{
    if (pic.erase == pic_erase::running)
        return follow_erase();

    if (pic.erase == pic_erase::none && !flash_holds_something_of_use() && !pic.erase_refused &&
        gb_pic_check_flash_memory_erase_needed()) {
        UART_Print(0, "FBWC - Re-starting flash memory erase.\n");
        gb_pic_flash_memory_erase_and_enable_preservation();
    }
}

}  // namespace tarvo
