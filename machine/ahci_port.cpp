#include "machine/ahci_port.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <mutex>
#include <utility>

#include "machine/ahci_adapter.h"
#include "platform/log.h"

namespace tarvo::machine {
namespace {

enum port_register : u32 {
    PxCLB = 0x00,
    PxCLBU = 0x04,
    PxFB = 0x08,
    PxFBU = 0x0C,
    PxIS = 0x10,
    PxIE = 0x14,
    PxCMD = 0x18,
    PxTFD = 0x20,
    PxSIG = 0x24,
    PxSSTS = 0x28,
    PxSCTL = 0x2C,
    PxSERR = 0x30,
    PxSACT = 0x34,
    PxCI = 0x38,
};

enum interrupt_bits : u32 {
    IS_DHRS = 1 << 0,
    IS_PSS = 1 << 1,
    IS_SDBS = 1 << 3,
    IS_PCS = 1 << 6,
    IS_PRCS = 1 << 22,
    IS_OFS = 1 << 24,
    IS_IFS = 1 << 27,
    IS_HBFS = 1 << 29,
    IS_TFES = 1 << 30,
};

enum command_bits : u32 {
    CMD_ST = 1 << 0,
    CMD_SUD = 1 << 1,
    CMD_POD = 1 << 2,
    CMD_CLO = 1 << 3,
    CMD_FRE = 1 << 4,
    CMD_FR = 1 << 14,
    CMD_CR = 1 << 15,
    CMD_HPCP = 1 << 18,
    CMD_ATAPI = 1 << 24,
};
constexpr unsigned CMD_CCS_SHIFT = 8;

constexpr u32 SERR_DIAG_N = 1 << 16;
constexpr u32 SERR_DIAG_X = 1 << 26;
constexpr u32 DET_MASK = 0xF;
constexpr u32 DET_RESET = 1;
constexpr u32 LINK_DEVICE_SEEN = 0x1;
constexpr u32 LINK_UP_6G = 0x133;
constexpr u32 NO_DEVICE_TASK_FILE = 0x7F;
constexpr u8 DIAGNOSTICS_PASSED = 1;

enum fis_type : u8 { FIS_HOST_REGISTERS = 0x27, FIS_REGISTERS = 0x34, FIS_PIO_SETUP = 0x5F, FIS_SET_BITS = 0xA1 };
enum received_fis : u32 { AT_PIO_SETUP = 0x20, AT_REGISTERS = 0x40, AT_SET_BITS = 0x58 };
constexpr u8 FIS_IS_COMMAND = 0x80;
constexpr u8 FIS_INTERRUPT = 0x40;
constexpr u8 LOG_NOT_QUEUED = 0x80;

struct command_header {
    u16 flags;
    u16 regions;
    u32 bytes_transferred;
    u64 table_address;
    u32 reserved[4];
};
static_assert(sizeof(command_header) == 32);

enum header_flags : u16 { HEADER_FIS_DWORDS = 0x1F, HEADER_ATAPI = 0x20, HEADER_WRITE = 0x40 };
constexpr u16 COMMAND_FIS_DWORDS = 5;

struct command_table {
    u8 fis[64];
    u8 packet[16];
    u8 reserved[48];
};
static_assert(sizeof(command_table) == 0x80);

struct region_descriptor {
    u64 address;
    u32 reserved;
    u32 last_byte;  // bits 21 to 0
};
constexpr u32 REGION_LENGTH_MASK = 0x3FFFFF;

// In a simulated run the disk takes a time from the seed, which is how queued commands come to finish out of order.
constexpr u64 SHORTEST_SERVICE_NS = 5 * NS_PER_US;
constexpr u64 SERVICE_SPREAD_NS = 300 * NS_PER_US;

// So long a finished command waits for others, to be reported with them.
constexpr u64 SHORTEST_DELAY_NS = 50 * NS_PER_US;
constexpr u64 LONGEST_DELAY_NS = 250 * NS_PER_US;

ata_command decode(const command_table &table)
{
    const u8 *fis = table.fis;
    ata_command command{.opcode = fis[2],
                        .features = u16(fis[3] | fis[11] << 8),
                        .count = u16(fis[12] | fis[13] << 8),
                        .device = fis[7]};
    for (const int at : {10, 9, 8, 6, 5, 4})
        command.lba = command.lba << 8 | fis[at];
    memcpy(command.packet.data(), table.packet, sizeof(table.packet));
    return command;
}

// The register FIS, the PIO setup FIS and the error log all hold a result in their bytes 2 to 13.
void encode(const ata_result &result, u8 *bytes)
{
    bytes[2] = result.status;
    bytes[3] = result.error;
    u64 lba = result.lba;
    for (const int at : {4, 5, 6, 8, 9, 10}) {
        bytes[at] = lba;
        lba >>= 8;
    }
    bytes[12] = result.count;
    bytes[13] = result.count >> 8;
}

// An adapter goes by the header alone: for how much of the FIS it sends, whether a packet follows, and which way the
// data moves. Where that isn't what the device expects, the two fall out of step.
bool header_fits(const command_header &header, const command_table &table, const ata_command &command)
{
    const bool writes = header.flags & HEADER_WRITE;
    return table.fis[0] == FIS_HOST_REGISTERS && table.fis[1] & FIS_IS_COMMAND &&
           (header.flags & HEADER_FIS_DWORDS) == COMMAND_FIS_DWORDS &&
           bool(header.flags & HEADER_ATAPI) == (command.opcode == ata::PACKET) &&
           !(writes ? command.is_read() : command.is_write() || (command.is_download() && header.regions));
}

bool reads_error_log(const sata_device &device, const ata_command &command)
{
    return device.reads_logs_with(command.opcode) && u8(command.lba) == ata::NCQ_ERROR_LOG;
}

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

u64 with_low(u64 address, u32 low)
{
    return address >> 32 << 32 | low;
}

u64 with_high(u64 address, u32 high)
{
    return u64{high} << 32 | u32(address);
}

}  // namespace

ahci_port::ahci_port(ahci_adapter &adapter, unsigned number) : adapter_(adapter), number_(number)
{
    jobs_.reserve(SLOTS);
    registers_.task_file = NO_DEVICE_TASK_FILE;
    registers_.signature = ~0u;
    worker_ = thread(
        "sata port " + std::to_string(number), [this] { work(); }, thread::hardware);
}

ahci_port::~ahci_port()
{
    {
        std::lock_guard guard(adapter_.lock_);
        stopping_ = true;
    }
    unpark(worker_.context());
}

// ---- Registers.

u32 ahci_port::interrupt_status() const
{
    return registers_.interrupt_status | (registers_.link_errors & SERR_DIAG_X ? u32{IS_PCS} : 0) |
           (registers_.link_errors & SERR_DIAG_N ? u32{IS_PRCS} : 0);
}

void ahci_port::raise(u32 bits)
{
    registers_.interrupt_status |= bits;
    adapter_.update_interrupt(number_);
}

void ahci_port::halt(u32 fatal_error)
{
    halted_ = true;
    raise(fatal_error);
}

u32 ahci_port::read(u32 offset) const
{
    switch (offset) {
    case PxCLB:
        return registers_.list_address;
    case PxCLBU:
        return registers_.list_address >> 32;
    case PxFB:
        return registers_.fis_address;
    case PxFBU:
        return registers_.fis_address >> 32;
    case PxIS:
        return interrupt_status();
    case PxIE:
        return registers_.interrupt_enable;
    case PxCMD:
        return registers_.command | CMD_SUD | CMD_POD | CMD_HPCP | current_slot_ << CMD_CCS_SHIFT;
    case PxTFD:
        return registers_.task_file;
    case PxSIG:
        return registers_.signature;
    case PxSSTS:
        return registers_.link_status;
    case PxSCTL:
        return registers_.link_control;
    case PxSERR:
        return registers_.link_errors;
    case PxSACT:
        return registers_.active;
    case PxCI:
        return registers_.issued;
    default:
        return 0;
    }
}

void ahci_port::write(u32 offset, u32 value)
{
    const bool started = registers_.command & CMD_ST;
    switch (offset) {
    case PxCLB:
        registers_.list_address = with_low(registers_.list_address, value & ~0x3FF);
        break;
    case PxCLBU:
        registers_.list_address = with_high(registers_.list_address, value);
        break;
    case PxFB:
        registers_.fis_address = with_low(registers_.fis_address, value & ~0xFF);
        break;
    case PxFBU:
        registers_.fis_address = with_high(registers_.fis_address, value);
        break;
    case PxIS:
        registers_.interrupt_status &= ~value;
        break;
    case PxIE:
        registers_.interrupt_enable = value;
        adapter_.update_interrupt(number_);
        break;
    case PxCMD:
        write_command(value);
        break;
    case PxSCTL:
        write_link_control(value);
        break;
    case PxSERR:
        registers_.link_errors &= ~value;
        issue_commands();
        break;
    case PxSACT:
        if (!adapter_.traits_.tolerates_mixed_list && registers_.issued & ~registers_.active)
            kernel_fault("AHCI port %u is given a queued command while one that isn't is in its list", number_);
        registers_.active |= started ? value : 0;
        break;
    case PxCI:
        registers_.issued |= started ? value : 0;
        issue_commands();
        break;
    }
}

void ahci_port::write_command(u32 value)
{
    const bool was_started = registers_.command & CMD_ST;
    const bool was_running = registers_.command & CMD_CR;
    if (value & CMD_ST && !was_started && was_running)
        kernel_fault("AHCI port %u is started before it has stopped", number_);

    if (value & CMD_CLO)
        registers_.task_file &= ~(ata::BSY | ata::DRQ);
    registers_.command = (value & (CMD_ST | CMD_FRE | CMD_ATAPI)) | (value & CMD_ST || was_running ? u32{CMD_CR} : 0) |
                         (value & CMD_FRE ? u32{CMD_FR} : 0);

    if (!was_started || value & CMD_ST)
        return;
    if (adapter_.traits_.engine_stop_ns)
        engine_stops_ns_ = clock_ns() + adapter_.traits_.engine_stop_ns;
    else
        stop_engine();
}

// The device hears nothing of this: the tags that it holds stay taken until it is reset.
void ahci_port::stop_engine()
{
    const u32 held = queued_tags_;
    abandon_commands();
    queued_tags_ = held;
    registers_.command &= ~CMD_CR;
    registers_.issued = registers_.active = 0;
    current_slot_ = 0;
    halted_ = false;
    engine_stops_ns_ = NO_DEADLINE;
}

// A reset of the port is the standard's remedy for an engine that takes longer than this.
bool ahci_port::engine_is_overdue() const
{
    constexpr u64 LONGEST_STOP_NS = 500 * NS_PER_MS;
    return engine_stops_ns_ != NO_DEADLINE &&
           clock_ns() + adapter_.traits_.engine_stop_ns - engine_stops_ns_ >= LONGEST_STOP_NS;
}

void ahci_port::catch_up()
{
    if (engine_stops_ns_ != NO_DEADLINE && clock_ns() >= engine_stops_ns_)
        stop_engine();
    while (stage_ends_ns_ != NO_DEADLINE && clock_ns() >= stage_ends_ns_)
        end_stage();
}

// ---- The link.

void ahci_port::write_link_control(u32 value)
{
    const bool was_resetting = (registers_.link_control & DET_MASK) == DET_RESET;
    const bool resetting = (value & DET_MASK) == DET_RESET;
    registers_.link_control = value;

    if (resetting && !was_resetting) {
        if (registers_.command & CMD_CR && !engine_is_overdue())
            kernel_fault("AHCI port %u gets a COMRESET while it runs", number_);
        if (registers_.command & CMD_CR && adapter_.traits_.reset_stops_engine)
            stop_engine();
        reset_began_ns_ = clock_ns();
        link_down();
    }
    if (was_resetting && !resetting) {
        if (clock_ns() - reset_began_ns_ < NS_PER_MS)
            kernel_fault("the COMRESET of AHCI port %u is shorter than a millisecond", number_);
        link_up();
    }
}

void ahci_port::link_down()
{
    abandon_commands();
    queue_failed_ = false;
    if (registers_.link_status == LINK_UP_6G)
        registers_.link_errors |= SERR_DIAG_N;
    registers_.link_status = 0;
    registers_.task_file = NO_DEVICE_TASK_FILE;
    registers_.signature = ~0u;
    stage_ = link_stage::settled;
    stage_ends_ns_ = NO_DEADLINE;
    adapter_.update_interrupt(number_);
}

void ahci_port::link_up()
{
    if (!device_ || (registers_.link_control & DET_MASK) == DET_RESET)
        return;
    device_->reset();
    enter_stage(link_stage::silent, adapter_.traits_.link_silence_ns);
}

void ahci_port::enter_stage(link_stage stage, u64 duration_ns)
{
    stage_ = stage;
    if (!duration_ns)
        return end_stage();
    stage_ends_ns_ = clock_ns() + duration_ns;
    wake_worker();
}

void ahci_port::end_stage()
{
    stage_ends_ns_ = NO_DEADLINE;
    switch (std::exchange(stage_, link_stage::settled)) {
    case link_stage::silent:
        registers_.link_status = LINK_DEVICE_SEEN;
        registers_.link_errors |= SERR_DIAG_X;
        registers_.task_file = ata::BSY;
        enter_stage(link_stage::training, adapter_.traits_.link_training_ns);
        break;
    case link_stage::training:
        registers_.link_status = LINK_UP_6G;
        registers_.link_errors |= SERR_DIAG_N;
        enter_stage(link_stage::device_busy, adapter_.traits_.device_ready_ns);
        break;
    case link_stage::device_busy:
        if (device_->is_silent())
            break;
        registers_.signature = device_->signature();
        post_registers(FIS_REGISTERS, AT_REGISTERS,
                       {ata::READY, DIAGNOSTICS_PASSED, registers_.signature >> 8, u8(registers_.signature)});
        break;
    case link_stage::settled:
        break;
    }
    adapter_.update_interrupt(number_);
}

void ahci_port::wake_worker()
{
    if (std::exchange(worker_idle_, false))
        unpark(worker_.context());
}

void ahci_port::attach(sata_device *device)
{
    link_down();
    device_ = device;
    link_up();
}

void ahci_port::reset()
{
    stop_engine();
    registers_ = {};
    attach(device_);

    // The system firmware waits for the devices before it boots.
    while (stage_ != link_stage::settled)
        end_stage();
}

void ahci_port::abandon_commands()
{
    generation_++;
    jobs_.clear();
    unacknowledged_.clear();
    queued_tags_ = 0;
}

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

// ---- What the device sends.

void ahci_port::post_fis(u32 offset, std::span<const u8> fis)
{
    if (!(registers_.command & CMD_FRE) || !adapter_.bus_master)
        return;
    if (void *target = adapter_.dma_target(registers_.fis_address + offset, fis.size()))
        memcpy(target, fis.data(), fis.size());
}

void ahci_port::post_registers(u8 type, u32 offset, const ata_result &result)
{
    u8 fis[20] = {type, FIS_INTERRUPT};
    encode(result, fis);
    if (type == FIS_PIO_SETUP)
        fis[15] = result.status;
    post_fis(offset, fis);
    registers_.task_file = result.error << 8 | result.status;
}

// The device drops its whole queue, and takes nothing more until the host has read the log or reset it.
void ahci_port::fail_queue(const ata_result &result, int tag)
{
    abandon_commands();
    if (!queue_failed_) {
        queue_error_log_ = {tag < 0 ? LOG_NOT_QUEUED : u8(tag)};
        encode(result, queue_error_log_.data());
        seal(queue_error_log_);
        if (result.spoils_log) {
            queue_error_log_[0] ^= 1;
            encode(ata_result::failure(ata::UNC), queue_error_log_.data());
        }
    }
    queue_failed_ = true;
}

void ahci_port::complete(const finished_job &done)
{
    const ata_result &result = done.result;
    const u32 slot_bit = 1u << done.slot;
    if (result.overflow)
        return raise(IS_OFS);
    if (result.garbled)
        return halt(IS_IFS);

    if (done.queued) {
        u8 fis[8] = {FIS_SET_BITS, FIS_INTERRUPT, result.status, result.error};
        if (result.failed()) {
            fail_queue(result, done.slot);
        } else {
            memcpy(&fis[4], &slot_bit, sizeof(slot_bit));
            queued_tags_ &= ~slot_bit;
            registers_.active &= ~slot_bit;
        }
        post_fis(AT_SET_BITS, fis);
        registers_.task_file = (registers_.task_file & (ata::BSY | ata::DRQ)) | result.error << 8 | result.status;
    } else {
        const u64 header = registers_.list_address + done.slot * sizeof(command_header);
        if (auto *it = static_cast<command_header *>(adapter_.dma_target(header, sizeof(command_header))))
            it->bytes_transferred = result.transferred;
        if (result.by_pio)
            post_registers(FIS_PIO_SETUP, AT_PIO_SETUP, result);
        else
            post_registers(FIS_REGISTERS, AT_REGISTERS, result);
        if (!result.failed())
            registers_.issued &= ~slot_bit;
    }

    halted_ |= result.failed();
    raise((done.queued ? IS_SDBS : result.by_pio ? IS_PSS : IS_DHRS) | (result.failed() ? u32{IS_TFES} : 0));
    issue_commands();
}

// ---- The command list engine. It runs inside the register write: sending a command takes a real one microseconds.

void ahci_port::issue_commands()
{
    while (registers_.issued && !halted_ && registers_.command & CMD_ST && !(registers_.link_errors & SERR_DIAG_X) &&
           registers_.link_status == LINK_UP_6G && !(registers_.task_file & (ata::BSY | ata::DRQ))) {
        const unsigned after = (current_slot_ + 1) % SLOTS;
        current_slot_ = (after + std::countr_zero(std::rotr(registers_.issued, after))) % SLOTS;
        issue(current_slot_);
    }
}

void ahci_port::issue(unsigned slot)
{
    const auto *header = static_cast<const command_header *>(
        adapter_.dma_target(registers_.list_address + slot * sizeof(command_header), sizeof(command_header)));
    const u64 table_address = header ? header->table_address & ~u64{0x7F} : 0;
    const auto *table =
        header ? static_cast<const command_table *>(adapter_.dma_target(table_address, sizeof(command_table)))
               : nullptr;
    if (!table)
        return halt(IS_HBFS);
    const ata_command command = decode(*table);
    if (!header_fits(*header, *table, command))
        return halt(IS_IFS);
    if (slot >= adapter_.traits_.slots || (command.is_queued() && !adapter_.traits_.queues_commands))
        kernel_fault("AHCI port %u is given a command that the adapter can't take, in slot %u", number_, slot);

    // Busy until the device answers: at once for a queued command, at its end for any other.
    registers_.task_file |= ata::BSY;
    if (device_->is_silent())
        return;

    const bool breaks_queue_rules =
        command.is_queued() ? command.tag() != slot || slot >= device_->queue_depth() || queued_tags_ & 1u << slot
                            : queued_tags_;
    if (breaks_queue_rules || (queue_failed_ && !reads_error_log(*device_, command))) {
        const ata_result refusal = ata_result::failure(ata::ABRT);
        fail_queue(refusal, command.is_queued() ? int(slot) : -1);
        return complete({slot, false, refusal});
    }

    if (command.is_queued()) {
        queued_tags_ |= 1u << slot;
        registers_.issued &= ~(1u << slot);
        registers_.task_file = ata::READY;
    }
    const u64 service_ns =
        device_->delay_ns() + (is_simulated() ? SHORTEST_SERVICE_NS + random_below(SERVICE_SPREAD_NS) : 0);
    jobs_.push_back({command, slot, table_address, header->regions, (header->flags & HEADER_WRITE) != 0,
                     service_ns ? clock_ns() + service_ns : 0});
    wake_worker();
}

// ---- The device at work.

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
    if (orders_.size() > 2)  // the shortcut takes two calls to the system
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
    if (!goes_wrong && reads_error_log(device, next.command)) {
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

}  // namespace tarvo::machine
