// Compares the error counters of the controller's, the expanders' and the drives' phys with their base counts.
// A limit doubles each time that it is exceeded, so a link that is always noisy is reported ever more rarely.
#include "firmware/drives/drive/link_errors.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/expander.h"
#include "firmware/protocol/devices/scsi_pages.h"
#include "firmware/protocol/devices/smp.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/discovery_state.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace tarvo {

shared<u32> last_phy_error_check_time;
shared<u8> verbose_link_monitor;

namespace {

constexpr u32 BASE_LIFETIME_TICKS = 24 * 3600 * TICKS_PER_SECOND;
constexpr u32 FIRST_LIMIT = 500;
constexpr u32 FIRST_CRC_LIMIT = 50;
constexpr u32 RESET_PROBLEM_LIMIT = 5;
constexpr u32 EXPANDER_LINK_LIMIT = 10;  // many drives depend on such a link
constexpr u32 LIMIT_CEILING = 0x1000000;

constexpr u8 VERBOSE_WITH_DATA = 2;
constexpr u32 WORK_BUFFER_BYTES = 3072;

u32 next_limit(u32 limit, u32 first)
{
    return limit < LIMIT_CEILING / 2 ? 2 * limit : first;
}

bool has_expired(u32 base_time)
{
    return OS_time_get() - base_time > BASE_LIFETIME_TICKS;
}

// 0 stands for no base at all.
u32 base_time_now()
{
    return std::max(OS_time_get(), 1u);
}

s32 growth(u32 count, u32 base)
{
    return static_cast<s32>(count - base);
}

// A count that has passed the limit is the base of the next report.
bool exceeds(u32 count, u32 &base, u32 limit)
{
    if (count - base <= limit)
        return false;
    base = count;
    return true;
}

// ---- The controller's phys

void judge_controller_phy(pal_root &root, unsigned phy, u32 invalid, u32 disparity)
{
    interrupts_off lock;
    u32 &invalid_base = root.InvalidDwordCount[phy];
    u32 &disparity_base = root.RunningDisparityErrorCount[phy];
    u32 &limit = root.ErrorLimit[phy];

    const bool restarted = (root.PhyStsChgdMap >> phy & 1) || (root.Flags & ROOT_RESTARTED);
    const bool counters_cleared = growth(invalid, invalid_base) < 0 || growth(disparity, disparity_base) < 0;
    const bool noisy =
        !restarted && !counters_cleared && std::max(invalid - invalid_base, disparity - disparity_base) > limit;
    if (noisy) {
        UART_Print(0,
                   "Error(s) detected on controller phy %u\n\tInvalid DWORD Count - Initial: %u\tCurrent: %u\n"
                   "\tDisparity Error Count - Initial: %u\tCurrent: %u\n",
                   phy, invalid_base, invalid, disparity_base, disparity);
        root.ErrorEventGeneratedMap |= 1u << phy;
        exceeds(invalid, invalid_base, limit);
        exceeds(disparity, disparity_base, limit);
        limit = next_limit(limit, FIRST_LIMIT);
    }

    const bool start_over = restarted || (!counters_cleared && has_expired(root.LastErrorCheckTime[phy]));
    if (start_over) {
        limit = FIRST_LIMIT;
        root.PhyStsChgdMap &= ~(1u << phy);
    }
    if (start_over || counters_cleared) {
        invalid_base = invalid;
        disparity_base = disparity;
        root.LastErrorCheckTime[phy] = OS_time_get();
    }
    if (noisy)
        _log_event(EVENT_DEVICE_PHY_ERRORS, PAL_CONTROLLER_INDEX, 0, phy);
}

void check_controller_phys(logical_request *lreq, void *buffer)
{
    auto &errors = *static_cast<pal_link_errors *>(buffer);
    for (unsigned number = 0; number < board_get_number_of_phys(); number++) {
        const u32 phy = board_logical_to_physical_phy(number);
        errors = {.reset_counts = 1};
        if (read_controller_phy_errors(lreq, phy, errors))
            judge_controller_phy(PALRoot[0], phy, errors.invalid_dwords, errors.running_disparity_errors);
    }
}

// ---- The expanders' phys

// One of the two counters of an expander's phy.
struct expander_counter {
    u32 count;
    u32 &base;
    u32 &base_time;

