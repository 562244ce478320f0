// The cache module's PCI function: one window of registers, and one that is its memory.
#pragma once
#include "platform/types.h"

namespace tarvo {

constexpr unsigned MODULE_REGISTER_BAR = 0;
constexpr unsigned MODULE_MEMORY_BAR = 2;
constexpr u32 MODULE_REGISTER_BYTES = 4 * KiB;

// The memory is a multiple of this, and so is what a backup covers.
constexpr u32 MODULE_MEMORY_UNIT_BYTES = 8 * MiB;

// Each has 32 bits.
enum cache_module_register : u32 {
    MODULE_COMMAND = 0x00,           // takes a cache_module_command
    MODULE_PRESERVATION_PIN = 0x04,  // 1: a loss of power starts a backup
    MODULE_FLASH_ABSENT_PIN = 0x08,
    MODULE_FLASH_FLAGS = 0x10,
    MODULE_RESTORE_TIME = 0x14,
    MODULE_ERASE_STATUS = 0x18,
    MODULE_BACKUP_STATUS = 0x1C,
    MODULE_RESTORE_STATUS = 0x20,
    MODULE_BACKUP_MIB = 0x24,  // keeps its old value when it is given more than there is

    // The first memory error that another device's DMA has run into. Writing the severity clears it.
    MODULE_ERROR_SEVERITY = 0x30,
    MODULE_ERROR_OFFSET = 0x34,
    MODULE_INTERRUPT_ENABLE = 0x38,
};

enum cache_module_command : u32 {
    MODULE_RESET = 1,  // with the preservation pin on, the module takes it for a brown-out
    MODULE_ERASE_FLASH = 2,
};

enum cache_module_error_severity : u32 { MODULE_NO_ERROR, MODULE_CORRECTED_ERROR, MODULE_UNCORRECTABLE_ERROR };

// ---- The flash that takes the backup.

constexpr u32 FLASH_STATUS_VALID = 0x001;
constexpr u32 FLASH_BACKUP_FAILED = 0x004;
constexpr u32 FLASH_RESTORED = 0x008;
constexpr u32 FLASH_ERASE_NEEDED = 0x040;
constexpr u32 FLASH_HARDWARE_ERROR = 0x100;

constexpr u32 RESTORE_NEVER_RAN = 0;
constexpr u32 RESTORE_TIMED_OUT = 0xFFFFFFFF;

enum flash_erase_status : u8 {
    ERASE_COMPLETED = 1,
    ERASE_RUNNING = 2,
    ERASE_FAILED = 4,
    ERASE_VERIFIED = 8,
    ERASE_UNCHANGED = 16,
    ERASE_VERIFICATION_FAILED = 32,
};

enum flash_backup_status : u8 {
    BACKUP_SUCCESS = 0,
    BACKUP_ECC_ERROR = 1,
    BACKUP_TIMEOUT = 2,
    BACKUP_METADATA_UPDATE_FAILED = 3,
    BACKUP_METADATA_ERROR = 4,
    BACKUP_INSUFFICIENT_BLOCKS = 5,
    BACKUP_SOURCE_DEPLETED = 6,
    BACKUP_HARDWARE_ERROR = 255,
};

enum flash_restore_status : u8 {
    RESTORE_SUCCESS = 0,
    RESTORE_ECC_ERROR = 1,
    RESTORE_TIMEOUT = 2,
    RESTORE_METADATA_ERROR = 3,
    RESTORE_BAD_BLOCKS = 4,
    RESTORE_HARDWARE_ERROR = 255,
};

}  // namespace tarvo
