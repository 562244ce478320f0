// A SAS drive's vendor pages are VPD pages, a SATA drive's are logs.
#include "firmware/drives/drive/identify/vendor_pages.h"

#include "firmware/drives/drive/drive_commands.h"
#include "firmware/protocol/devices/scsi_pages.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/request_status.h"
#include "firmware/runtime/resource/console_output.h"

#include <cstring>

#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {

bool drive_read_vpd_page(logical_request *lreq, unsigned drive, u8 page, void *buffer, u32 size)
{
    assert_may_wait_for_drives();
    switch (pal_device(drive).DeviceType) {
    case PAL_DEV_SATA:
        return sata_read_log_page(drive, page, buffer, size);
    case PAL_DEV_SAS:
        return !status_failed(GetInquiryData(drive, lreq, page, nullptr, buffer, size));
    default:
        return false;
    }
}

bool sata_read_log_page(unsigned drive, u8 page, void *buffer, u32 size)
{
    if (size < BLOCK_BYTES) {
        sob_error("Attempting to read SATA log page with insufficent buffer size (%u < %u)\n", size, BLOCK_BYTES);
        return false;
    }

    const auto *sectors_of_log = static_cast<const le16 *>(buffer);
    if (!_sata_read_log_page(drive, ATA_LOG_DIRECTORY, buffer) || sectors_of_log[page] == 0)
        return false;

    memset(buffer, 0, size);
    return _sata_read_log_page(drive, page, buffer);
}

bool _sata_read_log_page(unsigned drive, u8 page, void *buffer)
{
    const u8 type = pal_device(drive).DeviceType;
    if (type != PAL_DEV_SATA) {
        sob_error("Attempting to read SATA log page but device type is %x\n", type);
        return false;
    }
    return !status_failed(drive_commands(drive, get_thread_logical(), buffer).read_ata_log(page, 0));
}

}  // namespace tarvo
