// The mid-layer's own records of hosts and devices.
#pragma once
#include <deque>

#include "platform/entry_gate.h"
#include "platform/kernel.h"
#include "platform/system_calls.h"

namespace tarvo {

// A command is on at most one of these.
struct command_list {
    scsi_cmnd *first = nullptr;
    scsi_cmnd *last = nullptr;

    void insert_before(scsi_cmnd *place, scsi_cmnd *command);  // before null is at the end
    void remove(scsi_cmnd *command);
};

// The record lives as long as its host, so that a command or a reference never outlives it.
struct device_record : scsi_device {
    std::atomic<bool> listed{false};  // programs can find it
    std::atomic<bool> removed{false};
    std::atomic<unsigned> depth{0};
    unsigned busy = 0;  // under the host's lock
};

struct host_record : Scsi_Host {
    std::string name;
    entry_gate gate;
    std::atomic<int> driver_references{0};  // to its devices

    unsigned poll_irq = 0;
    irq_handler_t poll_handler = nullptr;
    void *poll_cookie = nullptr;

    leaf_lock devices_lock;
    std::deque<device_record> devices;

    // The innermost lock of a command's road: the driver is never called with it held.
    alignas(64) spinlock_t lock{};
    command_list waiting;
    command_list in_flight;
    unsigned busy = 0;
    bool refusing = false;  // the driver has answered "busy", and completed nothing since

    alignas(64) std::atomic<bool> stopping{false};
    thread queue_runner;
    thread error_handler;
};

inline host_record &record_of(Scsi_Host *host)
{
    return *static_cast<host_record *>(host);
}

inline device_record &record_of(scsi_device *device)
{
    return *static_cast<device_record *>(device);
}

void start_command_threads(host_record &host);

// The gate is closed. Returns when no command is left and the threads have ended.
void stop_command_threads(host_record &host);

}  // namespace tarvo
