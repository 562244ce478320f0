// The driver of the flash-backed cache module, and of the temperature sensor on its super-capacitor.
#include "firmware/board/hw/tarn.h"

#include "firmware/board/hw/dram.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/board/hw/gb/pic_registers.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// Supplies the cache module's driver table and a temperature sensor for its super-capacitor.
// tarn_init fills one static record from the module's SPD, and the getters it hands out read that
// record afterwards, so it has to run before they are of use. The sensor's readings come from the
// microcontroller at each call instead, through tarn_read_reg, which refuses while the bootloader
// is answering.
constexpr u8 OLDEST_FLASHABLE_VERSION = 20;
constexpr u8 GRADE_INDUSTRIAL = 'I';

// Filled as raw bytes by tarn_init, so the order and size of the fields are the format. The unused
// byte has to stay, because it keeps pcb_vendor at byte 8.
struct {
    u8 dram_mfg;
    u8 dram_die_rev;
    u8 reg_buf_mfg;
    u8 reg_buf_rev;
    u8 nand_flash_mfg;
    u8 nand_flash_rev;
    u8 grade;
    u8 unused;
    u8 pcb_vendor;
} mfg_info;

bool tarn_grade()
{
    return mfg_info.grade == GRADE_INDUSTRIAL;
}

u8 tarn_backup_power_type()
{
    return BATTERY_TYPE_SUPERCAP;
}

bool tc_cap_temp_present(const sensor_device &)
{
    constexpr u8 FIRST_ERROR_READING = 254;
    u8 degrees;
    // The order matters, since degrees is set only by a successful read. Readings of 0, 254 and
    // 255 count as no sensor, and 1 to 253 are accepted.
    return tc_cap_present() && tarn_read_reg(PIC_TEMPERATURE, {&degrees, 1}) && degrees != 0 &&
           degrees < FIRST_ERROR_READING;
}

hal_status tc_cap_temp_start(const sensor_device &, const sensor_thresholds &)
{
    return HAL_OK;
}

hal_status tc_cap_temp_read(const sensor_device &, u32 *reading, const sensor_thresholds &)
{
    u8 degrees;
    if (!tarn_read_reg(PIC_TEMPERATURE, {&degrees, 1}))
        return HAL_UNAVAILABLE;
    *reading = degrees;
    return HAL_OK;
}

hal_status tc_cap_temp_print_config(const sensor_device &)
{
    static constexpr const char *labels[PIC_TEMPERATURE_HISTORY_REGISTERS] = {
        "Supercap over temp",   "Peak temperature",     "Average in past day",
        "Average in past week", "Average in past year", "Average in past 3 years"};

    // Zeroed so that the rows below print defined values even after a failed read, which raises an
    // alert but doesn't stop the listing.
    u8 history[PIC_TEMPERATURE_HISTORY_REGISTERS] = {};
    if (!tarn_read_reg(PIC_TEMPERATURE_HISTORY, history))
        sob_alert("One or more supercap register reads failed\n");
    UART_Print(0, "Supercap temperature history\n");
    for (unsigned i = 0; i < count_of(history); i++)
        UART_Print(0, "  %-24s = %u\n", labels[i], history[i]);
    return HAL_OK;
}

}  // namespace

constinit const sensor_driver tc_scap_temp_api = {.name = "cache supercap",
                                                  .sensor_class = SENSOR_CLASS_TEMPERATURE,
                                                  .present = tc_cap_temp_present,
                                                  .start = tc_cap_temp_start,
                                                  .read = tc_cap_temp_read,
                                                  .print_config = tc_cap_temp_print_config,
                                                  .unit = "C",
                                                  .param = 1};

cache_module_driver tarn_init()
{
    if (!dram_mfg_info({reinterpret_cast<u8 *>(&mfg_info), sizeof mfg_info})) {
        sob_alert("Unable to read cache module mfg info from SPD\n");
        // Drops whatever the failed read left behind, so that the part getters answer 0 and
        // tarn_grade answers false.
        mfg_info = {};
    }
    return {.grade = tarn_grade,
            .dram_mfg = [] { return mfg_info.dram_mfg; },
            .dram_die_rev = [] { return mfg_info.dram_die_rev; },
            .reg_buf_mfg = [] { return mfg_info.reg_buf_mfg; },
            .reg_buf_rev = [] { return mfg_info.reg_buf_rev; },
            .nand_flash_mfg = [] { return mfg_info.nand_flash_mfg; },
            .nand_flash_rev = [] { return mfg_info.nand_flash_rev; },
            .pcb_vendor = [] { return mfg_info.pcb_vendor; },
            .backup_power_type = tarn_backup_power_type,
            .min_flashable_fw = OLDEST_FLASHABLE_VERSION};
}

// The bootloader's registers mean other things.
bool tarn_read_reg(u8 first, std::span<u8> bytes)
{
    // All three conditions must hold to refuse the read; a hardware error alone still lets it go
    // on to pic_read.
    return !(gb_is_cache_pic() && gb_hw_error() && gb_pic_in_bootloader()) && pic_read(first, bytes);
}

bool tarn_write_reg(u8 first, std::span<const u8> bytes)
{
    return pic_write(first, bytes);
}

bool tc_cap_present()
{
    u8 status;
    // A status that can't be read counts as no capacitor, and the && keeps the unset byte from
    // being tested.
    return tarn_read_reg(PIC_STATUS_3, {&status, 1}) && !(status & PIC_NO_SOURCE);
}

}  // namespace tarvo
