#include "machine/disk.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <set>
#include <sstream>

#include "platform/kernel.h"
#include "platform/log.h"

namespace tarvo::machine {
namespace {

constexpr u32 DISK_SIGNATURE = 0x00000101;
constexpr size_t WRITE_CACHE_BYTES = 8 * MiB;
constexpr const char *DAMAGE_NOTE = "unreadable";
constexpr const char *PREDICTION_NOTE = "failing";
constexpr const char *REVISION_NOTE = "revision";
constexpr const char *CARRIER_NOTE = "carrier";
constexpr u16 SOLID_STATE = 1;
constexpr u8 FORCE_UNIT_ACCESS = 0x80;  // in the device byte of a queued write
constexpr u16 POWER_MODE_ACTIVE = 0xFF;

enum feature : u8 { ENABLE_WRITE_CACHE = 0x02, DISABLE_WRITE_CACHE = 0x82 };
enum uncorrectable_kind : u8 { PSEUDO_UNCORRECTABLE = 0x55, FLAGGED_UNCORRECTABLE = 0xAA };
enum smart_feature : u8 { SMART_DATA = 0xD0, SMART_THRESHOLDS = 0xD1, SMART_LOG = 0xD5, SMART_STATUS = 0xDA };
enum smart_key : u16 { SMART_HEALTHY = 0xC24F, SMART_FAILING = 0x2CF4 };  // in bits 23 to 8 of the address
enum log_address : u8 { LOG_DIRECTORY = 0x00, LOG_STATISTICS = 0x04, LOG_WORKLOAD = 0xB6, LOG_SCT_STATUS = 0xE0 };
enum statistics_page : u8 { STATISTICS_LIST = 0, STATISTICS_TRANSPORT = 6, STATISTICS_PAGES = 8 };
enum microcode_mode : u8 { SEGMENTS_NOW = 0x03, WHOLE_NOW = 0x07, SEGMENTS_DEFERRED = 0x0E, ACTIVATE = 0x0F };

const ata_result ABORTED = ata_result::failure(ata::ABRT);

// What a disk answers when the storage under its image fails it.
const ata_result DEVICE_FAULT{ata::READY | ata::DF | ata::ERR, ata::ABRT};

// The first `bytes` of the memory.
std::vector<iovec> cut_to(dma_list memory, size_t bytes)
{
    std::vector<iovec> cut;
    for (auto piece = memory.begin(); bytes > 0; piece++) {
        cut.push_back({piece->iov_base, std::min(piece->iov_len, bytes)});
        bytes -= cut.back().iov_len;
    }
    return cut;
}

ata_result send_by_pio(dma_list memory, const sector &data)
{
    ata_result result = send_data(memory, data);
    result.by_pio = true;
    return result;
}

sector statistics(u8 page)
{
    constexpr u8 SUPPORTED_AND_VALID = 0xC0;

    sector data{1, 0, page};
    if (page == STATISTICS_LIST) {
        data[8] = 2;
        data[9] = STATISTICS_LIST;
        data[10] = STATISTICS_TRANSPORT;
    } else {
        data[31] = SUPPORTED_AND_VALID;  // no CRC error so far
    }
    return data;
}

u64 world_wide_name(const std::string &serial_number)
{
    u64 hash = 0xCBF29CE484222325;
    for (const u8 character : serial_number)
        hash = (hash ^ character) * 0x100000001B3;
    return u64{5} << 60 | hash >> 4;
}

}  // namespace

disk::disk(disk_image image, disk_traits traits)
    : image_(std::move(image)), traits_(std::move(traits)), write_cache_(traits_.write_cache_at_power_on),
      failure_predicted_(!image_.note(PREDICTION_NOTE).empty())
{
    if (const std::string flashed = image_.note(REVISION_NOTE); !flashed.empty())
        traits_.firmware_revision = flashed;
    std::istringstream ranges(image_.note(DAMAGE_NOTE));
    for (u64 first, end; ranges >> first >> end;)
        damaged_[first] = end;
}

u32 disk::signature() const
{
    return DISK_SIGNATURE;
}

bool disk::reads_logs_with(u8 opcode) const
{
    return opcode == ata::READ_LOG_EXT || (opcode == ata::READ_LOG_DMA_EXT && traits_.has_read_log_dma);
}

// ---- From beside the machine.

std::vector<u8> disk::peek(u64 block, u64 count) const
{
    std::vector<u8> data(count * SECTOR_BYTES);
    const iovec memory{data.data(), data.size()};
    if (count && !image_.read(block, {&memory, 1}))
        panic("can't read %lu blocks at %lu of the image", count, block);
    return data;
}

std::vector<u8> disk::peek_what_is_flushed(u64 block, u64 count) const
{
    std::lock_guard guard(lock_);
    std::vector<u8> data = peek(block, count);
    for (auto write = unflushed_.rbegin(); write != unflushed_.rend(); ++write) {
        const u64 first = std::max(block, write->block);
        const u64 end = std::min(block + count, write->block + write->data.size() / SECTOR_BYTES);
        if (first < end)
            std::copy_n(&write->data[(first - write->block) * SECTOR_BYTES], (end - first) * SECTOR_BYTES,
                        &data[(first - block) * SECTOR_BYTES]);
    }
    return data;
}

void disk::poke(u64 block, std::span<const u8> data)
{
    const iovec memory{const_cast<u8 *>(data.data()), data.size()};
    std::lock_guard guard(lock_);
    forget_overwritten();
    if (block + div_round_up(data.size(), SECTOR_BYTES) > blocks() || !image_.write(block, {&memory, 1}))
        panic("can't write %zu bytes at block %lu of the image", data.size(), block);
}

void disk::damage(u64 block, u64 count)
{
    std::lock_guard guard(lock_);
    damaged_ = with_damage(block, count, true);
    note_damage(damaged_);
}

bool disk::is_damaged(u64 block, u64 count) const
{
    std::lock_guard guard(lock_);
    return first_damaged(block, count).has_value();
}

void disk::predict_failure(bool predicted)
{
    std::lock_guard guard(lock_);
    failure_predicted_ = predicted;
    image_.set_note(PREDICTION_NOTE, predicted ? "yes" : "");
}

void disk::set_health(const disk_health &health)
{
    std::lock_guard guard(lock_);
    health_ = health;
}

bool disk::write_cache_enabled() const
{
    std::lock_guard guard(lock_);
    return write_cache_;
}

std::string disk::carrier_note() const
{
    return image_.note(CARRIER_NOTE);
}

void disk::set_carrier_note(const std::string &text)
{
    image_.jot_down(CARRIER_NOTE, text);
}

// ---- Unreadable blocks.

std::optional<u64> disk::first_damaged(u64 block, u64 count) const
{
    auto range = damaged_.upper_bound(block);
    if (range != damaged_.begin() && std::prev(range)->second > block)
        return block;
    if (range != damaged_.end() && range->first < block + count)
        return range->first;
    return std::nullopt;
}

disk::block_ranges disk::with_damage(u64 block, u64 count, bool damaged) const
{
    const u64 end = block + count;
    block_ranges ranges;
    for (const auto &[first, after] : damaged_) {
        if (first < block)
            ranges[first] = std::min(after, block);
        if (after > end)
            ranges[std::max(first, end)] = after;
    }
    if (damaged && count) {
        const auto before = ranges.lower_bound(block);
        const bool continues = before != ranges.begin() && std::prev(before)->second == block;
        ranges[continues ? std::prev(before)->first : block] = end;
    }
    return ranges;
}

// The controller marks blocks whose data is lost, and they must not read as old data at the next start. The image has
// room for only so many ranges, like a disk's own list of defects.
bool disk::note_damage(const block_ranges &ranges)
{
    std::string text;
    for (const auto &[first, after] : ranges)
        text += std::to_string(first) + " " + std::to_string(after) + " ";
    return image_.set_note(DAMAGE_NOTE, text);
}

// The mark of a damaged block goes at once, so the data that replaces it must not be lost later.
bool disk::heal(u64 block, u64 count)
{
    forget_overwritten();
    storage_failed_ |= !is_simulated() && !image_.sync();
    block_ranges ranges = with_damage(block, count, false);
    if (storage_failed_ || (!note_damage(ranges) && !image_.note(DAMAGE_NOTE).empty()))
        return false;
    damaged_ = std::move(ranges);
    return true;
}

// ---- The write cache. Writes go straight to the image; what is kept is how to take them back.

void disk::remember_overwritten(u64 block, u32 count)
{
    unflushed_.push_back({block, peek(block, count)});
    unflushed_bytes_ += count * SECTOR_BYTES;
    for (; unflushed_bytes_ > WRITE_CACHE_BYTES; unflushed_.pop_front())
        unflushed_bytes_ -= unflushed_.front().data.size();
}

void disk::forget_overwritten()
{
    unflushed_.clear();
    unflushed_bytes_ = 0;
}

bool disk::sync()
{
    // After a failed sync the system may have dropped the data and report success next time, so the failure stays.
    const bool synced = is_simulated() || image_.sync();
    std::lock_guard guard(lock_);
    storage_failed_ |= !synced;
    forget_overwritten();
    return !storage_failed_;
}

void disk::reset()
{
    sata_device::reset();
    if (traits_.settings_outlast_reset)
        return;
    std::lock_guard guard(lock_);
    write_cache_ = traits_.write_cache_at_power_on;
}

// With the block goes all else that lies in the same physical sector.
void disk::spoil_sector(u64 block)
{
    const u64 unit = u64{1} << traits_.physical_sector_exponent;
    if (block < blocks())
        damage(block / unit * unit, unit);
}

void disk::lose_power()
{
    reset();
    std::lock_guard guard(lock_);
    write_cache_ = traits_.write_cache_at_power_on;
    download_.discard();

    // From the newest write back, each sector either made it, which settles it, or falls back one version.
    std::set<u64> settled;
    for (; !unflushed_.empty(); unflushed_.pop_back()) {
        overwritten &old = unflushed_.back();
        const u64 percent_written = 50 * random_below(3);
        for (u64 i = 0; i * SECTOR_BYTES < old.data.size(); i++) {
            const iovec memory{&old.data[i * SECTOR_BYTES], SECTOR_BYTES};
            if (random_below(100) < percent_written)
                settled.insert(old.block + i);
            else if (!settled.contains(old.block + i))
                image_.write(old.block + i, {&memory, 1});
        }
    }
    unflushed_bytes_ = 0;
}

// ---- Commands.

ata_result disk::execute(const ata_command &command, dma_list memory, u32 only_blocks)
{
    std::lock_guard guard(lock_);
    if (command.is_queued() && !traits_.queues_commands)
        return ABORTED;

    switch (command.opcode) {
    case ata::READ_FPDMA_QUEUED:
    case ata::READ_DMA_EXT:
        return read(command, memory);
    case ata::WRITE_FPDMA_QUEUED:
    case ata::WRITE_DMA_EXT:
        return write(command, memory, only_blocks);
    case ata::READ_VERIFY_EXT:
        return verify(command);
    case ata::WRITE_UNCORRECTABLE_EXT:
        return write_uncorrectable(command);
    case ata::FLUSH_CACHE_EXT:
        return {.needs_sync = true};
    case ata::CHECK_POWER_MODE:
        return {.count = POWER_MODE_ACTIVE};
    case ata::IDENTIFY_DEVICE:
        return send_by_pio(memory, identify());
    case ata::SET_FEATURES:
        return set_features(command);
    case ata::SMART:
        return smart(command, memory);
    case ata::READ_LOG_EXT:
    case ata::READ_LOG_DMA_EXT:
        return read_log(command, memory);
    case ata::DOWNLOAD_MICROCODE:
    case ata::DOWNLOAD_MICROCODE_DMA:
        return download_microcode(command, memory);
    default:
        return ABORTED;
    }
}

bool disk::answers_at_once(const ata_command &command) const
{
    std::lock_guard guard(lock_);
    return (command.is_read() || command.is_write()) && command.blocks() <= SHORT_TRANSFER_BLOCKS && !has_hook();
}

// Whether `read` or `write` would have the image move the order's memory as it is, and do nothing else.
bool disk::is_plain_transfer(const ata_order &order) const
{
    const ata_command &command = order.command;
    return (command.is_read() || (command.is_write() && !traits_.volatile_write_cache)) &&
           (traits_.queues_commands || !command.is_queued()) && in_range(command) &&
           bytes_in(order.memory) == command.blocks() * SECTOR_BYTES && !first_damaged(command.lba, command.blocks());
}

void disk::execute_together(std::span<ata_order> orders)
{
    std::lock_guard guard(lock_);
    transfers_.clear();
    for (size_t i = 0; i < orders.size(); i++)
        if (const ata_order &it = orders[i]; is_plain_transfer(it))
            transfers_.push_back({i, it.command.is_write(), it.command.lba * SECTOR_BYTES, it.memory});
    image_.transfer_together(transfers_);

    for (const joint_transfer &it : transfers_)
        if (it.done)
            orders[it.index].result = {.transferred = bytes_in(it.memory),
                                       .needs_sync = goes_past_cache(orders[it.index].command)};
}

bool disk::goes_past_cache(const ata_command &command) const
{
    return command.is_write() && (!write_cache_ || (command.is_queued() && command.device & FORCE_UNIT_ACCESS));
}

bool disk::in_range(const ata_command &command) const
{
    return command.lba + command.blocks() <= blocks();
}

ata_result disk::verify(const ata_command &command) const
{
    if (!in_range(command))
        return ata_result::failure(ata::IDNF, std::max(command.lba, blocks()));
    const std::optional<u64> bad = first_damaged(command.lba, command.blocks());
    if (!bad)
        return {};
    return ata_result::failure(ata::UNC, traits_.blames_right_block ? *bad : command.lba + command.blocks());
}

ata_result disk::read(const ata_command &command, dma_list memory)
{
    // A read that fails delivers no block: no standard promises those before the bad one.
    ata_result result = verify(command);
    if (result.failed())
        return result;

    const size_t room = bytes_in(memory);
    const size_t bytes = command.blocks() * SECTOR_BYTES;
    if (!(room <= bytes ? image_.read(command.lba, memory) : image_.read(command.lba, cut_to(memory, bytes))))
        return ata_result::failure(ata::UNC, command.lba);
    return {.transferred = std::min(room, bytes), .overflow = room < bytes};
}

ata_result disk::write(const ata_command &command, dma_list memory, u32 only_blocks)
{
    if (!in_range(command))
        return ata_result::failure(ata::IDNF, std::max(command.lba, blocks()));
    const size_t room = bytes_in(memory);
    if (room < command.blocks() * SECTOR_BYTES)
        return {.overflow = true};

    const u32 count = std::min(command.blocks(), only_blocks);
    const size_t bytes = count * SECTOR_BYTES;
    const bool cached = !goes_past_cache(command);
    if (cached && traits_.volatile_write_cache)
        remember_overwritten(command.lba, count);
    if (!(room == bytes ? image_.write(command.lba, memory) : image_.write(command.lba, cut_to(memory, bytes))))
        return DEVICE_FAULT;

    if (count && first_damaged(command.lba, count) && !heal(command.lba, count))
        return DEVICE_FAULT;
    return {.transferred = bytes, .needs_sync = !cached};
}

ata_result disk::write_uncorrectable(const ata_command &command)
{
    const u8 kind = command.features;
    if (kind != PSEUDO_UNCORRECTABLE && kind != FLAGGED_UNCORRECTABLE)
        return ABORTED;
    if (!in_range(command))
        return ata_result::failure(ata::IDNF, command.lba);

    // The pseudo kind spoils whole physical sectors.
    const u64 unit = kind == PSEUDO_UNCORRECTABLE ? u64{1} << traits_.physical_sector_exponent : 1;
    const u64 first = command.lba / unit * unit;
    block_ranges ranges = with_damage(first, round_up(command.lba + command.blocks(), unit) - first, true);
    if (!note_damage(ranges))
        return ABORTED;
    damaged_ = std::move(ranges);
    return {};
}

ata_result disk::set_features(const ata_command &command)
{
    const u8 feature = command.features;
    if (feature != ENABLE_WRITE_CACHE && feature != DISABLE_WRITE_CACHE)
        return ABORTED;
    write_cache_ = feature == ENABLE_WRITE_CACHE;
    return {.needs_sync = !write_cache_};
}

ata_result disk::smart(const ata_command &command, dma_list memory) const
{
    if (!traits_.has_smart || u16(command.lba >> 8) != SMART_HEALTHY)
        return ABORTED;

    switch (const u8 feature = command.features) {
    case SMART_STATUS:
        return {.lba = u64{failure_predicted_ ? SMART_FAILING : SMART_HEALTHY} << 8};
    case SMART_DATA:
    case SMART_THRESHOLDS:
        return send_by_pio(memory,
                           health_.smart_attributes(feature == SMART_THRESHOLDS, traits_.rotation_rate == SOLID_STATE));
    case SMART_LOG:
        if (u8(command.lba) != LOG_SCT_STATUS || command.count != 1)
            return ABORTED;
        return send_by_pio(memory, health_.sct_status());
    default:
        return ABORTED;
    }
}

// The port answers for the queued-command error log, since it keeps the queue.
ata_result disk::read_log(const ata_command &command, dma_list memory) const
{
    const u8 address = command.lba;
    const u8 page = command.lba >> 8;
    const bool solid_state = traits_.rotation_rate == SOLID_STATE;
    if (command.count != 1 || !reads_logs_with(command.opcode))
        return ABORTED;

    sector data{};
    if (address == LOG_DIRECTORY && page == 0) {
        data[0] = 1;
        data[2 * LOG_STATISTICS] = STATISTICS_PAGES;
        data[2 * ata::NCQ_ERROR_LOG] = traits_.queues_commands;
        data[2 * LOG_WORKLOAD] = solid_state;
    } else if (address == LOG_STATISTICS && (page == STATISTICS_LIST || page == STATISTICS_TRANSPORT)) {
        data = statistics(page);
    } else if (address == LOG_WORKLOAD && page == 0 && solid_state) {
        data = health_.workload_log();
    } else {
        return ABORTED;
    }
    return command.opcode == ata::READ_LOG_EXT ? send_by_pio(memory, data) : send_data(memory, data);
}

ata_result disk::download_microcode(const ata_command &command, dma_list memory)
{
    using enum microcode_download::state;
    constexpr u16 EXPECTS_MORE = 1, WAITS_FOR_ACTIVATION = 3;
    const u8 mode = command.features;
    const size_t bytes = (u8(command.count) | u8(command.lba) << 8) * SECTOR_BYTES;

    if (mode == ACTIVATE)
        return download_.now() == whole ? activate_microcode() : ABORTED;
    if (mode != SEGMENTS_NOW && mode != WHOLE_NOW && mode != SEGMENTS_DEFERRED)
        return ABORTED;
    if (bytes_in(memory) < bytes)
        return {.overflow = true};

    std::vector<u8> piece;
    for (const iovec &part : cut_to(memory, bytes))
        piece.insert(piece.end(), static_cast<u8 *>(part.iov_base), static_cast<u8 *>(part.iov_base) + part.iov_len);
    const auto state = download_.take(mode == WHOLE_NOW ? 0 : u16(command.lba >> 8) * SECTOR_BYTES, piece);
    if (state == refused || (state == incomplete && mode == WHOLE_NOW))
        return ABORTED;

    ata_result result = state == whole && mode != SEGMENTS_DEFERRED
                            ? activate_microcode()
                            : ata_result{.count = state == whole ? WAITS_FOR_ACTIVATION : EXPECTS_MORE};
    result.transferred = bytes;
    return result;
}

ata_result disk::activate_microcode()
{
    constexpr u16 APPLIED = 2;
    traits_.firmware_revision = download_.revision();
    write_cache_ = traits_.write_cache_at_power_on;
    image_.set_note(REVISION_NOTE, traits_.firmware_revision);
    download_.discard();
    return {.count = APPLIED};
}

sector disk::identify() const
{
    constexpr u16 VALID = 1 << 14;
    constexpr u16 SMART = 1 << 0, WRITE_CACHE = 1 << 5;                              // words 82 and 85
    constexpr u16 MICROCODE = 1 << 0, LBA48 = 1 << 10, FLUSH_CACHE = 3 << 12;        // words 83 and 86
    constexpr u16 LOGGING = 1 << 5, WWN = 1 << 8;                                    // words 84 and 87
    constexpr u16 UNCORRECTABLE = 1 << 2, READ_LOG_DMA = 1 << 3, SEGMENTS = 1 << 4;  // words 119 and 120
    constexpr u16 ALL_LINK_RATES = 7 << 1, NCQ = 1 << 8, LOG_DMA_IS_LOG = 1 << 15;   // word 76
    constexpr u16 SETTINGS_OUTLAST_RESET = 1 << 6;                                   // words 78 and 79
    constexpr u16 MANY_PER_PHYSICAL = 1 << 13;                                       // word 106

    identify_data data;
    data.word[0] = 0x0040;
    data.set_text(10, 10, serial_number());
    data.set_text(23, 4, traits_.firmware_revision);
    data.set_text(27, 20, traits_.model);
    data.word[49] = 3 << 8;  // DMA and LBA
    data.set_number(60, 2, std::min<u64>(blocks(), 0x0FFFFFFF));
    data.word[75] = traits_.queues_commands ? traits_.queue_depth - 1 : 0;
    data.word[76] = ALL_LINK_RATES | traits_.queues_commands * NCQ | traits_.has_read_log_dma * LOG_DMA_IS_LOG;
    data.word[78] = data.word[79] = traits_.settings_outlast_reset * SETTINGS_OUTLAST_RESET;
    data.word[80] = 0x03F0;  // up to ACS-2
    data.word[82] = traits_.has_smart * SMART | WRITE_CACHE;
    data.word[83] = VALID | MICROCODE | LBA48 | FLUSH_CACHE;
    data.word[84] = data.word[87] = VALID | LOGGING | WWN;
    data.word[85] = traits_.has_smart * SMART | write_cache_ * WRITE_CACHE;
    data.word[86] = 1 << 15 | MICROCODE | LBA48 | FLUSH_CACHE;
    data.set_number(100, 4, blocks());
    data.word[106] =
        VALID | (traits_.physical_sector_exponent ? MANY_PER_PHYSICAL : 0) | traits_.physical_sector_exponent;
    for (unsigned i = 0; i < 4; i++)
        data.word[108 + i] = world_wide_name(serial_number()) >> 16 * (3 - i);
    data.word[119] = data.word[120] = VALID | UNCORRECTABLE | SEGMENTS | traits_.has_read_log_dma * READ_LOG_DMA;
    data.word[168] = 3;  // 2.5 inches
    data.word[206] = 1;  // SCT
    data.word[217] = traits_.rotation_rate;
    return data.sealed();
}

}  // namespace tarvo::machine
