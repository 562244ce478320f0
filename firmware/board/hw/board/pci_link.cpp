// The negotiated PCI Express link.
#include "firmware/board/hw/board/pci_link.h"

#include "firmware/board/hal_varkel/pci_identity.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u16 LINK_DE_EMPHASIS = 0x01;

// Of one lane.
struct pcie_generation {
    u32 MT_per_second;
    u32 raw_MBs;
    u32 data_MiBs;
    u32 data_MBs;
};

// By speed code, from 1.
constexpr pcie_generation generations[] = {
    {2500, 250, 190, 200},
    {5000, 500, 380, 400},
    {8000, 985, 750, 790},
    {16000, 1970, 1500, 1580},
};
constexpr u32 FASTEST_SUPPORTED_SPEED = 3;

struct link_settings {
    u8 revision;
    u8 lanes;
    u8 speed;
    bool de_emphasis;
};

shared<u32> pci_bandwidth_MBs;
link_settings last_reported;

link_settings read_link()
{
    bridge_info bridge;
    HAL_API_Bridge_GetInfo(&bridge);
    return {.revision = bridge.revision_id,
            .lanes = bridge.pcie.link_width(),
            .speed = bridge.pcie.link_speed(),
            .de_emphasis = (bridge.upstream.link_status & LINK_DE_EMPHASIS) != 0};
}

}  // namespace

void show_pci_settings(u32 revision, u32 lanes, u32 speed_code, bool de_emphasis)
{
    const bool known = speed_code >= 1 && speed_code <= FASTEST_SUPPORTED_SPEED;
    const pcie_generation lane = known ? generations[speed_code - 1] : pcie_generation{};

    UART_Print(0, "PCI device rev=0x%x lanes=%u rate=", revision, lanes);
    if (!known)
        UART_Print(0, "unknown (%u) ", speed_code);

    // The fraction is shown as it stands in megatransfers: 2.500, but 5.0.
    UART_Print(0, "%u.%u GT/s (%u MB/sec) ", lane.MT_per_second / 1000, lane.MT_per_second % 1000,
               lanes * lane.raw_MBs);
    UART_Print(0, de_emphasis ? "de-emphasis=-3.5dB\n" : "de-emphasis=-6.0dB\n");
    pci_bandwidth_MBs = lanes * lane.data_MBs;
    UART_Print(0, "pci_bandwidth_MBs = %d\n", pci_bandwidth_MBs.get());
}

void pci_bandwidth_show()
{
    const link_settings link = read_link();
    if (link.lanes == last_reported.lanes && link.speed == last_reported.speed &&
        link.de_emphasis == last_reported.de_emphasis)
        return;
    show_pci_settings(link.revision, link.lanes, link.speed, link.de_emphasis);
    SetInitPCIParams(link.speed, link.de_emphasis);
    last_reported = link;
}

u32 pci_bandwidth_get_MBs()
{
    return pci_bandwidth_MBs;
}

void pci_show_link()
{
    const link_settings link = read_link();
    show_pci_settings(link.revision, link.lanes, link.speed, link.de_emphasis);
}

void pci_show_speed_table()
{
    UART_Print(0, "Gen | Link (MT/s) | Raw (MB/s) | Data (MiB/s) | Data (MB/s)\n");
    UART_Print(0, "-----------------------------------------------------------\n");
    u32 number = 1;
    for (const pcie_generation &lane : generations)
        UART_Print(0, "%u   | %11u | %10u | %12u | %11u\n", number++, lane.MT_per_second, lane.raw_MBs, lane.data_MiBs,
                   lane.data_MBs);
}

}  // namespace tarvo
