// The I/O path's way to the host, whatever the interface between them.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

enum host_transport_type : u32 { HOST_TRANSPORT_NONE = 0, HOST_TRANSPORT_CISS = 1 };

// What ties a logical request to the host's command. All zero in a request of the firmware's own.
struct host_part {
    host_transport_type transport;
    bool no_count;        // its completion doesn't count in logical_io_completed
    bool latency_sample;  // statistics were running when it arrived
    bool came_later;      // than a command that waits only for those before it
    u32 arrival_time;     // by the low-precision timer
    listbuff *parent;
};

// The start prints these numbers.
enum [[nodiscard]] transport_status : int;
enum transport_status : int { TRANSPORT_OK = 0, TRANSPORT_REFUSED = 1 };

struct pcie_transport_api_tbl {
    host_transport_type type;

    // Makes a logical request of a command; null when the command was refused or has been answered.
    logical_request *(*parse_request)(listbuff *command);

    // Hands the command back to the host.
    void (*notify_completion)(host_part *host);

    // Stages a ciss_status and the residual byte count. Does nothing for a request without a host command.
    void (*set_cmd_status)(host_part *host, u16 status, u32 residual);

    // Stages a SCSI status and returns where the caller writes up to 256 bytes of sense data; null for a request
    // without a host command. A length of 0 with CHECK CONDITION stands for 18.
    u8 *(*set_scsi_resp_data)(host_part *host, u8 scsi_status, u8 sense_length);

    transport_status (*init)();
    transport_status (*shutdown)();
    void (*heartbeat)();
    void (*lockup)();
    void (*notify_host_rescan)();
};

// Says why it refuses.
transport_status host_transport_shutdown();

// The active transport's operations of these names. They do nothing when no transport is active.
void host_set_cmd_status(host_part *host, u16 status, u32 residual = 0);
u8 *host_set_scsi_resp_data(host_part *host, u8 scsi_status, u8 sense_length);

// Fills 18 bytes of fixed-format sense data; `sense` may be null.
void build_internal_scsi_response_data(void *sense, u8 key, u8 asc, u8 ascq);

// Stages target status, CHECK CONDITION and fixed-format sense data. The request's own status is the caller's to set.
void host_set_check_condition(host_part *host, u8 sense_key, u8 asc, u8 ascq = 0);

// Any context. Counts the command out and hands it back to whoever sent it.
void host_transport_notify_completion(host_part *host);

// By the low-precision timer: when the controller last went from idle to busy while statistics were running.
extern shared<u32> logical_io_start_time;

// Host commands that have been passed to execution and not completed.
u32 logical_io_count();

// Counts a command in, before it is executed.
void enter_logical_io_count(host_part *host);

// For a command that waits for those that came before it. The next ones are marked as long as
// `host_requests_come_later` is set; earlier_io_count() leaves them out, and is exact while none is being taken in.
// Both belong to whoever has the turn among the tasks that take them in.
extern bool host_requests_come_later;
extern shared<u32> later_io_count;
u32 earlier_io_count();

// Takes a command that may never end out of logical_io_count(), so that nobody waits for it. To be called before the
// command can complete.
void leave_logical_io_count(host_part *host);

}  // namespace tarvo
