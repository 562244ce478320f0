// A run of internal commands to one device, each waited for. Task context.
#pragma once
#include "firmware/drives/core/request_retry.h"
#include "firmware/drives/drive/internal_command.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

struct mode_parameters;

// Whether a command that did not succeed is sent once more. A device refuses one with ILLEGAL REQUEST.
enum class retry { never, once, unless_refused };

using task_file_filler = void (*)(preq_struct *preq);

// How long a drive may take to start, and how long one that has let that time pass once.
constexpr u32 START_TIMEOUT_S = 45;
constexpr u32 START_AGAIN_TIMEOUT_S = 8;

// The commands return their driver_status.
class drive_commands {
public:
    // Holds the logical request's paired physical request, unless it is given another. The buffer is SHRAM or XRRAM.
    drive_commands(unsigned to_drive, logical_request *lreq, void *data = nullptr, preq_struct *preq = nullptr);
    ~drive_commands();
    drive_commands(const drive_commands &) = delete;

    // For a caller that sets further fields.
    internal_cmd describe(internal_op what, u32 length = 0) const;

    // The first leaves the buffer as it is; the second clears it before each attempt.
    [[nodiscard]] request_status send(internal_op what, u32 length = 0, retry again = retry::never) const;
    [[nodiscard]] request_status fetch(internal_op what, u32 length, retry again = retry::never) const;
    [[nodiscard]] request_status fetch(const internal_cmd &command, retry again) const;

    // One mode page, with its page control, through mode(). A select is tried twice.
    [[nodiscard]] request_status mode_sense(u8 page, retry again = retry::once) const;
    [[nodiscard]] request_status mode_select(bool save) const;
    mode_parameters &mode() const { return as<mode_parameters>(); }

    // The cumulative values of a log page. Returns how many bytes of it came: 0 after a failure, or for another page.
    [[nodiscard]] u32 fetch_log(u8 page, u32 length) const;

    // One sector from a SATA drive: of a log, of what a task file for a 16-byte CDB asks for, of its SCT status.
    [[nodiscard]] request_status read_ata_log(u8 log, u8 page) const;
    [[nodiscard]] request_status read_ata_sector(task_file_filler fill) const;
    [[nodiscard]] request_status read_sct_status() const;

    [[nodiscard]] request_status start_unit(bool immediate, u32 timeout_s) const;

    // How the last command ended.
    iop_code iop_error() const;
    sense_info sense() const { return get_sense_info(physical); }
    bool refused() const;

    // Some SATA drives read the medium as they start, and report a bad block although they are running.
    bool started_with_medium_error() const;

    template <typename T>
    T &as() const
    {
        return *reinterpret_cast<T *>(buffer);
    }

    const u16 drive;
    logical_request *const logical;
    preq_struct *const physical;
    u8 *const buffer;

private:
    bool worth_repeating(request_status status, retry again) const;
    [[nodiscard]] request_status send_task_file(unsigned cdb_bytes) const;

    const bool holds_pair_;
};

// A logical request from the pool, for as long as the scope lasts.
class pooled_logical {
public:
    pooled_logical();

    // Takes none when the caller already has one.
    explicit pooled_logical(logical_request *given);
    ~pooled_logical();
    pooled_logical(const pooled_logical &) = delete;

    operator logical_request *() const { return lreq_; }

private:
    logical_request *const lreq_;
    const bool owned_;
};

}  // namespace tarvo
