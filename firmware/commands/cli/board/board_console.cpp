// The console's commands for the board, its PCI link and the cache module's NVRAM.
#include "firmware/commands/cli/board/board_console.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/pci_link.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

namespace {

constexpr field_description transfer_data_fields[] = {
    FIELD(cache_error_record, address),
    FIELD(cache_error_record, length),
    {},
};

constexpr field_description cache_nvram_struct_fields[] = {
    FIELD(cache_nvram_image, read_errors),
    FIELD(cache_nvram_image, write_errors),
    FIELD_ARRAY(cache_nvram_image, error_log, transfer_data_fields),
    FIELD(cache_nvram_image, perm_disabled),
    FIELD(cache_nvram_image, charging_hours),
    FIELD(cache_nvram_image, test_flags),
    FIELD(cache_nvram_image, cache_nvram_flags),
    FIELD(cache_nvram_image, global_config_sig),
    FIELD(cache_nvram_image, incarnation_number),
    FIELD(cache_nvram_image, ram_drive_mb),
    FIELD(cache_nvram_image, ram_drive_number),
    FIELD(cache_nvram_image, diags_data_retention_reboots),
    FIELD(cache_nvram_image, mated_controller),
    FIELD(cache_nvram_image, checksum),
    FIELD_ARRAY(cache_nvram_image, write_protected),
    {},
};

cache_nvram_image snapshot()
{
    interrupts_off lock;
    return cache_nvram_contents;
}

cli_result cli_board_start(int argc, char **argv)
{
    // The board is usable even when its own start fails.
    (void)board_start();
    return cli_result::done;
}

}  // namespace

void board_cli_init()
{
    cli_register("hw", "board", "info", without_arguments<board_show_info>, "Dump information about the board");
    cli_register("hw", "board", "start", cli_board_start, "Re-start the board layer");
}

void pci_bandwidth_init()
{
    cli_register("pci", nullptr, "show", without_arguments<pci_show_link>, "Show the PCI settings");
    cli_register("pci", nullptr, "show_speed_table", without_arguments<pci_show_speed_table>,
                 "Show a table of the PCIe speeds");
}

cli_result cli_cache_nvram_show(int argc, char **argv)
{
    const cache_nvram_image image = snapshot();
    UART_Print(0, "Cache NVRAM:\n");
    dump_data_struct(&image, sizeof(image), cache_nvram_struct_fields);
    return cli_result::done;
}

void cache_nvram_cli_init()
{
    cli_register("cache", nullptr, "show_nvram", cli_cache_nvram_show, "Show the cache nvram");
}

}  // namespace tarvo
