// The "ctrlr" commands, which show and set the modes of the controller and its connectors.
#include "firmware/commands/cli/board/mode_console.h"

#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/board/nvram/nvram_access.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/numbers.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

namespace {

void show_options(u32 count)
{
    UART_Print(0, "  Controller Modes:\n");
    for (u32 option = 0; option < count; option++)
        UART_Print(0, "  %d) %s\n", option, option_names[option]);
}

cli_result refuse_with_options(u32 count)
{
    show_options(count);
    return cli_result::refused;
}

cli_result cli_show_options(int argc, char **argv)
{
    show_options(OPTION_COUNT);
    return cli_result::done;
}

void set_hba_variant(u64 option)
{
    interrupts_off lock;
    if (option == OPTION_SSP_INITIATOR) {
        local_nvram_contents.more_nvram_flags |= MORE_NVRAM_SSP_INITIATOR;
    } else if (option == OPTION_CERTIFICATION) {
        local_nvram_contents.nvram_flags |= NVRAM_FLAG_CERTIFICATION_MODE;
    } else {
        local_nvram_contents.more_nvram_flags &= ~MORE_NVRAM_SSP_INITIATOR;
        local_nvram_contents.nvram_flags &= ~NVRAM_FLAG_CERTIFICATION_MODE;
    }
}

cli_result cli_set_mode(int argc, char **argv)
{
    if (argc < 1) {
        UART_Print(0, "  Usage: ctrlr set_mode <mode>\n");
        return refuse_with_options(OPTION_COUNT);
    }
    const std::optional<u32> wanted = cli_value<u32>(argv[0], "Mode");
    if (!wanted)
        return cli_result::refused;
    const u32 option = *wanted;
    if (option >= OPTION_COUNT) {
        sob_error("Not a valid controller mode\n");
        return refuse_with_options(OPTION_COUNT);
    }

    const bool was_ssp_initiator = is_ssp_initiator_mode_configured();
    set_hba_variant(option);
    nvram_ctrlr_mode request = next_boot_modes();
    request.controller_mode = option > CTRLR_MODE_MIXED ? u8{CTRLR_MODE_HBA} : static_cast<u8>(option);
    check_and_set_ctrlr_and_connector_modes(&request, false);

    // The flags may have changed even though no connector has.
    // After a failure they stay in the image, and go out with its next write.
    (void)I2C_WriteDevice(I2C_DEV_LOCAL_NVRAM, &local_nvram_contents);
    ctrlr_mode_cli_show_mode();
    ssp_initiator_update_power(was_ssp_initiator);
    return cli_result::done;
}

cli_result cli_set_connector(int argc, char **argv)
{
    nvram_ctrlr_mode request = next_boot_modes();
    if (request.controller_mode != CTRLR_MODE_MIXED)
        UART_Print(0, "  Must be in Mixed Mode for the next reboot to change the connector modes.\n");
    if (request.controller_mode != CTRLR_MODE_MIXED || argc < 2) {
        UART_Print(0, "  Usage: ctrlr set_connector <connector #> <mode> [<connector #> <mode> ...]\n");
        return refuse_with_options(CTRLR_MODE_NONE);
    }

    for (int i = 0; i + 1 < argc; i += 2) {
        const std::optional<u32> id = cli_value<u32>(argv[i], "Connector"), mode = cli_value<u32>(argv[i + 1], "Mode");
        if (!id || !mode)
            return cli_result::refused;
        if (*id >= connector_count()) {
            sob_error("C%02u is not present\n", *id);
            return cli_result::refused;
        }
        if (*mode > CTRLR_MODE_MIXED) {
            sob_error("%u is not a valid connector mode\n", *mode);
            return refuse_with_options(OPTION_COUNT);
        }
        request.connector_mode[*id] = static_cast<u8>(*mode);
    }
    check_and_set_ctrlr_and_connector_modes(&request, true);
    show_next_boot_connectors();
    return cli_result::done;
}

}  // namespace

void ctrlr_mode_cli_init()
{
    cli_register("ctrlr", nullptr, "show_mode", without_arguments<ctrlr_mode_cli_show_mode>, "Show Controller mode");
    cli_register("ctrlr", nullptr, "show_options", cli_show_options, "Show Controller mode options");
    cli_register("ctrlr", nullptr, "set_mode", cli_set_mode, "Set Controller mode");
    cli_register("ctrlr", nullptr, "set_connector", cli_set_connector, "Set Controller Connector Mode");
}

}  // namespace tarvo
