// Collects three kinds of inquiry data from a device, and hands them to the host's tape tools in one reply.
#include "firmware/drives/drive/identify/tape.h"

#include "firmware/drives/drive/drive_commands.h"
#include "firmware/protocol/devices/scsi_pages.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/rtos_lin/rtos.h"

#include <cstring>

#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

// All zero when the inquiry went well.
struct inquiry_error {
    iop_code iop_error;
    u8 scsi_status;
    u8 asc;
    u8 key;
    le32 information;
    u8 reserved;
    u8 ascq;
};

template <typename Data>
struct inquiry_part {
    inquiry_error error;
    Data data;
};

struct tape_inquiry_record {
    inquiry_part<u8[68]> standard;
    inquiry_part<vpd_serial_number> serial;
    inquiry_part<u8[36]> vendor;
};
static_assert(sizeof(tape_inquiry_record) == 178);

// Under the global lock.
tape_inquiry_record *spl_inq_struct_ptr[MAX_DRIVES];

template <typename Data>
void read_part(const drive_commands &commands, u8 page, inquiry_part<Data> &part)
{
    part = {};
    const request_status status = commands.fetch(op::vpd_page(page), sizeof(Data));
    if (status_succeeded(status))
        memcpy(&part.data, commands.buffer, sizeof(Data));

    const preq_struct &outcome = *commands.physical;
    if (status != STATUS_GOOD && outcome.iop_error != IOP_GOOD)
        part.error = {.iop_error = outcome.iop_error,
                      .scsi_status = outcome.iop_scsi_status,
                      .asc = outcome.sense.iop_sense_code,
                      .key = outcome.sense.iop_sense_key,
                      .information = load_be32(outcome.sense.iop_info_dword),
                      .reserved = 0,
                      .ascq = outcome.sense.iop_sense_qual};
}

void get_inquiry_data(const drive_commands &commands, tape_inquiry_record &record)
{
    read_part(commands, 0, record.standard);
}

void get_serial_number(const drive_commands &commands, tape_inquiry_record &record)
{
    read_part(commands, VPD_SERIAL_NUMBER, record.serial);
}

void get_orx_inq_data(const drive_commands &commands, tape_inquiry_record &record)
{
    read_part(commands, VPD_TAPE_VENDOR, record.vendor);
}

tape_inquiry_record read_record(unsigned device, preq_struct *preq, void *buffer)
{
    const pooled_logical logical;
    const drive_commands commands(device, logical, buffer, preq);

    tape_inquiry_record record;
    get_inquiry_data(commands, record);
    get_serial_number(commands, record);
    get_orx_inq_data(commands, record);
    return record;
}

void keep_record(unsigned device, const tape_inquiry_record &record)
{
    auto *fresh = mem_alloc_zeroed<tape_inquiry_record>(MEM_LPRAM, MEM_WAIT);
    *fresh = record;
    drive_set_serial_number(device, record.serial.data.text, record.serial.data.length);

    interrupts_off lock;
    tape_inquiry_record *old = spl_inq_struct_ptr[device];
    spl_inq_struct_ptr[device] = fresh;
    __mem_free(MEM_LPRAM, old);
}

// A tape that is at work would keep the question waiting, possibly for minutes.
bool recall_record_of_busy_tape(unsigned device, tape_inquiry_record &record)
{
    interrupts_off lock;
    if (!tape_drive_present(device) || pdd[device].pdd_outstanding == 0 || !spl_inq_struct_ptr[device])
        return false;
    record = *spl_inq_struct_ptr[device];
    return true;
}

tape_inquiry_record record_of(unsigned device)
{
    tape_inquiry_record record;
    if (recall_record_of_busy_tape(device, record))
        return record;

    record = read_record(device, nullptr, XRRAM_buffer(1));
    if (tape_drive_present(device))
        keep_record(device, record);
    return record;
}

void xfer_spl_inq_int_to_ext_format(const tape_inquiry_record &record, tape_inquiry_reply &reply)
{
    reply.part_count = count_of(reply.part);
    memcpy(reply.part[0], &record.standard, sizeof(record.standard));
    memcpy(reply.part[1], &record.serial, sizeof(record.serial));
    memcpy(reply.part[2], &record.vendor, sizeof(record.vendor));
}

}  // namespace

void get_tape_inquiry_reply(unsigned device, tape_inquiry_reply &reply)
{
    assert_task_context();
    xfer_spl_inq_int_to_ext_format(record_of(device), reply);
}

void get_tape_drive_params(unsigned device, preq_struct *preq, void *buffer)
{
    assert_may_wait_for_drives();
    keep_record(device, read_record(device, preq, buffer));
}

void clear_tape_drive_params(unsigned device)
{
    interrupts_off lock;
    tape_inquiry_record *record = spl_inq_struct_ptr[device];
    spl_inq_struct_ptr[device] = nullptr;
    drive_params[device].non_disk_device_present = 0;
    __mem_free(MEM_LPRAM, record);
}

bool tape_drive_present(unsigned device)
{
    return drive_params[device].non_disk_device_present &&
           drive_params[device].inquiry_data.peripheral == SCSI_TYPE_TAPE;
}

}  // namespace tarvo
