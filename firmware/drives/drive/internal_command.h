// The firmware's own commands to drives, expanders and enclosure processors.
#pragma once
#include <span>

#include "firmware/base/records.h"
#include "firmware/drives/drive/internal_op.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

constexpr unsigned SMP_RESPONSE_OFFSET = 48;

// The buffers come from SHRAM or XRRAM.
struct internal_cmd {
    internal_op op;
    u8 subpage = 0;  // MODE SENSE of the protocol-specific port page
    u16 drive = 0;
    u8 wait = 0;
    u8 xor_multiplier = 0;
    u8 bmic_command = 0;
    void *buffer2 = nullptr;
    u32 length2 = 0;
    void *buffer = nullptr;
    u64 block = 0;
    u32 length = 0;  // in bytes, also for VERIFY and SYNCHRONIZE CACHE, which move none
    logical_request *logical = nullptr;
    preq_struct *physical = nullptr;
};

// Sends the command and, with `wait`, sleeps until it is done (giving up the global lock meanwhile) and returns its
// driver_status; sense data and iop_error stay in the physical request. Without `wait` it returns 0 once the command is
// queued, and the logical request needs a callback unless the caller goes to sleep for it.
// The caller has set the logical request's physical_count. A drive that is spun down is spun up first. A reply that
// begins with its own length is first fetched up to there, and that pass is always waited for.
[[nodiscard]] request_status internal_command(internal_cmd *command);

// The usual way: one command on its logical request, waited for. Sets `wait` and physical_count itself.
[[nodiscard]] request_status internal_command_wait(internal_cmd command);

// Queues a CDB that somebody else has written, once and as it is. Of the description only the drive, the data and the
// two requests count; the caller has set the logical request's type and physical_count.
void queue_foreign_command(const internal_cmd &command, std::span<const u8> cdb, xfer_flags direction);

// Task context. INQUIRY of the standard data (page 0) or of a VPD page, repeated once unless the drive refuses it.
// Takes a transfer buffer of its own when given none, and copies `length` bytes to `output` when that isn't null.
[[nodiscard]] request_status GetInquiryData(unsigned drive, logical_request *lreq, u8 page, void *output,
                                            void *transfer_buffer, u32 length);

// Task context. Without a logical request it uses the task's own.
[[nodiscard]] request_status test_unit_ready(unsigned drive, logical_request *lreq);

// Task context. Reads one sector with the ATA command whose task file the caller has put into the physical request's
// CDB, which is 12 or 16 bytes long.
[[nodiscard]] request_status internal_ata_passthru_pio_in(internal_cmd *command, logical_request *lreq,
                                                          preq_struct *preq, void *buffer, unsigned drive,
                                                          unsigned cdb_size);

// Task files for it: the last for a CDB of 12 bytes, the others for one of 16.
void fill_ata_read_log(preq_struct *preq, u8 log, u8 page);
void fill_ata_read_workload_log(preq_struct *preq);  // nothing calls it
void fill_ata_smart_read_attribute(preq_struct *preq);
void fill_ata_smart_read_data(preq_struct *preq);
void fill_ata_smart_read_log_sct_command(preq_struct *preq);

// Where a VPD page keeps its length.
void get_vpd_header_size(u8 page, unsigned *offset, unsigned *width);

}  // namespace tarvo
