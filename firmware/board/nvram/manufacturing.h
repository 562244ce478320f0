// The identities of the board and of the cache module, as the factory records them.
#pragma once
#include "firmware/board/nvram/nvram_access.h"
#include "platform/types.h"

namespace tarvo {

constexpr unsigned BOARD_WWID_BYTES = 8;
constexpr unsigned BOARD_SERIAL_NUMBER_CHARS = 15;
constexpr unsigned BOARD_PART_NUMBER_CHARS = 15;

// The texts are padded with blanks and not terminated.
struct manufacturing_record {
    u8 wwid[BOARD_WWID_BYTES];
    char serial_number[BOARD_SERIAL_NUMBER_CHARS];
    char part_number[BOARD_PART_NUMBER_CHARS];
    char wellness_log[12];
    u8 revision;
};
static_assert(sizeof(manufacturing_record) == 51);

// These point into the records: the texts are not terminated.
const u8 *get_board_wwid();
const char *get_board_serial_number();
const char *get_board_part_number();
u8 get_board_revision();
const char *get_cache_serial_number();
const char *get_cache_part_number();
u8 get_cache_revision();  // nothing calls it

// Copies eight bytes into the board's record.
void assign_board_wwid(const void *wwid);

// Task context. They load a record from its NVRAM and print it. Nothing that runs calls them.
void board_manufacturing_data_init();
void cache_manufacturing_data_init();

enum manufacturing_format : u32 { MANUFACTURING_RECORD_CHAIN = 0, MANUFACTURING_TAGGED_ITEMS = 1 };
void set_manufacturing_nvram_format(u32 format);  // nothing calls it

// In the current format. Nothing that runs calls these four.
void parse_board_manufacturing_data(const u8 *buffer, u32 length, manufacturing_record *record);
void parse_cache_manufacturing_data(const u8 *buffer, u32 length, manufacturing_record *record);
nvram_status write_manufacturing_data(const manufacturing_record *record);
nvram_status read_manufacturing_data(manufacturing_record *record);

}  // namespace tarvo
