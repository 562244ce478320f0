#include "machine/factory_nvram.h"

#include <cstring>
#include <numeric>

#include "firmware/protocol/nvram/bootstrap_layout.h"
#include "firmware/protocol/nvram/nvram_layout.h"

namespace tarvo::machine {
namespace {

template <typename Record>
void append(std::vector<u8> &image, const Record &record)
{
    image.resize(image.size() + sizeof record);
    memcpy(&image[image.size() - sizeof record], &record, sizeof record);
}

// What makes the bytes [first, end) sum to 0.
u8 checksum_for(const void *first, const void *end)
{
    return -std::accumulate(static_cast<const u8 *>(first), static_cast<const u8 *>(end), 0);
}

template <typename Table>
void append_table(std::vector<u8> &image, platform_table_id id, Table table)
{
    table.header = {sizeof(table) / PLATFORM_TABLE_WORD_BYTES, id};
    table.header.checksum = checksum_for(&table, &table + 1);
    append(image, table);
}

}  // namespace

std::vector<u8> factory_bootstrap_nvram()
{
    constexpr u8 wwid[BOOTSTRAP_WWID_BYTES] = {0x50, 0x0F, 0x1A, 0x70, 0x00, 0x00, 0x00, 0x10};
    carrier_table carriers = {};
    std::iota(std::begin(carriers.challenge), std::end(carriers.challenge), 'A');
    std::iota(std::begin(carriers.response), std::end(carriers.response), 'a');

    std::vector<u8> image(BOOTSTRAP_BOOTLOADER_BYTES);
    append(image, wwid);
    append_table(image, PLATFORM_TABLE_CARRIER, carriers);
    append_table(image, PLATFORM_TABLE_READ_ONLY, read_only_table{});
    append_table(image, PLATFORM_TABLE_MPI_BASE, mpi_base_table{.format_revision = 4});
    append_table(image, PLATFORM_TABLE_CONTROLLER_MODE, controller_mode_table{});
    return image;
}

std::vector<u8> factory_local_nvram()
{
    local_nvram_image settings = {.format_major = 2, .pci = {.slot = 31, .bus = 1, .device = 0, .function = 7}};
    settings.hal_checksum = checksum_for(&settings.format_major, &settings.hal_checksum);
    settings.checksum = checksum_for(&settings.format_major, &settings.checksum);

    std::vector<u8> image;
    append(image, settings);
    return image;
}

}  // namespace tarvo::machine
