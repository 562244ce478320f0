// What sits at the far end of a SATA cable, and the ways it can be told to misbehave.
#pragma once
#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <sys/uio.h>

#include "platform/scheduler.h"

namespace tarvo::machine {

constexpr size_t SECTOR_BYTES = 512;
using sector = std::array<u8, SECTOR_BYTES>;

namespace ata {

enum opcode : u8 {
    READ_DMA_EXT = 0x25,
    READ_LOG_EXT = 0x2F,
    WRITE_DMA_EXT = 0x35,
    READ_VERIFY_EXT = 0x42,
    WRITE_UNCORRECTABLE_EXT = 0x45,
    READ_LOG_DMA_EXT = 0x47,
    READ_FPDMA_QUEUED = 0x60,
    WRITE_FPDMA_QUEUED = 0x61,
    DOWNLOAD_MICROCODE = 0x92,
    DOWNLOAD_MICROCODE_DMA = 0x93,
    PACKET = 0xA0,
    IDENTIFY_PACKET_DEVICE = 0xA1,
    SMART = 0xB0,
    CHECK_POWER_MODE = 0xE5,
    FLUSH_CACHE_EXT = 0xEA,
    IDENTIFY_DEVICE = 0xEC,
    SET_FEATURES = 0xEF,
};

enum status_bits : u8 { ERR = 0x01, DRQ = 0x08, DF = 0x20, READY = 0x50, BSY = 0x80 };
enum error_bits : u8 { ABRT = 0x04, IDNF = 0x10, UNC = 0x40, ICRC = 0x80 };

constexpr u8 NCQ_ERROR_LOG = 0x10;

}  // namespace ata

struct ata_command {
    u8 opcode = 0;
    u16 features = 0;
    u16 count = 0;
    u64 lba = 0;
    u8 device = 0;
    std::array<u8, 16> packet{};

    bool is_queued() const { return opcode == ata::READ_FPDMA_QUEUED || opcode == ata::WRITE_FPDMA_QUEUED; }
    bool is_read() const { return opcode == ata::READ_FPDMA_QUEUED || opcode == ata::READ_DMA_EXT; }
    bool is_write() const { return opcode == ata::WRITE_FPDMA_QUEUED || opcode == ata::WRITE_DMA_EXT; }
    bool is_download() const { return opcode == ata::DOWNLOAD_MICROCODE || opcode == ata::DOWNLOAD_MICROCODE_DMA; }
    unsigned tag() const { return count >> 3 & 31; }

    // Of a read, a write or a verify.
    u32 blocks() const { return (is_queued() ? features : count) ?: 65536; }
    bool touches(u64 first, u64 length = 1) const { return lba < first + length && first < lba + blocks(); }
};

struct ata_result {
    u8 status = ata::READY;
    u8 error = 0;
    u64 lba = 0;
    u16 count = 0;
    size_t transferred = 0;
    bool by_pio = false;
    bool spoils_log = false;
    bool overflow = false;       // there was more data than the host had room for
    bool needs_sync = false;     // not to be acknowledged before sync()
    bool lacks_err_bit = false;  // it has failed all the same, and the adapter says so
    bool garbled = false;        // the adapter makes no sense of the answer

    bool failed() const { return (status & ata::ERR) || lacks_err_bit || garbled; }
    static ata_result failure(u8 error, u64 lba = 0) { return {ata::READY | ata::ERR, error, lba}; }
};

// The host memory of one command.
using dma_list = std::span<const iovec>;

// Without a result it is still to be carried out.
struct ata_order {
    ata_command command;
    dma_list memory;
    std::optional<ata_result> result;
};

// What is to become of one command. Of a write that goes wrong any part may still reach the disk, or all of it.
struct fault {
    enum kind_type {
        none,
        abort,         // ABRT
        unreadable,    // UNC at its first block
        link_error,    // ICRC and ABRT
        device_fault,  // DF
        no_reason,     // ERR, and an error register of 00h
        old_reason,    // ERR, and the 01h that the error register has had since the reset
        no_err_bit,    // the adapter reports an error, but neither the status nor the error log has ERR
        spoiled_log,   // ABRT; the error log of a queued command has a wrong checksum, and blames a block of another
        overflow,      // the device sends more than was asked for
        garbled,       // a FIS that the adapter can't make sense of, and no status
        lost,          // never answered; the device goes on with others
    } kind = none;

