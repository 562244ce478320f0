// What the log says of the backup microcontroller.
#include "firmware/board/hw/gb/pic_display.h"

#include "firmware/board/hw/cache_module.h"
#include "firmware/board/hw/gb/pic_flash_memory.h"
#include "firmware/board/hw/gb/pic_registers.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr char UNKNOWN_CODE[] = "Unkwown error code";

const char *decode_restore_status(u8 code)
{
    static constexpr const char *texts[] = {"Restore Success", "Restore failure ecc error",
                                            "Restore failure timeout error", "Restore failure metadata error",
                                            "Restore failure force bad blocks"};
    if (code == RESTORE_HARDWARE_ERROR)
        return "Restore failure unknown hardware error";
    return code < count_of(texts) ? texts[code] : UNKNOWN_CODE;
}

void display_source(const char *source)
{
    pic_status status;
    if (!pic_read_status(&status))
        return UART_Print(0, "    FAILED: Reading Health register to determine the %s status.\n", source);
    if (status.status_3 & PIC_NO_SOURCE)
        return UART_Print(0, "    %s not attached\n", source);

    UART_Print(0, "    %s is attached\n", source);
    const u8 voltage = status.status_2 & PIC_VOLTAGE_MASK;
    if (status.status_3 & PIC_CHARGED)
        UART_Print(0, "    %s is charged\n", source);
    else if (status.status_3 & PIC_CHARGING)
        UART_Print(0, "    %s charge is low. %s is charging.\n", source, source);
    else if (voltage == PIC_OPEN_CIRCUIT)
        UART_Print(0, "    %s  open circuit has been detected.\n", source);
    else if (voltage == PIC_VOLTAGE_OUT_OF_SPEC)
        UART_Print(0, "    %s  voltage out of spec.\n", source);
    else if (voltage == PIC_SHORT_CIRCUIT)
        UART_Print(0, "    %s short circuit has been detected.\n", source);
    else
        UART_Print(0, "    %s not reporting problems.\n", source);
}

// Only odd versions have a subversion.
void display_version()
{
    u8 version, subversion;
    if (!pic_read_byte(PIC_VERSION, &version))
        return UART_Print(0, "  FAILED: Reading revision register to determine the PIC Revision.\n");
    gb_pic_data.version = version;
    UART_Print(0, "  PIC running firmware version %02u", version);
    if (version % 2 == 0)
        return;

    if (pic_read_byte(PIC_SUBVERSION, &subversion))
        UART_Print(0, ", subversion %02u\n", subversion);
    else
        UART_Print(0, "\n  FAILED: Reading subversion register.\n");
}

}  // namespace

void gb_pic_display_status()
{
    const char *source = cache_module_type() == CACHE_MODULE_BRACKENWOOD ? "Battery" : "Super-cap";
    UART_Print(0, "  %s Status:\n", source);
    display_source(source);
    display_version();
    UART_Print(0, "\n  Flash Memory is %spresent\n\n\n", gb_pic_flash_memory_present() ? "" : "Not ");
}

void gb_pic_display_critical_reg()
{
    pic_status status;
    if (!pic_read_status(&status))
        return sob_alert("  FAILED: gb_pic_display_critical_reg: Error reading Health registers.\n");
    UART_Print(0, "  Critical Register:\n");
    UART_Print(0, "    Control and Status 1 Register... 0x%X\n", status.status_1);
    UART_Print(0, "    Control and Status 2 Register... 0x%X\n", status.status_2);
    UART_Print(0, "    Control and Status 3 Register... 0x%X\n", status.status_3);
}

void gb_pic_display_all_regs()
{
    u8 registers[PIC_HEALTH_REGISTERS];
    if (!pic_read(PIC_STATUS_1, registers))
        return sob_alert("  FAILED: gb_pic_display_all_regs: Error reading Health registers\n");
    UART_Print(0, "\n   Health Registers offset 0x00 to 0x27:\n");
    dump_hex(registers, sizeof registers, DUMP_OFFSETS);
    UART_Print(0, "\n");
}

void gb_pic_display_counters_reg(pic_counter which)
{
    static constexpr struct {
        pic_counter counter;
        const char *name;
    } counters[] = {{pic_counter::backups, "Backups"},
                    {pic_counter::failures, "Backup Failures"},
                    {pic_counter::brownouts, "Brownouts"}};

    u8 counts[count_of(counters)][2];
    if (!pic_read(PIC_BACKUP_COUNT, {counts[0], sizeof counts}))
        return sob_alert("  FAILED: gb_pic_display_total_backups_and_brn: Error reading Health register(s)\n");

    const char *first_line_break = "\n";
    for (unsigned i = 0; i < count_of(counters); i++) {
        if (which == pic_counter::all || which == counters[i].counter)
            UART_Print(0, "    %sTotal Number of %s... 0x%X%02X\n", std::exchange(first_line_break, ""),
                       counters[i].name, counts[i][0], counts[i][1]);
    }
}

void gb_pic_display_backup_status(u8 code)
{
    if (code != BACKUP_SUCCESS)
        UART_Print(0, "  FBWC - backup_status = 0x%X [%s]\n", code, gb_pic_decode_backup_status(code));
}

void gb_pic_display_restore_status(u8 code)
{
    if (code != RESTORE_SUCCESS)
        UART_Print(0, "  FBWC - restore_status = 0x%X [%s]\n", code, decode_restore_status(code));
}

const char *gb_pic_decode_backup_status(u8 code)
{
    static constexpr const char *texts[] = {"Backup Success",
                                            "Backup failure ecc error",
                                            "Backup failure timeout error",
                                            "Backup failure metadata update failed",
                                            "Backup failure metadata error",
                                            "Backup failure insufficient blocks",
                                            "Backup failure energy source depleted"};
    if (code == BACKUP_HARDWARE_ERROR)
        return "Backup failure unknown hardware error";
    return code < count_of(texts) ? texts[code] : UNKNOWN_CODE;
}

}  // namespace tarvo
