// The plug-in module that carries the cache's backed memory.
#include "firmware/board/hw/cache_module.h"

#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/dram.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/board/hw/tarn.h"
#include "firmware/board/nvram/bootstrap_nvram.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// Written only during the start.
struct {
    bool initialized;
    cache_module_kind type;
    cache_module_driver driver;
    u32 size_MiB;
    bool power_source_valid;
    bool fbwc_solution;
    bool has_nvram;
} cm;

hal_memory_region cm_mem_info;

template <typename Result>
Result ask(Result (*operation)())
{
    return operation ? operation() : Result{};
}

cache_module_kind identify_module()
{
    constexpr u8 FIRST_SIGNATURE = 106;
    constexpr cache_module_kind kinds[] = {CACHE_MODULE_TARN, CACHE_MODULE_TARN, CACHE_MODULE_UNKNOWN,
                                           CACHE_MODULE_BRACKENWOOD, CACHE_MODULE_VOSSIK};
    if (board_is_fvb_board())
        return CACHE_MODULE_VOSSIK;

    u8 signature;
    if (!dram_signature({&signature, 1}))
        return CACHE_MODULE_UNKNOWN;
    const u8 index = signature - FIRST_SIGNATURE;
    return index < count_of(kinds) ? kinds[index] : CACHE_MODULE_UNKNOWN;
}

// All zero on a board without backed cache memory.
hal_memory_region find_cache_region()
{
    u8 count = 0;
    hal_memory_region region;
    for (u8 index = 0; HAL_API_RAM_GetMemInfo(index, &count, &region) == HAL_OK; index++) {
        if (region.kind & HAL_MEMORY_CACHE_MODULE)
            return region;
    }
    return {};
}

// ---- The NVRAM

bool write_nvram()
{
    return I2C_WriteDevice(I2C_DEV_CACHE_NVRAM, &cache_nvram_contents) == offsetof(cache_nvram_image, write_protected);
}

void note_mated_controller()
{
    if (cache_nvram_load() != NVRAM_OK)
        return sob_error("Unable to load cache NVRAM contents!\n");
    const u8 platform = static_cast<u8>(getPlatformId());
    if (platform == static_cast<u8>(PLATFORM_NOT_AVAILABLE))
        return sob_alert("Unable to determine current mated controller.\n");

    {
        interrupts_off lock;
        if (cache_nvram_contents.mated_controller == platform)
            return;
        UART_Print(0, "Mated Controller Info\n");
        UART_Print(0, "   Previous Mated Controller      = 0x%02X\n", cache_nvram_contents.mated_controller);
        cache_nvram_contents.mated_controller = platform;
    }
    if (!write_nvram())
        sob_alert("Unable to update mated controller in cache NVRAM\n");
}

// ---- The makers

struct vendor {
    u8 letter;
    const char *name;
};

constexpr vendor dram_vendors[] = {{'E', "Elpida"}, {'H', "Hynix"},  {'M', "Micron"},
                                   {'N', "Nanya"},  {'P', "ProMOS"}, {'S', "Samsung"}};
constexpr vendor buffer_vendors[] = {{0, "Not applicable, U-DIMM"}, {'I', "IDT"}, {'P', "INPHI"}, {'T', "TI"}};
constexpr vendor pcb_vendors[] = {{'B', "BoardTek"}, {'C', "Compeq"}, {'G', "GCE"}, {'T', "Tripod"}};
constexpr vendor flash_vendors[] = {{'M', "Micron"}};

void print_vendor(const char *part, std::span<const vendor> vendors, u8 letter, const char *end = " ")
{
    const auto found = std::ranges::find(vendors, letter, &vendor::letter);
    if (found != vendors.end())
        UART_Print(0, "   %-30s = %s%s", part, found->name, end);
    else
        UART_Print(0, "   %-30s = Unknown vendor 0x%02X%s", part, letter, end);
}

void print_revision(u8 revision, const char *when_no_letter = "Unknown ")
{
    if (revision >= 'A' && revision <= 'Z')
        UART_Print(0, "rev %c\n", revision);
    else
        UART_Print(0, "%srev %02X\n", when_no_letter, revision);
}

