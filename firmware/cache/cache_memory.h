// The memory that the cache lives in, and the configuration area at its start. See data_owners.h for whose data it is.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/base/wire.h"
#include "firmware/cache/hooks.h"
#include "firmware/records/cache_state.h"

namespace tarvo {

// ---- The layout, fixed from `Cache_PreInit` on.

extern u32 cache_size_MiB;  // backed and plain memory together
extern u32 non_backed_cache_size;
extern u64 config_area_address;

// The end of backed memory, which an expansion may borrow. The size is 0 when the memory is too small for that.
extern u32 cache_offset_to_data;
extern u32 cache_data_only_size;
extern shared<bool> cache_ram_allocated_for_expand;

void lay_out_cache_memory();

inline bool cache_board_present()
{
    return wcxc_ram_size != 0;
}

inline bool cache_memory_failed()
{
    return (wcxc_cache_error_status & CACHE_ERROR_FATAL) != 0;
}

// ---- The configuration area. Any context; none of these gives the global lock up. They are false without backed
// memory and after an error in it. Those that write are also false, and write nothing, while the memory holds data that
// was not taken over.

// Copies 32-bit words between an area of backed memory and a buffer. Of the rule for writers it knows nothing.
[[nodiscard]] bool local_cache_move(u64 area, u32 byte_offset, void *buffer, u32 word_count, bool to_buffer);

// A part of the configuration area, by its offset there.
[[nodiscard]] bool read_cache_area(size_t offset, void *buffer, u32 words);
[[nodiscard]] bool write_cache_area(size_t offset, void *buffer, u32 words);
[[nodiscard]] bool write_cache_word(size_t offset, le32 value);

// Makes the area that of the present configuration.
[[nodiscard]] bool initialize_cache_signatures();

// The identity text is whole exactly while backup power is on.
[[nodiscard]] bool arm_cache_signature();
[[nodiscard]] bool destroy_cache_signature();

// The last run had backup power on, as far as the area can tell.
bool area_was_armed();

}  // namespace tarvo