    s32 grown() const { return growth(count, base); }

    void retake_base_if(bool condition)
    {
        if (condition) {
            base = count;
            base_time = OS_time_get();
        }
    }
};

void judge_expander_phy(unsigned index, u8 phy, const smp_phy_error_log &log)
{
    interrupts_off lock;
    PALDeviceInfo &device = pal_device(index);
    PALExpInfo &expander = pal_expander(index);
    expander_counter counters[] = {
        {log.invalid_dwords, expander.InvalidDwordBase[phy], expander.InvalidDwordTime[phy]},
        {log.disparity_errors, expander.DisparityBase[phy], expander.DisparityTime[phy]},
    };

    // A link that goes down or comes up always takes errors.
    const pal_root *root = active_path(device).PALRootPtr;
    if (!link_is_up(device.NegLinkRate[phy]) || expander.ChangedPhyMap.has(phy) || (root->Flags & ROOT_RESTARTED)) {
        expander.ChangedPhyMap.clear(phy);
        for (expander_counter &counter : counters)
            counter.retake_base_if(counter.grown() != 0);
        return;
    }

    const s32 most = std::max(counters[0].grown(), counters[1].grown());
    if (most > 0 && !expander.ErrorPrintedPhyMap.has(phy)) {
        UART_Print(
            0,
            "First error(s) detected on expander D%03u, phy %u\n\tInvalid DWORD Count - Initial: %u\tCurrent: %u\n"
            "\tDisparity Error Count - Initial: %u\tCurrent: %u\n",
            index, phy, counters[0].base, counters[0].count, counters[1].base, counters[1].count);
        expander.ErrorPrintedPhyMap.set(phy);
        note_error_in_box(index);
    }

    const s32 limit = expander.PhyRouteAttr[phy] == ROUTE_DIRECT ? FIRST_LIMIT : EXPANDER_LINK_LIMIT;
    for (expander_counter &counter : counters)
        counter.retake_base_if(counter.grown() < 0 || counter.grown() > limit || has_expired(counter.base_time));
    if (most > limit && !(device.Flags & DEV_FLAG_ONBOARD_EXPANDER)) {
        expander.ErrorEventPhyMap.set(phy);
        _log_event(EVENT_DEVICE_PHY_ERRORS, index, device.ActivePath, phy);
    }
}

bool phy_is_worth_asking(unsigned index, u8 phy)
{
    interrupts_off lock;
    const u16 attached = pal_device(index).PhytoIndex[phy];
    return pal_device(index).NegLinkRate[phy] != LINK_RATE_DISABLED &&
           pal_expander(index).PhyRouteAttr[phy] != ROUTE_VACANT &&
           !(attached < PAL_MAX_DEVICES && pal_device(attached).DevState == DEV_RESETTING);
}

void check_expander_phys(unsigned index, logical_request *lreq, void *buffer)
{
    PALDeviceInfo &device = pal_device(index);
    if (!is_expander(device) || !drive_params[index].non_disk_device_present ||
        !(active_path(device).CtlrPhyMap & PALMGR.CtlrPhyActiveMap))
        return;

    const drive_commands commands(index, lreq, buffer);
    for (u8 phy = 0; phy < device.NumPhys; phy++) {
        if (!phy_is_worth_asking(index, phy))
            continue;
        const auto reply = smp_ask<smp_phy_error_log>(commands, {.function = SMP_REPORT_PHY_ERROR_LOG, .phy = phy});
        if (reply.accepted())
            judge_expander_phy(index, phy, reply.response);
    }
}

// ---- The drives' phys

struct sas_port_parameter {
    be16 code;
    u8 control;
    u8 length;
    u8 protocol;
    u8 reserved;
    u8 generation;
    u8 phy_count;
};

struct sas_phy_descriptor {
    u8 reserved_0[3];
    u8 length;
    u8 reserved_4[4];
    u8 sas_address[PAL_WWN_BYTES];
    u8 reserved_16[34];
    u8 event_bytes;
    u8 event_count;
};
static_assert(sizeof(sas_phy_descriptor) == 52);

struct sas_phy_event {
    u8 reserved[3];
    u8 source;
    be32 value;
    be32 threshold;
};

constexpr unsigned LOG_ITEM_HEADER_BYTES = 4;  // which the length of a parameter or descriptor leaves out

struct sas_phy_counts {
    u32 invalid_dwords;
    u32 disparity_errors;
    u32 losses_of_sync;
    u32 reset_problems;
};

sas_phy_counts counts_of(const sas_phy_descriptor &descriptor, const u8 *end)
{
    sas_phy_counts counts = {};
    u32 *by_source[] = {&counts.invalid_dwords, &counts.disparity_errors, &counts.losses_of_sync,
                        &counts.reset_problems};

    const auto *event = reinterpret_cast<const sas_phy_event *>(&descriptor + 1);
    for (unsigned i = 0; i < descriptor.event_count && reinterpret_cast<const u8 *>(event + 1) <= end; i++, event++)
        if (event->source >= 1 && event->source <= count_of(by_source))
            *by_source[event->source - 1] = event->value;
    return counts;
}

constexpr char SAS_CHECK[] = "check_SAS_drive_phy_DWORD_errors";

void show_sas_phy(const pal_dev_path_info &path, unsigned phy, const sas_phy_counts &now)
{
    UART_Print(0, "\t dev_path_info->InvalidDwordCount   = %8d invalid_dword_count   = %8d idc_delta  = %8d\n",
               path.InvalidDwordCount[phy], now.invalid_dwords, now.invalid_dwords - path.InvalidDwordCount[phy]);
    UART_Print(0, "\t dev_path_info->DisparityErrorCount = %8d disparity_error_count = %8d dec_delta  = %8d\n",
               path.DisparityErrorCount[phy], now.disparity_errors,
               now.disparity_errors - path.DisparityErrorCount[phy]);
    UART_Print(0, "\t dev_path_info->LossOfDwordSync     = %8d lossofdwordsync_count = %8d lods_delta = %8d\n",
               path.LossOfDwordSync[phy], now.losses_of_sync, now.losses_of_sync - path.LossOfDwordSync[phy]);
    UART_Print(0, "\t dev_path_info->PhyResetProblem     = %8d phyresetproblem_count = %8d prp_delta  = %8d\n",
               path.PhyResetProblem[phy], now.reset_problems, now.reset_problems - path.PhyResetProblem[phy]);
    UART_Print(0, "\t ErrorLimit = %8d LODS_ErrorLimit = %8d PhyResetProblem = %8d\n", path.ErrorLimit[phy],
               path.LODS_ErrorLimit[phy], path.PRP_ErrorLimit[phy]);
}

void take_sas_base(pal_dev_path_info &path, unsigned phy, const sas_phy_counts &now)
{
    path.InvalidDwordCount[phy] = now.invalid_dwords;
    path.DisparityErrorCount[phy] = now.disparity_errors;
    path.LossOfDwordSync[phy] = now.losses_of_sync;
    path.PhyResetProblem[phy] = now.reset_problems;
    path.ErrorLimit[phy] = path.LODS_ErrorLimit[phy] = FIRST_LIMIT;
    path.PRP_ErrorLimit[phy] = RESET_PROBLEM_LIMIT;
    path.LastErrorCheckTime[phy] = base_time_now();
}

// The drive may have cleared the counter since.
u32 growth_from_lowered(u32 count, u32 &base)
{
    base = std::min(base, count);
    return count - base;
}

// Tells whether a limit was exceeded.
bool compare_sas_counts(unsigned drive, unsigned number, unsigned phy, const sas_phy_counts &now)
{
    pal_dev_path_info &path = pal_device(drive).Path[number];
    const u32 invalid = growth_from_lowered(now.invalid_dwords, path.InvalidDwordCount[phy]);
    const u32 disparity = growth_from_lowered(now.disparity_errors, path.DisparityErrorCount[phy]);
    const u32 losses = growth_from_lowered(now.losses_of_sync, path.LossOfDwordSync[phy]);
    const u32 problems = growth_from_lowered(now.reset_problems, path.PhyResetProblem[phy]);

    bool noisy = exceeds(now.invalid_dwords, path.InvalidDwordCount[phy], path.ErrorLimit[phy]);
    noisy |= exceeds(now.disparity_errors, path.DisparityErrorCount[phy], path.ErrorLimit[phy]);
    if (noisy) {
        UART_Print(0,
                   "%s: drive = %d path index = %d phy index = %d invalid dword count delta = %d "
                   "disparity error count delta = %d\n",
                   SAS_CHECK, drive, number, phy, invalid, disparity);
        path.ErrorLimit[phy] = next_limit(path.ErrorLimit[phy], FIRST_LIMIT);
    }

    const bool unsteady = exceeds(now.losses_of_sync, path.LossOfDwordSync[phy], path.LODS_ErrorLimit[phy]);
    if (unsteady) {
        UART_Print(0, "%s: drive = %d path index = %d phy index = %d lods_delta = %d\n", SAS_CHECK, drive, number, phy,
                   losses);
        path.LODS_ErrorLimit[phy] = next_limit(path.LODS_ErrorLimit[phy], FIRST_LIMIT);
    }

    const bool resets_badly = exceeds(now.reset_problems, path.PhyResetProblem[phy], path.PRP_ErrorLimit[phy]);
    if (resets_badly)
        UART_Print(0, "%s: drive = %d path index = %d phy index = %d prp_delta = %d\n", SAS_CHECK, drive, number, phy,
                   problems);
    return noisy || unsteady || resets_badly;
}

void judge_sas_phy(unsigned drive, unsigned phy, const sas_phy_descriptor &descriptor, const u8 *end)
{
    interrupts_off lock;
    auto &paths = pal_device(drive).Path;
    pal_dev_path_info *path = std::find_if(std::begin(paths), std::end(paths), [&](const pal_dev_path_info &candidate) {
        return memcmp(candidate.WWN, descriptor.sas_address, PAL_WWN_BYTES) == 0;
    });
    if (path == std::end(paths) || descriptor.event_bytes != sizeof(sas_phy_event))
        return;
    if (phy >= PAL_MAX_DEVICE_PHYS_PER_PATH) {
        sob_alert("PAL can't keep track of these errors because phy_index %u > %u (PAL_MAX_DEVICE_PHYS_PER_PATH)\n",
                  phy, PAL_MAX_DEVICE_PHYS_PER_PATH);
        return;
    }

    const unsigned number = static_cast<unsigned>(path - paths);
    const sas_phy_counts now = counts_of(descriptor, end);
    if (verbose_link_monitor) {
        UART_Print(0, "%s: drive = %d path index = %d phy index = %d\n", SAS_CHECK, drive, number, phy);
        show_sas_phy(*path, phy, now);
    }

    if (path->LastErrorCheckTime[phy] == 0 || has_expired(path->LastErrorCheckTime[phy])) {
        take_sas_base(*path, phy, now);
    } else if (compare_sas_counts(drive, number, phy, now)) {
        path->ErrorPrintedMap[0] |= 1u << phy;
        _log_event(EVENT_DEVICE_PHY_ERRORS, drive, number);
    }
}

void judge_sas_port(unsigned drive, const sas_port_parameter &port, const u8 *end)
{
    const u8 *at = reinterpret_cast<const u8 *>(&port + 1);
    for (unsigned phy = 0; phy < port.phy_count && at + sizeof(sas_phy_descriptor) <= end; phy++) {
        const auto &descriptor = *reinterpret_cast<const sas_phy_descriptor *>(at);
        at = std::min(end, at + LOG_ITEM_HEADER_BYTES + descriptor.length);
        judge_sas_phy(drive, phy, descriptor, at);
    }
}

void check_SAS_drive_phy_DWORD_errors(const drive_commands &commands)
{
    if (!(drive_params[commands.drive].supported_log_page_flags & HAS_LOG_PROTOCOL_PORT)) {
        if (verbose_link_monitor)
            UART_Print(0, "%s: drive %d does not support Protocol-Specific Log Page.\n", __func__, commands.drive);
        return;
    }
    if (status_failed(commands.fetch(op::log_sense(LOG_VALUES_CUMULATIVE | LOG_PAGE_PROTOCOL_PORT), WORK_BUFFER_BYTES)))
        return;

    const u32 bytes = std::min<u32>(sizeof(page_header) + commands.as<page_header>().length, WORK_BUFFER_BYTES);
    if (verbose_link_monitor == VERBOSE_WITH_DATA)
        dump_hex(commands.buffer, bytes, DUMP_OFFSETS);

    const u8 *end = commands.buffer + bytes;
    for (const u8 *at = commands.buffer + sizeof(page_header); at + sizeof(sas_port_parameter) <= end;) {
        const auto &port = *reinterpret_cast<const sas_port_parameter *>(at);
        at = std::min(end, at + LOG_ITEM_HEADER_BYTES + port.length);
        judge_sas_port(commands.drive, port, at);
    }
}

struct ata_statistic {
    le32 value;
    u8 reserved[3];
    u8 flags;
};
constexpr u8 STATISTIC_VALID = 0x40;  // or any value above it

struct transport_statistics {
    le16 revision;
    u8 page;
    u8 reserved[5];
    ata_statistic hardware_resets;
    ata_statistic asr_events;
    ata_statistic crc_errors;
};
static_assert(offsetof(transport_statistics, crc_errors) == 24);

void show_transport_statistics(const transport_statistics &page)
{
    UART_Print(0, "revision                 = %d\n", page.revision.get());
    UART_Print(0, "page                     = %d\n", page.page);
    UART_Print(0, "num_hardware_resets      = 0x%08x\n", page.hardware_resets.value.get());
    UART_Print(0, "hardware_resets_flag     = 0x%02x\n", page.hardware_resets.flags);
    UART_Print(0, "num_asr_events           = 0x%08x\n", page.asr_events.value.get());
    UART_Print(0, "asr_events_flag          = 0x%02x\n", page.asr_events.flags);
    UART_Print(0, "num_interface_crc_errors = 0x%08x\n", page.crc_errors.value.get());
    UART_Print(0, "crc_errors_flag          = 0x%02x\n", page.crc_errors.flags);
    if (verbose_link_monitor == VERBOSE_WITH_DATA)
        dump_hex(&page, sizeof(page), DUMP_OFFSETS);
}

void check_SATA_drive_phy_DWORD_errors(const drive_commands &commands)
{
    const unsigned drive = commands.drive;
    if (!(drive_params[drive].support_flags & SUPPORTS_TRANSPORT_STATISTICS)) {
        if (verbose_link_monitor)
            UART_Print(0, "%s: drive %d does not support Transport Statistics Page.\n", __func__, drive);
        return;
    }
    if (status_failed(commands.read_ata_log(ATA_LOG_DEVICE_STATISTICS, STATISTICS_PAGE_TRANSPORT)))
        return;

    const auto &page = commands.as<transport_statistics>();
    if (verbose_link_monitor) {
        UART_Print(0, "%s: drive = %d\n", __func__, drive);
        show_transport_statistics(page);
    }
    if (page.crc_errors.flags < STATISTIC_VALID)
        return;

    interrupts_off lock;
    pal_dev_path_info &path = pal_device(drive).Path[0];
    const u32 count = page.crc_errors.value;
    const u32 delta = count - path.InvalidDwordCount[0];
    if (path.LastErrorCheckTime[0] == 0 || has_expired(path.LastErrorCheckTime[0])) {
        path.InvalidDwordCount[0] = count;
        path.ErrorLimit[0] = FIRST_CRC_LIMIT;
        path.LastErrorCheckTime[0] = base_time_now();
    } else if (exceeds(count, path.InvalidDwordCount[0], path.ErrorLimit[0])) {
        UART_Print(0, "%s: drive = %d num_interface_crc_errors = %d delta = %d \n", __func__, drive, count, delta);
        path.ErrorPrintedMap[0] |= 1;
        path.ErrorLimit[0] = next_limit(path.ErrorLimit[0], FIRST_CRC_LIMIT);
        _log_event(EVENT_DEVICE_PHY_ERRORS, drive, 0);
    }
}

}  // namespace

