// Giving the backup microcontroller new firmware. backup_power.h has the contract of both.
#pragma once
#include "firmware/board/halapi/hal_status.h"

namespace tarvo {

[[nodiscard]] bool gb_pic_validate_flash_fw(bool force);
hal_status gb_pic_program_pic(bool force);

}  // namespace tarvo
