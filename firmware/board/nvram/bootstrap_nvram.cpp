// The chain of tables in the bootstrap NVRAM.
#include "firmware/board/nvram/bootstrap_nvram.h"

#include "firmware/base/checksum.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"

#include <algorithm>
#include <cstring>

namespace tarvo {
namespace {

// Finds, checks, creates and rewrites the tables that lie in a chain in the bootstrap NVRAM,
// behind the bootloader and the WWID. Each table's header gives its length in words and its id, so
// a table is reached only by stepping over those before it, which is the work of offset_to_table.
// Whole tables are read with a check of their byte sum, and written with a checksum that makes the
// sum 0. save_default_bootstrap builds the start of the chain on a device that lacks it.
constexpr u32 LONGEST_TABLE_BYTES = UINT8_MAX * PLATFORM_TABLE_WORD_BYTES;
constexpr u8 MINIMUM_FORMAT_REVISION = 4;

int ignore_platform_image_revision;

// Positions in the chain count from here, while the board's read and write functions take offsets
// in the device. Mixing the two up would hit the bootloader or the WWID.
u32 area_start()
{
    return get_bootnvram_bootloader_size() + BOOTSTRAP_WWID_BYTES;
}

// Null when it can't be read whole.
owned_buffer read_area()
{
    const u32 size = board_get_platform_image_size();
    owned_buffer area = size ? heap_buffer(size, MEM_NO_WAIT) : owned_buffer();
    // A short read is treated like a failed one: the buffer is given up and the caller gets an
    // empty one.
    if (area && board_get_bootstrap_nv_data(area, area_start(), size) == size)
        return area;
    return {};
}

// Takes the header from the image when there is one, else from the device. The copy from memory
// checks no bounds, so the caller must have made sure that a whole header fits at the position.
bool read_header(platform_table_header *header, u32 position, const u8 *image)
{
    if (!image)
        return board_get_bootstrap_nv_data(header, area_start() + position, sizeof(*header)) == sizeof(*header);
    memcpy(header, image + position, sizeof(*header));
    return true;
}

void seal(void *table, u32 length)
{
    auto *header = static_cast<platform_table_header *>(table);
    // The old checksum must not enter the sum. If the other bytes then add up to 0x30, the field
    // becomes 0xD0, and the total of 0x100 leaves 0 in the low byte.
    header->checksum = 0;
    header->checksum = -calculate_byte_checksum(table, length);
}

// The table is cleared first, so fields beyond a shorter stored table read as 0. A stored table
// longer than the structure fails as TABLE_TOO_LARGE.
bool read_mpi_base_table(mpi_base_table *table)
{
    *table = {};
    const platform_table_status status = read_embedded_platform_table(table, sizeof(*table), PLATFORM_TABLE_MPI_BASE);
    if (status != TABLE_OK)
        UART_Print(0, "Error reading bootstrap misc ctrl! status=%d = %s\n", status, "Error");
    return status == TABLE_OK;
}

// ---- Tables for a device that has none. Only a header is written: what follows it must sum to 0 by itself.

platform_table_status check_default_table(u8 id)
{
    // Must have room for the largest default table, because a longer one answers TABLE_TOO_LARGE
    // and would pass for damaged.
    u8 table[100];
    return read_embedded_platform_table(table, sizeof(table), id);
}

struct created_table {
    platform_table_status status;
    u32 bytes_written;
};

// The length has to be a whole number of words and at most 255 of them to fit the header's byte.
// Success is judged by finding and summing the table again through the chain, so the tables before
// it must already be in place.
created_table create_table(u8 id, u32 position, u32 length)
{
    platform_table_header header = {static_cast<u8>(length / PLATFORM_TABLE_WORD_BYTES), id};
    seal(&header, sizeof(header));
    const u32 written = board_write_bootstrap_nv_data(&header, area_start() + position, sizeof(header));
    return {written == sizeof(header) ? check_default_table(id) : HEADER_NOT_WRITTEN, written};
}

platform_table_status fake_vexal_carrier_entry()
{
    UART_Print(0, "Faking Vexal Carrier table entry.\n");
    const created_table table = create_table(PLATFORM_TABLE_CARRIER, 0, sizeof(carrier_table));
    if (table.status != TABLE_OK)
        UART_Print(0, "Error with fake_vexal_carrier_entry! status=%d. bytes_written=%d\n", table.status,
                   table.bytes_written);
    return table.status;
}

platform_table_status fake_read_only_entry()
{
    UART_Print(0, "Faking Read only table entry.\n");
    // The position takes for granted that the chain starts with a carrier table of exactly this
    // size.
    const platform_table_status status =
        create_table(PLATFORM_TABLE_READ_ONLY, sizeof(carrier_table), sizeof(read_only_table)).status;
    if (status != TABLE_OK)
        UART_Print(0, "Error with fake_read_only_entry! status=%d\n", status);
    return status;
}

platform_table_status fake_mpi_base_entry()
{
    UART_Print(0, "Faking MPI base table entry.\n");
    const u32 position = sizeof(carrier_table) + sizeof(read_only_table);
    const platform_table_status status = create_table(PLATFORM_TABLE_MPI_BASE, position, sizeof(mpi_base_table)).status;
    if (status != TABLE_OK) {
        UART_Print(0, "Error with fake_mpi_base_entry! status=%d\n", status);
        return status;
    }

    // Read back from the device, so it shows what the new table really holds; only its header was
    // written.
    const u8 misc_ctrl = get_MPI_misc_ctrl();
    UART_Print(0,
               misc_ctrl & MPI_MISC_CTRL_FET_GPO ? "misc_ctrl = 0x%x.  Will use FET/GPO solution\n"
                                                 : "misc_ctrl = 0x%x.  Will use in-band MUX solution\n",
               misc_ctrl);
    return TABLE_OK;
}

// In the order of the chain: each is found only through those before it.
constexpr struct {
    u8 id;
    platform_table_status (*create)();
} default_tables[] = {
    {PLATFORM_TABLE_CARRIER, fake_vexal_carrier_entry},
    {PLATFORM_TABLE_READ_ONLY, fake_read_only_entry},
    {PLATFORM_TABLE_MPI_BASE, fake_mpi_base_entry},
};

// Steps from table to table until a length byte of 0, the end mark. With W bytes to a word, tables
// of 2 and 3 words put the mark at 5W and the checksum at 5W + 1, so 5W + 2 bytes are summed. An
// intact chain gives 0.
int chain_checksum(const u8 *image, u32 length)
{
    u32 end = 0;
    while (end < length && image[end] != 0)
        end += image[end] * PLATFORM_TABLE_WORD_BYTES;

    // The end mark is followed by the checksum of the whole chain.
    if (end == 0 || end + 2 > length)
        return -1;
    return calculate_byte_checksum(image, end + 2);
}

}  // namespace

// Steps over each table by the length in its header until the id matches. The first match wins,
// and a failed header read ends the search like the end of the chain. `length` is set only when
// the table is found.
int offset_to_table(u8 id, u32 *length, const u8 *image, u32 image_length)
{
    const u32 size = image ? image_length : board_get_platform_image_size();
    platform_table_header header;
    for (u32 position = 0; position + sizeof(header) < size && read_header(&header, position, image);) {
        const u32 table_length = header.words * PLATFORM_TABLE_WORD_BYTES;
        // A length of 0 is the end mark, and stepping by it would never end. A table must also end
        // before the area does, leaving at least one byte behind it.
        if (table_length == 0 || position + table_length >= size)
            break;
        if (header.id == id) {
            if (length)
                *length = table_length;
            // The device offset includes area_start and can go straight to the board functions;
            // the image offset counts from the image's first byte.
            return static_cast<int>(image ? position : area_start() + position);
        }
        position += table_length;
    }
    return -1;
}

// The stored length decides how much is read, and a buffer that is too small stays untouched. With
// TABLE_BAD_CHECKSUM the buffer does hold the damaged table.
platform_table_status read_embedded_platform_table(void *buffer, u32 buffer_size, u8 id)
{
    if (!buffer || buffer_size == 0)
        return TABLE_ABSENT;
    u32 length;
    const int offset = offset_to_table(id, &length, nullptr, 0);
    if (offset < 0)
        return TABLE_ABSENT;
    if (length > buffer_size)
        return TABLE_TOO_LARGE;
    if (board_get_bootstrap_nv_data(buffer, offset, length) != length)
        return TABLE_SHORT_READ;
    return calculate_byte_checksum(buffer, length) == 0 ? TABLE_OK : TABLE_BAD_CHECKSUM;
}

// Replaces a table in its place and never moves the ones behind it, so the new one may not be
// longer than the old. The read-only table is refused. The checksum is also set in the caller's
// copy.
nvram_status write_embedded_platform_table(void *table, u32 length, u8 id)
{
    if (!table || length < sizeof(platform_table_header) || id == PLATFORM_TABLE_READ_ONLY)
        return NVRAM_FAILED;
    u32 room;
    const int offset = offset_to_table(id, &room, nullptr, 0);
    if (offset < 0 || length > room)
        return NVRAM_FAILED;
    seal(table, length);
    return board_write_bootstrap_nv_data(table, offset, length) == length ? NVRAM_OK : NVRAM_FAILED;
}

bool is_embedded_table_valid(u8 id)
{
    // The header counts words in one byte, so a buffer for 255 words holds whatever length a table
    // can claim.
    u8 table[LONGEST_TABLE_BYTES];
    const platform_table_status status = read_embedded_platform_table(table, sizeof(table), id);
    if (status == TABLE_ABSENT)
        sob_alert("Could not find platform image table (ID=%d)\n", id);
    else if (status == TABLE_BAD_CHECKSUM)
        sob_error("Platform image table has an incorrect checksum (table=%d)\n", id);
    else if (status != TABLE_OK)
        sob_alert("There was a problem attempting to read the platform image table@ (id=%d)\n", id);
    return status == TABLE_OK;
}

u8 get_MPI_misc_ctrl()
{
    mpi_base_table table;
    return read_mpi_base_table(&table) ? table.misc_ctrl : 0;
}

u8 set_mpi_base_table(u8 fet)
{
    mpi_base_table table;
    if (!read_mpi_base_table(&table))
        return 0;

    // Only the FET/GPO bit changes; the rest of the table goes back as it was read.
    table.misc_ctrl = fet ? table.misc_ctrl | MPI_MISC_CTRL_FET_GPO : table.misc_ctrl & ~MPI_MISC_CTRL_FET_GPO;
    const bool written = write_embedded_platform_table(&table, sizeof(table), PLATFORM_TABLE_MPI_BASE) == NVRAM_OK;
    UART_Print(0, "Completed setting mpi to %s.  Bytes written = %d. misc_ctrl=0x%x\n", fet ? "fet" : "mux",
               written ? int{sizeof(table)} : 0, table.misc_ctrl);
    return written ? table.misc_ctrl : 0;
}

void save_default_bootstrap()
{
    UART_Print(0, "Creating fake bootstrap entries as needed...\n");
    for (const auto &table : default_tables) {
        if (check_default_table(table.id) == TABLE_OK)
            continue;
        // Stops at the first failure, because the later tables couldn't be reached past the
        // missing one.
        if (const int status = table.create(); status != TABLE_OK) {
            UART_Print(0, "Done.  Status=%x\n", status);
            return;
        }
    }
}

// The copy may cover the table in part or not at all. If it holds device bytes 100 to 149 and the
// range to blank is 120 to 179, bytes 20 to 49 of the copy are cleared. Without an overlap first
// is not below end, and nothing changes.
void hide_carrier_key(u8 *copy, u32 offset, u32 length)
{
    const int table = offset_to_table(PLATFORM_TABLE_CARRIER, nullptr, nullptr, 0);
    if (table < 0)
        return;

    // The checksum tells of the key too.
    const u64 first = std::max<u64>(offset, table + offsetof(platform_table_header, checksum));
    const u64 end = std::min<u64>(offset + length, table + sizeof(carrier_table));
    if (first < end)
        memset(copy + (first - offset), 0, end - first);
}

void dump_platform_image()
{
    const owned_buffer area = read_area();
    if (!area)
        return;
    hide_carrier_key(area, area_start(), board_get_platform_image_size());
    dump_hex(area, area.size(), DUMP_OFFSETS);
}

bool flash_platform_image(const u8 *image, u32 length)
{
    u32 read_only_length;
    // Given a null image, this searches the device instead; the test for null below rejects that
    // case before the result is used.
    const int base = offset_to_table(PLATFORM_TABLE_MPI_BASE, nullptr, image, length);
    const int read_only = offset_to_table(PLATFORM_TABLE_READ_ONLY, &read_only_length, nullptr, 0);
    if (!image || base < 0 || read_only < 0 || !is_embedded_table_valid(PLATFORM_TABLE_READ_ONLY))
        return false;

    // The device keeps its own carrier and read-only tables, and the image's part goes right
    // behind them. If the read-only table lies at 300 with 100 bytes, and the base table is at 250
    // in an image of 1000, then 750 bytes are written at 400.
    const u32 offset = read_only + read_only_length;
    const u32 bytes = length - base;
    return bytes <= area_start() + board_get_platform_image_size() - offset &&
           board_write_bootstrap_nv_data(image + base, offset, bytes) == bytes;
}

int platform_image_checksum(const u8 *image, u32 length)
{
    if (image)
        return chain_checksum(image, length);
    const owned_buffer area = read_area();
    return chain_checksum(area, static_cast<u32>(area.size()));
}

bool check_valid_embedded_platform_image(u32 flags)
{
    constexpr u32 FORCE_PROGRAMMING = 0x3;
    if (!is_embedded_table_valid(PLATFORM_TABLE_MPI_BASE))
        return true;

    mpi_base_table table = {};
    // The check above used a buffer for the longest table. This read can still fail, when the
    // stored table is larger than the structure.
    if (read_embedded_platform_table(&table, sizeof(table), PLATFORM_TABLE_MPI_BASE) != TABLE_OK) {
        sob_alert("There was a problem attempting to read the platform image base table\n");
        return true;
    }
    if (table.format_revision < MINIMUM_FORMAT_REVISION) {
        sob_error("Platform image revision format 0x%02X is older than minimum supported revision 0x%02X\n",
                  table.format_revision, MINIMUM_FORMAT_REVISION);
        return true;
    }
    // Either of the two low bits of the flags is enough to ask for programming.
    return flags & FORCE_PROGRAMMING || !is_embedded_table_valid(PLATFORM_TABLE_READ_ONLY);
}

void set_bootstrap_nvram_test(int ignore_revision)
{
    ignore_platform_image_revision = ignore_revision;
}

void print_bootstrap_nvram_test()
{
    UART_Print(0, "Force programming Platform image flag=%d\n", ignore_platform_image_revision);
}

}  // namespace tarvo
