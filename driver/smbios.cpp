// The memory that the system firmware has reserved for the controller, as its SMBIOS table lists it.
#include "driver/smbios.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "firmware/base/wire.h"
#include "platform/log.h"
#include "platform/memory.h"

namespace tarvo {
namespace {

using byte_view = std::span<const u8>;
using record_buffer = u8[UINT8_MAX];  // a structure gives its length in one byte

constexpr size_t SEARCH_AREA_BYTES = 4 * KiB;
constexpr size_t ANCHOR_STEP = 16;

struct smbios_entry_point {
    char anchor[4];  // "_SM_"
    u8 checksum;
    u8 length;
    u8 reserved[10];
    char dmi_anchor[5];  // "_DMI_"
    u8 dmi_checksum;
    le16 table_bytes;
    le32 table_address;
};
static_assert(offsetof(smbios_entry_point, dmi_anchor) == 16 && offsetof(smbios_entry_point, table_address) == 24);

// Every structure begins with its type, the length of its formatted part, and a handle.
constexpr size_t STRUCTURE_HEADER_BYTES = 4;

constexpr u8 TYPE_CACHE_MODULE = 219;
constexpr size_t CACHE_MODULE_FEATURES_OFFSET = 16;
constexpr u32 CACHE_MODULE_SUPPORTED = 1 << 3;

constexpr u8 TYPE_RAID_RESOURCES = 229;
constexpr size_t RAID_RESOURCES_HEAD_BYTES = 20;

constexpr u32 SIZE_COUNTS_KIB = 1u << 31;

struct raid_resource_entry {
    char name[4];
    le64 address;
    le32 size;
};
static_assert(sizeof(raid_resource_entry) == 16);

bool is_entry_point(byte_view rest)
{
    const auto &entry = *reinterpret_cast<const smbios_entry_point *>(rest.data());
    if (memcmp(entry.anchor, "_SM_", sizeof(entry.anchor)) != 0 ||
        memcmp(entry.dmi_anchor, "_DMI_", sizeof(entry.dmi_anchor)) != 0 || entry.length < sizeof(entry) ||
        entry.length > rest.size())
        return false;

    u8 sum = 0;
    for (const u8 byte : rest.first(entry.length))
        sum += byte;
    return sum == 0;
}

bool find_entry_point(smbios_entry_point *found)
{
    void *area = ioremap(efi_smbios_address(), SEARCH_AREA_BYTES);
    if (!area)
        return false;

    byte_view rest(static_cast<const u8 *>(area), SEARCH_AREA_BYTES);
    while (rest.size() >= sizeof(*found) && !is_entry_point(rest))
        rest = rest.subspan(ANCHOR_STEP);

    const bool there = rest.size() >= sizeof(*found);
    if (there)
        memcpy(found, rest.data(), sizeof(*found));
    iounmap(area);
    return there;
}

// The formatted part of the first structure of the type. Empty when the table ends, or stops making sense, before one.
byte_view find_structure(byte_view table, u8 type)
{
    while (table.size() >= STRUCTURE_HEADER_BYTES) {
        size_t end = table[1];
        if (end < STRUCTURE_HEADER_BYTES || end > table.size())
            break;
        if (table[0] == type)
            return table.first(end);

        // The structure's strings follow it, and end with two zeros.
        while (end + 2 <= table.size() && (table[end] != 0 || table[end + 1] != 0))
            end++;
        if (end + 2 > table.size())
            break;
        table = table.subspan(end + 2);
    }
    return {};
}

reserved_range find_resource(byte_view record, const char *name)
{
    constexpr size_t step = sizeof(raid_resource_entry);
    for (size_t offset = RAID_RESOURCES_HEAD_BYTES; offset + step <= record.size(); offset += step) {
        const auto &entry = *reinterpret_cast<const raid_resource_entry *>(&record[offset]);
        if (memcmp(entry.name, name, sizeof(entry.name)) == 0)
            return {entry.address, entry.size & SIZE_COUNTS_KIB ? u32(entry.size * KiB) : entry.size.get()};
    }
    return {};
}

// Copies the formatted part of the first structure of the type. Empty when there is none.
byte_view get_SMBIOS_record(u8 type, record_buffer &buffer)
{
    smbios_entry_point entry;
    if (!find_entry_point(&entry)) {
        printk("tarvo: Could not ioremap memeory region for ROM\n");
        return {};
    }

    void *table = ioremap(entry.table_address, entry.table_bytes);
    if (!table) {
        printk("tarvo: Could not get start of smbios\n");
        return {};
    }
    const byte_view record = find_structure({static_cast<const u8 *>(table), entry.table_bytes}, type);
    std::ranges::copy(record, buffer);
    iounmap(table);
    return {buffer, record.size()};
}

}  // namespace

reserved_range tarvo_smbios_get_raid_resources(const char *name)
{
    record_buffer buffer;
    return find_resource(get_SMBIOS_record(TYPE_RAID_RESOURCES, buffer), name);
}

bool tarvo_smbios_check_cache_module_support()
{
    record_buffer buffer;
    const byte_view record = get_SMBIOS_record(TYPE_CACHE_MODULE, buffer);
    return record.size() >= CACHE_MODULE_FEATURES_OFFSET + sizeof(u32) &&
           (load_le32(&record[CACHE_MODULE_FEATURES_OFFSET]) & CACHE_MODULE_SUPPORTED);
}

}  // namespace tarvo
