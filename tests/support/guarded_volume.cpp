#include "tests/support/guarded_volume.h"

#include <cstring>
#include <numeric>

#include "firmware/protocol/bmic/identify_physical_drive_reply.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/bmic/surface_status_reply.h"
#include "firmware/protocol/devices/scsi.h"
#include "host/health.h"

namespace tarvo::test {
namespace {

constexpr unsigned LOAD_THREADS = 3;
constexpr u64 LEISURE_TICKS = 50;
constexpr u64 LONGEST_REQUEST_BLOCKS = 5 * guarded_volume::STRIP;

u64 next_random(u64 &state)
{
    u64 value = state += 0x9E3779B97F4A7C15;
    value = (value ^ value >> 30) * 0xBF58476D1CE4E5B9;
    value = (value ^ value >> 27) * 0x94D049BB133111EB;
    return value ^ value >> 31;
}

// No two of them are equal, and neither is the XOR of some equal to another.
void make_block(u8 *data, u64 block, u32 version)
{
    u64 state = block << 32 | version;
    const u64 stamp[] = {block, version, next_random(state), next_random(state)};
    for (size_t at = 0; at < BLOCK_BYTES; at += sizeof(stamp))
        std::memcpy(data + at, stamp, sizeof(stamp));
}

bool is_version(const u8 *data, u64 block, u32 version)
{
    u8 expected[BLOCK_BYTES];
    make_block(expected, block, version);
    return std::memcmp(data, expected, BLOCK_BYTES) == 0;
}

}  // namespace

void PrintTo(const layout &shape, std::ostream *out)
{
    *out << shape.name;
}

guarded_volume::guarded_volume(const layout &wanted, volume_options options)
    : rig({.disks = wanted.drives + options.spares,
           .data_blocks = options.blocks_per_drive,
           .seed = options.seed,
           .server = options.server,
           .traits = options.traits}),
      shape(wanted), blocks_per_drive(options.blocks_per_drive), blocks_(blocks()), random_(options.seed)
{
    host::volume_request request{.level = shape.level, .strip_blocks = STRIP, .alter = options.alter};
    for (unsigned bay = 0; bay < shape.drives + options.spares; bay++)
        (bay < shape.drives ? request.drives : request.spares).push_back(bay);
    host::create_volume(request);
    if (!options.scans)
        set_surface_delay(0);
    if (options.filled) {
        EXPECT_TRUE(write(0, blocks()));
    }
}

guarded_volume::~guarded_volume()
{
    for (unsigned bay = 0; bay < server().bays(); bay++)
        if (server().device(bay))
            server().device(bay)->on_command(nullptr);
    if (testing::Test::HasFailure() && !load_.empty())
        restart(false);
    stop_load();
}

u64 guarded_volume::pick(u64 count)
{
    return next_random(random_) % count;
}

bool guarded_volume::claim(u64 block, u64 count)
{
    std::lock_guard guard(lock_);
    const auto range = std::span(blocks_).subspan(block, count);
    if (std::ranges::any_of(range, &block_state::claimed))
        return false;
    for (block_state &state : range)
        state.claimed = true;
    return true;
}

void guarded_volume::release(u64 block, u64 count)
{
    std::lock_guard guard(lock_);
    for (block_state &state : std::span(blocks_).subspan(block, count))
        state.claimed = false;
}

testing::AssertionResult guarded_volume::write(u64 block, u64 count)
{
    while (!claim(block, count))
        msleep(1);
    bytes data(count * BLOCK_BYTES);
    for (u64 i = 0; i < count; i++)
        make_block(&data[i * BLOCK_BYTES], block + i, ++blocks_[block + i].newest);

    const host::outcome outcome = host::write_blocks(0, block, data);
    for (u64 i = 0; outcome && i < count; i++)
        blocks_[block + i].oldest = blocks_[block + i].newest;
    release(block, count);
    return errors_allowed_ ? testing::AssertionSuccess() : ok(outcome);
}

testing::AssertionResult guarded_volume::reads_back(u64 block, u64 count)
{
    while (!claim(block, count))
        msleep(1);
    bytes data(count * BLOCK_BYTES);
    const host::outcome outcome = host::read_blocks(0, block, data);
    testing::AssertionResult result = errors_allowed_ ? testing::AssertionSuccess() : ok(outcome);

    for (u64 i = 0; outcome && result && i < count; i++) {
        const block_state &state = blocks_[block + i];
        const u8 *found = &data[i * BLOCK_BYTES];
        const u64 version = load_le64(found + sizeof(u64));
        if (state.oldest != 0 &&
            !(version >= state.oldest && version <= state.newest && is_version(found, block + i, version)))
            result = testing::AssertionFailure()
                     << "block " << block + i << " should be version " << state.newest << ", but looks like version "
                     << version << " of block " << load_le64(found);
    }
    release(block, count);
    return result;
}

u32 guarded_volume::sense_key_of_reading(u64 block)
{
    host::command read{{SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 1, 0}, BLOCK_BYTES};
    store_be32(&read.cdb[2], block);
    return host::scsi(0, read).sense_code() >> 16;
}

void guarded_volume::keep_busy(u64 seed)
{
    while (!stopping_) {
        const u64 count = 1 + next_random(seed) % (next_random(seed) % 2 ? STRIP : LONGEST_REQUEST_BLOCKS);
        const u64 block = next_random(seed) % (blocks() - count + 1);
        const testing::AssertionResult result = next_random(seed) % 2 ? write(block, count) : reads_back(block, count);
        requests_done_++;
        wake_up(&load_wakeups_);
        if (!result) {
            stopping_ = true;
            FAIL() << "the host's load: " << result.message();
        }
        if (--hurried_ <= 0) {
            hurried_ = 0;
            wait_event_timeout(load_wakeups_, LEISURE_TICKS, [&] { return stopping_ || hurried_ > 0; });
        }
    }
}

void guarded_volume::start_load()
{
    stopping_ = false;
    for (unsigned i = 0; i < LOAD_THREADS; i++)
        load_.emplace_back("load", [this, seed = next_random(random_)] { keep_busy(seed); });
}

void guarded_volume::hurry_load(unsigned requests)
{
    hurried_ = requests;
    wake_up(&load_wakeups_);
}

void guarded_volume::run_load(unsigned requests)
{
    const unsigned goal = requests_done_ + requests;
    hurry_load(requests);
    wait_event_timeout(load_wakeups_, 600 * HZ, [&] { return stopping_ || requests_done_ >= goal; });
    EXPECT_GE(requests_done_, goal) << "the host's load has stopped";
}

void guarded_volume::stop_load()
{
    stopping_ = true;
    wake_up(&load_wakeups_);
    load_.clear();
}

void guarded_volume::boot()
{
    restart();
    load_.clear();
    release(0, blocks());
    for (u64 block = 0; block < blocks(); block++) {
        u64 end = block;
        while (end < blocks() && blocks_[end].oldest != blocks_[end].newest)
            end++;
        if (end == block)
            continue;
        EXPECT_TRUE(reads_back(block, end - block));
        EXPECT_TRUE(write(block, end - block));
    }
}

testing::AssertionResult guarded_volume::reaches(volume_state_code state, double seconds)
{
    if (eventually([&] { return host::sense_unit_status(0).unit_status == state; }, seconds))
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << "the volume is " << info().state_name() << ", not "
                                       << volume_state_ascii(state);
}

testing::AssertionResult guarded_volume::reaches_state_with_spare()
{
    const auto on_spare = [] {
        const unit_status_reply status = host::sense_unit_status(0);
        return status.unit_status == VOL_OK && (status.spare_status & SPARE_REBUILT);
    };
    if (eventually(on_spare, 600))
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << "no spare has been rebuilt, and the volume is " << info().state_name();
}

u8 guarded_volume::failure_reason(unsigned drive)
{
    return host::bmic_read(BMIC_ID_PHYS_DRIVE, sizeof(identify_physical_drive_reply), {.drive = u16(drive)})
        .as<identify_physical_drive_reply>()
        .last_failure_reason;
}

unsigned guarded_volume::count_events(event_id event)
{
    return std::ranges::count(host::kept_events(), event, &event_notify_record::id);
}

void guarded_volume::set_surface_delay(u16 tenths)
{
    const surface_delay_request request = {tenths, 0};
    EXPECT_TRUE(
        ok(host::bmic_write(BMIC_SET_SURFACE_DELAY, {reinterpret_cast<const u8 *>(&request), sizeof(request)})));
}

machine::disk &guarded_volume::in_bay(unsigned bay)
{
    return dynamic_cast<machine::disk &>(*server().device(bay));
}

std::vector<guarded_volume::place> guarded_volume::places_of(u64 block)
{
    const u64 on_disk = block / (STRIP * shape.data_drives) * STRIP + block % STRIP;
    std::vector<place> places;
    for (unsigned bay = 0; bay < server().bays(); bay++)
        if (server().device(bay) && is_version(in_bay(bay).peek(on_disk).data(), block, blocks_[block].newest))
            places.push_back({bay, on_disk});
    return places;
}

testing::AssertionResult guarded_volume::is_redundant()
{
    const unit_status_reply status = host::sense_unit_status(0);
    std::vector<bytes> contents;
    for (unsigned bay : info().members) {
        for (unsigned spare = 0; spare < MAX_DRIVES; spare++)
            if (status.active_spare_map >> spare & 1 && status.spare_replaces[spare] == bay)
                bay = spare;
        if (in_bay(bay).is_damaged(0, blocks_per_drive))
            return testing::AssertionFailure() << "the disk in bay " << bay << " has an unreadable block";
        contents.push_back(in_bay(bay).peek(0, blocks_per_drive));
    }

    if (shape.has_parity()) {
        for (unsigned other = 2; other < shape.drives; other++)
            for (size_t at = 0; at < contents[1].size(); at += sizeof(u64))
                *reinterpret_cast<u64 *>(&contents[1][at]) ^= *reinterpret_cast<u64 *>(&contents[other][at]);
        return same_blocks(contents[0], contents[1]) << " (the XOR of the other members)";
    }
    for (unsigned slot = shape.data_drives; slot < shape.drives; slot++)
        if (auto same = same_blocks(contents[slot], contents[slot % shape.data_drives]); !same)
            return same << " (the copy in slot " << slot << ")";
    return testing::AssertionSuccess();
}

void guarded_volume::on_data_command(machine::disk &disk, data_hook hook)
{
    disk.on_command([=, this, seen = std::make_shared<std::atomic<unsigned>>(0)](const machine::ata_command &command) {
        const bool of_data = (command.is_read() || command.is_write()) && command.lba < blocks_per_drive;
        return of_data ? hook(command, (*seen)++) : machine::fault{};
    });
}

void refuse_writes_of_part(machine::disk &disk, u64 bad_sector)
{
    disk.damage(bad_sector, 8);
    disk.on_command([&disk, bad_sector](const machine::ata_command &command) {
        const bool in_part = command.touches(bad_sector, 8) &&
                             (command.lba > bad_sector || command.lba + command.blocks() < bad_sector + 8);
        return command.is_write() && in_part && disk.is_damaged(bad_sector, 8)
                   ? machine::fault{.kind = machine::fault::unreadable, .only_blocks = 0}
                   : machine::fault{};
    });
}

}  // namespace tarvo::test
