// The health of backed memory: its test at the start, and the log of its errors.
#include "firmware/cache/status/memory_health.h"

#include "firmware/board/hal_varkel/hal_resources.h"
#include "firmware/board/halapi/dma.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/cache/lines/line_table.h"
#include "firmware/protocol/devices/cache_module.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

shared<bool> wcxc_error_logging;
shared<u32> cache_read_error_count;
shared<u32> cache_write_error_count;

namespace {

// ---- The test

constexpr u32 CHUNK_BYTES = MODULE_MEMORY_UNIT_BYTES;
constexpr u32 CLEAR_BYTES = 4 * MiB;

// Each chunk gets a pattern of its own, so that a stuck address line shows too.
struct pattern_seeds {
    u32 word[4] = {0x9E3779B9, 0x7F4A7C15, 0xF39CC060, 0x5CEDC834};

    u64 high() const { return u64{word[2]} << 32 | word[3]; }
    u64 low() const { return u64{word[0]} << 32 | word[1]; }

    void advance()
    {
        for (unsigned i = 0; i < count_of(word); i++)
            word[i] += word[(i + 1) % count_of(word)];
    }
};

using pattern_operation = hal_status (*)(u32 flags, u64 high, u64 low, u64 address, u32 bytes, dma_status *record);

// The offset of the first chunk that fails, or the memory's size.
u32 run_over_chunks(pattern_operation operation)
{
    u32 offset = 0;
    for (pattern_seeds seeds; offset < wcxc_ram_size; offset += CHUNK_BYTES, seeds.advance()) {
        dma_status record = {.sequence_count = 1};
        const hal_status result =
            operation(DMA_RUN_TO_COMPLETION, seeds.high(), seeds.low(), wcxc_ram_start + offset, CHUNK_BYTES, &record);
        if (result != HAL_OK || record.status != 0)
            break;
    }
    return offset;
}

bool pattern_holds()
{
    if (const u32 offset = run_over_chunks(HAL_API_DMA_LFSRFill); offset != wcxc_ram_size) {
        sob_alert("FAILED: Cache Mem Test: LFSR Fill%s\n", offset + CHUNK_BYTES == wcxc_ram_size ? " Failed" : "");
        return false;
    }
    if (const u32 offset = run_over_chunks(HAL_API_DMA_LFSRCheck); offset != wcxc_ram_size) {
        sob_alert("FAILED: Cache Mem Test: LFSR Check Failed at Block %u\n", static_cast<u32>(offset / MiB));
        return false;
    }
    return true;
}

bool clear_memory()
{
    bool cleared = true;
    for (u32 offset = 0; offset < wcxc_ram_size; offset += CLEAR_BYTES) {
        dma_status record = {.sequence_count = 1};
        cleared &= XOR_ZeroFill(wcxc_ram_start + offset, CLEAR_BYTES, &record, DMA_RUN_TO_COMPLETION) == HAL_OK &&
                   record.status == 0;
    }
    return cleared;
}

// The memory is cleared whatever the pattern has shown: the pattern must never pass for a status area.
bool memory_passes()
{
    if (wcxc_ram_size % CHUNK_BYTES != 0) {
        sob_alert("FAILED: Cache Mem Test: Cache Mem size 0x%X not 8 MiB aligned\n", wcxc_ram_size);
        return false;
    }
    const bool holds = pattern_holds();
    return clear_memory() && holds;
}

// ---- The log

template <typename Counter>
void count_up(Counter &counter)
{
    if (counter.get() != UINT16_MAX)
        counter = static_cast<u16>(counter.get() + 1);
}

// As in the NVRAM, one free entry follows the newest.
void log_in_record(ris_controller &record, const cache_error_record &entry, bool on_read)
{
    count_up(on_read ? record.cache_read_ecc_errors : record.cache_write_ecc_errors);

    auto &log = record.cache_ecc_log;
    const auto *free_entry = std::ranges::find_if(log, [](const u32(&it)[2]) { return it[1] == 0; });
    const size_t index = static_cast<size_t>(free_entry - log) % count_of(log);
    log[index][0] = entry.address;
    log[index][1] = entry.length;
    log[(index + 1) % count_of(log)][1] = 0;
    ecc_error_needs_logging = 1;
}

}  // namespace

void initialize_cache_LFSR()
{
    assert_task_context();
    interrupts_on unlocked;
    wcxc_cache_error_status &= ~CACHE_ERROR_FATAL;
    UART_Print(0, "Starting Cache Mem Test (start=0x%08lx, size=0x%08X)...\n", wcxc_ram_start, wcxc_ram_size);

    // The host sets this flag when it starts the controller only to write a crash dump.
    if (raid_resource_inf.flags & RESOURCE_HAL_DEVICE_OPTION)
        return UART_Print(0, "skipping initialize_cache_LFSR for crash time\n");

    cache.lfsr_test_running = true;
    if (memory_passes())
        UART_Print(0, "PASSED: Cache Mem Test\n");
    else
        cache.ram_write_error = true;
    cache.lfsr_test_running = false;
}

void log_parity_error(u64 address, u32 length, u8 direction)
{
    constexpr u32 ADDRESS_UNIT_BYTES = 8;
    constexpr unsigned DIRECTION_SHIFT = 31;

    if (!wcxc_error_logging)
        return;
    interrupts_off lock;
    for (u64 line = address / LINE_BYTES; line * LINE_BYTES < address + length; line++)
        track_ecc_errors(static_cast<u32>(line));

    const bool on_read = direction == CACHE_ERROR_ON_READ;
    (on_read ? cache_read_error_count : cache_write_error_count)++;
    count_up(on_read ? cache_nvram_contents.read_errors : cache_nvram_contents.write_errors);

    const cache_error_record entry = {static_cast<u32>(address / ADDRESS_UNIT_BYTES),
                                      length | u32{direction} << DIRECTION_SHIFT};
    cache_nvram_log_in(&entry);
    if (ris *record = global_ris)
        log_in_record(record->ctlr, entry, on_read);
}

}  // namespace tarvo