    u64 delay_ns = 0;             // before it is carried out
    u32 only_blocks = ~0u;        // of a write, no more than these reach the disk
    std::function<void()> after;  // runs when it has been carried out, before it is answered
};

class sata_device {
public:
    virtual ~sata_device() = default;

    // ---- For whoever stands beside the machine. Any thread, at any time.

    // The hook sees each command just before its turn, in the port's own thread. It must not sleep, but it may do
    // anything to the machine: pull this disk, cut the power.
    using command_hook = std::function<fault(const ata_command &)>;
    void on_command(command_hook hook);

    // A silent device takes no command and finishes none. Its link stays up.
    enum class silence { no, until_reset, for_good };
    void go_silent(silence how);

    // Added to the time of every command.
    void answer_late(u64 delay_ns) { __atomic_store_n(&delay_ns_, delay_ns, __ATOMIC_RELAXED); }

    // How often it has been reset.
    unsigned resets() const { return __atomic_load_n(&resets_, __ATOMIC_RELAXED); }

    // ---- For its carrier: what that keeps without power goes wherever the device goes. Empty when it is new.

    virtual std::string carrier_note() const { return {}; }
    virtual void set_carrier_note(const std::string & /* text */) {}

    // ---- For the port.

    virtual u32 signature() const = 0;
    virtual unsigned queue_depth() const { return 0; }
    virtual bool reads_logs_with(u8 /* opcode */) const { return false; }
    bool reads_error_log(const ata_command &command) const
    {
        return reads_logs_with(command.opcode) && u8(command.lba) == ata::NCQ_ERROR_LOG;
    }
    virtual ata_result execute(const ata_command &command, dma_list memory, u32 only_blocks) = 0;

    // Whether the command is short, and asks nothing of a hook.
    virtual bool answers_at_once(const ata_command &) const { return false; }

    // A shortcut for several such commands, which may leave any of them to `execute`.
    virtual void execute_together(std::span<ata_order>) {}

    // Makes all that has been written last. False when the storage can't.
    virtual bool sync() { return true; }

    // A loss of power has met it while it was writing this block.
    virtual void spoil_sector(u64 /* block */) {}
    virtual void lose_power() {}

    virtual void reset();

    fault fault_for(const ata_command &command) const;
    bool is_silent() const { return __atomic_load_n(&silence_, __ATOMIC_RELAXED) != int(silence::no); }
    u64 delay_ns() const { return __atomic_load_n(&delay_ns_, __ATOMIC_RELAXED); }

protected:
    bool has_hook() const { return hook_ != nullptr; }  // needs lock_ held

    mutable leaf_lock lock_;

private:
    std::shared_ptr<command_hook> hook_;
    int silence_ = int(silence::no);
    u64 delay_ns_ = 0;
    unsigned resets_ = 0;
};

size_t bytes_in(dma_list memory);

// Sends data to the host, as far as its memory reaches.
ata_result send_data(dma_list memory, std::span<const u8> data);

// The last byte of IDENTIFY data and of many logs makes the sector sum to 0.
void seal(sector &data);

// IDENTIFY data under construction.
struct identify_data {
    std::array<u16, SECTOR_BYTES / 2> word{};

    void set_text(unsigned first_word, unsigned words, std::string_view text);
    void set_number(unsigned first_word, unsigned words, u64 value);
    sector sealed() const;
};

}  // namespace tarvo::machine
