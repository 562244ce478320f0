// What a SATA device is told and what it answers: commands, register FISes, IDENTIFY data and the NCQ error log.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

enum ata_command : u8 {
    ATA_READ_DMA_EXT = 0x25,
    ATA_READ_LOG_EXT = 0x2F,
    ATA_WRITE_DMA_EXT = 0x35,
    ATA_READ_VERIFY_SECTORS_EXT = 0x42,
    ATA_WRITE_UNCORRECTABLE_EXT = 0x45,
    ATA_READ_LOG_DMA_EXT = 0x47,
    ATA_READ_FPDMA_QUEUED = 0x60,
    ATA_WRITE_FPDMA_QUEUED = 0x61,
    ATA_RECEIVE_FPDMA_QUEUED = 0x65,  // the last of the queued commands
    ATA_DOWNLOAD_MICROCODE = 0x92,
    ATA_DOWNLOAD_MICROCODE_DMA = 0x93,
    ATA_PACKET = 0xA0,
    ATA_SMART = 0xB0,
    ATA_CHECK_POWER_MODE = 0xE5,
    ATA_FLUSH_CACHE_EXT = 0xEA,
    ATA_IDENTIFY_DEVICE = 0xEC,
    ATA_SET_FEATURES = 0xEF,
};

constexpr bool is_microcode_download(u8 command)
{
    return command == ATA_DOWNLOAD_MICROCODE || command == ATA_DOWNLOAD_MICROCODE_DMA;
}

// The status register.
enum : u8 { ATA_ERR = 0x01, ATA_DRQ = 0x08, ATA_DF = 0x20, ATA_BSY = 0x80 };

// The error register.
enum : u8 {
    ATA_ERROR_NM = 0x02,
    ATA_ERROR_ABRT = 0x04,
    ATA_ERROR_MCR = 0x08,
    ATA_ERROR_IDNF = 0x10,
    ATA_ERROR_MC = 0x20,
    ATA_ERROR_UNC = 0x40,
    ATA_ERROR_ICRC = 0x80,
};

constexpr u8 ATA_DEVICE_LBA = 0x40;
constexpr u64 ATA_MAX_LBA = (u64{1} << 48) - 1;
constexpr u32 ATA_MAX_COUNT = 0xFFFF;
constexpr unsigned ATA_SECTOR_BYTES = 512;

// The 48-bit address, as it lies around the device register in the FISes and in the NCQ error log.
struct ata_address {
    u8 low[3];
    u8 device;
    u8 high[3];

    u64 lba() const
    {
        u64 value = 0;
        for (unsigned i = 0; i < 3; i++)
            value |= u64{low[i]} << 8 * i | u64{high[i]} << 8 * (i + 3);
        return value;
    }

    void set_lba(u64 value)
    {
        for (unsigned i = 0; i < 3; i++) {
            low[i] = static_cast<u8>(value >> 8 * i);
            high[i] = static_cast<u8>(value >> 8 * (i + 3));
        }
    }

    // Bits 23:8, in which a device gives its signature and its SMART verdict, and takes a packet's byte count.
    u16 cylinder() const { return load_le16(&low[1]); }
    void set_cylinder(u16 value) { store_le16(&low[1], value); }
};

constexpr u16 ATAPI_SIGNATURE = 0xEB14;

constexpr u8 FIS_TYPE_REGISTER_H2D = 0x27;
constexpr u8 FIS_TYPE_REGISTER_D2H = 0x34;
constexpr u8 FIS_IS_COMMAND = 0x80;
constexpr unsigned FIS_TAG_SHIFT = 3;  // a queued command has its tag in the count field

struct command_fis {
    u8 type;
    u8 flags;
    u8 command;
    u8 features;
    ata_address address;
    u8 features_high;
    le16 count;
    u8 reserved[6];
};
static_assert(sizeof(command_fis) == 20 && offsetof(command_fis, count) == 12);

// The device's register FIS. The NCQ error log begins with the same fields.
struct ata_outcome {
    u8 kind;  // the FIS type; in the log NCQ_LOG_NOT_QUEUED and the tag
    u8 flags;
    u8 status;
    u8 error;
    ata_address address;
    u8 reserved;
    le16 count;
};
static_assert(sizeof(ata_outcome) == 14);

constexpr u8 NCQ_ERROR_LOG = 0x10;
constexpr u8 NCQ_LOG_NOT_QUEUED = 0x80;
constexpr u8 NCQ_LOG_TAG_MASK = 0x1F;

// Texts have the first of each two characters in the high byte of a word.
struct identify_data {
    le16 words_0[10];
    u8 serial_number[20];
    le16 words_20[3];
    u8 firmware_revision[8];
    u8 model_number[40];
    le16 words_47[13];
    le32 sectors_28;
    le16 words_62[13];
    le16 queue_depth;
    le16 sata_capabilities;
    le16 words_77[7];
    le16 supported_84;
    le16 enabled_85;
    le16 enabled_86;
    le16 enabled_87;
    le16 words_88[12];
    le64 sectors_48;
    le16 words_104[2];
    le16 sector_sizes;
    le16 word_107;
    u8 world_wide_name[8];
    le16 words_112[5];
    le32 words_per_sector;
    le16 supported_119;
    le16 words_120[89];
    le16 alignment;
    le16 words_210[46];
};
static_assert(sizeof(identify_data) == ATA_SECTOR_BYTES);
static_assert(offsetof(identify_data, sectors_28) == 2 * 60 && offsetof(identify_data, queue_depth) == 2 * 75);
static_assert(offsetof(identify_data, sectors_48) == 2 * 100 && offsetof(identify_data, alignment) == 2 * 209);

enum : u16 {
    ID_QUEUE_DEPTH_MASK = 0x1F,        // queue_depth: one less than the depth
    ID_NCQ = 1 << 8,                   // sata_capabilities
    ID_LOG_DMA_EQUIVALENT = 1 << 15,   // sata_capabilities
    ID_WORLD_WIDE_NAME = 1 << 8,       // supported_84 and enabled_87
    ID_WRITE_CACHE = 1 << 5,           // enabled_85
    ID_48_BIT = 1 << 10,               // enabled_86
    ID_PHYSICAL_EXPONENT_MASK = 0x0F,  // sector_sizes
    ID_READ_LOG_DMA = 1 << 3,          // supported_119
    ID_ALIGNMENT_MASK = 0x3FFF,        // alignment
};

}  // namespace tarvo
