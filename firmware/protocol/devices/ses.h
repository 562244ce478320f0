// SCSI Enclosure Services: the diagnostic pages by which a shelf tells of its parts, and is told what to show.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/protocol/devices/scsi_pages.h"

namespace tarvo {

enum ses_page_code : u8 {
    SES_PAGE_SUPPORTED = 0x00,
    SES_PAGE_CONFIGURATION = 0x01,
    SES_PAGE_STATUS = 0x02,  // the control page, when it is sent
    SES_PAGE_DESCRIPTORS = 0x07,
    SES_PAGE_ADDITIONAL_STATUS = 0x0A,
    SES_PAGE_HOST_MODE = 0x10,  // the maker's own
};

// In byte 1 of SEND DIAGNOSTIC.
constexpr u8 DIAGNOSTIC_PAGE_FORMAT = 0x10;

// Pages 1, 2, 7 and 0x0A begin like this. The generation changes whenever the configuration does.
struct ses_page_head {
    page_header header;  // in page 1, `second` counts the subenclosures after the first
    be32 generation;
};

struct ses_host_mode_page {
    page_header header;
    char signature[10];
    u8 mode;
    u8 reserved;
};
static_assert(sizeof(ses_host_mode_page) == 16);

// ---- Page 1: a descriptor for each subenclosure, and then the headers of all their types.

struct ses_enclosure_descriptor {
    u8 processes;
    u8 subenclosure;
    u8 type_count;
    u8 length;  // of what follows

    u8 process_number() const { return processes >> 4 & 7; }  // from 1; 0 when it doesn't say
    u8 process_count() const { return processes & 7; }
};

enum ses_element_type : u8 {
    SES_POWER_SUPPLY = 0x02,
    SES_COOLING = 0x03,
    SES_TEMPERATURE_SENSOR = 0x04,
    SES_CONTROLLER_ELECTRONICS = 0x07,
    SES_DISPLAY = 0x0C,
    SES_ENCLOSURE = 0x0E,
    SES_ARRAY_SLOT = 0x17,
    SES_SAS_CONNECTOR = 0x19,

    // The maker's own.
    SES_SEVEN_SEGMENT_DISPLAY = 0x80,
    SES_FURTHER_PROCESSORS = 0x87,
    SES_DRIVE_TEMPERATURE = 0x89,
};

struct ses_type_header {
    ses_element_type type;
    u8 count;
    u8 subenclosure;
    u8 text_length;
};

// ---- Page 2: for each type an overall element, and then one for each part.

enum ses_status : u8 {
    SES_UNSUPPORTED = 0,
    SES_OK = 1,
    SES_CRITICAL = 2,
    SES_NONCRITICAL = 3,
    SES_NOT_INSTALLED = 5,
    SES_UNKNOWN = 6,
    SES_NO_ACCESS = 8,
};

// An element's four bytes are read as one big-endian word.
using ses_bits = flag_set<struct ses_bits_tag, u32>;
constexpr ses_bits SES_SELECT{0x80000000};  // a control element without it is ignored

constexpr ses_bits SLOT_PRDFAIL{0x40000000};
constexpr ses_bits SLOT_RQST_OK{0x00800000};
constexpr ses_bits SLOT_RQST_REBUILD{0x00020000};
constexpr ses_bits SLOT_RQST_ACTIVE{0x00008000};
constexpr ses_bits SLOT_DO_NOT_REMOVE{0x00004000};
constexpr ses_bits SLOT_RQST_IDENT{0x00000200};
constexpr ses_bits SLOT_RQST_FAULT{0x00000020};

constexpr ses_bits SENSOR_TOO_HOT{0x00000008};
constexpr ses_bits SENSOR_WARNS{0x00000004};

constexpr ses_bits SEGMENTS_SHOW_CONNECTOR{0x00800000};
constexpr ses_bits SEGMENTS_ON{0x00010000};

constexpr ses_bits DRIVE_TEMPERATURE_UNKNOWN{0x40000000};

struct ses_element {
    u8 byte[4];

    ses_status status() const { return static_cast<ses_status>(byte[0] & 0x0F); }
    ses_bits bits() const { return {load_be32(byte)}; }
    void set(ses_bits to) { store_be32(byte, to.bits); }
};

// ---- Page 7 has a descriptor for each element of page 2.

struct ses_descriptor_head {
    u8 reserved[2];
    be16 length;  // of the text that follows
};

// ---- Page 0x0A: among others, which slot has which bay.

struct ses_slot_descriptor {
    u8 protocol;
    u8 length;  // of what follows
    u8 index_flags;
    u8 element_index;
    u8 phy_count;
    u8 descriptor_type;
    u8 reserved;
    u8 bay;

    // Valid, with an element index, of SAS, and of a slot.
    bool describes_slot() const { return (protocol & 0x9F) == 0x16 && descriptor_type >> 6 == 0; }
    bool counts_overall_elements() const { return index_flags & 1; }
};
static_assert(sizeof(ses_slot_descriptor) == 8);

}  // namespace tarvo
