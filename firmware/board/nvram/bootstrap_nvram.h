// The tables of the bootstrap NVRAM. Whatever reads the device needs task context, without the global lock.
#pragma once
#include "firmware/board/nvram/nvram_access.h"
#include "firmware/protocol/nvram/bootstrap_layout.h"

namespace tarvo {

enum [[nodiscard]] platform_table_status : int;
enum platform_table_status : int {
    TABLE_OK = 0,
    TABLE_ABSENT = -1,
    TABLE_SHORT_READ = -2,
    TABLE_TOO_LARGE = -3,
    TABLE_BAD_CHECKSUM = -4,
    HEADER_NOT_WRITTEN = 100,  // of a table that was to be created
};

// The table's offset in the device, or in `image` when one is given; -1 when there is none. `length` may be null.
int offset_to_table(u8 id, u32 *length, const u8 *image, u32 image_length);

// Both move the whole table, its header included. The write sets the checksum.
platform_table_status read_embedded_platform_table(void *buffer, u32 buffer_size, u8 id);
nvram_status write_embedded_platform_table(void *table, u32 length, u8 id);
bool is_embedded_table_valid(u8 id);  // nothing that runs calls it

// 0 when the table is missing or damaged.
u8 get_MPI_misc_ctrl();

// Returns the new misc-control byte, or 0.
u8 set_mpi_base_table(u8 fet);

// Creates the tables that a board needs, where they are missing or damaged.
void save_default_bootstrap();

void dump_platform_image();

// Blanks the carrier key in a copy of the device's `length` bytes at `offset`, before that is shown.
void hide_carrier_key(u8 *copy, u32 offset, u32 length);

// Replaces the chain from the base table on; true when all was written.
bool flash_platform_image(const u8 *image, u32 length);  // nothing calls it

// The sum of the chain up to its end mark, of the device when `image` is null; -1 when there is no chain.
int platform_image_checksum(const u8 *image, u32 length);  // nothing calls it

// True when the image needs programming.
bool check_valid_embedded_platform_image(u32 flags);  // nothing calls it

// What a platform's identity would tell. The boards carry none.
constexpr u32 PLATFORM_NOT_AVAILABLE = 0xFFFFFFFF;
// clang-format off
inline u32 getPlatformId() { return PLATFORM_NOT_AVAILABLE; }
inline u32 getBootloaderRev() { return PLATFORM_NOT_AVAILABLE; }
inline u32 getPlatformImageRev() { return PLATFORM_NOT_AVAILABLE; }
inline u32 getPlatformImageFormatRev() { return PLATFORM_NOT_AVAILABLE; }
inline bool is_platform_image_good() { return true; }
// clang-format on

void set_bootstrap_nvram_test(int ignore_revision);  // nothing calls it
void print_bootstrap_nvram_test();                   // nothing calls it

}  // namespace tarvo
