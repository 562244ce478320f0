// "ahci". A drive is named by its bay's number, which it keeps while it is away.
#include "firmware/commands/cli/drives/ahci_console.h"

#include <cstring>

#include "firmware/ports/pal_ahci/ahci_link.h"
#include "firmware/runtime/console/arguments.h"

namespace tarvo {
namespace {

// Of the only adapter, or of one of those behind the virtual root.
AhciPortInfo *port_of(unsigned drive)
{
    pal_root &root = PALRoot[0];
    pal_root *first =
        root.Protocol == PAL_PROTOCOL_VIRTUAL ? static_cast<pal_root *>(root.ProtocolRootPtr.get()) : &root;
    for (pal_root *each = first; each; each = each->pNext) {
        AhciPortInfo *port = AhciPortOfHandle(adapter_of(each), drive);
        if (port && port->phy == drive)
            return port;
    }
    return nullptr;
}

}  // namespace

cli_result cli_ahci_handler(int argc, char **argv)
{
    if (argc >= 2 && strcmp(argv[1], "stats") == 0)
        return cli_refuse("AHCI stats not enabled!\n");

    const bool add = argc == 3 && strcmp(argv[1], "add") == 0;
    if (!add && (argc != 3 || strcmp(argv[1], "remove") != 0)) {
        UART_Print(0, "   Syntax:  %s remove <drive>\n", argv[0]);
        UART_Print(0, "   Syntax:  %s add <drive>\n", argv[0]);
        return cli_refuse("   Syntax:  %s stats [detail] [reset]\n", argv[0]);
    }

    const std::optional<unsigned> drive = cli_drive(argv[2]);
    if (!drive || cli_check_invalid_mode())
        return cli_result::refused;
    AhciPortInfo *port = port_of(*drive);
    if (!port)
        return cli_refuse("   D%03u has no AHCI port\n", *drive);
    add ? ahci_cli_fake_hot_add(*port) : ahci_cli_fake_hot_remove(*port);
    return cli_result::done;
}

}  // namespace tarvo
