// Management commands that carry something else. A CSMI request succeeds as a command: its header tells how it went.
#include "firmware/commands/bmic/pass_through_commands.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "firmware/board/hw/board/board.h"
#include "firmware/board/nvram/manufacturing.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/cli/line_reader.h"
#include "firmware/commands/parse/pass_through.h"
#include "firmware/drives/drive/link_errors.h"
#include "firmware/protocol/bmic/csmi.h"
#include "firmware/protocol/devices/ata.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u32 EMPTY_SENSE_BYTES = 1088;
constexpr u8 ALL_PROTOCOLS = CSMI_PROTOCOL_SATA | CSMI_PROTOCOL_SMP | CSMI_PROTOCOL_STP | CSMI_PROTOCOL_SSP;

struct csmi_link_errors {
    csmi_ioctl_header header;
    pal_link_errors errors;
};
static_assert(sizeof(csmi_link_errors) == 48);

struct csmi_refusal {
    csmi_ioctl_header header;
};

// ---- The phys

bool phy_is_in(u32 map, u32 phy)
{
    return phy < PAL_MAX_CTLR_PHYS && (map >> phy & 1);
}

// The first present device for which `wanted` holds and whose active path begins at this phy of the controller.
template <typename Predicate>
PALDeviceInfo *device_behind(u32 phy, Predicate wanted)
{
    assert_interrupts_off();
    for (u32 index = 0; index < PAL_MAX_DEVICES; index++) {
        PALDeviceInfo &device = pal_device(index);
        if (device.DevPresStatus && phy_is_in(active_path(device).CtlrPhyMap, phy) && wanted(device))
            return &device;
    }
    return nullptr;
}

// The phys of a wide link pair up in their order.
u8 far_phy(const pal_dev_path_info &path, u32 phy)
{
    int rank = std::popcount(path.CtlrPhyMap & ((1u << phy) - 1));
    for (u8 far = 0; far < PAL_MAX_EXPANDER_PHYS; far++)
        if (path.DevPhyMap.has(far) && rank-- == 0)
            return far;
    return 0;
}

csmi_identify attached_to(u32 phy)
{
    PALDeviceInfo *device = device_behind(phy, [](PALDeviceInfo &it) { return active_path(it).NumHops == 1; });
    if (!device)
        return {};

    const pal_dev_path_info &path = active_path(*device);
    csmi_identify attached = {.sas_address = load_be64(path.WWN), .phy = far_phy(path, phy)};
    if (device->DeviceType == PAL_DEV_SAS) {
        attached.device_type = CSMI_END_DEVICE;
        attached.target_protocols = CSMI_PROTOCOL_SSP;
    } else if (device->DeviceType == PAL_DEV_SATA) {
        attached.device_type = CSMI_END_DEVICE;
        attached.target_protocols = CSMI_PROTOCOL_SATA | CSMI_PROTOCOL_STP;
        attached.phy = 0;
    } else if (is_expander(*device)) {
        attached.device_type = CSMI_EDGE_EXPANDER;
        attached.target_protocols = CSMI_PROTOCOL_SMP;
    }
    return attached;
}

u8 in_both_halves(u8 link_rate)
{
    return static_cast<u8>(link_rate << 4 | link_rate);
}

csmi_phy describe_phy(u8 phy)
{
    return {.own = {.device_type = CSMI_END_DEVICE,
                    .initiator_protocols = ALL_PROTOCOLS,
                    .sas_address = load_be64(get_board_wwid()) + phy / PAL_MAX_CTLR_PHYS,
                    .phy = phy},
            .port = phy,
            .negotiated_link_rate = phy < PAL_MAX_CTLR_PHYS ? PALMGR.PhyNegLinkRate[phy].get() : u8{LINK_RATE_UNKNOWN},
            .min_link_rate = in_both_halves(PALRoot[0].MinSupportedLinkRate),
            .max_link_rate = in_both_halves(PALRoot[0].MaxSupportedLinkRate),
            .auto_discover = CSMI_DISCOVER_COMPLETE,
            .attached = attached_to(phy)};
}

// ---- The requests

