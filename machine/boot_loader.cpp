/*
 * Decides whether the boot loader or the application runs, and keeps the application's bytes. The
 * loader runs between two points in time, which the key, the closing record and reset() move.
 * Record bytes gather until end_record() checks them, stores them and leaves an answer to be read.
 */
#include "machine/boot_loader.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "firmware/protocol/devices/backplane.h"

namespace tarvo::machine {
namespace {

constexpr u64 START_NS = 900 * NS_PER_MS;

constexpr u8 RECORD_REFUSED = 0x55;
constexpr u8 ORDER = 0xFC;  // a record of this one byte
constexpr u8 DATA = 0x00;
constexpr size_t HEAD_BYTES = 4;
constexpr u8 ERASED = 0xFF;

}  // namespace

boot_loader::boot_loader(u8 version, u8 closing_type, u64 application_start_ns)
    : closing_type_(closing_type), application_start_ns_(application_start_ns), application_{version}
{}

void boot_loader::take_key_byte(u8 byte)
{
    key_bytes_taken++;
    // A byte that breaks a match is tried again as the key's first byte. The size test keeps the
    // index inside the key after a full match.
    if (key_bytes_matched_ == sizeof PIC_BOOTLOADER_KEY || byte != PIC_BOOTLOADER_KEY[key_bytes_matched_])
        key_bytes_matched_ = 0;
    if (byte == PIC_BOOTLOADER_KEY[key_bytes_matched_] && ++key_bytes_matched_ == sizeof PIC_BOOTLOADER_KEY &&
        !is_running()) {
        runs_from_ns_ = clock_ns() + START_NS;
        runs_until_ns_ = NO_DEADLINE;
    }
}

u8 boot_loader::key_answer() const
{
    return key_bytes_matched_ == sizeof PIC_BOOTLOADER_KEY ? PIC_KEY_ACCEPTED : 0;
}

bool boot_loader::store(const std::vector<u8> &record)
{
    // The order stands for the closing record where that has no type of its own in the standard.
    const bool is_order = record == std::vector{ORDER};
    // Four head bytes, the data and a checksum: a record with 16 data bytes has 21 in all.
    // end_record() sees to it that the record isn't empty.
    if (!is_order &&
        (record.size() != HEAD_BYTES + record[0] + 1 || std::accumulate(record.begin(), record.end(), 0) % 256 != 0))
        return false;

    const unsigned address = is_order ? 0 : record[1] << 8 | record[2];
    if (is_order ? closing_type_ == 0xFF : record[3] == closing_type_) {
        // A closing record without an update under way leaves whole_ as it was, so a loader that
        // was only started by the key goes back to the old application.
        whole_ |= std::exchange(receiving_, false) && !application_.empty();
        if (whole_)
            runs_until_ns_ = clock_ns() + application_start_ns_;
    } else if (!is_order && record[3] == DATA && address >= PIC_APPLICATION_ADDRESS) {
        if (address == PIC_APPLICATION_ADDRESS) {
            // This calls reset(), which clears receiving_ and lets the loader run without a
            // deadline, so receiving_ can only be set afterwards.
            erase_application();
            receiving_ = true;
        }
        if (!receiving_)
            return false;
        const size_t offset = address - PIC_APPLICATION_ADDRESS;
        // Gaps between records read as erased flash: with 16 bytes held, a 16-byte record at
        // offset 32 leaves 0xFF in 16 to 31.
        application_.resize(std::max(application_.size(), offset + record[0]), ERASED);
        std::copy_n(record.begin() + HEAD_BYTES, record[0], application_.begin() + offset);
    }
    return true;
}

bool boot_loader::end_record()
{
    if (record_.empty())
        return false;
    const bool garbled = refuses != 0 && refuses--;
    // store() comes last in the chain, so a record that is garbled or comes while the loader isn't
    // running changes nothing in the application.
    answer_ = is_running() && !garbled && store(record_) ? PIC_RECORD_ACCEPTED : RECORD_REFUSED;
    record_.clear();
    return true;
}

void boot_loader::reset()
{
    runs_from_ns_ = whole_ ? NO_DEADLINE : 0;
    runs_until_ns_ = NO_DEADLINE;
    receiving_ = false;
    key_bytes_matched_ = 0;
    answer_ = 0;
}

void boot_loader::erase_application()
{
    application_.clear();
    whole_ = false;
    reset();
}

}  // namespace tarvo::machine
