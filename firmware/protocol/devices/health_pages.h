// The logs in which a drive tells of its health.
#pragma once
#include "firmware/protocol/devices/scsi_pages.h"

namespace tarvo {

// The head of each parameter of a log page.
struct log_parameter {
    be16 code;
    u8 control;
    u8 length;  // of what follows
};

// ---- Informational exceptions. A drive may end the page after any field.

constexpr u8 ASCQ_TEMPERATURE_EXCEEDED = 0x01;  // with ASC_WARNING
constexpr u8 ASCQ_ENDURANCE_LIMIT_MET = 0x73;   // with ASC_FAILURE_PREDICTED

struct exceptions_page {
    page_header header;
    log_parameter parameter;
    u8 asc;
    u8 ascq;
    u8 temperature;
    u8 temperature_limit;
    u8 highest_temperature;
    u8 reserved[7];
    be32 power_on_minutes;
};
static_assert(sizeof(exceptions_page) == 24);

// ---- Background scan results: the status first, with code 0, then a parameter for each block that was found.

constexpr u16 LAST_SCAN_RESULT = 0x800;

struct scan_status_parameter {
    log_parameter head;
    be32 power_on_minutes;
};

struct scan_result_parameter {
    log_parameter head;
    be32 power_on_minutes;
    u8 status_and_key;
    u8 asc;
    u8 ascq;
    u8 vendor_specific[5];
    be64 block;

    // The drive waits for new data, or could not move the block, by itself or on request.
    bool needs_rewrite() const
    {
        const unsigned reassign_status = status_and_key >> 4;
        return reassign_status == 1 || reassign_status == 4 || reassign_status == 8;
    }
};
static_assert(sizeof(scan_result_parameter) == 24);

// ---- The wear of a solid-state drive: a log page, and in the same form a log of a SATA drive.

constexpr u32 WORKLOAD_PAGE_BYTES = 260;
constexpr u16 WORKLOAD_NO_ESTIMATE = 0xFFFF;

struct workload_page {
    page_header header;
    log_parameter parameter;
    u8 reserved_8[10];
    be16 power_on_hours;
    u8 reserved_20[6];
    be16 used;  // in hundredths of a percent
    be16 estimate;
};
static_assert(sizeof(workload_page) == 30);

// ---- SATA

enum : u8 { SMART_POWER_ON_HOURS = 9, SMART_WEAR = 0xAD };

// The values and the thresholds come in tables of the same shape.
struct smart_table {
    le16 revision;
    struct entry {
        u8 id;
        u8 threshold;
        u8 flags;
        u8 value;
        u8 worst;
        le16 raw;
        u8 raw_high[5];
    } entries[30];

    const entry *find(u8 id) const
    {
        for (const entry &each : entries)
            if (each.id == id)
                return &each;
        return nullptr;
    }
};
static_assert(sizeof(smart_table::entry) == 12);

// A negative temperature is none.
struct sct_status {
    u8 reserved_0[200];
    s8 temperature;
    u8 reserved_201[3];
    s8 highest_temperature;
};

}  // namespace tarvo