csmi_result get_phy_info(csmi_phy_info &request)
{
    request = {.header = request.header, .phy_count = std::min(board_get_number_of_phys(), CSMI_MAX_PHYS)};

    interrupts_off lock;
    for (u8 number = 0; number < request.phy_count; number++) {
        csmi_phy &phy = request.phy[number] = describe_phy(number);
        const u64 attached = phy.attached.sas_address;
        if (number != 0 && attached != 0 && attached == request.phy[number - 1].attached.sas_address)
            phy.port = request.phy[number - 1].port;
    }
    return CSMI_SUCCESS;
}

csmi_result get_link_errors(csmi_link_errors &request)
{
    const u8 number = request.errors.phy;
    if (number >= board_get_number_of_phys())
        return CSMI_NO_SUCH_PHY;

    request.errors = {.reset_counts = request.errors.reset_counts};
    logical_request *own = alloc_logical_request();
    if (!read_controller_phy_errors(own, board_logical_to_physical_phy(number), request.errors))
        request.errors = {};
    free_logical_request(own);
    request.errors.phy = number;
    return CSMI_SUCCESS;
}

csmi_result get_sata_signature(csmi_sata_signature &request)
{
    if (request.phy >= board_get_number_of_phys())
        return CSMI_NO_SUCH_PHY;

    interrupts_off lock;
    const PALDeviceInfo *disk = device_behind(board_logical_to_physical_phy(request.phy), [](PALDeviceInfo &it) {
        return it.DeviceType == PAL_DEV_SATA && it.Flags.has(DEV_FLAG_DIRECT_ATTACHED);
    });
    if (!disk)
        return CSMI_NO_SATA_DEVICE;
    memcpy(request.fis, disk->SATA_Signature, sizeof(request.fis));
    return request.fis[0] == FIS_TYPE_REGISTER_D2H ? CSMI_SUCCESS : CSMI_NO_SATA_SIGNATURE;
}

csmi_result refuse(csmi_refusal &)
{
    return CSMI_BAD_CONTROL_CODE;
}

// A host buffer that is too short gets what it has room for. The request lies where a port driver can reach it.
template <typename Request>
handler_result serve(logical_request *lreq, csmi_result (*fill)(Request &))
{
    if (lreq->block_count < sizeof(Request))
        UART_Print(0, "WARNING: CSMI buffer size requested not as large as expected (%zu, %u)\n", sizeof(Request),
                   lreq->block_count);

    const owned_buffer buffer = SHRAM_buffer(sizeof(Request));
    auto &request = buffer.as<Request>();
    bmic_fetch_parse_data(lreq, &request, sizeof(request));
    request.header.return_code = fill(request);
    return finish_with_reply(lreq, request);
}

}  // namespace

handler_result bmic_csmi_pass_thru(logical_request *lreq)
{
    lreq->block = csmi_short_code(lreq->block);
    switch (lreq->block) {
    case CSMI_GET_PHY_INFO:
        return serve(lreq, get_phy_info);
    case CSMI_GET_LINK_ERRORS:
        return serve(lreq, get_link_errors);
    case CSMI_GET_SATA_SIGNATURE:
        return serve(lreq, get_sata_signature);
    case CSMI_SMP_PASS_THROUGH:
        return bmic_CissScsiMapper(lreq);
    case CSMI_SET_PHY_INFO:
        UART_Print(0, "CC_CSMI_SAS_SET_PHY_INFO trapped\n");
        break;
    case CSMI_SSP_PASS_THROUGH:
        sob_alert("CC_CSMI_SAS_SSP_PASSTHRU not supported in 1st release\n");
        UART_Print(0, "SSP passthru supported as standard SCSI passthru\n");
        break;
    case CSMI_STP_PASS_THROUGH:
        sob_alert("CC_CSMI_SAS_STP_PASSTHRU not currently supported, may eventually\n");
        break;
    default:
        UART_Print(0, "Unknown CSMI command: 0x%lx\n", lreq->block);
    }
    return serve(lreq, refuse);
}

handler_result bmic_cli_pass_through(logical_request *lreq)
{
    const bool accepted = command_data_bytes(lreq) != 0 && cli_pass_through_from_host(lreq) == CLI_ACCEPTED;
    return finish_command(lreq, accepted ? STATUS_GOOD : STATUS_INVALID);
}

handler_result bmic_get_request_sense_data(logical_request *lreq)
{
    return finish_with_buffer(lreq, heap_buffer(EMPTY_SENSE_BYTES), EMPTY_SENSE_BYTES);
}

}  // namespace tarvo
