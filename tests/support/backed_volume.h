// A guarded volume behind a small cache module, for tests in which the module misbehaves.
#pragma once
#include "host/cache.h"
#include "tests/support/guarded_volume.h"
#include "tests/support/management_calls.h"

namespace tarvo::test {

constexpr u32 SMALL_MODULE_BYTES = 8 * MiB;

// Lines stay dirty until something needs them clean.
constexpr host::cache_request LAZY_FLUSHING = {.more_cache_cfg_flags = 0x400};

// The background task asks the microcontroller every 25 seconds.
constexpr double BACKUP_POLL_SECONDS = 26;

class backed_volume : public guarded_volume {
public:
    // The volume is filled before the cache is configured, so the disks hold all of it.
    explicit backed_volume(volume_options options = {}, const layout &wanted = RAID5)
        : guarded_volume(wanted, with_module(std::move(options)))
    {
        host::set_cache(LAZY_FLUSHING);
    }

    machine::cache_module &module() { return *server().module(); }
    machine::companion &i2c() { return *server().controller_function(); }
    void misbehave(const machine::backup_fault &fault) { module().backup().misbehave(fault); }

    void silence(machine::i2c_place device, bool silent = true)
    {
        i2c().misbehave(device, {.ignores = silent ? machine::i2c_fault::ALWAYS : 0});
    }

    // With no write under way: the blocks whose newest data is on no disk.
    u64 blocks_not_on_disks()
    {
        u64 missing = 0;
        for (u64 block = 0; block < blocks(); block++)
            missing += places_of(block).empty();
        return missing;
    }

    // Small writes all over the volume. True when the cache has kept some of them from the disks.
    bool write_is_posted()
    {
        for (u64 block = 3; block + 8 < blocks(); block += 200)
            EXPECT_TRUE(write(block, 8));
        return blocks_not_on_disks() != 0;
    }

    // The texts of the cache's events since the last call.
    static std::vector<std::string> cache_events()
    {
        std::vector<std::string> texts;
        for (;;) {
            const auto event = notify_on_event(NOTIFY_ANSWER_AT_ONCE).as<event_notify_record>();
            if (event.id() == EVENT_CACHE_DISABLED || event.id() == EVENT_CACHE_ENABLED)
                texts.push_back(event.text);
            else if (event.id().event_class == EVENT_CLASS_NOTIFIER)
                return texts;
        }
    }

private:
    static volume_options with_module(volume_options options)
    {
        options.server.cache_module = {SMALL_MODULE_BYTES};
        return options;
    }
};

// SENSE_CACHE shows this code, and the status bit that goes with it.
inline testing::AssertionResult cache_is_off(u16 code)
{
    const cache_status_reply cache = host::sense_cache();
    const cache_status_bits state = CACHE_STATUS_ENABLED | CACHE_STATUS_OFF_FOR_NOW | CACHE_STATUS_OFF_FOR_GOOD;
    const cache_status_bits expected = code >= 16 ? CACHE_STATUS_OFF_FOR_GOOD : CACHE_STATUS_OFF_FOR_NOW;
    if (cache.disable_code == code && (host::status_of(cache) & state) == expected)
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << "code " << cache.disable_code.get() << ", status " << cache.status.get();
}

inline testing::AssertionResult cache_comes_on()
{
    if (eventually([] { return host::is_on(host::sense_cache()); }, 3 * BACKUP_POLL_SECONDS))
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << "the cache stays off with code " << host::sense_cache().disable_code.get();
}

// The flags of mode page 8.
constexpr u8 PAGE_8_READ_CACHE_DISABLED = 0x01;
constexpr u8 PAGE_8_WRITE_CACHE_ENABLED = 0x04;

inline u8 caching_page_flags(unsigned unit = 0)
{
    constexpr u8 NO_BLOCK_DESCRIPTOR = 0x08, PAGE = 8, FLAGS_AT = 6, BYTES = 24;
    return host::scsi(unit, {{SCSI_MODE_SENSE_6, NO_BLOCK_DESCRIPTOR, PAGE, 0, BYTES, 0}, BYTES}).data.at(FLAGS_AT);
}

}  // namespace tarvo::test