void print_makers()
{
    UART_Print(0, "DIMM Manufacturer Info\n");
    print_vendor("DRAM", dram_vendors, cache_module_dram_mfg());
    print_revision(cache_module_dram_die_rev());
    print_vendor("Registered Buffer", buffer_vendors, cache_module_reg_buf_mfg());
    print_revision(cache_module_reg_buf_rev(), "");
    print_vendor("PCB Vendor", pcb_vendors, cache_module_pcb_vendor(), "\n");
    if (!board_supports_data_preservation())
        return UART_Print(0, "No data preservation hardware present\n\n");

    print_vendor("NAND Flash", flash_vendors, cache_module_nand_flash_mfg());
    print_revision(cache_module_nand_flash_rev());
    UART_Print(0, "   NAND Flash Temperature Grade   = %s\n\n", cache_module_grade() ? "Industrial" : "Commercial");
}

}  // namespace

void cache_module_init()
{
    // Without an SPD there is no signature either, and the module is of no known kind.
    (void)dram_init();
    cm.type = identify_module();
    cm.fbwc_solution = cm.has_nvram = cm.type == CACHE_MODULE_TARN;
    cm.driver = cm.type == CACHE_MODULE_TARN ? tarn_init() : cache_module_driver{};

    cm.power_source_valid = !cm.driver.power_source_check || cm.driver.power_source_check();
    if (!cm.power_source_valid)
        sob_alert("Wrong power source detected! Cache will be disabled!\n");

    cm_mem_info = find_cache_region();
    cm.size_MiB = static_cast<u32>(cm_mem_info.size_KiB * KiB / MiB);
    UART_Print(0, "Found %u MiB of cache memory\n", cm.size_MiB);

    if (cm.has_nvram) {
        note_mated_controller();
        print_makers();
    }
    cm.initialized = true;
}

bool cache_module_start()
{
    return !cm.driver.start || cm.driver.start();
}

hal_status cache_module_recover_from_backup_failure()
{
    if (!cm.driver.recover) {
        sob_alert("Cache module recovery functionality not available\n");
        return HAL_UNAVAILABLE;
    }
    UART_Print(0, "Beginning cache module recovery...\n");
    if (!cm.driver.recover())
        return HAL_UNAVAILABLE;

    {
        interrupts_off lock;
        gb_clear_backup_error_flag();
        cache_nvram_contents.perm_disabled = 0;
    }
    if (write_nvram())
        return HAL_OK;
    sob_error("Unable to clear permanent disable code from cache NVRAM\n");
    return HAL_UNAVAILABLE;
}

const char *cache_module_type_ascii(u32 type)
{
    static constexpr const char *names[] = {"Tarn", "Brackenwood", "Vossik"};
    return type < count_of(names) ? names[type] : "Unknown";
}

// clang-format off
cache_module_kind cache_module_type() { return cm.initialized ? cm.type : CACHE_MODULE_UNKNOWN; }
bool cache_module_has_nvram() { return cm.has_nvram; }
bool cache_module_fbwc_solution() { return cm.initialized && cm.fbwc_solution; }
bool cache_module_power_source_valid() { return cm.initialized && cm.power_source_valid; }
u8 cache_module_backup_power_type() { return ask(cm.driver.backup_power_type); }
u32 cache_module_backup_power_needed_mw() { return cm.driver.backup_power_needed_mw; }
u32 cache_module_backup_time_ms() { return cm.driver.backup_time_ms; }
bool cache_module_firmware_flashable(u8 version) { return version >= cm.driver.min_flashable_fw; }

u32 cache_module_size_MiB() { return cm.size_MiB; }
u32 cache_module_size() { return cm_mem_info.size_KiB; }
u16 cache_module_data_width() { return cm_mem_info.width; }
u16 cache_module_transfer_rate() { return cm_mem_info.speed; }
u8 cache_module_transfer_rate_reason() { return cm_mem_info.speed_reason; }

bool cache_module_grade() { return ask(cm.driver.grade); }
u8 cache_module_dram_mfg() { return ask(cm.driver.dram_mfg); }
u8 cache_module_dram_die_rev() { return ask(cm.driver.dram_die_rev); }
u8 cache_module_reg_buf_mfg() { return ask(cm.driver.reg_buf_mfg); }
u8 cache_module_reg_buf_rev() { return ask(cm.driver.reg_buf_rev); }
u8 cache_module_nand_flash_mfg() { return ask(cm.driver.nand_flash_mfg); }
u8 cache_module_nand_flash_rev() { return ask(cm.driver.nand_flash_rev); }
u8 cache_module_pcb_vendor() { return ask(cm.driver.pcb_vendor); }
// clang-format on

}  // namespace tarvo
