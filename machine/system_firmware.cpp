#include "machine/system_firmware.h"

#include <cstring>
#include <numeric>
#include <string_view>
#include <vector>

#include "platform/memory.h"

namespace tarvo::machine {
namespace {

enum structure_type : u8 { SYSTEM_INFORMATION = 1, END_OF_TABLE = 127, RAID_RESOURCES = 229 };

constexpr size_t RESOURCES_HEAD_BYTES = 20;
constexpr u32 SIZE_IN_KIB = 1u << 31;
constexpr u8 FLAG_CACHE_MODULE = 0x04;

struct [[gnu::packed]] resource_entry {
    char name[4];
    u64 address;
    u32 size;
};

struct [[gnu::packed]] entry_point {
    char anchor[4] = {'_', 'S', 'M', '_'};
    u8 checksum = 0;
    u8 length = 31;
    u8 version[2] = {2, 8};
    u16 largest_structure = 255;
    u8 reserved[6] = {};
    char intermediate_anchor[5] = {'_', 'D', 'M', 'I', '_'};
    u8 intermediate_checksum = 0;
    u16 table_bytes = 0;
    u32 table_address = SMBIOS_TABLE_ADDRESS;
    u16 structures = 3;
    u8 revision = 0x28;
};
static_assert(sizeof(entry_point) == 31 && offsetof(entry_point, table_address) == 24);

struct [[gnu::packed]] option_rom_block {
    u32 signature = 0xBAD1CAFE;
    u8 reserved_4[2] = {};
    u8 flags = 0;
    u8 reserved_7 = 0;
    char version[4] = {'1', '.', '0', '0'};
    u8 reserved_12[8] = {};
    u32 module_bytes = 0;
    u8 reserved_24[8] = {};
    u64 management_window = MANAGEMENT_WINDOW_ADDRESS;
    u32 management_window_bytes = 0;
    u32 sampling_control = 0;
    u8 reserved_48[16] = {};
    u64 sensor_window = SENSOR_WINDOW_ADDRESS;
    u32 sensor_window_bytes = 160;
    u32 sensor_interval = 0;
};
static_assert(offsetof(option_rom_block, management_window) == 32 && offsetof(option_rom_block, sensor_window) == 64);

using bytes = std::vector<u8>;

// `formatted` leaves room for the four bytes of the header. `strings` are separated by NULs.
void add_structure(bytes &table, u8 type, bytes formatted, std::string_view strings = "")
{
    formatted[0] = type;
    formatted[1] = formatted.size();
    formatted[2] = type;  // the handle
    table.insert(table.end(), formatted.begin(), formatted.end());
    table.insert(table.end(), strings.begin(), strings.end());
    table.insert(table.end(), 2, 0);
}

void add_resource(bytes &structure, const char (&name)[5], u64 address, u32 size)
{
    const resource_entry entry{{name[0], name[1], name[2], name[3]}, address, size};
    const u8 *first = reinterpret_cast<const u8 *>(&entry);
    structure.insert(structure.end(), first, first + sizeof(entry));
}

u8 balancing_byte(const entry_point &entry, size_t from)
{
    const u8 *first = reinterpret_cast<const u8 *>(&entry);
    return -std::accumulate(first + from, first + sizeof(entry), 0);
}

}  // namespace

void system_firmware::run(u32 module_bytes) const
{
    bytes resources(RESOURCES_HEAD_BYTES);
    if (transfer_buffer_bytes)
        add_resource(resources, "$XFB", TRANSFER_BUFFER_ADDRESS, transfer_buffer_bytes);
    if (cache_memory_bytes)
        add_resource(resources, "$RAC", CACHE_MEMORY_ADDRESS, cache_memory_bytes / KiB | SIZE_IN_KIB);

    bytes table;
    add_structure(table, SYSTEM_INFORMATION, {0, 0, 0, 0, 1, 0, 0, 0}, "Tarvo");
    add_structure(table, RAID_RESOURCES, resources);
    add_structure(table, END_OF_TABLE, bytes(4));
    memcpy(vmk_MA2VA(SMBIOS_TABLE_ADDRESS), table.data(), table.size());

    entry_point entry{.table_bytes = u16(table.size())};
    entry.intermediate_checksum = balancing_byte(entry, offsetof(entry_point, intermediate_anchor));
    entry.checksum = balancing_byte(entry, 0);
    memcpy(vmk_MA2VA(SMBIOS_ENTRY_ADDRESS), &entry, sizeof(entry));
    set_efi(efi, SMBIOS_ENTRY_ADDRESS);

    const option_rom_block block{.flags = module_bytes ? FLAG_CACHE_MODULE : u8{0},
                                 .module_bytes = module_bytes,
                                 .management_window_bytes = management_window_bytes,
                                 .sampling_control = sampling_control};
    if (option_rom && transfer_buffer_bytes)
        memcpy(vmk_MA2VA(TRANSFER_BUFFER_ADDRESS), &block, sizeof(block));
}

}  // namespace tarvo::machine
