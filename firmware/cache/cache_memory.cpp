// The memory that the cache lives in, and the configuration area at its start.
//
// Data that belongs elsewhere must not be given the present signature or count: the next start would take it for its
// own, and write it into these volumes.
#include "firmware/cache/cache_memory.h"

#include <cstring>

#include "firmware/board/hal_varkel/backed_memory.h"
#include "firmware/board/halapi/ecc.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/cache/data_owners.h"
#include "firmware/cache/lines/line_table.h"
#include "firmware/cache/memory_manager.h"
#include "firmware/cache/status/memory_loan.h"
#include "firmware/protocol/cache_areas.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

u32 cache_size_MiB;
u32 non_backed_cache_size;
u64 config_area_address;
u32 cache_offset_to_data;
u32 cache_data_only_size;
shared<bool> cache_ram_allocated_for_expand;

namespace {

using area = cache_configuration_area;

constexpr u32 DATA_ONLY_BYTES = 128 * MiB;
constexpr u32 IDENTITY_WORDS = sizeof(area::identity_text) / sizeof(u32);

void print_identity(const char *heading, const char *text)
{
    UART_Print(0, "%s", heading);
    for (size_t i = 0; i < sizeof(area::identity_text); i++)
        UART_Print(0, "%c", text[i]);
    UART_Print(0, "\n");
}

}  // namespace

void lay_out_cache_memory()
{
    non_backed_cache_size = rc_ram_size;
    cache_size_MiB = static_cast<u32>(wcxc_ram_size / MiB + rc_ram_size / MiB);
    config_area_address = cache_meta_start;

    const size_t area_bytes = sizeof(area) + wcxc_ram_size / LINE_BYTES * sizeof(status_entry);
    cache.num_real_cache_lines = cache_size_MiB * LINES_PER_MiB;
    cache.reserved_line_count = static_cast<u32>(div_round_up(area_bytes, LINE_BYTES));
    cache.reserved_first_line = 0;
    cache.reserved_last_line = cache.reserved_line_count - 1;

    const bool has_room = wcxc_ram_size >= DATA_ONLY_BYTES + cache.reserved_line_count * LINE_BYTES;
    cache_data_only_size = has_room ? DATA_ONLY_BYTES : 0;
    cache_offset_to_data = wcxc_ram_size - cache_data_only_size;
}

bool local_cache_move(u64 start, u32 byte_offset, void *buffer, u32 word_count, bool to_buffer)
{
    interrupts_off lock;
    if (!cache_board_present() || cache_memory_failed())
        return false;

    const u32 bytes = word_count * sizeof(u32);
    if (to_buffer) {
        HAL_API_RAM_CheckRead(start + byte_offset, bytes);
        memcpy(buffer, bytes_at(start + byte_offset), bytes);
    } else {
        memcpy(bytes_at(start + byte_offset), buffer, bytes);
    }

    if (wcxc_cache_error_status.exchange(0) == 0)
        return true;
    (to_buffer ? cache.ram_read_error : cache.ram_write_error) = true;
    return false;
}

bool read_cache_area(size_t offset, void *buffer, u32 words)
{
    return local_cache_move(cache_meta_start, static_cast<u32>(offset), buffer, words, true);
}

bool write_cache_area(size_t offset, void *buffer, u32 words)
{
    return cache.preserved != preserved_data::kept && cache_memory_loan != MEMORY_LENT &&
           local_cache_move(cache_meta_start, static_cast<u32>(offset), buffer, words, false);
}

bool write_cache_word(size_t offset, le32 value)
{
    return write_cache_area(offset, &value, 1);
}

bool check_cache_id()
{
    char found[sizeof(area::identity_text)];
    mem_ecc_test_status = 0;
    if (!read_cache_area(offsetof(area, identity_text), found, IDENTITY_WORDS) || mem_ecc_test_status != 0)
        return false;
    if (memcmp(found, cache_name, sizeof found) == 0)
        return true;

    sob_alert("Cache signature does not match expected value!\n");
    print_identity("       Expected cache signature:  ", cache_name);
    print_identity("       Actual cache signature:    ", found);
    UART_Print(0, "\n");
    return false;
}

bool area_was_armed()
{
    le32 status_was_unreadable;
    char found[sizeof(area::identity_text)];
    return read_cache_area(offsetof(area, battery_status_word), &status_was_unreadable, 1) &&
           (status_was_unreadable == 0 || (read_cache_area(offsetof(area, identity_text), found, IDENTITY_WORDS) &&
                                           memcmp(found, cache_name, sizeof found) == 0));
}

bool initialize_cache_signatures()
{
    interrupts_off lock;
    const bool stays_armed = cache.bkgnd_using_cache_ram || batteries_enabled || cmm_config_preserved_needed();
    return write_cache_area(offsetof(area, identity_text), cache_name, IDENTITY_WORDS) &&
           (stays_armed || destroy_cache_signature()) && (!global_ris || enter_present_owners()) &&
           write_cache_word(offsetof(area, layout_version), CACHE_LAYOUT_VERSION) &&
           write_cache_word(offsetof(area, battery_status_word), batt_status_broke) &&
           (!global_ris || write_cache_word(offsetof(area, save_count), global_ris->array_config.save_count.get()));
}

bool arm_cache_signature()
{
    return write_cache_area(offsetof(area, identity_text), cache_name, 1);
}

bool destroy_cache_signature()
{
    return write_cache_word(offsetof(area, identity_text), CACHE_IDENTITY_DISARMED);
}

}  // namespace tarvo
