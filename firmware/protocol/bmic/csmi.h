// The requests of the Common Storage Management Interface that CSMI_PASS_THRU carries, as far as they are answered.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

// The command's parameter is one of these, or the full control code.
enum csmi_request : u32 {
    CSMI_GET_PHY_INFO = 20,
    CSMI_SET_PHY_INFO = 21,
    CSMI_GET_LINK_ERRORS = 22,
    CSMI_SMP_PASS_THROUGH = 23,
    CSMI_SSP_PASS_THROUGH = 24,
    CSMI_STP_PASS_THROUGH = 25,
    CSMI_GET_SATA_SIGNATURE = 26,
};

constexpr u32 csmi_full_code(csmi_request request)
{
    return request == CSMI_GET_SATA_SIGNATURE ? 0xCC770020 : 0xCC770000 + request;
}

// An unknown code comes back as it is.
constexpr u64 csmi_short_code(u64 code)
{
    for (u32 request = CSMI_GET_PHY_INFO; request <= CSMI_GET_SATA_SIGNATURE; request++)
        if (code == csmi_full_code(csmi_request(request)))
            return request;
    return code;
}

enum csmi_result : u32 {
    CSMI_SUCCESS = 0,
    CSMI_BAD_CONTROL_CODE = 2,
    CSMI_NO_SUCH_PHY = 2002,
    CSMI_NO_SATA_DEVICE = 2009,
    CSMI_NO_SATA_SIGNATURE = 2010,
};

// Opens every request, and comes back with the answer.
struct csmi_ioctl_header {
    le32 header_length;
    char signature[8];
    le32 timeout;
    le32 control_code;
    le32 return_code;
    le32 length;
};
static_assert(sizeof(csmi_ioctl_header) == 28 && offsetof(csmi_ioctl_header, return_code) == 20);

enum : u8 { CSMI_END_DEVICE = 0x10, CSMI_EDGE_EXPANDER = 0x20 };
enum : u8 { CSMI_PROTOCOL_SATA = 0x01, CSMI_PROTOCOL_SMP = 0x02, CSMI_PROTOCOL_STP = 0x04, CSMI_PROTOCOL_SSP = 0x08 };

// One end of a link.
struct csmi_identify {
    u8 device_type;
    u8 reserved_1;
    u8 initiator_protocols;
    u8 target_protocols;
    u8 reserved_4[8];
    be64 sas_address;
    u8 phy;
    u8 reserved_21[7];
};

constexpr u8 CSMI_DISCOVER_COMPLETE = 3;

struct csmi_phy {
    csmi_identify own;
    u8 port;  // the phys of a wide link share it
    u8 negotiated_link_rate;
    u8 min_link_rate;  // programmed in the upper half, the hardware's in the lower
    u8 max_link_rate;
    u8 change_count;
    u8 auto_discover;
    u8 reserved[2];
    csmi_identify attached;
};
static_assert(sizeof(csmi_phy) == 64);

constexpr u8 CSMI_MAX_PHYS = 32;

struct csmi_phy_info {
    csmi_ioctl_header header;
    u8 phy_count;
    u8 reserved[3];
    csmi_phy phy[CSMI_MAX_PHYS];
};
static_assert(sizeof(csmi_phy_info) == 2080);

struct csmi_sata_signature {
    csmi_ioctl_header header;
    u8 phy;
    u8 reserved[3];
    u8 fis[20];
};
static_assert(sizeof(csmi_sata_signature) == 52);

}  // namespace tarvo
