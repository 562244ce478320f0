// Stands in for erase and sanitize: none is ever started, and no drive is taken for being in the middle of one.
#include "firmware/bkgnd/erase/erase.h"

#include "firmware/commands/bmic/maintenance/erase_commands.h"
#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/drives/drive_parms.h"

namespace tarvo {

void erase_restart() {}
void erase(u32) {}
void erase_abort(unsigned, unsigned, u8) {}
void set_drive_sanitizing(unsigned, u8) {}
void check_drive_sanitizing(logical_request *, unsigned) {}
void erase_clear_sanitize_params(unsigned) {}

void update_sanitize_support(logical_request *, unsigned drive)
{
    drive_params[drive].sanitize_support = SANITIZE_SUPPORT_NONE;
}

u16 erase_adjust_percent_complete(u16 word)
{
    return word;
}

bool erase_pending(unsigned)
{
    return false;
}

bool is_erase_needed()
{
    return false;
}

bool is_sanitize_in_progress()
{
    return false;
}

bool is_drive_sanitizing(unsigned)
{
    return false;
}

bool erase_kcq_sanitize_in_progress(u8 key, u8 asc, u8 ascq)
{
    return key == SENSE_NOT_READY && asc == ASC_NOT_READY && ascq == ASCQ_SANITIZE_IN_PROGRESS;
}

handler_result bmic_erase_invoke(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_erase_sense(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

bool drive_being_erased(unsigned)
{
    return false;
}

bool drive_is_being_overwritten(unsigned)
{
    return false;
}

}  // namespace tarvo
