// The road of a SCSI command through the mid-layer: the queue, retries, time-outs and the error-handling ladder.
//
// A command goes to the driver on its sender's thread whenever there is room. Each host has a thread for those that
// had to wait, and one that ages the commands in flight once a second, so that no command needs a timer of its own.
#include "platform/log.h"
#include "platform/scsi_internal.h"

namespace tarvo {

void command_list::insert_before(scsi_cmnd *place, scsi_cmnd *command)
{
    scsi_cmnd *&from_behind = place ? place->previous : last;
    command->next = place;
    command->previous = from_behind;
    (from_behind ? from_behind->next : first) = command;
    from_behind = command;
}

void command_list::remove(scsi_cmnd *command)
{
    (command->previous ? command->previous->next : first) = command->next;
    (command->next ? command->next->previous : last) = command->previous;
}

namespace {

constexpr u8 STATUS_BYTE_BUSY = 0x08;
constexpr u8 STATUS_BYTE_TASK_SET_FULL = 0x28;
constexpr size_t SECTOR_BYTES = 512;

// A driver that refused a command and has nothing to complete is asked again after this time.
constexpr u64 REFUSAL_BACKOFF_NS = 10 * NS_PER_MS;

host_record &host_of(const scsi_cmnd *command)
{
    return record_of(command->device->host);
}

void fail(scsi_cmnd *command, u8 host_byte)
{
    command->result = scsi_result(host_byte);
    command->complete(command);
}

bool fits_the_host(const scsi_cmnd *command)
{
    const Scsi_Host &host = host_of(command);
    size_t bytes = 0;
    for (u32 i = 0; i < command->sg_count; i++)
        bytes += command->sg[i].length;
    return command->cmd_len <= host.max_cmd_len && command->sg_count <= host.sg_tablesize &&
           bytes <= host.max_sectors * SECTOR_BYTES;
}

bool deserves_retry(const scsi_cmnd *command)
{
    if (command->attempts > command->retries || command->abandoned)
        return false;
    switch (command->host_byte()) {
    case DID_OK:
        return command->status() == STATUS_BYTE_BUSY || command->status() == STATUS_BYTE_TASK_SET_FULL;
    case DID_BUS_BUSY:
    case DID_RESET:
    case DID_SOFT_ERROR:
        return true;
    default:
        return false;
    }
}

// Needs the host's lock held, as do the next two.
bool has_room_for(const host_record &host, const scsi_cmnd *command)
{
    const device_record &device = record_of(command->device);
    return !host.refusing && host.busy < host.can_queue && device.busy < device.depth;
}

void enter_flight(host_record &host, scsi_cmnd *command)
{
    host.in_flight.insert_before(nullptr, command);
    host.busy++;
    record_of(command->device).busy++;
    command->seconds_waited = 0;
    command->in_recovery = command->returned = false;
}

void leave_flight(host_record &host, scsi_cmnd *command)
{
    host.in_flight.remove(command);
    host.busy--;
    record_of(command->device).busy--;
}

// The driver has given the command back.
void end_attempt(scsi_cmnd *command)
{
    host_record &host = host_of(command);
    bool retry;
    {
        spinlock_guard guard(host.lock);
        if (command->in_recovery) {
            command->returned = true;
            return;
        }
        leave_flight(host, command);
        host.refusing = false;
        command->attempts++;
        retry = deserves_retry(command) && !host.gate.closed();
        if (retry)
            host.waiting.insert_before(host.waiting.first, command);
        if (host.waiting.first)
            unpark(host.queue_runner.context());
    }
    if (!retry)
        command->complete(command);
}

void send_to_driver(host_record &host, scsi_cmnd *command)
{
    command->result = command->resid = command->sense_length = 0;
    if (host.hostt->queuecommand(command, end_attempt) == 0)
        return;

    spinlock_guard guard(host.lock);
    if (command->in_recovery) {
        command->result = scsi_result(DID_BUS_BUSY);
        command->returned = true;
        return;
    }
    leave_flight(host, command);
    host.waiting.insert_before(host.waiting.first, command);
    host.refusing = true;
    unpark(host.queue_runner.context());
}

// ---- The queue runner

// Takes the oldest waiting command that can go on, and sends it or fails it. False when there is none.
bool run_one_waiting(host_record &host)
{
    scsi_cmnd *command;
    bool gone = false;
    {
        spinlock_guard guard(host.lock);
        for (command = host.waiting.first; command; command = command->next) {
            gone = host.gate.closed() || record_of(command->device).removed;
            if (gone || has_room_for(host, command))
                break;
            if (host.refusing || host.busy == host.can_queue)
                return false;
        }
        if (!command)
            return false;
        host.waiting.remove(command);
        if (!gone)
            enter_flight(host, command);
    }
    gone ? fail(command, DID_NO_CONNECT) : send_to_driver(host, command);
    return true;
}

bool is_refusing(host_record &host)
{
    spinlock_guard guard(host.lock);
    return host.refusing;
}

void run_queue(host_record &host)
{
    while (!host.stopping) {
        if (run_one_waiting(host))
            continue;
        if (!is_refusing(host)) {
            park(NO_DEADLINE, "a waiting SCSI command");
            continue;
        }
        sleep_ns(REFUSAL_BACKOFF_NS);
        spinlock_guard guard(host.lock);
        host.refusing = false;
    }
}

// ---- The error handler

void age_commands(host_record &host)
{
    spinlock_guard guard(host.lock);
    for (scsi_cmnd *command = host.in_flight.first; command; command = command->next)
        command->seconds_waited++;
}

// From here on the command is completed by the error handler, whoever brings it back.
scsi_cmnd *claim_overdue_command(host_record &host)
{
    spinlock_guard guard(host.lock);
    for (scsi_cmnd *command = host.in_flight.first; command; command = command->next) {
        if (command->seconds_waited > command->timeout_seconds) {
            command->in_recovery = true;
            return command;
        }
    }
    return nullptr;
}

bool has_returned(host_record &host, const scsi_cmnd *command)
{
    spinlock_guard guard(host.lock);
    return command->returned;
}

// What a handler reports is only logged: as long as the driver holds the command, its data may still move.
bool climb_ladder(host_record &host, scsi_cmnd *command)
{
    const struct {
        const char *name;
        int (*handler)(scsi_cmnd *);
    } rungs[] = {
        {"abort", host.hostt->eh_abort_handler},
        {"device reset", host.hostt->eh_device_reset_handler},
        {"bus reset", host.hostt->eh_bus_reset_handler},
    };
    const scsi_device &device = *command->device;
    for (const auto &rung : rungs) {
        if (has_returned(host, command))
            return true;
        const bool succeeded = rung.handler(command) == SCSI_EH_SUCCESS;
        printk("<4>%s:C%u:T%u:L%u: %s for overdue command 0x%02x %s\n", host.name.c_str(), device.channel, device.id,
               device.lun, rung.name, command->cmnd[0], succeeded ? "succeeded" : "failed");
    }
    return has_returned(host, command);
}

void abandon(host_record &host, scsi_cmnd *command)
{
    if (host.hostt->eh_abandon(command)) {
        command->abandoned = true;
        command->result = scsi_result(DID_TIME_OUT);
        return;
    }
    while (!has_returned(host, command))
        msleep(1);
}

// Once the ladder has failed, the other overdue commands are given up without another climb.
void recover_overdue_commands(host_record &host)
{
    bool hopeless = false;
    while (scsi_cmnd *command = claim_overdue_command(host)) {
        hopeless = hopeless || !climb_ladder(host, command);
        if (hopeless)
            abandon(host, command);
        {
            spinlock_guard guard(host.lock);
            command->in_recovery = false;
        }
        end_attempt(command);
    }
}

void handle_errors(host_record &host)
{
    u64 next_second = clock_ns() + NS_PER_SECOND;
    while (!host.stopping) {
        park(next_second, "the next look for overdue SCSI commands");
        if (clock_ns() < next_second)
            continue;
        age_commands(host);
        recover_overdue_commands(host);
        next_second = clock_ns() + NS_PER_SECOND;
    }
}

bool is_idle(host_record &host)
{
    spinlock_guard guard(host.lock);
    return !host.waiting.first && !host.in_flight.first;
}

}  // namespace

void start_command_threads(host_record &host)
{
    host.queue_runner = thread(
        host.name + " queue", [&host] { run_queue(host); }, thread::kernel);
    host.error_handler = thread(
        host.name + " errors", [&host] { handle_errors(host); }, thread::kernel);
}

void stop_command_threads(host_record &host)
{
    host.gate.wait_until_empty();
    unpark(host.queue_runner.context());
    while (!is_idle(host))
        msleep(1);

    host.stopping = true;
    for (thread *it : {&host.queue_runner, &host.error_handler}) {
        unpark(it->context());
        it->join();
    }
}

void scsi_submit(scsi_cmnd *command)
{
    host_record &host = host_of(command);
    command->attempts = command->resid = command->sense_length = 0;
    command->abandoned = false;

    const entry_gate::pass inside(host.gate);
    if (!inside || record_of(command->device).removed)
        return fail(command, DID_NO_CONNECT);
    if (!fits_the_host(command))
        return fail(command, DID_ERROR);
    {
        spinlock_guard guard(host.lock);
        const bool room = has_room_for(host, command);
        if (!room || host.waiting.first) {
            host.waiting.insert_before(nullptr, command);
            if (room)
                unpark(host.queue_runner.context());
            return;
        }
        enter_flight(host, command);
    }
    send_to_driver(host, command);
}

void scsi_execute(scsi_cmnd *command)
{
    completion finished;
    command->owner = &finished;
    command->complete = [](scsi_cmnd *done) { complete(static_cast<completion *>(done->owner)); };
    scsi_submit(command);
    wait_for_completion(&finished);
}

}  // namespace tarvo
