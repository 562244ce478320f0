// The backend of the backup power layer for a cache module with a microcontroller and flash.
#pragma once
#include "firmware/board/hw/gb/backup_api.h"

namespace tarvo {

// Before gb_init.
void gb_pic_api_init(backup_api *api);

// gb_recheck_hardware, for an update, which has the pic_dialogue already.
void gb_pic_recheck_in_dialogue();

// Interrupt context. The background task then asks for the status.
void HAL_CO_FBWC_Flash_PIC_Interrupt();  // nothing calls it

}  // namespace tarvo
