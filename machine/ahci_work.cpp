// The device behind the port at work: the worker takes its commands, has it carry them out, and reports them.
#include <algorithm>
#include <cstring>
#include <mutex>
#include <utility>

#include "machine/ahci_adapter.h"
#include "machine/ahci_layouts.h"
#include "machine/ahci_port.h"
#include "machine/joint_transfer.h"

namespace tarvo::machine {
namespace {

constexpr u64 SHORTEST_SERVICE_NS = 5 * NS_PER_US;
constexpr u64 SERVICE_SPREAD_NS = 300 * NS_PER_US;

// So long a finished command waits for others, to be reported with them.
constexpr u64 SHORTEST_DELAY_NS = 50 * NS_PER_US;
constexpr u64 LONGEST_DELAY_NS = 250 * NS_PER_US;

ata_result result_of(fault::kind_type kind, const ata_command &command)
{
    switch (kind) {
    case fault::unreadable:
        return ata_result::failure(ata::UNC, command.lba);
    case fault::link_error:
        return ata_result::failure(ata::ICRC | ata::ABRT);
    case fault::device_fault:
        return {ata::READY | ata::DF | ata::ERR, ata::ABRT};
    case fault::no_reason:
        return ata_result::failure(0);
    case fault::old_reason:
        return ata_result::failure(DIAGNOSTICS_PASSED);
    case fault::no_err_bit:
        return {.lacks_err_bit = true};
    case fault::spoiled_log:
        return {.status = ata::READY | ata::ERR, .error = ata::ABRT, .spoils_log = true};
    case fault::overflow:
        return {.overflow = true};
    case fault::garbled:
        return {.garbled = true};
    default:
        return ata_result::failure(ata::ABRT);
    }
}

// Nothing is promised about the memory of a read that fails.
void spoil(dma_list memory)
{
    constexpr u8 RUBBISH = 0xDB;
    for (const iovec &piece : memory)
        if (random_below(2))
            memset(piece.iov_base, RUBBISH, piece.iov_len);
}

std::vector<u8> contents_of(dma_list memory)
{
    std::vector<u8> data;
    for (const iovec &piece : memory)
        data.insert(data.end(), static_cast<u8 *>(piece.iov_base), static_cast<u8 *>(piece.iov_base) + piece.iov_len);
    return data;
}

}  // namespace

// In a simulated run the disk takes a time from the seed, which is how queued commands come to finish out of order.
void ahci_port::queue_job(job next)
{
    const u64 service_ns =
        device_->delay_ns() + (is_simulated() ? SHORTEST_SERVICE_NS + random_below(SERVICE_SPREAD_NS) : 0);
    next.due_ns = service_ns ? clock_ns() + service_ns : 0;
    jobs_.push_back(std::move(next));
    wake_worker();
}

void ahci_port::wake_worker()
{
    if (std::exchange(worker_idle_, false))
        unpark(worker_.context());
}

void ahci_port::work()
{
    job next;
    for (;;) {
        std::unique_lock guard(adapter_.lock_);
        if (stopping_)
            return;

        catch_up();
        u64 next_due_ns = NO_DEADLINE;
        sata_device *device = device_;
        const u64 generation = generation_;
        const bool reports = acknowledgement_is_due();
        if (!reports && take_quick_jobs()) {
            guard.unlock();
            run_quick_jobs(*device, generation);
        } else if (!reports && take_due_job(next, next_due_ns)) {
            guard.unlock();
            run(next, *device, generation);
        } else if (!unacknowledged_.empty()) {
            guard.unlock();
            acknowledge(*device);
        } else {
            worker_idle_ = true;
            next_due_ns = std::min(next_due_ns, stage_ends_ns_);
            guard.unlock();
            park(next_due_ns, "a command");
        }
    }
}

// A disk reports several queued commands with one interrupt, while it has enough others to go on with meanwhile.
// Where a sync takes long, it pays more to have all that are waiting share one.
bool ahci_port::acknowledgement_is_due() const
{
    if (unacknowledged_.empty() || (sync_owed_ && syncs_are_slow_))
        return false;

    // When half of the work is done, the host should have time to send more before the disk runs dry.
    const u64 delay_ns = unacknowledged_.size() >= jobs_.size() ? SHORTEST_DELAY_NS : LONGEST_DELAY_NS;
    return clock_ns() - first_finished_ns_ > delay_ns;
}

bool ahci_port::take_due_job(job &next, u64 &next_due_ns)
{
    if (jobs_.empty())
        return false;
    const auto earliest = std::ranges::min_element(jobs_, {}, &job::due_ns);
    if (earliest->due_ns && earliest->due_ns > clock_ns()) {
        next_due_ns = earliest->due_ns;
        return false;
    }
    next = std::move(*earliest);
    jobs_.erase(earliest);
    worker_idle_ = false;
    return true;
}

// The first in the queue that need no waiting.
bool ahci_port::take_quick_jobs()
{
    const auto end =
        std::ranges::find_if(jobs_, [&](const job &it) { return it.due_ns || !device_->answers_at_once(it.command); });
    quick_jobs_.assign(std::make_move_iterator(jobs_.begin()), std::make_move_iterator(end));
    jobs_.erase(jobs_.begin(), end);
    return !quick_jobs_.empty();
}

void ahci_port::run_quick_jobs(sata_device &device, u64 generation)
{
    std::lock_guard transfer(transfer_lock_);
    if (!gather_memory_of(quick_jobs_, generation) || device.is_silent())
        return;
    orders_.clear();
    dma_list memory = memory_;  // a piece for each region, as none of them is a packet command
    for (const job &it : quick_jobs_) {
        orders_.push_back({it.command, memory.first(it.regions), {}});
        memory = memory.subspan(it.regions);
    }
    if (joint_transfers_pay(orders_.size()))
        device.execute_together(orders_);
    for (ata_order &it : orders_)
        if (!it.result)
            it.result = device.execute(it.command, it.memory, it.command.blocks());

    std::lock_guard guard(adapter_.lock_);
    for (size_t i = 0; i < orders_.size() && generation == generation_; i++)
        finish({quick_jobs_[i].slot, orders_[i].command.is_queued(), *orders_[i].result});
    if (jobs_.empty() && !sync_owed_)
        report_finished(true);
}

// False when the commands have been abandoned, or one has halted the port. Needs transfer_lock_ held.
bool ahci_port::gather_memory_of(std::span<const job> jobs, u64 generation)
{
    std::lock_guard guard(adapter_.lock_);
    if (generation != generation_)
        return false;
    memory_.clear();
    if (std::ranges::all_of(jobs, [this](const job &it) { return gather_memory(it); }))
        return true;
    halt(IS_HBFS);
    return false;
}

// Appends the command's memory to `memory_`. Needs transfer_lock_ held.
bool ahci_port::gather_memory(const job &next)
{
    const auto *regions = static_cast<const region_descriptor *>(
        adapter_.dma_target(next.table_address + sizeof(command_table), next.regions * sizeof(region_descriptor)));
    if (!regions)
        return false;

    // A packet command without data may come with a blank descriptor, which no transfer would touch.
    const bool moves_no_data = next.command.opcode == ata::PACKET && next.command.features == 0;
    for (unsigned i = 0; i < next.regions && !moves_no_data; i++) {
        const size_t bytes = (regions[i].last_byte & REGION_LENGTH_MASK) + 1;
        void *target = adapter_.dma_target(regions[i].address, bytes);
        if (!target)
            return false;
        if (next.reads_memory &&
            device_memory::announce_read(regions[i].address, bytes).kind == memory_error::uncorrectable)
            return false;
        memory_.push_back({target, bytes});
    }
    return true;
}

void ahci_port::run(job &next, sata_device &device, u64 generation)
{
    if (!std::exchange(next.fault_known, true)) {
        next.trouble = device.fault_for(next.command);
        u64 delay_ns = next.trouble.delay_ns;
        if (may_take_two_turns(next) && !device.is_silent()) {
            if (!begin_write(next, device, generation))
                return;
            delay_ns += random_below(SERVICE_SPREAD_NS);
        }
        if (delay_ns) {
            next.due_ns = clock_ns() + delay_ns;
            std::lock_guard guard(adapter_.lock_);
            if (generation == generation_)
                jobs_.push_back(std::move(next));
            return;
        }
    }

    finished_job done{next.slot, next.command.is_queued()};
    if (device.is_silent() || !carry_out(next, device, generation, done.result) || next.trouble.kind == fault::lost)
        return;
    if (next.trouble.after)
        next.trouble.after();

    std::lock_guard guard(adapter_.lock_);
    if (generation == generation_)
        finish(done);
}

bool ahci_port::may_take_two_turns(const job &next) const
{
    constexpr u64 ODDS = 8;
    return is_simulated() && next.command.is_write() && next.trouble.kind == fault::none &&
           next.trouble.only_blocks >= next.command.blocks() && random_below(ODDS) == 0;
}

// A write takes its time, and whatever ends it early leaves any part of it on the medium. False when the command has
// been abandoned, or has halted the port.
bool ahci_port::begin_write(const job &next, sata_device &device, u64 generation)
{
    std::lock_guard transfer(transfer_lock_);
    if (!gather_memory_of({&next, 1}, generation))
        return false;
    write_in_part(next.command, device);
    return true;
}

// False when the command has been abandoned, or has halted the port.
bool ahci_port::carry_out(const job &next, sata_device &device, u64 generation, ata_result &result)
{
    std::lock_guard transfer(transfer_lock_);
    std::unique_lock guard(adapter_.lock_);
    if (generation != generation_)
        return false;
    memory_.clear();
    if (!gather_memory(next)) {
        halt(IS_HBFS);
        return false;
    }

    const bool goes_wrong = next.trouble.kind != fault::none;
    if (!goes_wrong && device.reads_error_log(next.command)) {
        result = send_data(memory_, queue_error_log_);
        result.by_pio = next.command.opcode == ata::READ_LOG_EXT;
        queue_failed_ = false;
        return true;
    }
    guard.unlock();
    result = goes_wrong ? go_wrong(next, device) : device.execute(next.command, memory_, next.trouble.only_blocks);
    if (result.failed() && next.command.is_read())
        spoil(memory_);
    return true;
}

// Any part of a write may have reached the medium before it fails or is lost.
ata_result ahci_port::go_wrong(const job &next, sata_device &device)
{
    if (next.command.is_write() && next.trouble.only_blocks != 0)
        write_in_part(next.command, device);
    return result_of(next.trouble.kind, next.command);
}

// Nothing orders the blocks of one command: a solid-state disk spreads them over its chips.
void ahci_port::write_in_part(const ata_command &command, sata_device &device)
{
    const u64 percent_written = 50 * random_below(3);
    std::vector<u8> data = contents_of(memory_);
    ata_command block = command;
    (command.is_queued() ? block.features : block.count) = 1;
    for (u32 i = 0; i < command.blocks() && (i + 1) * SECTOR_BYTES <= data.size(); i++, block.lba++) {
        const iovec memory{&data[i * SECTOR_BYTES], SECTOR_BYTES};
        if (random_below(100) < percent_written)
            device.execute(block, {&memory, 1}, 1);
    }
}

// Needs the adapter's lock held.
void ahci_port::finish(const finished_job &done)
{
    if (unacknowledged_.empty()) {
        first_finished_ns_ = clock_ns();
        sync_owed_ = false;
    }
    if (done.result.failed() || done.result.overflow)
        return complete(done);
    unacknowledged_.push_back(done);
    sync_owed_ |= done.result.needs_sync;
}

// All the writes that have finished since the last time share a sync.
void ahci_port::acknowledge(sata_device &device)
{
    bool synced = true;
    if (sync_owed_) {
        const u64 start = clock_ns();
        synced = device.sync();
        syncs_are_slow_ = clock_ns() - start > LONGEST_DELAY_NS;
    }

    std::lock_guard guard(adapter_.lock_);
    report_finished(synced);
}

// Needs the adapter's lock held.
void ahci_port::report_finished(bool synced)
{
    while (!unacknowledged_.empty()) {
        finished_job done = unacknowledged_.back();
        unacknowledged_.pop_back();
        if (!synced && done.result.needs_sync)
            done.result = result_of(fault::device_fault, {});
        complete(done);
    }
}

// ---- Its loss of power.

void ahci_port::drain()
{
    std::lock_guard guard(transfer_lock_);
}

sata_device *ahci_port::lose_power(bool pulled)
{
    std::lock_guard transfer(transfer_lock_);
    std::unique_lock guard(adapter_.lock_);
    sata_device *device = device_;
    const std::vector<job> taken = jobs_;
    if (pulled)
        attach(nullptr);
    else
        abandon_commands();
    guard.unlock();
    if (!device)
        return nullptr;

    // Any write that the disk had taken may be under way, and in one of them it is in the midst of a sector.
    bool spoils_a_sector = is_simulated() && random_below(2);
    for (const job &it : taken) {
        memory_.clear();
        if (!it.command.is_write() || device->is_silent() || random_below(2) || !gather_memory(it))
            continue;
        write_in_part(it.command, *device);
        if (std::exchange(spoils_a_sector, false))
            device->spoil_sector(it.command.lba + random_below(it.command.blocks()));
    }
    device->lose_power();
    return device;
}

}  // namespace tarvo::machine
