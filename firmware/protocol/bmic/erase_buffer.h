// The data of ERASE and SENSE_ERASE, and the word that tells of one erase. The configuration record has it too.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/wire.h"

namespace tarvo {

enum class erase_state : u8 { none, queued, running, complete, failed, aborted };

// What a word of the host asks for.
enum class erase_action : u8 { none, start, stop_or_clear };

enum class sanitize_method : u8 { crypto_erase, block_erase, overwrite, unknown };

// Every pass of the firmware's own erase writes zeros. From ERASE_PATTERN_SANITIZE on, the drive does the work.
enum : u8 { ERASE_PATTERN_TWO_PASSES = 2, ERASE_PATTERN_THREE_PASSES = 3, ERASE_PATTERN_SANITIZE = 4 };

// These stand in the place of the percentage once an erase has ended.
enum erase_code : u8 {
    ERASE_DONE = 100,
    ERASE_ABORTED_BY_HOST = 101,
    ERASE_DRIVE_FAILED = 102,
    ERASE_CLEARED = 103,
    ERASE_CONFIGURATION_CHANGED = 104,
    ERASE_WRITE_ERROR = 105,
};

struct erase_word {
    u16 bits = 0;

    static constexpr u16 FAIL_DRIVE_AFTERWARDS = 0x8000;  // otherwise it is left offline

    // clang-format off
    constexpr erase_state state() const      { return static_cast<erase_state>(bits & 7); }
    constexpr erase_action action() const    { return static_cast<erase_action>(bits & 3); }
    constexpr unsigned pass() const          { return bits >> 3 & 3; }  // from 0
    constexpr sanitize_method method() const { return static_cast<sanitize_method>(pass()); }
    constexpr unsigned pattern() const       { return bits >> 5 & 7; }
    constexpr unsigned percent() const       { return bits >> 8 & 0x7F; }  // of the pass

    constexpr erase_word with(erase_state to) const      { return with_field(0, 7, static_cast<unsigned>(to)); }
    constexpr erase_word with(sanitize_method to) const  { return with_pass(static_cast<unsigned>(to)); }
    constexpr erase_word with_pass(unsigned to) const    { return with_field(3, 3, to); }
    constexpr erase_word with_pattern(unsigned to) const { return with_field(5, 7, to); }
    constexpr erase_word with_percent(unsigned to) const { return with_field(8, 0x7F, to); }
    // clang-format on

    constexpr erase_word ended(erase_state how, erase_code code) const { return with(how).with_percent(code); }

    constexpr bool is_under_way() const { return state() == erase_state::queued || state() == erase_state::running; }
    constexpr bool is_sanitize() const { return pattern() >= ERASE_PATTERN_SANITIZE; }
    constexpr bool fails_drive() const { return bits & FAIL_DRIVE_AFTERWARDS; }
    constexpr unsigned passes() const
    {
        return pattern() == ERASE_PATTERN_TWO_PASSES || pattern() == ERASE_PATTERN_THREE_PASSES ? pattern() : 1;
    }

    constexpr erase_word with_field(unsigned shift, unsigned mask, unsigned value) const
    {
        return {static_cast<u16>((bits & ~(mask << shift)) | (value & mask) << shift)};
    }
};

// The word as the host is shown it: with the percentage of all its passes together.
constexpr erase_word erase_adjust_percent_complete(erase_word word)
{
    if (word.state() != erase_state::running || word.is_sanitize() || word.percent() > ERASE_DONE)
        return word;
    return word.with_percent((word.percent() + word.pass() * 100) / word.passes());
}

struct erase_header {
    le32 drives_offset;
    le32 units_offset;
    le16 drive_count;
    le16 unit_count;
    le32 length;
    le32 header_length;
    u8 reserved[8];
};
static_assert(sizeof(erase_header) == 28);

// The reply. A request may have its words anywhere behind the header.
struct erase_buffer {
    erase_header header = {sizeof(erase_header),
                           sizeof(erase_header) + sizeof(drives),
                           MAX_DRIVES,
                           MAX_UNITS,
                           sizeof(erase_header) + sizeof(drives) + sizeof(units),
                           sizeof(erase_header)};
    le16 drives[MAX_DRIVES] = {};
    le16 units[MAX_UNITS] = {};
};
static_assert(sizeof(erase_buffer) == 220);

}  // namespace tarvo
