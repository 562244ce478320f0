// The test that the cache module keeps its contents when the power goes.
//
// The fill borrows the memory, writes a pattern, leaves a marker where the cache's configuration area would be, and
// arms the backup. Each start that finds the marker counts itself in the module's NVRAM and leaves the memory on loan;
// the fifth checks the pattern and ends the test. The host may do that earlier.
#include "firmware/commands/diags/self_tests/retention_test.h"

#include <cstring>

#include "firmware/board/halapi/dma.h"
#include "firmware/board/halapi/ecc.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/status/memory_loan.h"
#include "firmware/cache/status/preservation.h"
#include "firmware/commands/diags/give_way.h"
#include "firmware/commands/diags/results.h"
#include "firmware/commands/diags/self_tests/cache_patterns.h"
#include "firmware/commands/hooks.h"
#include "firmware/protocol/devices/backup_controller.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr char MARKER[] = "Disable normal mode startup for cache power-cycling testing";
constexpr size_t MARKER_BYTES = sizeof MARKER - 1;
constexpr u8 MAX_REBOOTS = 5;

// Both change under the global lock, or during the start. The cache and the management commands read them without it.
shared<bool> data_retention_testing;
shared<bool> data_retention_discarded;  // this start has checked the pattern, and the cache has overwritten it since

// ---- The pattern: chunks that each begin with their own address, and go on with the same sequence.

constexpr u32 CHUNK_BYTES = 16 * KiB;
constexpr u32 MARKER_AREA_BYTES = 256;

struct chunk_header {
    le64 address;
    be64 address_reversed;
};

struct chunk {
    u64 address;
    u64 start;  // behind the marker's area, in the first
    u32 bytes;

    chunk_header header() const { return {start, start}; }
    u64 sequence_start() const { return start + sizeof(chunk_header); }
    u32 sequence_bytes() const { return bytes - static_cast<u32>(sizeof(chunk_header)); }
};

u32 chunk_count()
{
    return wcxc_ram_size / CHUNK_BYTES;
}

chunk chunk_at(u32 index)
{
    const u64 address = wcxc_ram_start + u64{index} * CHUNK_BYTES;
    const u32 skipped = index == 0 ? MARKER_AREA_BYTES : 0;
    return {address, address + skipped, CHUNK_BYTES - skipped};
}

pattern_outcome move(u64 source, u64 destination, u32 bytes)
{
    dma_status record = {.sequence_count = 1};
    DMA_SimpleMove(DMA_RUN_TO_COMPLETION, source, destination, bytes, &record);
    return {.status = record.status};
}

void print_at(const char *routine, const char *text, u64 address)
{
    UART_Print(0, "%s: %s at offset 0x%08X_%08X\n", routine, text, static_cast<u32>(address >> 32),
               static_cast<u32>(address));
}

diag_error check_preconditions(diag_result &result)
{
    if (gb_backup_error())
        return DIAG_BACKUP_FAILED;
    if (gb_restore_error())
        return DIAG_RESTORE_FAILED;
    if (gb_hw_error())
        return DIAG_BACKUP_HARDWARE_ERROR;
    return diag_cache_check_for_previous_ecc_errors(result);
}

void store_reboot_count(u8 count)
{
    {
        interrupts_off lock;
        cache_nvram_contents.diags_data_retention_reboots = count;
    }
    cache_nvram_write();
}

// ---- The fill

constexpr char FILL[] = "data_retention_data_write";

diag_error zero_memory()
{
    constexpr u32 BLOCK = 8 * MiB;
    for (u64 address = wcxc_ram_start; address + BLOCK <= wcxc_ram_start + wcxc_ram_size; address += BLOCK) {
        const pattern_outcome fill = run_pattern(HAL_API_DMA_PatternFill, {}, address, BLOCK);
        if (fill.refused || fill.status != 0) {
            print_at(FILL, fill.refused ? "DMA_PatternFill failed" : "zero fill failed", address);
            return DIAG_ZERO_FILL_FAILED;
        }
    }
    return DIAG_PASSED;
}

diag_error fill_chunk(const chunk &place, diag_result &result)
{
    const chunk_header header = place.header();
    const pattern_outcome moved = move(address_of(&header), place.start, sizeof header);
    if (const diag_error error = diag_cache_check_for_errors(DIAG_MOVE_FAILED, moved, result)) {
        print_at(FILL, "simple move chunk header", place.address);
        return error;
    }

    const pattern_outcome fill =
        run_pattern(HAL_API_DMA_LFSRFill, LFSR_SEED, place.sequence_start(), place.sequence_bytes());
    const diag_error error = diag_cache_check_for_errors(DIAG_LFSR_FILL_FAILED, fill, result);
    if (error)
        print_at(FILL, fill.refused ? "HAL_API_DMA_LFSRFill failed" : "pattern fill failed", place.address);
    return error;
}

