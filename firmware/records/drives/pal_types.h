// The words of the port abstraction layer (PAL): handles, device indexes, paths, phys and results.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

struct pal_dev_base_info;
struct pal_phy_req;

// A port driver's name for a device. It is unique only within its root.
using pal_handle = u64;
constexpr pal_handle PAL_NO_HANDLE = 0xFFFFFFFF;
constexpr pal_handle PAL_CONTROLLER_HANDLE = 0xFFFFFFFE;
constexpr pal_handle PAL_UNKNOWN_DEVICE_HANDLE = 0xFFFFFFFD;  // a link is up, but no device is known behind it

// Results of the PAL's operations.
enum [[nodiscard]] pal_status : u32;
enum pal_status : u32 {
    PAL_SUCCESS = 0,
    PAL_FAILURE = 1,
    PAL_BUSY = 2,
    PAL_NO_SUCH_DEVICE = 4,
    NOT_THE_CURRENT_TASK = 8,
    PAL_INVALID = 0x80000000,  // also: the port driver has no such operation
};

// The index of a device in the table is its drive number everywhere. Drives count up from 0; expanders and enclosure
// processors count down from PAL_TOP_MGMT_INDEX.
constexpr u32 PAL_TOP_MGMT_INDEX = 26;
constexpr u32 PAL_SGPIO_INDEX = 28;
constexpr u32 PAL_MAX_DEVICES = 29;  // devices lie below this index
constexpr u32 PAL_NO_DEVICE = 29;
constexpr u32 PAL_CONTROLLER_INDEX = 31;

// What phy maps and ParentDevIndex hold in place of an index.
constexpr u16 PAL_ATTACHED_CONTROLLER = 0xFFFE;
constexpr u16 PAL_ATTACHED_NOTHING = 0xFFFF;

constexpr u8 PAL_MAX_PATHS = 4;
constexpr u8 PAL_ACTIVE_PATH = 4;  // as an argument of an operation on a device
constexpr u8 PAL_ALL_PATHS = 4;    // as an argument of an operation on the table
constexpr u8 PAL_NO_PATH = 4;      // as the result of a look-up

constexpr unsigned PAL_MAX_CTLR_PHYS = 24;  // of one root
constexpr unsigned PAL_MAX_EXPANDER_PHYS = 128;
constexpr unsigned PAL_MAX_DEVICE_PHYS_PER_PATH = 4;
constexpr unsigned PAL_WWN_BYTES = 8;

// SAS negotiated link rates. Every code below LINK_RATE_1_5G means that there is no link.
enum : u8 {
    LINK_RATE_UNKNOWN = 0,
    LINK_RATE_DISABLED = 1,
    LINK_RATE_1_5G = 8,
    LINK_RATE_3G = 9,
    LINK_RATE_6G = 10,
    LINK_RATE_12G = 11,
};

constexpr bool link_is_up(u8 rate)
{
    return rate >= LINK_RATE_1_5G;
}

// One bit for each phy that an expander can have.
struct pal_phy_map {
    u32 word[PAL_MAX_EXPANDER_PHYS / 32];

    u32 &operator[](unsigned i) { return word[i]; }
    u32 operator[](unsigned i) const { return word[i]; }
    bool operator==(const pal_phy_map &) const = default;

    bool has(unsigned phy) const { return word[phy / 32] >> phy % 32 & 1; }
    void set(unsigned phy) { word[phy / 32] |= 1u << phy % 32; }
    void clear(unsigned phy) { word[phy / 32] &= ~(1u << phy % 32); }
};

// What a port driver reports about one phy, of the controller (the first two fields) or of an expander.
struct pal_phy_status {
    u8 phy;
    u8 link_rate;
    u8 function_result;  // PHY_RESULT_*
    u8 route_attribute;
    u8 connector_name[2];
    u8 connector_type;
    u8 connector_element_index;
    u8 connector_physical_link;
};
enum : u8 { PHY_RESULT_ACCEPTED = 0, PHY_RESULT_VACANT = 0x16 };

}  // namespace tarvo
