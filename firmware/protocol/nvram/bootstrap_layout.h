// The stored form of the bootstrap NVRAM: a bootloader area, the WWID, and a chain of tables called the platform image.
#pragma once
#include "platform/types.h"

namespace tarvo {

constexpr u32 BOOTSTRAP_BOOTLOADER_BYTES = 256;
constexpr u32 BOOTSTRAP_WWID_BYTES = 8;
constexpr u32 BOOTSTRAP_PLATFORM_IMAGE_BYTES = 760;

enum platform_table_id : u8 {
    PLATFORM_TABLE_READ_ONLY = 1,
    PLATFORM_TABLE_MPI_BASE = 2,
    PLATFORM_TABLE_CARRIER = 10,
    PLATFORM_TABLE_CONTROLLER_MODE = 14,
};

constexpr u32 PLATFORM_TABLE_WORD_BYTES = 4;

struct platform_table_header {
    u8 words;  // of the whole table; 0 ends the chain
    u8 id;
    u8 checksum;  // makes the table's bytes sum to 0
};

struct read_only_table {
    platform_table_header header;
    u8 data[5];
};
static_assert(sizeof(read_only_table) == 8);

// Set: outputs switch the drive-carrier buses. Clear: a multiplexer on the main bus does.
constexpr u8 MPI_MISC_CTRL_FET_GPO = 0x08;

struct mpi_base_table {
    platform_table_header header;
    u8 format_revision;
    u8 reserved_4[13];
    u8 misc_ctrl;
    u8 reserved_18[2];
};
static_assert(sizeof(mpi_base_table) == 20 && offsetof(mpi_base_table, misc_ctrl) == 17);

struct carrier_table {
    platform_table_header header;
    u8 key_index;
    u8 challenge[16];
    u8 response[16];
};
static_assert(sizeof(carrier_table) == 36);

struct controller_mode_table {
    platform_table_header header;
    u8 mode;  // of the next start
};
static_assert(sizeof(controller_mode_table) == 4);

}  // namespace tarvo
