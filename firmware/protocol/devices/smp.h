// The Serial Management Protocol, in which expanders are spoken to.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

constexpr u8 SMP_FRAME_REQUEST = 0x40;
constexpr u8 SMP_FRAME_RESPONSE = 0x41;

enum smp_function : u8 {
    SMP_REPORT_GENERAL = 0x00,
    SMP_REPORT_MANUFACTURER = 0x01,
    SMP_DISCOVER = 0x10,
    SMP_REPORT_PHY_ERROR_LOG = 0x11,
    SMP_PHY_CONTROL = 0x91,
};

enum smp_result : u8 {
    SMP_ACCEPTED = 0x00,
    SMP_UNKNOWN_FUNCTION = 0x01,
    SMP_NO_SUCH_PHY = 0x10,
    SMP_PHY_VACANT = 0x16
};

constexpr u8 SMP_PHY_LINK_RESET = 1;

// An SMP function sends only as many of these bytes as it uses. The two lengths stay 0 for an expander of the first
// generation.
struct smp_request {
    u8 frame_type = SMP_FRAME_REQUEST;
    u8 function = 0;
    u8 response_dwords = 0;
    u8 request_dwords = 0;
    u8 reserved[4] = {};
    u8 ignore_zone_group = 0;
    u8 phy = 0;
    u8 phy_operation = 0;
    u8 rest[29] = {};
};
static_assert(sizeof(smp_request) == 40);

struct smp_response_header {
    u8 frame_type;
    u8 function;
    u8 result;
    u8 dwords;  // that follow; 0 from an expander of the first kind
};

constexpr u8 SMP_GENERAL_LONG_RESPONSE = 0x80;
constexpr u8 SMP_GENERAL_TABLE_TO_TABLE = 0x80;
constexpr u8 SMP_GENERAL_ZONING_ENABLED = 0x01;

struct smp_general {
    smp_response_header header;
    u8 reserved_4[4];
    u8 response_flags;
    u8 phy_count;
    u8 routing_flags;
    u8 reserved_11;
    be64 enclosure_id;
    u8 reserved_20[16];
    u8 zoning_flags;
    u8 reserved_37[35];
};
static_assert(sizeof(smp_general) == 72);

constexpr u8 SMP_MANUFACTURER_SAS_1_1_FORMAT = 0x01;

struct smp_manufacturer {
    smp_response_header header;
    u8 reserved_4[4];
    u8 format;
    u8 reserved_9[3];
    char vendor[8];
    char product[16];
    char revision[4];
    char component_vendor[8];
    be16 component_id;
    u8 component_revision;
    u8 reserved_51[9];
};
static_assert(sizeof(smp_manufacturer) == 60);

struct smp_discover {
    smp_response_header header;
    u8 reserved_4[41];
    u8 connector_type;
    u8 connector_element_index;
    u8 reserved_47[3];
    u8 vendor_specific[2];  // a switch's name for the connector; from some chips, in the first, a held spin-up
    u8 reserved_52[56];
    u8 slot_number;
    u8 slot_group;
    u8 reserved_110[6];
};
static_assert(sizeof(smp_discover) == 116 && offsetof(smp_discover, slot_number) == 108);

struct smp_phy_error_log {
    smp_response_header header;
    u8 reserved_4[8];
    be32 invalid_dwords;
    be32 disparity_errors;
    be32 losses_of_sync;
    be32 reset_problems;
};
static_assert(sizeof(smp_phy_error_log) == 28);

// Room for a request and any of these responses.
constexpr unsigned SMP_BUFFER_SECTORS = 3;

}  // namespace tarvo