// A memory without the marker must not be preserved, or the next start would report the loss of cached data.
void set_armed(bool armed)
{
    interrupts_off lock;
    if (armed)
        memcpy(bytes_at(cache_meta_start), MARKER, MARKER_BYTES);
    gb_set_preservation(armed);
    batteries_enabled = armed;
}

diag_error take_memory(diag_result &result)
{
    if (const diag_error error = check_preconditions(result)) {
        UART_Print(0, "%s: initial checks failed\n", FILL);
        return error;
    }
    if (fbwcflsh_brnout_restore) {
        UART_Print(0, "%s: previous backup state not cleared\n", FILL);
        return DIAG_RESTORE_NOT_CLEARED;
    }
    if (!data_retention_testing && !borrow_cache_memory(diag_must_give_way)) {
        UART_Print(0, "%s: could not flush previous dirty data\n", FILL);
        return diag_must_give_way() ? DIAG_UNFINISHED : DIAG_CACHE_IN_USE;
    }

    interrupts_off lock;
    data_retention_testing = true;
    set_armed(false);
    return DIAG_PASSED;
}

diag_error data_retention_data_write(diag_result &result)
{
    UART_Print(0, "Data Retention Fill Test\n");
    diag_error error = take_memory(result);
    if (!error)
        error = zero_memory();
    for (u32 index = 0; !error && index < chunk_count(); index++)
        error = fill_chunk(chunk_at(index), result);
    if (error)
        return error;

    store_reboot_count(0);
    set_armed(true);
    UART_Print(0, "Data Fill Test Passed\n");
    return DIAG_PASSED;
}

// ---- The check

constexpr char VERIFY[] = "verify_data_retention";

bool chunk_is_good(const chunk &place, const sector_buffer &expected, const sector_buffer &found, diag_result &result)
{
    expected.as<chunk_header>() = place.header();
    if (diag_cache_check_for_errors(DIAG_MISMATCH, move(place.start, found.address(), place.bytes), result))
        return false;
    const pattern_outcome check =
        run_pattern(HAL_API_DMA_LFSRCheck, LFSR_SEED, place.sequence_start(), place.sequence_bytes());
    return !diag_cache_check_for_errors(DIAG_MISMATCH, check, result) &&
           memcmp(found, expected, sizeof(chunk_header)) == 0;
}

void report_bad_chunk(const chunk &place, const u8 *expected, const u8 *found, diag_result &result)
{
    constexpr u32 SHOWN_BYTES = 128;
    print_at(VERIFY, "pattern check failed", place.address);
    UART_Print(0, "==== EXPECTED DATA ====\n");
    dump_hex(expected, SHOWN_BYTES, DUMP_OFFSETS);
    UART_Print(0, "\n==== ACTUAL DATA ====\n");
    dump_hex(found, SHOWN_BYTES, DUMP_OFFSETS);

    for (u32 at = 0; at < place.bytes; at += sizeof(u32)) {
        if (load_le32(found + at) != load_le32(expected + at)) {
            result.data_1 = static_cast<u32>(place.start + at);
            result.data_2 = load_le32(expected + at);
            return;
        }
    }
}

diag_error verify_data_retention(diag_result &result)
{
    const sector_buffer expected = XRRAM_buffer(CHUNK_BYTES / BLOCK_BYTES);
    const sector_buffer found = XRRAM_buffer(CHUNK_BYTES / BLOCK_BYTES);
    const chunk reference = {expected.address(), expected.address(), CHUNK_BYTES};
    const pattern_outcome fill =
        run_pattern(HAL_API_DMA_LFSRFill, LFSR_SEED, reference.sequence_start(), reference.sequence_bytes());
    if (const diag_error error = diag_cache_check_for_errors(DIAG_LFSR_FILL_FAILED, fill, result)) {
        UART_Print(0, "%s: %s\n", VERIFY,
                   fill.refused ? "init HAL_API_DMA_LFSRFill failed" : "init of reference LFSR block failed");
        return error;
    }

    for (u32 index = 0; index < chunk_count(); index++) {
        if (!chunk_is_good(chunk_at(index), expected, found, result)) {
            report_bad_chunk(chunk_at(index), expected, found, result);
            return DIAG_MISMATCH;
        }
    }
    return DIAG_PASSED;
}

