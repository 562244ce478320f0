// An AHCI host bus adapter (HBA): its registers, and the records that it reads and writes in memory.
#pragma once
#include "firmware/ports/pal/pal_services.h"
#include "firmware/protocol/devices/ata.h"

namespace tarvo {

// Lies in the adapter's register window, so it is never copied or touched as memory.
struct ahci_register {
    u32 location;

    u32 read() { return PAL_API_ReadRegisterDword(&location); }
    void write(u32 value) { PAL_API_WriteRegisterDword(&location, value); }
    void set(u32 bits) { write(read() | bits); }
    void clear(u32 bits) { write(read() & ~bits); }
};

struct ahci_port_registers {
    ahci_register CLB, CLBU, FB, FBU, IS, IE, CMD, reserved, TFD, SIG, SSTS, SCTL, SERR, SACT, CI, SNTF;
    u32 unused[16];
};
static_assert(sizeof(ahci_port_registers) == 0x80 && offsetof(ahci_port_registers, CI) == 0x38);

constexpr unsigned MAX_PORTS_PER_HBA_QV = 8;

struct ahci_registers {
    ahci_register CAP, GHC, IS, PI;
    u32 unused[60];
    ahci_port_registers port[MAX_PORTS_PER_HBA_QV];
};
static_assert(offsetof(ahci_registers, port) == 0x100);

enum : u32 {
    CAP_NP_MASK = 0x1F,  // one less than the ports
    CAP_EMS = 1u << 6,
    CAP_NCS_SHIFT = 8,
    CAP_NCS_MASK = 0x1F,  // one less than the command slots
    CAP_SALP = 1u << 26,
    CAP_SNCQ = 1u << 30,

    GHC_IE = 1u << 1,
    GHC_AE = 1u << 31,

    PxCMD_ST = 1u << 0,
    PxCMD_SUD = 1u << 1,
    PxCMD_FRE = 1u << 4,
    PxCMD_FR = 1u << 14,
    PxCMD_CR = 1u << 15,
    PxCMD_HPCP = 1u << 18,
    PxCMD_ESP = 1u << 21,
    PxCMD_ALPE = 1u << 26,

    PxTFD_ERROR_SHIFT = 8,

    DET_MASK = 0xF,  // of PxSSTS and PxSCTL
    PxSSTS_DEVICE_SEEN = 1,
    PxSSTS_LINK_UP = 3,
    PxSSTS_SPD_SHIFT = 4,
    PxSSTS_SPD_MASK = 0xF,
    PxSCTL_COMRESET = 1,
    PxSCTL_NO_POWER_STATES = 0x300,

    PxSERR_DIAG_N = 1u << 16,
    PxSERR_DIAG_X = 1u << 26,

    ALL_BITS = 0xFFFFFFFF,
};

// PxIS and PxIE. PCS and PRCS mirror DIAG.X and DIAG.N, and are cleared there.
enum : u32 {
    PxIS_DHRS = 1u << 0,
    PxIS_PSS = 1u << 1,
    PxIS_DSS = 1u << 2,
    PxIS_SDBS = 1u << 3,
    PxIS_PCS = 1u << 6,    // the device has sent a COMINIT
    PxIS_PRCS = 1u << 22,  // the link has come or gone
    PxIS_IPMS = 1u << 23,
    PxIS_OFS = 1u << 24,
    PxIS_INFS = 1u << 26,
    PxIS_IFS = 1u << 27,
    PxIS_HBDS = 1u << 28,
    PxIS_HBFS = 1u << 29,
    PxIS_TFES = 1u << 30,

    PxIS_COMPLETIONS = PxIS_DHRS | PxIS_PSS | PxIS_DSS | PxIS_SDBS,
    PxIS_LINK_CHANGES = PxIS_PCS | PxIS_PRCS,
    PxIS_FATAL_ERRORS = PxIS_IFS | PxIS_HBDS | PxIS_HBFS | PxIS_TFES,
    PxIS_ERRORS = PxIS_FATAL_ERRORS | PxIS_IPMS | PxIS_OFS | PxIS_INFS,
    PxIE_ENABLED = PxIS_COMPLETIONS | PxIS_LINK_CHANGES | (PxIS_ERRORS & ~PxIS_IPMS),
};

constexpr bool link_is_established(u32 ssts)
{
    return (ssts & DET_MASK) == PxSSTS_LINK_UP;
}

constexpr unsigned AHCI_COMMAND_SLOTS = 32;

// ahci_command_header::flags
enum : u16 {
    HEADER_FIS_DWORDS = sizeof(command_fis) / 4,
    HEADER_ATAPI = 0x20,
    HEADER_WRITE = 0x40,
};

struct ahci_command_header {
    le16 flags;
    le16 PRDTL;
    le32 PRDBC;
    le64 CTBA;
    u8 reserved[16];
};
static_assert(sizeof(ahci_command_header) == 32);

struct alignas(1024) ahci_command_list {
    ahci_command_header header[AHCI_COMMAND_SLOTS];
};

struct alignas(256) ahci_received_fis {
    u8 setup_fises[0x40];
    ata_outcome register_fis;
};
static_assert(sizeof(ahci_received_fis) == 256);

struct ahci_prd {
    le64 DBA;
    le32 reserved;
    le32 DBC;  // one less than the bytes
};
static_assert(sizeof(ahci_prd) == 16);

constexpr u32 AHCI_MAX_PRD_BYTES = 4u << 20;
constexpr unsigned AHCI_MAX_PRDS = 33;

struct alignas(128) ahci_command_table {
    command_fis CFIS;
    u8 reserved_20[44];
    u8 ACMD[16];
    u8 reserved_80[48];
    ahci_prd PRDT[AHCI_MAX_PRDS];

    // The driver's own: where IDENTIFY data, a packet device's sense and the NCQ error log arrive.
    alignas(128) u8 buffer[ATA_SECTOR_BYTES];
};
static_assert(offsetof(ahci_command_table, PRDT) == 0x80 && offsetof(ahci_command_table, buffer) == 0x300);
static_assert(sizeof(ahci_command_table) == 1280);

}  // namespace tarvo
