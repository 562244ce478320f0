// A driver for one AHCI port, written from the standard and knowing nothing of the firmware's. It polls.
#pragma once
#include <cstring>

#include "host/dma_buffer.h"
#include "machine/ahci_adapter.h"
#include "machine/disk.h"
#include "platform/memory.h"
#include "platform/wait.h"

namespace tarvo::test {

// One coherent allocation holds what the adapter reads and writes: the command list, the received
// FIS area, the command tables and a data area for each slot. The constructor leaves the port
// running, so a test can go straight to run(), or to issue() followed by settle(). After an error,
// restart() has to come before the next command, because the error bits in IS stay set until then.
class plain_ahci_driver {
public:
    enum port_register : u32 {
        CLB = 0x00,
        FB = 0x08,
        IS = 0x10,
        IE = 0x14,
        CMD = 0x18,
        TFD = 0x20,
        SIG = 0x24,
        SSTS = 0x28,
        SCTL = 0x2C,
        SERR = 0x30,
        SACT = 0x34,
        CI = 0x38,
    };
    static constexpr u32 CMD_ST = 1 << 0, CMD_FRE = 1 << 4, CMD_CR = 1 << 15;
    static constexpr u32 IS_PCS = 1 << 6, IS_PRCS = 1 << 22, IS_OFS = 1 << 24, IS_IFS = 1 << 27, IS_TFES = 1 << 30;
    static constexpr u32 HEADER_ATAPI = 1 << 5, HEADER_WRITE = 1 << 6;
    // A command's data is described by a single region, so a length above this would run into the
    // next slot's area.
    static constexpr size_t SLOT_DATA_BYTES = 128 * KiB;

    // Brings up a machine of one adapter, with the device on its first port.
    explicit plain_ahci_driver(machine::sata_device &device) : adapter(ID, 2, {})
    {
        machine_memory_power_on();
        adapter.plug(0, device);
        pci_plug(adapter, 0, 0);
        kernel_start();

        function = pci_get_subsys(ID.vendor, ID.device, ID.subvendor, ID.subdevice);
        pci_enable_device(function);
        pci_set_master(function);
        window = static_cast<u8 *>(ioremap(function->resource[5].start, PAGE_SIZE));
        // The adapter gets only the low 32 bits of these addresses, so the memory has to lie below
        // 4 GiB.
        memory_ = static_cast<u8 *>(dma_alloc_coherent(function, DATA + 32 * SLOT_DATA_BYTES, &bus_));

        set(CLB, bus_);
        set(FB, bus_ + RECEIVED);
        restart();
    }

    ~plain_ahci_driver()
    {
        adapter.lose_power();
        kernel_stop();
        pci_unplug_all();
    }

    // The first port's registers start at 0x100 in the AHCI window, which puts CI at 0x138.
    u32 get(port_register reg) const { return readl(window + 0x100 + reg); }
    void set(port_register reg, u32 value) { writel(value, window + 0x100 + reg); }
    std::span<u8> data(unsigned slot, size_t length) { return {memory_ + DATA + slot * SLOT_DATA_BYTES, length}; }
    const u8 *received_registers() const { return memory_ + RECEIVED + 0x40; }

    // Clearing ST makes the adapter drop its outstanding commands. SERR and IS are cleared by
    // writing ones, and that comes before ST is set, so that old errors aren't taken for new ones.
    void restart()
    {
        set(CMD, CMD_FRE);
        set(SERR, ~0u);
        set(IS, ~0u);
        set(CMD, CMD_FRE | CMD_ST);
    }

    // Leaves ST clear and doesn't wait for the link, so restart() is needed before the next
    // issue().
    void comreset()
    {
        set(CMD, CMD_FRE);
        set(SCTL, 1);
        // The standard wants the reset held for at least a millisecond.
        udelay(1000);
        set(SCTL, 0);
    }

    // `wrong_flags` are inverted in the command header.
    void issue(unsigned slot, machine::ata_command command, size_t length = 0, u32 wrong_flags = 0)
    {
        // A queued command carries its block count in the features field and its tag in bits 3 to
        // 7 of the count. The tag is the slot, so slot 5 gives 0x28.
        if (command.is_queued()) {
            command.features = command.count;
            command.count = slot << 3;
        }
        const u64 lba = command.lba;
        const u8 fis[20] = {0x27,
                            0x80,
                            command.opcode,
                            u8(command.features),
                            u8(lba),
                            u8(lba >> 8),
                            u8(lba >> 16),
                            0x40,
                            u8(lba >> 24),
                            u8(lba >> 32),
                            u8(lba >> 40),
                            u8(command.features >> 8),
                            u8(command.count),
                            u8(command.count >> 8)};
        const size_t table = TABLES + slot * 0x100;
        // The byte count is stored less one: 512 becomes 511. For length 0 it wraps, but then the
        // header announces no regions.
        const u32 region[4] = {u32(bus_ + DATA + slot * SLOT_DATA_BYTES), 0, 0, u32(length - 1)};
        const u32 flags = sizeof(fis) / 4 | (command.opcode == machine::ata::PACKET ? HEADER_ATAPI : 0) |
                          (command.is_write() ? HEADER_WRITE : 0);
        const u32 header[8] = {(flags ^ wrong_flags) | (length != 0) << 16, 0, u32(bus_ + table)};
        memcpy(memory_ + table, fis, sizeof(fis));
        memcpy(memory_ + table + 0x40, command.packet.data(), command.packet.size());
        memcpy(memory_ + table + 0x80, region, sizeof(region));
        memcpy(memory_ + slot * sizeof(header), header, sizeof(header));

        // For a queued command SACT must be set before CI. The write to CI comes last because it
        // hands the slot over, with header and table already in place.
        if (command.is_queued())
            set(SACT, 1u << slot);
        set(CI, 1u << slot);
    }

    // True when all commands have ended well, false after an error or a second of silence.
    bool settle()
    {
        for (const u64 deadline = clock_ns() + NS_PER_SECOND * (is_simulated() ? 1 : 60); clock_ns() < deadline;
             udelay(25)) {
            // A queued command can leave CI while its SACT bit still waits for the device, so both
            // must be clear.
            if ((get(CI) | get(SACT)) == 0)
                return true;
            if (get(IS) & (IS_TFES | IS_IFS | IS_OFS))
                return false;
        }
        return false;
    }

    bool run(const machine::ata_command &command, size_t length = 0)
    {
        issue(0, command, length);
        return settle();
    }

    machine::ahci_adapter adapter;
    pci_dev *function;
    u8 *window;

private:
    static constexpr pci_device_id ID = {0x1234, 1, 0x1234, 1};
    static constexpr size_t RECEIVED = 0x400, TABLES = 0x1000, DATA = 0x4000;

    u8 *memory_;
    dma_addr_t bus_;
};

}  // namespace tarvo::test