bool read_controller_phy_errors(logical_request *lreq, u32 phy, pal_link_errors &errors)
{
    pal_root &root = PALRoot[0];
    if (phy >= PAL_MAX_CTLR_PHYS || !(PALMGR.CtlrPhyActiveMap >> phy & 1) || !root.CallIn.CSMIGetLinkErrors)
        return false;

    const drive_commands commands(PAL_CONTROLLER_INDEX, lreq);
    preq_struct *preq = commands.physical;
    preq->request_type = PREQ_TYPE_ADAPTER;
    preq->bus_id = 0;
    preq->PALPhyReq.PALRootPtr = &root;
    preq->PALPhyReq.UserCmdPtr = preq;

    errors.phy = static_cast<u8>(phy);
    root.CallIn.CSMIGetLinkErrors(&preq->PALPhyReq, &errors);
    preq->request_type = PREQ_TYPE_SCSI;
    return true;
}

void check_all_phy_DWORD_errors(logical_request *given, void *link_record)
{
    assert_task_context();
    if (is_device_scan_in_progress())
        return;
    last_phy_error_check_time = OS_time_get();

    const pooled_logical logical(given);
    const owned_buffer buffer = SHRAM_buffer(WORK_BUFFER_BYTES);

    check_controller_phys(logical, link_record ? link_record : buffer.data());
    for (unsigned index = PAL_TOP_MGMT_INDEX; index >= PALMGR.MgmtDevEndIndex; index--)
        check_expander_phys(index, logical, buffer);
    for (unsigned root = 0; root < PALMGR.PALRootCount; root++)
        PALRoot[root].Flags &= ~ROOT_RESTARTED;
    if (is_ssp_initiator_mode())
        return;

    for (unsigned drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
        if (!drive_params[drive].drive_present)
            continue;
        if (pal_device(drive).DeviceType == PAL_DEV_SAS)
            check_SAS_drive_phy_DWORD_errors(drive_commands(drive, logical, buffer));
        else if (pal_device(drive).DeviceType == PAL_DEV_SATA)
            check_SATA_drive_phy_DWORD_errors(drive_commands(drive, logical, buffer));
    }
}

void note_error_in_box(unsigned expander)
{
    const u8 box_index = drive_params[expander].box_index;
    if (box_index >= MAX_BOXES || (pal_device(expander).Flags & (DEV_FLAG_ONBOARD_EXPANDER | DEV_FLAG_SWITCH_EXPANDER)))
        return;

    interrupts_off lock;
    box_record &box = sas_enclosure[box_index];
    const auto mark = [&](unsigned module, size_t position) {
        box.flags |= BOX_IO_MODULE_ERRORS;
        box.io_module_err_map |= 1u << module;
        box.io_module[module].exp_err_info[position].exp_dev_index = expander;
        box.io_module[module].exp_err_info[position].flags |= EXPANDER_HAS_ERRORS;
    };

    for (unsigned module = MAX_IO_MODULES; module-- > 0;) {
        const auto &members = box.io_module[module].module_exp_dev_index;
        if (const u16 *found = std::find(std::begin(members), std::end(members), expander); found != std::end(members))
            return mark(module, found - members);
    }
    sob_error("Exp D%03u has valid box_index (%u) but is not present in that box\n", expander, box_index);
    mark(0, 0);
}

}  // namespace tarvo
