// Asks an expander what it is and what sits behind its phys, and has it reset a link.
#include "firmware/drives/drive/expander.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/protocol/devices/smp.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"

#include <algorithm>
#include <cstring>
#include <optional>

namespace tarvo {
namespace {

// Questions expanders over SMP and stores the answers in the device and expander tables.
// read_expander() keeps a fixed order: the general and manufacturer answers fill expander_traits,
// which tell how to ask about each phy and how to read its bay. The link reset and the spin-up
// check start from a drive instead, and find its expander and phy through attachment_of().
// Commands wait for the device, so they are sent outside the sections that hold interrupts off.
constexpr u8 CONNECTOR_FORMAT_UNKNOWN = 0xFF;
constexpr u8 NAA_IEEE_REGISTERED = 5;
// The format is the top four bits of the 64-bit identifier: 0x5000000000000001 shifted right by 60
// gives 5.
constexpr unsigned NAA_SHIFT = 60;
constexpr u8 TWO_EXPANDERS_PER_MODULE = 2;

// The length of a request by its function. smp_exchange() uses it for the CDB length, for the copy
// into the buffer and for the dword count of the long form.
u8 request_bytes(u8 function)
{
    switch (function) {
    case SMP_REPORT_GENERAL:
    case SMP_REPORT_MANUFACTURER:
        return sizeof(smp_response_header);
    case SMP_PHY_CONTROL:
        return sizeof(smp_request);
    default:
        return 12;
    }
}

// What the first answers of an expander say about how to read the later ones.
struct expander_traits {
    // Taken from the general answer; false if there was none, so later questions use the short
    // form.
    bool long_responses;
    // Where the bay has to be derived from the element index, this adds 1 to it.
    bool bays_count_from_0;
    // Only kept here; read_manufacturer() decides whether it may serve as the box's identifier. It
    // stays 0 without a general answer, and 0 fails the format test.
    u64 enclosure_id;
};

void read_general(const drive_commands &commands, expander_traits &traits)
{
    // Asked in the long form before anything is known about the expander; the flag in its answer
    // settles the form of the questions that follow in read_expander().
    const auto reply = smp_ask<smp_general>(commands, {.function = SMP_REPORT_GENERAL}, true);
    if (!reply.accepted())
        return;

    const smp_general &general = reply.response;
    PALDeviceInfo &device = pal_device(commands.drive);
    traits.long_responses = general.response_flags & SMP_GENERAL_LONG_RESPONSE;
    traits.enclosure_id = general.enclosure_id;
    // The loops over phys index the per-phy tables up to NumPhys, so the count is capped at
    // PAL_MAX_EXPANDER_PHYS. A count of 0 leaves the earlier value in place.
    if (general.phy_count != 0)  // else the answer was cut off before it
        device.NumPhys = static_cast<u16>(std::min<unsigned>(general.phy_count, PAL_MAX_EXPANDER_PHYS));
    if (general.routing_flags & SMP_GENERAL_TABLE_TO_TABLE)
        device.Flags &= ~DEV_FLAG_UNSUPPORTED_UPSTREAM;

    // A length of 0 does not show that the answer reaches as far as the zoning flags, so they are
    // not believed then.
    if (general.header.dwords != 0 && (general.zoning_flags & SMP_GENERAL_ZONING_ENABLED)) {
        UART_Print(0, "Expander D%03u reports zoning enabled\n", commands.drive);
        // The flag belongs to the whole controller: one zoned expander makes read_expander() ask
        // again about vacant phys on this one and on those read after it.
        if (!is_ssp_initiator_mode())
            PALMGR.Flags |= PALMGR_ZONING;
    }
}

bool is_product(const smp_manufacturer &maker, const char *prefix)
{
    // Only the length of the prefix is compared, because the field has a fixed width and need not
    // end in a zero byte. "SRVQB" thus matches any product that begins with it.
    return memcmp(maker.product, prefix, strlen(prefix)) == 0;
}

bool holds_spin_up_back(const smp_manufacturer &maker)
{
    return memcmp(maker.component_vendor, "ZEKORANT", sizeof(maker.component_vendor)) == 0 &&
           (maker.component_id == 0x8004 || maker.component_id == 0x8005);
}

// The named models report an identifier that is not the same for both halves of an enclosure.
bool enclosure_id_is_usable(const smp_manufacturer &maker, u64 enclosure_id)
{
    return (maker.format & SMP_MANUFACTURER_SAS_1_1_FORMAT) && enclosure_id >> NAA_SHIFT == NAA_IEEE_REGISTERED &&
           !is_product(maker, "SRVQA") && !is_product(maker, "ENQAA") && !is_product(maker, "ENQAB");
}

void read_manufacturer(const drive_commands &commands, expander_traits &traits)
{
    const auto reply =
        smp_ask<smp_manufacturer>(commands, {.function = SMP_REPORT_MANUFACTURER}, traits.long_responses);
    if (!reply.accepted())
        return;

    const smp_manufacturer &maker = reply.response;
    PALDeviceInfo &device = pal_device(commands.drive);
    PALExpInfo &expander = pal_expander(commands.drive);
    drive_inquiry &inquiry = drive_params[commands.drive].inquiry_data;
    // Taken only after the exchange, which waits. The name is then replaced in one piece, so
    // nothing that interrupts this task sees half of it.
    interrupts_off lock;

    memcpy(inquiry.vendor, maker.vendor, sizeof(inquiry.vendor));
    memcpy(inquiry.product, maker.product, sizeof(inquiry.product));
    memcpy(inquiry.revision, maker.revision, sizeof(inquiry.revision));
    inquiry.vendor_specific[0] = maker.component_revision;
    // spin_up_is_stuck() asks only expanders that carry this flag, as the byte it reads is vendor
    // specific.
    if (holds_spin_up_back(maker))
        expander.ChipFlags |= CHIP_REPORTS_HELD_SPIN_UP;
    expander.EnclosureKind = is_product(maker, "ENQBAA") || is_product(maker, "ENQDA") ? TWO_EXPANDERS_PER_MODULE : 0;
    traits.bays_count_from_0 = is_product(maker, "SRVQB");

    const bool is_switch = is_product(maker, "SWITCH");
    if (is_switch) {
        device.Flags |= DEV_FLAG_SWITCH_EXPANDER;
        UART_Print(0, "D%03u is a switch expander\n", commands.drive);
    }

    // A switch never takes the identifier as its own. A switch or onboard expander without a
    // usable one gets 0, while any other expander keeps the BoxID it had. The switch flag must be
    // set before this, since the second branch tests it.
    if (!is_switch && enclosure_id_is_usable(maker, traits.enclosure_id)) {
        device.Flags |= DEV_FLAG_OWN_BOX_ID;
        expander.BoxID = traits.enclosure_id;
    } else if (device.Flags & (DEV_FLAG_SWITCH_EXPANDER | DEV_FLAG_ONBOARD_EXPANDER)) {
        expander.BoxID = 0;
    }
}

// Older expanders end their answer before the slot's number.
u8 bay_of(const smp_discover &phy, const expander_traits &traits)
{
    if (!is_SES_end_device_connector(phy.connector_type))
        return phy.connector_element_index;
    // The length field counts dwords after the header. With a 4-byte header, 12 dwords make 52
    // bytes, so the slot number counts only if its offset is below 52; a length of 0 means that it
    // is absent.
    const bool has_slot = sizeof phy.header + phy.header.dwords * sizeof(u32) > offsetof(smp_discover, slot_number);
    return has_slot ? phy.slot_number : phy.connector_element_index + traits.bays_count_from_0;
}

void read_connector(const drive_commands &commands, const expander_traits &traits, u8 phy)
{
    const auto reply = smp_ask<smp_discover>(commands, {.function = SMP_DISCOVER, .phy = phy}, traits.long_responses);
    const smp_discover &found = reply.response;
    PALDeviceInfo &device = pal_device(commands.drive);
    PALExpInfo &expander = pal_expander(commands.drive);
    interrupts_off lock;

    // Noted before the test for acceptance, so that a vacant phy is recorded even when its answer
    // counts as a refusal.
    if (reply.delivered() && found.header.result == SMP_PHY_VACANT) {
        expander.PhyRouteAttr[phy] = ROUTE_VACANT;
        device.NegLinkRate[phy] = LINK_RATE_UNKNOWN;
    }
    if (!reply.accepted())
        return;

    const bool is_switch = device.Flags.has(DEV_FLAG_SWITCH_EXPANDER);
    // A switch's slot number is stored as it came; for other expanders bay_of() chooses between
    // the slot and the element index.
    expander.PhyConnInfo[phy] = {found.connector_type, found.connector_element_index,
                                 is_switch ? found.slot_number : bay_of(found, traits), 0};
    if (is_switch) {
        board_convert_qv_connector_format(expander.PhyConnName[phy], found.vendor_specific);
        // The first phy that supplies a format sets it for the whole expander. Callers therefore
        // reset ConnFormat to unknown before they loop over the phys.
        if (expander.ConnFormat == CONNECTOR_FORMAT_UNKNOWN)
            expander.ConnFormat = found.slot_group;
    }
}

// A phy of another zone looks vacant, but its bay is still there.
void read_connector_across_zones(const drive_commands &commands, const expander_traits &traits, u8 phy)
{
    const smp_request request = {.function = SMP_DISCOVER, .ignore_zone_group = 1, .phy = phy};
    const auto reply = smp_ask<smp_discover>(commands, request, traits.long_responses);

    interrupts_off lock;
    // Only the type is taken over. The route stays ROUTE_VACANT, so the phy itself still counts as
    // vacant.
    if (reply.accepted())
        pal_expander(commands.drive).PhyConnInfo[phy].type = reply.response.connector_type;
}

void read_base_error_counts(const drive_commands &commands, const expander_traits &traits, u8 phy)
{
    const smp_request request = {.function = SMP_REPORT_PHY_ERROR_LOG, .phy = phy};
    const auto reply = smp_ask<smp_phy_error_log>(commands, request, traits.long_responses);
    PALExpInfo &expander = pal_expander(commands.drive);
    interrupts_off lock;

    // Cleared first, so that a failed exchange leaves bases of 0 rather than old counts. The times
    // are renewed only along with counts that really came.
    expander.InvalidDwordBase[phy] = expander.DisparityBase[phy] = 0;
    if (reply.accepted()) {
        expander.InvalidDwordBase[phy] = reply.response.invalid_dwords;
        expander.DisparityBase[phy] = reply.response.disparity_errors;
        expander.InvalidDwordTime[phy] = expander.DisparityTime[phy] = OS_time_get();
    }
}

bool is_vacant(unsigned expander, u8 phy)
{
    // Released on return, before the caller sends the next question, which has to wait.
    interrupts_off lock;
    return pal_expander(expander).PhyRouteAttr[phy] == ROUTE_VACANT;
}

void read_expander(const drive_commands &commands)
{
    const PALDeviceInfo &device = pal_device(commands.drive);
    expander_traits traits = {};
    // Must come first: it settles the answer form and the enclosure identifier that
    // read_manufacturer() needs, and the phy count for the loops below, which see it because
    // device is a reference.
    read_general(commands, traits);
    read_manufacturer(commands, traits);

    pal_expander(commands.drive).ConnFormat = CONNECTOR_FORMAT_UNKNOWN;
    for (u8 phy = 0; phy < device.NumPhys; phy++)
        read_connector(commands, traits, phy);

    // Relies on the first pass having marked the vacant phys.
    if ((PALMGR.Flags & PALMGR_ZONING) && !(device.Flags & DEV_FLAG_SWITCH_EXPANDER))
        for (u8 phy = 0; phy < device.NumPhys; phy++)
            if (is_vacant(commands.drive, phy))
                read_connector_across_zones(commands, traits, phy);

    for (u8 phy = 0; phy < device.NumPhys; phy++)
        read_base_error_counts(commands, traits, phy);
}

// Where a drive hangs: the device index of its expander and one phy there, the lowest if the path
// has several.
struct expander_phy {
    unsigned expander;
    u8 phy;
};

// None when the index has come to belong to a drive that hangs on the adapter itself.
std::optional<expander_phy> attachment_of(unsigned device)
{
    // Parent and phy are copied out together, so they belong to the same path even if it changes
    // once interrupts are on again.
    interrupts_off lock;
    const pal_dev_path_info &path = active_path(pal_device(device));
    if (!is_behind_expander(path))
        return {};
    return expander_phy{path.ParentDevIndex, lowest_parent_phy(path)};
}

}  // namespace

// Carries one request and its answer. A device flagged as an expander gets the request at the
// start of the buffer and answers at SMP_RESPONSE_OFFSET; for any other the request travels in the
// CDB alone and the answer lands at the start. The buffer must hold SMP_RESPONSE_OFFSET plus
// response_bytes in both cases.
request_status smp_exchange(const drive_commands &commands, smp_request request, bool long_form, void *response,
                            u32 response_bytes)
{
    assert_may_wait_for_drives();
    preq_struct *preq = commands.physical;
    const u8 bytes = request_bytes(request.function);
    if (long_form) {
        // Both counts leave out the header. With a 4-byte header, a 12-byte request counts 2
        // dwords and a 52-byte answer 12. response_bytes must be at least the header's size, and
        // the count must fit in 8 bits.
        request.response_dwords = static_cast<u8>((response_bytes - sizeof(smp_response_header)) / sizeof(u32));
        request.request_dwords = static_cast<u8>((bytes - sizeof(smp_response_header)) / sizeof(u32));
    }

    const bool in_buffer = pal_device(commands.drive).Flags.has(DEV_FLAG_EXPANDER);
    memset(commands.buffer, 0, SMP_RESPONSE_OFFSET + response_bytes);
    if (in_buffer)
        memcpy(commands.buffer, &request, bytes);
    // Fills the whole CDB field, so smp_request must be at least as large; cdb_length tells how
    // much of it counts.
    memcpy(preq->cdb, &request, sizeof(preq->cdb));
    preq->cdb_length = bytes;

    preq->request_type = PREQ_TYPE_SMP;
    const request_status status = commands.send(op::smp(in_buffer), response_bytes);
    // The physical request is used again by later commands, which must not go out as SMP.
    preq->request_type = PREQ_TYPE_SCSI;

    // Copied whatever the status. The buffer was cleared before the send, so parts that never
    // arrived read as 0.
    memcpy(response, commands.buffer + (in_buffer ? SMP_RESPONSE_OFFSET : 0), response_bytes);
    return status;
}

void PAL_CO_GetExpanderParams(unsigned device)
{
    // The event task works with a logical request and a buffer set aside for it, and takes neither
    // from the shared pools.
    const bool hot_plug = current_task_id() == TASK_PAL_EVENT;
    const pooled_logical logical(hot_plug ? hot_logical : nullptr);
    const sector_buffer own = hot_plug ? sector_buffer() : XRRAM_buffer(SMP_BUFFER_SECTORS);

    const bool all = device >= PAL_MAX_DEVICES;
    const unsigned last = all ? PAL_TOP_MGMT_INDEX : device;
    // Runs once for a single index; for all, it covers the management devices up to and including
    // PAL_TOP_MGMT_INDEX. The commands object is a temporary, so each expander's physical request
    // is given back before the next is taken.
    for (unsigned index = all ? PALMGR.MgmtDevEndIndex.get() : device; index <= last; index++)
        if (is_expander(pal_device(index)))
            read_expander(drive_commands(index, logical, hot_plug ? hot_plug_buffer : own.data()));
}

// Refreshes only the connectors. The phy count, the names and the error bases stay as
// read_expander() left them.
void GetExpanderDiscoverParams(unsigned expander)
{
    const owned_buffer buffer = SHRAM_buffer(SMP_BUFFER_SECTORS * BLOCK_BYTES);
    const drive_commands commands(expander, get_thread_logical(), buffer);
    const auto general = smp_ask<smp_general>(commands, {.function = SMP_REPORT_GENERAL}, true);

    expander_traits traits = {};
    traits.long_responses = general.accepted() && (general.response.response_flags & SMP_GENERAL_LONG_RESPONSE);
    {
        interrupts_off lock;
        // Taken from the product name stored earlier, which saves asking for the manufacturer
        // again.
        traits.bays_count_from_0 = memcmp(drive_params[expander].inquiry_data.product, "SRVQB", strlen("SRVQB")) == 0;
        pal_expander(expander).ConnFormat = CONNECTOR_FORMAT_UNKNOWN;
    }
    for (u8 phy = 0; phy < pal_device(expander).NumPhys; phy++)
        read_connector(commands, traits, phy);
}

request_status SendSmpPhyControlLinkReset(unsigned device, logical_request *lreq, void *buffer)
{
    // Only the header is of interest here, so the answer has no fields of its own.
    struct phy_control {
        smp_response_header header;
    };

    const std::optional attachment = attachment_of(device);
    if (!attachment)
        return STATUS_FAILED;
    const auto [expander, phy] = *attachment;
    // Declared before commands, which keeps a pointer into it, so it is also released after it.
    const sector_buffer own = buffer ? sector_buffer() : XRRAM_buffer(SMP_BUFFER_SECTORS);
    const drive_commands commands(expander, lreq, buffer ? buffer : own.data());

    const smp_request request = {.function = SMP_PHY_CONTROL, .phy = phy, .phy_operation = SMP_PHY_LINK_RESET};
    const auto reply = smp_ask<phy_control>(commands, request);
    if (!reply.accepted())
        UART_Print(0, "\n...Phy control fatal error: Expander D%03u, Phy=%u\n\n", expander, phy);
    return reply.status;
}

request_status ChkExpndrNotifyEnableSpinupFailure(unsigned drive, preq_struct *preq, logical_request *lreq,
                                                  void *buffer, u8 *held)
{
    const std::optional attachment = attachment_of(drive);
    if (!attachment)
        return STATUS_FAILED;
    const auto [expander, phy] = *attachment;
    const pooled_logical request(lreq);
    const sector_buffer own = buffer ? sector_buffer() : XRRAM_buffer(SMP_BUFFER_SECTORS);
    const drive_commands commands(expander, request, buffer ? buffer : own.data(), preq);

    const auto reply = smp_ask<smp_discover>(commands, {.function = SMP_DISCOVER, .phy = phy});
    // Written only when the expander accepts the question, so the caller must give it a starting
    // value.
    if (reply.accepted())
        *held = reply.response.vendor_specific[0];
    // This may be the caller's own request, which should not go back in the state the SMP exchange
    // left it in.
    sanitize_physical(commands.physical);
    return reply.status;
}

bool spin_up_is_stuck(unsigned drive, preq_struct *preq, logical_request *lreq, void *buffer)
{
    {
        // The scope ends before the exchange below, which waits and cannot run with interrupts
        // off.
        interrupts_off lock;
        const pal_dev_path_info &path = active_path(pal_device(drive));
        if (!is_behind_expander(path) || !(pal_expander(path.ParentDevIndex).ChipFlags & CHIP_REPORTS_HELD_SPIN_UP))
            return false;
    }

    u8 held = 0;
    // A failed exchange counts as stuck. One that succeeds without an accepted answer leaves held
    // at 0 and counts as not stuck. held is read only after the call has had its chance to set it,
    // as the left side of || is finished first.
    return !status_succeeded(ChkExpndrNotifyEnableSpinupFailure(drive, preq, lreq, buffer, &held)) || held;
}

}  // namespace tarvo
