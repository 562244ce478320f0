// What the log says of the backup microcontroller. Task context, without the global lock.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Also notes the version of the microcontroller's firmware.
void gb_pic_display_status();

void gb_pic_display_critical_reg();
void gb_pic_display_all_regs();

enum class pic_counter { backups, brownouts, failures, all };
void gb_pic_display_counters_reg(pic_counter which);

// Print nothing for the code of a success.
void gb_pic_display_backup_status(u8 code);
void gb_pic_display_restore_status(u8 code);

const char *gb_pic_decode_backup_status(u8 code);

}  // namespace tarvo
