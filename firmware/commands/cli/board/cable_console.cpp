// The console command "mancab". Its arguments have the form name=value, and a word need only begin with a command's
// name.
#include "firmware/commands/cli/board/cable_console.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "firmware/board/hal_varkel/gpio.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/managed_cable/cpld.h"
#include "firmware/board/hw/managed_cable/managed_cable.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/dump.h"

namespace tarvo {
namespace {

constexpr int NAME_WIDTH = CONNECTOR_NAME_BYTES;
constexpr u32 NO_CONNECTOR = UINT32_MAX;

using words = std::span<char *>;

bool begins_with(const char *word, const char *start)
{
    return strncmp(word, start, strlen(start)) == 0;
}

std::optional<u32> value_of(const char *name, words arguments)
{
    for (const char *word : arguments)
        if (begins_with(word, name))
            return cli_value<u32>(word + strlen(name), "Value");
    return std::nullopt;
}

cli_result invalid_argument()
{
    return cli_refuse("   invalid argument\n");
}

cli_result invalid_connector(u32 index)
{
    return cli_refuse("   invalid connector given (%u)\n", index);
}

void show_interrupt_pin(const char *error)
{
    u32 level;
    if (HAL_API_GPIO_Read_Pin(HAL_GPIO_MANCAB_INTERRUPT, &level) == HAL_OK)
        UART_Print(0, "  HAL_GPIO_MANCAB_INTERRUPT: %c\n", level ? '1' : '0');
    else
        UART_Print(0, "  %s\n", error);
}

std::optional<cable_record> cable_at(u32 index)
{
    interrupts_off lock;
    const cable_record *cable = cable_info_for_connector(index);
    return cable ? std::optional(*cable) : std::nullopt;
}

void dump_eeprom(const cable_record &cable)
{
    dump_hex(&cable.eeprom, sizeof cable.eeprom, DUMP_OFFSETS);
}

cli_result reg_read(words arguments)
{
    const std::optional<u32> address = value_of("addr=", arguments.first(1));
    if (!address)
        return invalid_argument();
    UART_Print(0, "   %u\n", managed_cable_qv_cpld_read_register(*address, true));
    return cli_result::done;
}

cli_result reg_toggle(words arguments)
{
    const std::optional<u32> address = value_of("addr=", arguments.first(1));
    if (!address)
        return invalid_argument();
    managed_cable_qv_cpld_toggle_register(*address);
    return cli_result::done;
}

cli_result intr_status(words)
{
    show_interrupt_pin("GPIO Read error");
    return cli_result::done;
}

void dump_all_cables()
{
    display_managed_cable_info();
    UART_Print(0, "Cable install map : 0x%X      Cable dbg mask    : 0x%X\n", cable_install_map.get(),
               cable_dbg_install_mask.get());
    show_interrupt_pin("GPIO read error");

    for (u32 index = 0; index < MANCAB_MAX_EXT_PORTS; index++) {
        const std::optional<cable_record> cable = cable_at(index);
        if (!cable)
            continue;
        if (!cable->state) {
            UART_Print(0, "%.*s cable is not present\n", NAME_WIDTH, cable->connector_name);
        } else if (cable->state.has(CABLE_FAILED_MASK)) {
            UART_Print(0, "%.*s cable is failed, state=0x%08X\n", NAME_WIDTH, cable->connector_name, cable->state.bits);
        } else {
            UART_Print(0, "%.*s cable data: state=0x%08X\n", NAME_WIDTH, cable->connector_name, cable->state.bits);
            dump_eeprom(*cable);
        }
    }
}

cli_result dump_data(words arguments)
{
    if (arguments.size() != 1) {
        dump_all_cables();
        return cli_result::done;
    }

    const std::optional<u32> index = value_of("conn=", arguments);
    if (!index)
        return invalid_argument();
    if (!check_valid_cable_index(*index))
        return cli_refuse("   invalid conn given (%u)\n", *index);
    const std::optional<cable_record> cable = cable_at(*index);
    if (!cable)
        return cli_refuse("   no cable information found for conn %u\n", *index);
    if (!cable->state)
        return cli_refuse("   cable is not present\n");
    dump_eeprom(*cable);
    return cli_result::done;
}

cli_result host_event(words arguments)
{
    const u32 index = value_of("conn=", arguments).value_or(NO_CONNECTOR);
    const std::optional<u32> detail = value_of("detail=", arguments);
    if (!check_valid_cable_index(index) || !detail || *detail > UINT16_MAX)
        return cli_refuse("   invalid arguments\n");

    event_id event = EVENT_CABLE;
    event.detail = static_cast<u16>(*detail);
    _log_event(event, index);
    return cli_result::done;
}

template <bool Disabled>
cli_result set_connector_disabled(words arguments)
{
    const std::optional<u32> index = value_of("conn=", arguments.first(1));
    if (!index)
        return invalid_argument();
    if (!check_valid_cable_index(*index))
        return invalid_connector(*index);

    if ((cable_dbg_install_mask >> *index & 1) == Disabled)
        sob_info("Ignoring command: connector %u %s\n", *index, Disabled ? "already disabled" : "is not disabled");
    else
        cable_dbg_install_mask = static_cast<u8>(cable_dbg_install_mask ^ 1 << *index);
    managed_cable_isr_handler();
    return cli_result::done;
}

cli_result set_state(words arguments)
{
    const auto is_known = [](const char *word) { return begins_with(word, "conn=") || begins_with(word, "state="); };
    if (!std::ranges::all_of(arguments, is_known))
        return invalid_argument();
    const u32 index = value_of("conn=", arguments).value_or(NO_CONNECTOR);
    cable_record *cable = cable_info_for_connector(index);
    if (!cable)
        return invalid_connector(index);
    const std::optional<u32> state = value_of("state=", arguments);
    if (!state)
        return cli_refuse("   no cable state specified.\n");

    interrupts_off lock;
    cable->state = {*state};
    return cli_result::done;
}

cli_result trigger_isr(words)
{
    managed_cable_isr_handler();
    return cli_result::done;
}

cli_result show_conn_map(words)
{
    if (board_get_external_connector_count() == 0)
        return cli_result::done;

    UART_Print(0, "ConnectorIndex   ConnectorName\n");
    for (u32 group = 0; group < MANCAB_MAX_EXT_PORTS; group++) {
        if (board_is_sig_group_internal(group))
            continue;
        const cable_record *cable = cable_info_for_connector(group);
        if (!cable)
            break;
        UART_Print(0, "  %u           %.*s\n", group, NAME_WIDTH, cable->connector_name);
    }
    return cli_result::done;
}

constexpr struct {
    const char *name;
    size_t least_arguments;
    cli_result (*run)(words arguments);
    const char *usage;
} commands[] = {
    {"reg_read", 1, reg_read, "{ reg_read | reg_toggle } addr=<value>"},
    {"reg_toggle", 1, reg_toggle, nullptr},
    {"intr_status", 0, intr_status, "intr_status"},
    {"dump_data", 0, dump_data, "dump_data conn=<conn #>"},
    {"host_event", 2, host_event, "host_event conn=<conn #> detail=<detail code>"},
    {"add_cable", 1, set_connector_disabled<false>, "add_cable conn=<conn #>"},
    {"remove_cable", 1, set_connector_disabled<true>, "remove_cable conn=<conn #>"},
    {"set_state", 2, set_state, "set_state conn=<conn #> state=<new state bitmap>"},
    {"trigger_isr", 0, trigger_isr, "trigger_isr"},
    {"show_conn_map", 0, show_conn_map, "show_conn_map"},
};

}  // namespace

cli_result cli_mancab(int argc, char **argv)
{
    const words line(argv, argc);
    for (const auto &command : commands)
        if (line.size() >= 2 + command.least_arguments && begins_with(line[1], command.name))
            return command.run(line.subspan(2));

    UART_Print(0, "invalid managed cable command\n");
    for (const auto &command : commands)
        if (command.usage)
            UART_Print(0, "   Usage:  mancab %s\n", command.usage);
    return cli_result::refused;
}

}  // namespace tarvo
