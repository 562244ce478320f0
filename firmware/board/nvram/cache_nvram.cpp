// The image of the cache module's NVRAM, and its log of memory errors.
#include "firmware/board/nvram/cache_nvram.h"

#include "firmware/board/hw/cache_module.h"
#include "firmware/board/nvram/nvram_access.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"

#include <algorithm>
#include <cstring>

namespace tarvo {

// Keeps the cache module's NVRAM as an image in memory, which is loaded once and then changed
// under the global lock. New log entries only mark the image as updated, and cache_nvram_update
// later writes it to the device, so logging needs no device access. The error counts and the log
// can also be copied into the RIS, which ties the image to that configuration by its signature.
cache_nvram_image cache_nvram_contents;
shared<u8> cache_nvram_contents_updated;
shared_flags<cache_nvram_faults> cache_nvram_load_status;

namespace {

// The caller holds the lock, so the signature changes together with the data it belongs to.
// Without a RIS the old signature stays.
void bind_to_configuration()
{
    assert_interrupts_off();
    if (const ris *record = global_ris)
        cache_nvram_contents.global_config_sig = record->array_config.config_signature.get();
}

}  // namespace

nvram_status cache_nvram_load()
{
    assert_task_context();
    cache_nvram_load_status.clear();
    // The status was cleared above, so a bit found here was set during the read and names the
    // fault more exactly. A read of 0 bytes that left 0x40 keeps it, and the load still returns
    // NVRAM_OK.
    if (I2C_ReadDevice(I2C_DEV_CACHE_NVRAM, &cache_nvram_contents) == 0 && !cache_nvram_load_status.get())
        cache_nvram_load_status = CACHE_NVRAM_READ_ERROR;

    const cache_nvram_faults status = cache_nvram_load_status;
    if (status & CACHE_NVRAM_READ_ERROR)
        sob_alert("FAILED: cache NVRAM Read Error, status:0x%x\n", status.bits);
    else if (status & CACHE_NVRAM_CHECKSUM_ERROR)
        sob_alert("FAILED: cache NVRAM Checksum Error - NVRAM zeroed out, status:%u\n", status.bits);

    interrupts_off lock;
    // The RAM drive's fields don't outlast a load, whether it succeeded or not.
    cache_nvram_contents.ram_drive_number = 0;
    cache_nvram_contents.ram_drive_mb = 0;
    return status & CACHE_NVRAM_READ_ERROR ? NVRAM_FAILED : NVRAM_OK;
}

cache_nvram_faults cache_nvram_load_status_get()
{
    return cache_nvram_load_status;
}

// One free entry always follows the newest, and marks where the ring goes on.
u32 cache_nvram_log_in(const cache_error_record *record)
{
    interrupts_off lock;
    auto &log = cache_nvram_contents.error_log;
    const auto *free_entry =
        std::ranges::find_if(log, [](const cache_error_record &entry) { return entry.length == 0; });
    // When no entry is free, the search gives the end of the log, and the remainder turns that
    // into index 0.
    const u32 index = static_cast<u32>(free_entry - log) % CACHE_ERROR_LOG_ENTRIES;
    const u32 next = (index + 1) % CACHE_ERROR_LOG_ENTRIES;

    log[index] = *record;
    // Frees the oldest entry once the ring is full. With the free entry at 3, the record goes to
    // 3, entry 4 is freed and 4 is returned; from the last entry the ring goes on at 0.
    log[next].length = 0;
    cache_nvram_contents_updated = 1;
    return next;
}

void cache_nvram_copy_to_ris()
{
    interrupts_off lock;
    ris *record = global_ris;
    if (!record || wcxc_ram_size == 0)
        return;

    record->ctlr.cache_read_ecc_errors = cache_nvram_contents.read_errors.get();
    record->ctlr.cache_write_ecc_errors = cache_nvram_contents.write_errors.get();
    static_assert(sizeof(record->ctlr.cache_ecc_log) == sizeof(cache_nvram_contents.error_log));
    memcpy(record->ctlr.cache_ecc_log, cache_nvram_contents.error_log, sizeof(record->ctlr.cache_ecc_log));
    bind_to_configuration();
}

void cache_nvram_clear_error_log()
{
    {
        // The inner block ends the lock before the device is written. Clearing the lengths is
        // enough to empty the log, since a length of 0 marks a free entry.
        interrupts_off lock;
        cache_nvram_contents.read_errors = 0;
        cache_nvram_contents.write_errors = 0;
        for (cache_error_record &entry : cache_nvram_contents.error_log)
            entry.length = 0;
        bind_to_configuration();
    }
    cache_nvram_write();
}

void cache_nvram_write()
{
    if (cache_module_has_nvram())
        // After a failure the image in memory still holds everything for the next write.
        (void)I2C_WriteDevice(I2C_DEV_CACHE_NVRAM, &cache_nvram_contents);
}

void cache_nvram_update()
{
    // The mark is taken back before the write, so an entry logged meanwhile sets it again and gets
    // a write of its own.
    if (cache_nvram_contents_updated.exchange(0))
        cache_nvram_write();
}

}  // namespace tarvo
