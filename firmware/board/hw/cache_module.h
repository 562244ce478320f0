// The plug-in module that carries the cache's backed memory: which kind it is, and who made it.
// The questions may be asked in any context. Before cache_module_init they answer as for no module.
#pragma once
#include "firmware/board/halapi/hal_status.h"
#include "platform/types.h"

namespace tarvo {

enum cache_module_kind : u32 {
    CACHE_MODULE_TARN = 0,  // backed by flash and a super-capacitor; the only kind with a driver
    CACHE_MODULE_BRACKENWOOD = 1,
    CACHE_MODULE_VOSSIK = 2,
    CACHE_MODULE_UNKNOWN = 255,
};

// What a kind of module adds. Any operation may be null.
struct cache_module_driver {
    bool (*start)();
    bool (*grade)();
    u8 (*dram_mfg)();
    u8 (*dram_die_rev)();
    u8 (*reg_buf_mfg)();
    u8 (*reg_buf_rev)();
    u8 (*nand_flash_mfg)();
    u8 (*nand_flash_rev)();
    u8 (*pcb_vendor)();
    u8 (*backup_power_type)();
    bool (*power_source_check)();
    u32 backup_power_needed_mw;
    u32 backup_time_ms;
    u8 min_flashable_fw;
    bool (*recover)();  // from a failed backup
};

// The start-up task, without the global lock. It may run twice.
void cache_module_init();
[[nodiscard]] bool cache_module_start();

// Task context. HAL_UNAVAILABLE unless the module could be made to forget a failed backup.
hal_status cache_module_recover_from_backup_failure();  // nothing calls it

cache_module_kind cache_module_type();
const char *cache_module_type_ascii(u32 type);  // nothing calls it
bool cache_module_has_nvram();
bool cache_module_fbwc_solution();       // it is backed by flash
bool cache_module_power_source_valid();  // nothing calls it
u8 cache_module_backup_power_type();
u32 cache_module_backup_power_needed_mw();
u32 cache_module_backup_time_ms();

// Whether this version of the microcontroller's firmware can be written over.
bool cache_module_firmware_flashable(u8 version);

// ---- The memory, as the HAL has found it.
u32 cache_module_size_MiB();
u32 cache_module_size();  // in KiB; nothing calls it
u16 cache_module_data_width();
u16 cache_module_transfer_rate();
u8 cache_module_transfer_rate_reason();

// ---- Makers and revisions: a letter each, or 0.
bool cache_module_grade();  // true for industrial temperatures
u8 cache_module_dram_mfg();
u8 cache_module_dram_die_rev();
u8 cache_module_reg_buf_mfg();
u8 cache_module_reg_buf_rev();
u8 cache_module_nand_flash_mfg();
u8 cache_module_nand_flash_rev();
u8 cache_module_pcb_vendor();

}  // namespace tarvo
