// The plug-in cache module: a PCI function with memory that outlasts a loss of power, and three I2C devices.
#pragma once
#include "machine/cache_module/backup_controller.h"
#include "machine/companion.h"

namespace tarvo::machine {

constexpr i2c_place BACKUP_CONTROLLER = {0xA6};
constexpr i2c_place MODULE_NVRAM = {0xA8};
constexpr i2c_place MODULE_SPD = {0xAA};

struct cache_module_options {
    u32 bytes = LARGEST_MODULE_BYTES;  // a multiple of 8 MiB
};

class cache_module : public pci_function, device_memory {
public:
    // The module's files lie in the folder, if that has a name. Its I2C devices go onto the companion's main
    // bus, where they must not outlive it. On a board without a companion nobody can reach them.
    cache_module(const cache_module_options &options, const std::string &folder, companion *i2c_master);
    ~cache_module() override;

    u32 read(unsigned bar, u32 offset, unsigned width) override;
    void write(unsigned bar, u32 offset, unsigned width, u32 value) override;
    void power_on();

    // ---- For whoever stands beside the machine. Any thread, at any time.

    std::span<u8> memory() const { return storage_.memory(); }
    backup_controller &backup() { return backup_; }

    // Faults of the memory, which show when a device or the firmware's DMA engine reads the byte.

    // The bit reads as `value` whatever was written, and the error correction doesn't notice.
    void stick_bit(u32 offset, unsigned bit, bool value);
    // Every read has to be corrected.
    void weaken(u32 offset);
    // The byte's word changes, and reading it is an uncorrectable error until other bytes have been written there.
    void destroy(u32 offset);
    void heal_memory();

private:
    struct bad_cell {
        enum { stuck, weak, destroyed } kind;
        u32 offset;
        u8 mask;
        u64 value;  // of the stuck bit, or of the destroyed word
    };

    memory_error before_read(u64 address, size_t bytes, bool by_device) override;
    memory_error::severity read_cell(const bad_cell &cell);
    u64 &word_at(u32 offset);
    void add_bad_cell(bad_cell cell);

    module_storage storage_;
    backup_controller backup_;

    leaf_lock lock_;
    std::vector<bad_cell> bad_cells_;
    memory_error latched_{};
    bool interrupt_enabled_ = false;
};

}  // namespace tarvo::machine
