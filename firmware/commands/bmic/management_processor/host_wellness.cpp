// WRITE_WELLNESS: takes the host's records one by one, prints its start-up screen, and keeps a copy of it all.
#include "firmware/commands/bmic/management_processor/host_wellness.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "firmware/bkgnd/drive_firmware/package.h"
#include "firmware/board/halapi/nv_device.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/board/nvram/lockup_log.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/drives/drive/metadata.h"
#include "firmware/drives/encl/carrier/tray_save.h"
#include "firmware/drives/encl/ses/ses_hot_plug.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/post_messages.h"
#include "firmware/runtime/resource/rtc.h"

namespace tarvo {

bios_drive bios_drive_map[9];
bool bios_drive_map_valid;

namespace {

using record_data = std::span<const u8>;
using serial_number = decltype(local_nvram_image::host_serial_number);

bool serial_number_received;  // since the start

// ---- The records

void take_slot(record_data data)
{
    if (data.empty())
        return;
    interrupts_off lock;
    local_nvram_contents.pci.slot = data[0];
    UART_Print(0, "Host: PCI slot is %u\n", data[0]);
}

void take_bus_position(record_data data)
{
    if (data.size() < 3)
        return;
    interrupts_off lock;
    nvram_pci_info &pci = local_nvram_contents.pci;
    pci = {.slot = pci.slot, .bus = data[0], .device = data[1], .function = data[2]};
}

void take_bios_drive(record_data data)
{
    bios_drive_map_valid = true;
    if (data.size() < offsetof(bios_drive, lun_address) || data[0] == 0)
        return;

    const u8 bios_unit = data[1];
    bios_drive *entry = std::ranges::find_if(
        bios_drive_map, [=](const bios_drive &it) { return it.bios_unit == bios_unit || it.flags == 0; });
    if (entry == std::end(bios_drive_map))
        return;

    memcpy(entry, data.data(), std::min(data.size(), sizeof(*entry)));
    UART_Print(0, "Host: Int13 BIOS unit 0x%02X is CISS LUN 0x%08X%08X %s\n", bios_unit,
               load_le32(entry->lun_address + 4), load_le32(entry->lun_address),
               entry->flags & BIOS_DRIVE_TAPE_OR_CD ? "TAPE/CD" : "");
}

// Tells whether this is another host than the last.
bool remember_host(const serial_number &serial)
{
    interrupts_off lock;
    local_nvram_image &nvram = local_nvram_contents;
    if (memcmp(nvram.host_serial_number, serial, sizeof(serial)) == 0)
        return false;

    auto &history = nvram.old_host_serial_numbers;
    memmove(history + 1, history, sizeof(history) - sizeof(serial));
    memcpy(history[0], nvram.host_serial_number, sizeof(serial));
    memcpy(nvram.host_serial_number, serial, sizeof(serial));
    nvram.nvram_flags &= ~NVRAM_FLAG_WELLNESS;
    return true;
}

void take_serial_number(record_data data)
{
    serial_number_received = true;
    if (data.empty())
        return;

    serial_number serial = {};
    memcpy(serial, data.data(), std::min(data.size(), sizeof(serial)));
    if (remember_host(serial))
        save_smtd_all_drives();
    ciss_show_server_name(serial);
}

// Above 99 when the byte is not two decimal digits.
u8 from_bcd(u8 byte)
{
    const u8 tens = byte >> 4, ones = byte & 0x0F;
    return tens <= 9 && ones <= 9 ? static_cast<u8>(10 * tens + ones) : UINT8_MAX;
}

// A carrier's record carries the date, so the failures that the start has found wait until the host has told that.
void record_failures_in_carriers()
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (const failure_reason reason = drive_params[drive].init_failure_reason; reason != FAIL_NONE)
            save_vexal_carrier_tray_data(drive, reason, TRAY_SAVE_FAILURE);
}

void take_time(record_data data)
{
    wellness_time bcd;
    if (data.size() < sizeof(bcd))
        return;
    memcpy(&bcd, data.data(), sizeof(bcd));

    const bool first = !rtc_initialized();
    if (!set_rtc(from_bcd(bcd.century), from_bcd(bcd.year), from_bcd(bcd.month), from_bcd(bcd.day), from_bcd(bcd.hour),
                 from_bcd(bcd.minute), from_bcd(bcd.second)))
        return;

    char now[sizeof("yyyy-mm-dd hh:mm:ss")];
    rtc_print_time_date(now, sizeof(now));
    UART_Print(0, "Host: Time is %s\n", now);
    Send_Timestamp_to_All_Enclosures();
    if (first)
        record_failures_in_carriers();
}

void take_record(u16 tag, record_data data)
{
    switch (tag) {
    case WELLNESS_BUS_POSITION:
        return take_bus_position(data);
    case WELLNESS_BIOS_DRIVE:
        return take_bios_drive(data);
    case WELLNESS_PCI_SLOT:
        return take_slot(data);
    case WELLNESS_SERIAL_NUMBER:
        return take_serial_number(data);
    case WELLNESS_TIME:
        return take_time(data);
    }
}

enum class wellness_extent { records_only, whole_buffer };

// A record that runs past the end is the last, and doesn't count.
wellness_extent take_records(record_data rest)
{
    wellness_extent extent = wellness_extent::whole_buffer;
    while (rest.size() >= sizeof(wellness_record_head)) {
        const auto &head = *reinterpret_cast<const wellness_record_head *>(rest.data());
        rest = rest.subspan(sizeof(head));
        if (head.tag == WELLNESS_DONT_WRITE)
            extent = wellness_extent::records_only;
        if (head.tag == WELLNESS_END || head.length > rest.size())
            break;
        take_record(head.tag, rest.first(head.length));
        rest = rest.subspan(head.length);
    }
    return extent;
}

wellness_extent update_nvram(const wellness_buffer &buffer, u64 bytes_sent)
{
    if (buffer.signature != WELLNESS_SIGNATURE)
        return wellness_extent::whole_buffer;

    const size_t record_bytes = std::min(bytes_sent - sizeof(buffer.signature), sizeof(buffer.records));
    const wellness_extent extent = take_records({buffer.records, record_bytes});
    if (extent == wellness_extent::whole_buffer && !serial_number_received) {
        interrupts_off lock;
        memset(local_nvram_contents.host_serial_number, 0, sizeof(serial_number));
    }

    // The host says all of it again at its next start, and one board has no NVRAM to take it.
    (void)I2C_WriteDevice(I2C_DEV_LOCAL_NVRAM, &local_nvram_contents);
    return extent;
}

// ---- The rest of the buffer

void print_post_log(const char *log)
{
    UART_Print(0, "\n");
    if (log[0] == '\0')
        return;

    UART_disable_timestamps();
    UART_Print(0, "===== Start of Option ROM POST Message Log =====\n");
    post_message_print(log);
    UART_Print(0, "===== End of Option ROM POST Message Log =====\n\n");
    UART_enable_timestamps();
}

void keep_on_drives(wellness_buffer &buffer)
{
    logical_request *own = alloc_logical_request();
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        if (!drive_params[drive].drive_present || !configured(drive))
            continue;
        // The firmware never reads it back: it is for whoever gets the drive for repair.
        (void)metadata_write(drive, METADATA_HOST_WELLNESS, sizeof(buffer), &buffer, get_physical_from_logical(own),
                             own, 0);
        finished_with_physical(own);
    }
    free_logical_request(own);
}

bool nvram_records_lockup()
{
    interrupts_off lock;
    return local_nvram_contents.last_lockup_context.code != 0;
}

}  // namespace

handler_result bmic_write_host_wellness(logical_request *lreq)
{
    if (nvram_records_lockup()) {
        print_last_lockup();
        clear_last_lockup();
    }

    const sector_buffer memory = XRRAM_buffer(sizeof(wellness_buffer) / BLOCK_BYTES);
    auto &buffer = memory.as<wellness_buffer>();
    bmic_fetch_parse_data(lreq, &buffer, sizeof(buffer));
    if (update_nvram(buffer, command_data_bytes(lreq)) == wellness_extent::records_only)
        return HANDLER_FINISHED;

    print_post_log(buffer.post_log);
    keep_on_drives(buffer);
    ddff_update_time();
    return HANDLER_FINISHED;
}

}  // namespace tarvo
