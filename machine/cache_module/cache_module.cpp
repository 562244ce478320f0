#include "machine/cache_module/cache_module.h"

#include <algorithm>
#include <bit>

#include "platform/log.h"

namespace tarvo::machine {
namespace {

constexpr pci_device_id IDENTITY = {0xF1A8, 0x005F, 0xF1A8, 0x005F};
constexpr u32 RAM_CLASS = 0x050000;
constexpr eeprom_shape SMALL_EEPROM = {.bytes = 256, .offset_bytes = 1, .page_bytes = 8};

u32 checked_size(u32 bytes)
{
    if (bytes == 0 || bytes > LARGEST_MODULE_BYTES || bytes % MODULE_MEMORY_UNIT_BYTES != 0)
        panic("there is no cache module of %u bytes", bytes);
    return bytes;
}

// DDR3: one rank of two 16-bit chips on a bus of 32 bits. The smallest chips have 256 megabits.
std::vector<u8> spd_contents(u32 memory_bytes)
{
    constexpr u32 SMALLEST_BYTES = 64 * MiB;
    constexpr std::string_view MAKERS("MK\0\0MBI\0T", 9);

    std::vector<u8> spd(SMALL_EEPROM.bytes);
    spd[2] = 11;
    spd[4] = std::countr_zero(std::bit_ceil(std::max(memory_bytes, SMALLEST_BYTES)) / SMALLEST_BYTES);
    spd[7] = 2;
    spd[8] = 2;
    spd[96] = 106;  // the kind of module
    std::ranges::copy(MAKERS, &spd[180]);
    return spd;
}

}  // namespace

cache_module::cache_module(const cache_module_options &options, const std::string &folder, companion *i2c_master)
    : pci_function(IDENTITY, RAM_CLASS), device_memory(MODULE_MEMORY_ADDRESS, checked_size(options.bytes)),
      storage_(folder, options.bytes), backup_(storage_)
{
    add_window(MODULE_REGISTER_BAR, MODULE_REGISTER_BYTES);
    add_memory(MODULE_MEMORY_BAR, MODULE_MEMORY_ADDRESS, options.bytes);
    if (!i2c_master)
        return;

    const std::string nvram_path = folder.empty() ? "" : folder + "/cache-module.nvram";
    i2c_master->add<eeprom>(MODULE_NVRAM, SMALL_EEPROM, std::span<const u8>(), nvram_path);
    i2c_master->add_eeprom(MODULE_SPD, SMALL_EEPROM, spd_contents(options.bytes));
    i2c_master->add<backup_controller_port>(BACKUP_CONTROLLER, backup_);
}

cache_module::~cache_module()
{
    watch_reads(false);
}

void cache_module::power_on()
{
    backup_.power_on();
    std::lock_guard guard(lock_);
    latched_ = {};
    interrupt_enabled_ = false;
    set_interrupt(false);
}

u32 cache_module::read(unsigned, u32 offset, unsigned)
{
    if (offset < MODULE_ERROR_SEVERITY)
        return backup_.read_module_register(offset);

    std::lock_guard guard(lock_);
    if (offset == MODULE_INTERRUPT_ENABLE)
        return interrupt_enabled_;
    if (latched_.kind == memory_error::none)
        return 0;
    if (offset == MODULE_ERROR_SEVERITY)
        return latched_.kind == memory_error::corrected ? MODULE_CORRECTED_ERROR : MODULE_UNCORRECTABLE_ERROR;
    return offset == MODULE_ERROR_OFFSET ? latched_.address - MODULE_MEMORY_ADDRESS : 0;
}

void cache_module::write(unsigned, u32 offset, unsigned, u32 value)
{
    if (offset < MODULE_ERROR_SEVERITY)
        return backup_.write_module_register(offset, value);

    // An uncorrectable error that has replaced a corrected one isn't cleared in its name.
    std::lock_guard guard(lock_);
    if (offset == MODULE_INTERRUPT_ENABLE)
        interrupt_enabled_ = value != 0;
    else if (offset == MODULE_ERROR_SEVERITY &&
             (latched_.kind == memory_error::corrected || value == MODULE_UNCORRECTABLE_ERROR))
        latched_ = {};
    set_interrupt(interrupt_enabled_ && latched_.kind != memory_error::none);
}

// ---- Faults of the memory

u64 &cache_module::word_at(u32 offset)
{
    return reinterpret_cast<u64 *>(memory().data())[offset / sizeof(u64)];
}

memory_error::severity cache_module::read_cell(const bad_cell &cell)
{
    if (cell.kind == bad_cell::weak)
        return memory_error::corrected;
    if (cell.kind == bad_cell::destroyed)
        return word_at(cell.offset) == cell.value ? memory_error::uncorrectable : memory_error::none;

    u8 &byte = memory()[cell.offset];
    byte = cell.value ? byte | cell.mask : byte & ~cell.mask;
    return memory_error::none;
}

memory_error cache_module::before_read(u64 address, size_t bytes, bool by_device)
{
    std::lock_guard guard(lock_);
    memory_error worst{};
    for (const bad_cell &cell : bad_cells_) {
        const u64 at = MODULE_MEMORY_ADDRESS + cell.offset;
        if (const auto kind = at - address < bytes ? read_cell(cell) : memory_error::none; kind > worst.kind)
            worst = {kind, at};
    }

    if (by_device && worst.kind > latched_.kind) {
        latched_ = worst;
        set_interrupt(interrupt_enabled_);
    }
    return worst;
}

void cache_module::add_bad_cell(bad_cell cell)
{
    if (cell.offset >= memory().size())
        panic("the cache module has no byte %#x", cell.offset);

    std::lock_guard guard(lock_);
    watch_reads(true);
    if (cell.kind == bad_cell::destroyed)
        cell.value = word_at(cell.offset) ^= u64{cell.mask} << cell.offset % sizeof(u64) * 8;
    bad_cells_.push_back(cell);
}

void cache_module::stick_bit(u32 offset, unsigned bit, bool value)
{
    add_bad_cell({bad_cell::stuck, offset, u8(1 << bit), value});
}

void cache_module::weaken(u32 offset)
{
    add_bad_cell({bad_cell::weak, offset});
}

void cache_module::destroy(u32 offset)
{
    constexpr u8 TWO_BITS = 0x41;
    add_bad_cell({bad_cell::destroyed, offset, TWO_BITS});
}

void cache_module::heal_memory()
{
    std::lock_guard guard(lock_);
    bad_cells_.clear();
    watch_reads(false);
}

}  // namespace tarvo::machine
