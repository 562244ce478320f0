// Builds the failed-drive record, and stores it in the drive's own log or else in its metadata area.
#include "firmware/drives/drive/failed_drive_record.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/checksum.h"
#include "firmware/board/hal_varkel/pci_identity.h"
#include "firmware/board/nvram/manufacturing.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/metadata.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/protocol/devices/scsi_pages.h"
#include "firmware/protocol/drive_records.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/version.h"

namespace tarvo {
namespace {

constexpr u32 PAGE_BLOCKS = div_round_up(u32{sizeof(failed_drive_page)}, BLOCK_BYTES);
constexpr u8 BINARY_LIST_PARAMETER = 0x83;

failed_drive_record _failed_drive_acl_data;  // under the global lock

void describe_enclosure(failed_drive_record &record)
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        record.drives_in_box += drive_params[drive].drive_present && drive_params[drive].box_index == record.box_index;

    if (record.box_index >= MAX_BOXES)
        return;
    const box_record &box = sas_enclosure[record.box_index];
    if (!box.present || box.drive >= MAX_DRIVES)
        return;
    const drive_parms &processor = drive_params[box.drive];
    memcpy(record.enclosure_product, processor.inquiry_data.product, sizeof(record.enclosure_product));
    memcpy(record.enclosure_revision, processor.inquiry_data.revision, sizeof(record.enclosure_revision));
    memcpy(record.enclosure_serial_number, processor.serial_number, sizeof(record.enclosure_serial_number));
    record.enclosure_temperature = processor.current_temp;
}

void build_record(failed_drive_record &record, unsigned drive, failure_reason reason)
{
    const drive_parms &params = drive_params[drive];
    record = {};
    memcpy(record.tag, FAILED_DRIVE_TAG, sizeof(record.tag));
    record.all_ones = UINT32_MAX;
    record.board_id = GetPCISubsystemID();
    memcpy(record.firmware_revision, fw_rev_string, sizeof(record.firmware_revision));
    memcpy(record.board_serial_number, get_board_serial_number(), BOARD_SERIAL_NUMBER_CHARS);
    record.box_index = params.box_index;
    record.bay = params.phys_bay_in_box;
    record.reason = reason;
    record.drive_temperature = params.current_temp;
    describe_enclosure(record);

    mp_collect_sectors(drive);
    record.errors = mp_error_log_to_host(drive);
    record.counters = mp_to_host(drive, false);
    record.controls = mp_controls_to_host(drive);
    record.checksum = static_cast<u8>(-calculate_byte_checksum(&record, sizeof(record)));
}

void build_page(failed_drive_page &page, unsigned drive, failure_reason reason)
{
    interrupts_off lock;
    build_record(_failed_drive_acl_data, drive, reason);

    page.page = LOG_PAGE_APPLICATION_CLIENT;
    page.length = sizeof(page.parameters);
    const u8 *bytes = reinterpret_cast<const u8 *>(&_failed_drive_acl_data);
    u16 code = 0;
    for (auto &parameter : page.parameters) {
        const size_t offset = code * sizeof(parameter.data);
        parameter.code = code++;
        parameter.control = BINARY_LIST_PARAMETER;
        parameter.length = sizeof(parameter.data);
        memcpy(parameter.data, bytes + offset, std::min(sizeof(parameter.data), sizeof(failed_drive_record) - offset));
    }
}

[[nodiscard]] request_status store_page(const drive_commands &commands)
{
    const unsigned drive = commands.drive;
    if (drive_params[drive].supported_log_page_flags & HAS_LOG_APPLICATION_CLIENT) {
        UART_Print(0, "Saving failed drive ACL on D%03u\n", drive);
        return commands.send(op::log_select(LOG_VALUES_CUMULATIVE), sizeof(failed_drive_page));
    }
    UART_Print(0, "Saving failed drive ACL to RIS on D%03u\n", drive);
    return metadata_write(drive, METADATA_FAILED_DRIVE_RECORD, PAGE_BLOCKS * BLOCK_BYTES, commands.buffer,
                          commands.physical, commands.logical, 1);
}

}  // namespace

request_status save_failed_drive_acl_data(unsigned drive, failure_reason reason)
{
    assert_may_wait_for_drives();
    if (!is_device_raid_mode(drive))
        return STATUS_GOOD;
    if (is_drive_sanitizing(drive)) {
        UART_Print(0, "Unable to save failed drive ACL to D%03u because it is being sanitized\n", drive);
        return STATUS_RECOVERED;
    }

    // The Error task must not wait for memory: the requests that hold it may be waiting for the task.
    const owned_buffer page = SHRAM_buffer(PAGE_BLOCKS * BLOCK_BYTES, MEM_NO_WAIT);
    if (!page) {
        UART_Print(0, "Unable to save failed drive ACL to D%03u because no buffer allocated\n", drive);
        return STATUS_GOOD;
    }
    (void)clear_ua_condition(drive, page);  // a drive that is past answering fails the write as well
    page.clear();
    build_page(page.as<failed_drive_page>(), drive, reason);

    const drive_commands commands(drive, get_thread_logical(), page);
    const request_status status = store_page(commands);
    if (status_failed(status))
        UART_Print(0, "Unable to write failed drive ACL to D%03u, physical 0x%lx, iop_error=0x%X\n", drive,
                   address_of(commands.physical), commands.iop_error());
    else
        UART_Print(0, "Finished saving failed drive ACL to D%03u\n", drive);
    return status;
}

}  // namespace tarvo
