// A package comes from the host or on a disk, so nothing of it is believed before `read` has checked it.
#include "firmware/bkgnd/drive_firmware/package.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/crc32.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/identify/identify.h"
#include "firmware/drives/drive/metadata.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/rtc.h"

namespace tarvo {

shared_flags<ddff_flags> ddff_state;
shared<u32> ddff_num_drives_pending;
shared<u32> ddff_num_drives_done;

namespace {

// Only for whoever has `package_turn`.
const package *status_data[MAX_DRIVES];
bool time_needed[MAX_DRIVES];

constexpr u32 WAITING = PACKAGE_STAGED | PACKAGE_SCHEDULED | PACKAGE_HELD;

bool leads_to(u32 from, package_state to)
{
    const auto one_of = [=](u32 states) { return std::has_single_bit(from) && (from & states); };
    switch (to) {
    case PACKAGE_STAGED:
        return from != PACKAGE_FLASHING;
    case PACKAGE_SCHEDULED:
        return one_of(WAITING);
    case PACKAGE_FLASHING:
    case PACKAGE_HELD:
        return one_of(PACKAGE_SCHEDULED | to);
    case PACKAGE_CANCELLED:
        return one_of(WAITING | to);
    case PACKAGE_COMPLETED:
        return one_of(PACKAGE_FLASHING | to);
    case PACKAGE_FAILED:
        return one_of(WAITING | PACKAGE_FLASHING | to);
    }
    return false;
}

u32 crc_of_header(const package_header &header)
{
    return crc32(&header.status, sizeof(header) - offsetof(package_header, status));
}

template <size_t Width>
bool same_text(const char (&field)[Width], const char *text)
{
    return memcmp(field, text, Width) == 0;
}

using metadata_transfer = request_status(unsigned, u32, u32, void *, preq_struct *, logical_request *);

request_status transfer(metadata_transfer *how, void *buffer, unsigned drive, u32 block, u32 bytes)
{
    if (u64{block} + div_round_up(bytes, BLOCK_BYTES) > PACKAGE_AREA_BLOCKS)
        return STATUS_INVALID;
    const pooled_logical lreq;
    const drive_commands commands(drive, lreq);
    return how(drive, METADATA_DRIVE_FIRMWARE + block, bytes, buffer, commands.physical, lreq);
}

}  // namespace

// The descriptor has no CRC of its own: it is good when it equals its copy, which has one.
bool package::is_sound() const
{
    const auto &[header, status, descriptor] = front();
    const package_region &region = header.commands;
    const u64 list_bytes = u64{descriptor.command_count} * descriptor.command_bytes;
    if (u64{region.offset} + descriptor.first_command + list_bytes > PACKAGE_HEAD_BYTES) {
        UART_Print(0, "D%03u: Request is larger than default sectors\n", drive);
        return false;
    }

    const bool shape_fits =
        header.length == sizeof(header) && header.status.offset == sizeof(header) &&
        header.status.length == sizeof(status) && status.length == sizeof(status) &&
        descriptor.length == sizeof(descriptor) && descriptor.first_command == sizeof(descriptor) &&
        descriptor.command_bytes == sizeof(package_command) && region.length == sizeof(descriptor) + list_bytes &&
        (region.offset == offsetof(package_front, descriptor) || region.offset >= sizeof(front())) &&
        header.image.end() <= PACKAGE_AREA_BLOCKS * BLOCK_BYTES;
    return shape_fits && header.crc == crc_of_header(header) && header.status.crc == crc32(&status, sizeof(status)) &&
           region.crc == crc32(head_ + region.offset.get(), region.length) &&
           memcmp(head_ + region.offset.get(), &descriptor, sizeof(descriptor)) == 0;
}

bool package::is_for_its_disk(revision check) const
{
    const package_descriptor &named = front().descriptor;
    const drive_parms &disk = drive_params[drive];
    interrupts_off lock;
    return same_text(named.vendor, disk.inquiry_data.vendor) && same_text(named.product, disk.inquiry_data.product) &&
           same_text(named.serial_number, disk.serial_number) &&
           (check == revision::ignored || same_text(named.running_revision, disk.inquiry_data.revision));
}

bool package::read(revision check)
{
    head_.clear();
    return keeps_packages(drive) && !status_failed(ddff_read(head_, drive, 0, PACKAGE_HEAD_BYTES)) &&
           front().header.magic == PACKAGE_MAGIC && is_sound() && is_for_its_disk(check);
}

bool package::write() const
{
    auto &[header, status, descriptor] = front();
    u8 *region = head_ + header.commands.offset.get();
    memmove(region, &descriptor, sizeof(descriptor));
    header.commands.crc = crc32(region, header.commands.length);
    header.status.crc = crc32(&status, sizeof(status));
    header.crc = crc_of_header(header);
    return keeps_packages(drive) && is_for_its_disk(revision::ignored) &&
           !status_failed(ddff_write(head_, drive, 0, PACKAGE_HEAD_BYTES));
}

std::span<const package_command> package::commands() const
{
    const u8 *list = head_ + front().header.commands.offset.get() + sizeof(package_descriptor);
    return {reinterpret_cast<const package_command *>(list), front().descriptor.command_count};
}

bool package::operator==(const package &other) const
{
    return memcmp(head_, other.head_, PACKAGE_HEAD_BYTES) == 0;
}

bool package::change_state(package_state to, const package_failure *failure) const
{
    package_status &status = front().status;
    if (!leads_to(status.state, to))
        return false;

    status.state = to;
    if (to == PACKAGE_FLASHING) {
        interrupts_off lock;
        memcpy(status.revision_before, drive_params[drive].inquiry_data.revision, sizeof(status.revision_before));
    }
    if (to == PACKAGE_CANCELLED || to == PACKAGE_COMPLETED || to == PACKAGE_FAILED) {
        stamp();
        time_needed[drive] |= ddff_state.has(DDFF_FLASHING);
    }
    if (failure)
        status.failure = *failure;
    return true;
}

void package::stamp() const
{
    front().status.date = rtc_ymd.get();
    front().status.time = u32{rtc_hour()} << 16 | u32{rtc_minute()} << 8 | rtc_second();
}

const package *package_being_flashed(unsigned drive)
{
    return status_data[drive];
}

void set_package_being_flashed(unsigned drive, const package *active)
{
    status_data[drive] = active;
}

// An erased drive has to stay as it is.
bool keeps_packages(unsigned drive)
{
    const drive_parms &params = drive_params[drive];
    return params.drive_present && is_device_raid_mode(drive) && params.offline != OFFLINE_FOR_ERASE;
}

bool expansion_forbids_flashing()
{
    return memory_module == MEMORY_MODULE_NOT_BACKED && IoPathVars.expand_needed;
}

request_status ddff_read(void *buffer, unsigned drive, u32 block, u32 bytes)
{
    return transfer(metadata_read_wait, buffer, drive, block, bytes);
}

request_status ddff_write(void *buffer, unsigned drive, u32 block, u32 bytes)
{
    return transfer([](auto... arguments) { return metadata_write(arguments..., 1); }, buffer, drive, block, bytes);
}

bool update_drive_firmware_version(unsigned drive)
{
    drive_inquiry inquiry;
    if (status_failed(GetInquiryData(drive, get_thread_logical(), 0, &inquiry, nullptr, sizeof(inquiry))) ||
        inquiry.additional_length < offsetof(drive_inquiry, vendor_specific) - offsetof(drive_inquiry, flags))
        return false;

    interrupts_off lock;
    const char *known = drive_params[drive].inquiry_data.revision;
    if (same_text(inquiry.revision, known)) {
        UART_Print(0, "Drive FW version unchanged (%.4s = %.4s)\n", known, inquiry.revision);
    } else {
        UART_Print(0, "Drive FW version updated from %.4s to %.4s\n", known, inquiry.revision);
        note_drive_revision(drive, inquiry.revision);
    }
    return true;
}

// Of a SATA drive's eight characters INQUIRY has the last four, unless those are empty.
void note_drive_revision(unsigned drive, const char (&revision)[4])
{
    drive_parms &params = drive_params[drive];
    interrupts_off lock;
    memcpy(params.inquiry_data.revision, revision, sizeof(revision));
    if (pal_device(drive).DeviceType == PAL_DEV_SATA) {
        char *second_half = params.firmware_version + sizeof(revision);
        const bool empty =
            std::all_of(second_half, std::end(params.firmware_version), [](char c) { return !c || c == ' '; });
        memcpy(empty ? params.firmware_version : second_half, revision, sizeof(revision));
    }
    check_device_fw_update_needed(drive);
}

void ddff_update_time()
{
    const turn_guard turn(package_turn);
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        if (!time_needed[drive] || package_being_flashed(drive))
            continue;
        if (package ended(drive); ended.read(package::revision::ignored)) {
            ended.stamp();
            (void)ended.write();  // it keeps the stamp that it had
        }
    }
}

void forget_package_time(unsigned drive)
{
    time_needed[drive] = false;
}

}  // namespace tarvo
