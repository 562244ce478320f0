// What AHCI 1.3 and Serial ATA lay down for a port: its registers, its lists in memory, and what crosses the link.
#pragma once
#include "platform/types.h"

namespace tarvo::machine {

enum port_register : u32 {
    PxCLB = 0x00,
    PxCLBU = 0x04,
    PxFB = 0x08,
    PxFBU = 0x0C,
    PxIS = 0x10,
    PxIE = 0x14,
    PxCMD = 0x18,
    PxTFD = 0x20,
    PxSIG = 0x24,
    PxSSTS = 0x28,
    PxSCTL = 0x2C,
    PxSERR = 0x30,
    PxSACT = 0x34,
    PxCI = 0x38,
};

enum interrupt_bits : u32 {
    IS_DHRS = 1 << 0,
    IS_PSS = 1 << 1,
    IS_SDBS = 1 << 3,
    IS_PCS = 1 << 6,
    IS_PRCS = 1 << 22,
    IS_OFS = 1 << 24,
    IS_IFS = 1 << 27,
    IS_HBFS = 1 << 29,
    IS_TFES = 1 << 30,
};

enum command_bits : u32 {
    CMD_ST = 1 << 0,
    CMD_SUD = 1 << 1,
    CMD_POD = 1 << 2,
    CMD_CLO = 1 << 3,
    CMD_FRE = 1 << 4,
    CMD_FR = 1 << 14,
    CMD_CR = 1 << 15,
    CMD_HPCP = 1 << 18,
    CMD_ATAPI = 1 << 24,
};
constexpr unsigned CMD_CCS_SHIFT = 8;

constexpr u32 SERR_DIAG_N = 1 << 16;
constexpr u32 SERR_DIAG_X = 1 << 26;
constexpr u32 DET_MASK = 0xF;
constexpr u32 DET_RESET = 1;
constexpr u32 LINK_DEVICE_SEEN = 0x1;
constexpr u32 LINK_UP_6G = 0x133;
constexpr u32 NO_DEVICE_TASK_FILE = 0x7F;
constexpr u8 DIAGNOSTICS_PASSED = 1;

enum fis_type : u8 { FIS_HOST_REGISTERS = 0x27, FIS_REGISTERS = 0x34, FIS_PIO_SETUP = 0x5F, FIS_SET_BITS = 0xA1 };
enum received_fis : u32 { AT_PIO_SETUP = 0x20, AT_REGISTERS = 0x40, AT_SET_BITS = 0x58 };
constexpr u8 FIS_IS_COMMAND = 0x80;
constexpr u8 FIS_INTERRUPT = 0x40;
constexpr u8 LOG_NOT_QUEUED = 0x80;

struct command_header {
    u16 flags;
    u16 regions;
    u32 bytes_transferred;
    u64 table_address;
    u32 reserved[4];
};
static_assert(sizeof(command_header) == 32);

enum header_flags : u16 { HEADER_FIS_DWORDS = 0x1F, HEADER_ATAPI = 0x20, HEADER_WRITE = 0x40 };
constexpr u16 COMMAND_FIS_DWORDS = 5;

struct command_table {
    u8 fis[64];
    u8 packet[16];
    u8 reserved[48];
};
static_assert(sizeof(command_table) == 0x80);

struct region_descriptor {
    u64 address;
    u32 reserved;
    u32 last_byte;  // bits 21 to 0
};
constexpr u32 REGION_LENGTH_MASK = 0x3FFFFF;

}  // namespace tarvo::machine
