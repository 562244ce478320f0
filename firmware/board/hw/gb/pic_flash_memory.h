// The flash that takes the backup: whether it is there, and erasing it for the next one.
// Task context, without the global lock, but for the two questions that say otherwise.
#pragma once
#include "firmware/board/hal_varkel/backed_memory.h"

namespace tarvo {

// Looks for the flash part, on a board where it can be taken out.
void gb_pic_init_transportable_flash_mem_support();

// Any context. The second is true when the NVRAM remembers a missing part that is there now.
bool gb_pic_flash_memory_present();
bool gb_pic_clear_error_flash_mem_present();

// After a failed backup or restore: has the NVRAM remember it when the part is missing.
void gb_pic_if_flash_not_present_set_flag();

// False after an alert.
[[nodiscard]] bool query_flash(fbwc_flash_status *status);

void gb_pic_flash_memory_erase_and_enable_preservation();

// A step of the status poll: ends an erase that has run its course, and starts one that is due.
void attend_to_flash_erase();

}  // namespace tarvo
