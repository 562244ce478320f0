// The port's registers, its command list engine, and what it tells the host.
#include "machine/ahci_port.h"

#include <bit>
#include <cstring>

#include "machine/ahci_adapter.h"
#include "machine/ahci_layouts.h"
#include "platform/log.h"

namespace tarvo::machine {
namespace {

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
    if (breaks_queue_rules || (queue_failed_ && !device_->reads_error_log(command))) {
        const ata_result refusal = ata_result::failure(ata::ABRT);
        fail_queue(refusal, command.is_queued() ? int(slot) : -1);
        return complete({slot, false, refusal});
    }

    if (command.is_queued()) {
        queued_tags_ |= 1u << slot;
        registers_.issued &= ~(1u << slot);
        registers_.task_file = ata::READY;
    }
    queue_job({command, slot, table_address, header->regions, (header->flags & HEADER_WRITE) != 0});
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

}  // namespace tarvo::machine