// ---- The end

// The restored memory counts as preserved until clear_restore_brownout, so the marker stays until then.
void cleanup_data_retention_testing()
{
    set_armed(false);
    clear_restore_brownout();
    {
        interrupts_off lock;
        memset(bytes_at(cache_meta_start), 0, MARKER_BYTES);
        data_retention_testing = false;
    }
    store_reboot_count(0);
}

// Without a test in progress the memory is the cache's, and backup power may be guarding dirty data: then nothing is
// cleaned up. If this start has judged the pattern, a failure shows as a hardware error and all else is a pass.
void verify_for_host(diag_result &result)
{
    UART_Print(0, "Data Verify Test\n");
    result.error = check_preconditions(result);
    if (!result.error && (data_retention_testing || !data_retention_discarded))
        result.error = verify_data_retention(result);

    if (data_retention_testing) {
        cleanup_data_retention_testing();
        return_cache_memory();
    } else {
        store_reboot_count(0);
    }
    finish_diag_test("Data Verify Test", result);
}

// ---- The start

bool marker_is_there()
{
    constexpr u32 PROBED_BYTES = KiB;
    const sector_buffer probe = XRRAM_buffer(PROBED_BYTES / BLOCK_BYTES);
    mem_ecc_test_status = 0;
    move(wcxc_ram_start, probe.address(), PROBED_BYTES);
    if (mem_ecc_test_status != 0) {
        sob_alert("FAILED: Cache UnCorr ECC Errors encountered looking for Diags String\n");
        return false;
    }

    char found[sizeof MARKER];
    return local_cache_move(cache_meta_start, 0, found, sizeof found / sizeof(u32), true) &&
           memcmp(found, MARKER, MARKER_BYTES) == 0;
}

u8 next_reboot_count()
{
    interrupts_off lock;
    return static_cast<u8>(std::min(cache_nvram_contents.diags_data_retention_reboots + 1, int{MAX_REBOOTS}));
}

// A pattern that could not be checked has not been shown to last, and fails like one that differs.
void judge_pattern_at_start()
{
    UART_Print(0, "DIAGS: Maximum reboots of %u with data retention testing reached\n", MAX_REBOOTS);
    diag_result result{};
    const diag_error error = verify_data_retention(result);
    UART_Print(0, "DIAGS: Validating retention data ...%s\n", error ? "FAIL" : "PASS");
    if (error)
        gb_set_hw_error_flag();

    if (gb_data_preservation_event_detected()) {
        fbwcflsh_brnout_restore = true;
        gb_clear_brnout_restore_flag();
    }
    UART_Print(0, "Diags: Performing cleanup for test\n");
    cleanup_data_retention_testing();
    batteries_were_left_on = false;
    data_retention_discarded = true;
}

}  // namespace

bool retention_test_is_offered()
{
    return cache_board_present() && memory_module == MEMORY_MODULE_BACKED;
}

bool diag_data_retention_okay_to_test()
{
    backup_status status{};
    return get_battery_type() == BATTERY_TYPE_SUPERCAP && gb_get_status(BATTERY_TYPE_SUPERCAP, &status) == HAL_OK &&
           (status.registers[PIC_STATUS_3] & (PIC_CHARGED | PIC_NO_SOURCE)) == PIC_CHARGED;
}

void diag_execute_data_retention_test(u16 subtest)
{
    UART_Print(0, "Cache module start address: 0x%lx\n", wcxc_ram_start);
    UART_Print(0, "Cache module size:          %uMiB\n", static_cast<u32>(wcxc_ram_size / MiB));

    diag_result result = {TEST_DATA_RETENTION, DIAG_INVALID_TEST, subtest};
    if (subtest == RETENTION_VERIFY)
        return verify_for_host(result);
    if (subtest == RETENTION_FILL)
        result.error = data_retention_data_write(result);
    else
        UART_Print(0, "Invalid Cache Test: 0x%04X\n", subtest);
    record_diag_result(result);
}

void check_for_data_retention_testing()
{
    if (!marker_is_there())
        return;
    const u8 reboots = next_reboot_count();
    if (reboots == MAX_REBOOTS)
        return judge_pattern_at_start();

    store_reboot_count(reboots);
    data_retention_testing = true;
    continue_cache_memory_loan();
    UART_Print(0, "DIAGS: Data retention testing, reboot %u (Max=%u)\n", reboots, MAX_REBOOTS);
}

bool diag_data_retention_testing()
{
    return data_retention_testing;
}

bool diag_data_retention_discarded()
{
    return data_retention_discarded;
}

}  // namespace tarvo
