// Prints what discovery has found: each device with its identity, its addresses, the rates of the links, and the paths.
#include "firmware/commands/cli/drives/device_report.h"

#include "firmware/bkgnd/erase/erase.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/board/hw/managed_cable/managed_cable.h"
#include "firmware/board/nvram/manufacturing.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/ports/pal/pal_api.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/console/numbers.h"
#include "firmware/runtime/resource/console_output.h"

#include <algorithm>
#include <bit>

namespace tarvo {
namespace {

constexpr int SERIAL_COLUMN_WIDTH = 20;

bool is_listed(unsigned device)
{
    return device_is_present(device) || is_drive_sanitizing(device);
}

void print_wwn(const u8 *wwn)
{
    UART_Print(0, "%016lX", load_be64(wwn));
}

void print_controller_number(const char *rest)
{
    if (pal_device(PAL_CONTROLLER_INDEX).DeviceType == PAL_DEV_THIS_CONTROLLER)
        UART_Print(0, "D%03u (Controller)        ,%s", PAL_CONTROLLER_INDEX, rest);
}

// ---- One line for each device

struct device_totals {
    unsigned sas_hdds, sas_ssds, sas_others;
    unsigned sata_hdds, sata_ssds, sata_others;
    unsigned expanders, enclosure_processors, others;
    unsigned outdated;
};

void count_device(unsigned device, device_totals &totals)
{
    const drive_parms &params = drive_params[device];
    const bool ssd = params.rpm == RPM_SOLID_STATE;

    switch (pal_device(device).DeviceType) {
    case PAL_DEV_SAS:
        ++(params.non_disk_device_present ? totals.sas_others : ssd ? totals.sas_ssds : totals.sas_hdds);
        break;
    case PAL_DEV_SATA:
        ++(params.non_disk_device_present ? totals.sata_others : ssd ? totals.sata_ssds : totals.sata_hdds);
        break;
    case PAL_DEV_EXP:
        totals.expanders++;
        break;
    case PAL_DEV_SES:
        totals.enclosure_processors++;
        break;
    default:
        totals.others++;
    }
    totals.outdated += params.bad_drive_fw_flags.has(BAD_FW_UPDATE_NEEDED);
}

const char *type_name(unsigned device)
{
    static constexpr const char *names[] = {"HDD",  "Tape", "Prnt", "Proc", "WORM", "CDVD", "Scan",
                                            "OptM", "MChg", "Comm", "ObsA", "ObsB", "RAID", "SEP",
                                            "RBC",  "OCRW", "BCC",  "OSD",  "ADI",  "SEC"};
    constexpr u8 WELL_KNOWN_UNIT = 0x1E;

    if (is_management_device(pal_device(device)))
        return is_expander(pal_device(device)) ? "Exp" : "SEP";

    const u8 peripheral = drive_params[device].inquiry_data.peripheral;
    const u8 qualifier = peripheral & ~SCSI_TYPE_MASK;
    if (qualifier == SCSI_QUALIFIER_NOT_CONNECTED)
        return "NCon";
    if (qualifier == SCSI_QUALIFIER_NOT_SUPPORTED)
        return "NCap";
    if (peripheral == SCSI_TYPE_DISK && drive_params[device].rpm == RPM_SOLID_STATE)
        return "SSD";
    if (peripheral < count_of(names))
        return names[peripheral];
    return peripheral == WELL_KNOWN_UNIT ? "WLUN" : peripheral == SCSI_TYPE_UNKNOWN ? "Unkn" : "????";
}

void print_identity(unsigned device)
{
    const drive_parms &params = drive_params[device];

    if (pal_device(device).DeviceType == PAL_DEV_SGPIO) {
        UART_Print(0, "SGPIO                         ,        ");
    } else {
        char revision[sizeof(params.firmware_version) + 1];
        get_device_revision(device, revision, sizeof(revision));
        UART_Print(0, "%-5s%-8.8s,%-16.16s,%s%-8s", type_name(device), params.inquiry_data.vendor,
                   params.inquiry_data.product, params.bad_drive_fw_flags & BAD_FW_UPDATE_NEEDED ? "**" : "", revision);
    }

    const int blanks = static_cast<int>(leading_blanks(params.serial_number, sizeof(params.serial_number)));
    const int left = static_cast<int>(sizeof(params.serial_number)) - blanks;
    UART_Print(0, ",%-*.*s", SERIAL_COLUMN_WIDTH, std::min(left, SERIAL_COLUMN_WIDTH), params.serial_number + blanks);
}

void print_mode(unsigned device)
{
    if (device >= PALMGR.MaxDrivesOnCtlr)
        UART_Print(0, ",%-5s", ctrlr_mode_ascii(get_connector_mode_for_device(device)));
    else if (is_device_raid_mode(device))
        UART_Print(0, ",RAID ");
    else
        UART_Print(0, ",HBA%c ", drive_params[device].disk_has_RIS_present ? '*' : ' ');
}

const char *form_factor_name(u8 form_factor)
{
    static constexpr const char *names[] = {nullptr, nullptr, "LFF", "SFF", "1.8in", "<1.8in", nullptr, "M2"};
    return form_factor < count_of(names) && names[form_factor] ? names[form_factor] : "Unknown FF";
}

void print_drive_details(unsigned drive, bool may_ask_port)
{
    const drive_parms &params = drive_params[drive];
    const PALDeviceInfo &device = pal_device(drive);

    UART_Print(0, ",%s", form_factor_name(params.form_factor));
    if (device.DeviceType == PAL_DEV_SATA && (device.Flags & DEV_FLAG_NCQ))
        UART_Print(0, ",NCQ");
    if (is_drive_sanitizing(drive))
        UART_Print(0, ",SANITIZING");
    else if (params.sanitize_support != SANITIZE_SUPPORT_NONE)
        UART_Print(0, ",SNTZ=0x%02X", params.sanitize_support.get().bits);
    if (params.rpm > RPM_SOLID_STATE)
        UART_Print(0, ",%02uK", params.rpm / RPM_PER_K);
    if (params.authentic_qv_vexal_carrier == CARRIER_AUTHENTIC)
        UART_Print(0, ",VCFW=%02u,VCTYPE=%u", params.vc_fw_version.get(), params.vc_type.get());
    if (params.block_size != BLOCK_BYTES)
        UART_Print(0, ",LBS=%u", params.block_size.get());
    if (const u8 shift = params.physical_block_size_shift_factor)
        UART_Print(0, ",PBS=%luKiB", (u64{params.block_size} << shift) / KiB);
    if (may_ask_port && PAL_API_GetAccelAccess(drive))
        UART_Print(0, ",QJ");
}

void print_enclosure_details(unsigned device)
{
    const u8 features = drive_params[device].inquiry_data.vendor_specific[SEP_FEATURE_BYTE];
    UART_Print(0, "%s%s\n", features & SEP_FEATURE_MULTIPLE_IO_MODULES ? ",MIO_SUPPORT" : "",
               features & SEP_FEATURE_CARRIERS ? ",VC_SUPPORT" : "");
    for (const auto *node = sub_component_info_message_list[device]; node; node = node->next)
        UART_Print(0, "                          %-5s                         %s\n", node->component, node->message);
}

// An SSP initiator has asked these devices nothing, so it knows only their kind. Null for the others.
const char *kind_left_to_host(u8 type)
{
    if (!is_ssp_initiator_mode() || type == PAL_DEV_EXP || type == PAL_DEV_SES || type == PAL_DEV_CNTRL)
        return nullptr;
    return type == PAL_DEV_SGPIO ? "SGPIO" : type == PAL_DEV_SAS ? "SAS" : type == PAL_DEV_SATA ? "SATA" : "Other";
}

void print_device(unsigned device)
{
    const bool may_ask_port = OS_interrupt_status_get();
    interrupts_off lock;
    const PALDeviceInfo &entry = pal_device(device);

    print_device_number(device);
    if (const char *kind = kind_left_to_host(entry.DeviceType)) {
        UART_Print(0, "%s\n", kind);
        return;
    }

    print_identity(device);
    print_mode(device);
    if (entry.DeviceType == PAL_DEV_SES) {
        print_enclosure_details(device);
        return;
    }
    if (is_sas_or_sata(entry))
        print_drive_details(device, may_ask_port);
    UART_Print(0, "%s\n", entry.Flags & DEV_FLAG_SWITCH_EXPANDER ? ",SWITCH_EXPANDER" : "");
}

device_totals print_devices()
{
    UART_Print(0, "\n***** Discovered Devices *****\n");
    UART_Print(0, "Device      [BoxIndex]Port:BoxOnPort:Bay\n");
    UART_Print(0,
               "   Path|Paths            ,Type Vendor  ,Product         ,Rev     ,SerialNumber        ,Mode [,misc]\n");

    device_totals totals = {};
    for (unsigned device = 0; device < MAX_DRIVES; device++) {
        if (is_listed(device)) {
            print_device(device);
            count_device(device, totals);
        }
    }

    print_controller_number("Protocol Adapter                       ,");
    print_wwn(get_board_wwid());
    UART_Print(0, "    ,%-5s\n", ctrlr_mode_ascii(get_ctrlr_mode()));
    return totals;
}

void print_totals(const device_totals &totals)
{
    UART_Print(0, "\n***** Discovered Devices Summary *****\n");
    UART_Print(0, "Total Discovered   SAS Devices = %4u\n", totals.sas_hdds + totals.sas_ssds + totals.sas_others);
    UART_Print(0, "Total Discovered  SATA Devices = %4u\n", totals.sata_hdds + totals.sata_ssds + totals.sata_others);
    UART_Print(0, "Total Discovered SAS Expanders = %4u\n", totals.expanders);
    UART_Print(0, "Total Discovered   SEP Devices = %4u\n", totals.enclosure_processors);
    UART_Print(0, "Total Discovered Other Devices = %4u\n", totals.others);
    if (totals.outdated)
        UART_Print(0, "** %u DEVICE(S) NEED THEIR FIRMWARE TO BE UPDATED!\n", totals.outdated);
    UART_Print(0, "*** SAS HDDs=%3u \\ SAS SSDs=%3u \\ SATA HDDs=%3u \\ SATA SSDs=%3u ***\n\n\n", totals.sas_hdds,
               totals.sas_ssds, totals.sata_hdds, totals.sata_ssds);
}

// ---- Addresses

void print_address(const pal_dev_path_info &path, bool shorten_zeros)
{
    if (shorten_zeros && load_be64(path.WWN) == 0) {
        UART_Print(0, "0..0");
    } else {
        UART_Print(0, "0x");
        print_wwn(path.WWN);
    }
    UART_Print(0, ",0x%06X,0x%08X\n", wwn_hash(path.WWN), static_cast<u32>(path.Handle));
}

void print_addresses_of(unsigned device)
{
    interrupts_off lock;
    PALDeviceInfo &entry = pal_device(device);

    print_device_number(device);
    print_address(active_path(entry), true);
    for (unsigned path = 0; path < PAL_MAX_PATHS; path++) {
        if (path != entry.ActivePath && path_is_present(entry, path)) {
            UART_Print(0, "     p%u                   ", path);
            print_address(entry.Path[path], false);
        }
    }
}

void print_addresses()
{
    UART_Print(0, "\n***** Discovered Devices - Additional Information *****\n");
    UART_Print(0, "Device                   ,WWN               ,WWN hash,Handle\n");
    for (unsigned device = 0; device < MAX_DRIVES; device++)
        if (is_listed(device))
            print_addresses_of(device);

    print_controller_number("");
    UART_Print(0, "0x");
    print_wwn(PALRoot[0].WWN);
    UART_Print(0, ",0x%06X\n", wwn_hash(get_board_wwid()));
}

// ---- Link rates

struct phy_totals {
    unsigned by_rate[LINK_RATE_12G + 1];
    unsigned future;
    unsigned vacant;

    void count(u8 rate) { ++(rate <= LINK_RATE_12G ? by_rate[rate] : future); }
};

void print_link_errors(unsigned phys_with_errors)
{
    UART_Print(0, "\n              Link Errors,");
    for (unsigned i = 0; i < phys_with_errors; i++)
        UART_Print(0, "*");
    UART_Print(0, "\n");
}

void print_expander_rates(unsigned index, phy_totals &totals)
{
    interrupts_off lock;
    const PALDeviceInfo &device = pal_device(index);
    const PALExpInfo &expander = pal_expander(index);
    unsigned errors = 0;

    print_device_number(index);
    for (unsigned phy = 0; phy < device.NumPhys; phy++) {
        errors += expander.ErrorEventPhyMap.has(phy);
        if (expander.PhyRouteAttr[phy] == ROUTE_VACANT) {
            UART_Print(0, "V");
            totals.vacant++;
        } else {
            UART_Print(0, "%1X", device.NegLinkRate[phy].get());
            totals.count(device.NegLinkRate[phy]);
        }
    }
    print_link_errors(errors);
}

void print_controller_rates(phy_totals &totals)
{
    const pal_root &root = PALRoot[0];

    UART_Print(0, "D%03u (Controller)        ,", PAL_CONTROLLER_INDEX);
    for (const u8 rate : PALMGR.PhyNegLinkRate) {
        UART_Print(0, "%1X", rate);
        if (board_get_onboard_expander_count() == 0)
            totals.count(rate);
    }
    print_link_errors(std::popcount(root.ErrorEventGeneratedMap.get()));
    UART_Print(0, "Adapter supported link rates: Min=0x%X, Max=0x%X\n", root.MinSupportedLinkRate,
               root.MaxSupportedLinkRate);
}

void print_phy_totals(const phy_totals &totals)
{
    unsigned others = 0;
    for (u8 rate = LINK_RATE_DISABLED + 1; !link_is_up(rate); rate++)
        others += totals.by_rate[rate];

    UART_Print(0, "Total        Future     phys = %4u\n", totals.future);
    UART_Print(0, "Total       12 Gbps (B) phys = %4u\n", totals.by_rate[LINK_RATE_12G]);
    UART_Print(0, "Total        6 Gbps (A) phys = %4u\n", totals.by_rate[LINK_RATE_6G]);
    UART_Print(0, "Total        3 Gbps (9) phys = %4u\n", totals.by_rate[LINK_RATE_3G]);
    UART_Print(0, "Total      1.5 Gbps (8) phys = %4u\n", totals.by_rate[LINK_RATE_1_5G]);
    UART_Print(0, "Total      Disabled (1) phys = %4u\n", totals.by_rate[LINK_RATE_DISABLED]);
    UART_Print(0, "Total       Unknown (0) phys = %4u\n", totals.by_rate[LINK_RATE_UNKNOWN]);
    UART_Print(0, "Total        Vacant (V) phys = %4u\n", totals.vacant);
    UART_Print(0, "Total         Other     phys = %4u\n", others);
}

// ---- Paths

// Null for a type that has no line in the path tables.
const char *path_table_name(u8 type)
{
    switch (type) {
    case PAL_DEV_PSCSI:
        return "PSCSI";
    case PAL_DEV_SATA:
        return "SATA";
    case PAL_DEV_SAS:
        return "SAS";
    case PAL_DEV_EXP:
        return "EXP";
    case PAL_DEV_SES:
        return "SES";
    case PAL_DEV_CNTRL:
        return "CNTRL";
    default:
        return nullptr;
    }
}

void print_path(const PALDeviceInfo &device, unsigned number)
{
    const pal_dev_path_info &path = device.Path[number];
    const char *marker = number == device.ActivePath ? " * " : device.PathFailureMap >> number & 1 ? " x " : "   ";

    UART_Print(0, "%sp%u hops=%02u, handle=0x%08lx, ", marker, number, path.NumHops.get(), path.Handle.get());
    if (path.ParentDevIndex == PAL_ATTACHED_CONTROLLER)
        UART_Print(0, "parent=Cntl");
    else if (path.ParentDevIndex == PAL_ATTACHED_NOTHING)
        UART_Print(0, "parent=None");
    else
        UART_Print(0, "parent=D%03u", path.ParentDevIndex.get());
    UART_Print(0, ", parent_handle=0x%08lx, WWN=0x", path.ParentHandle);
    print_wwn(path.WWN);
    UART_Print(0, "\n");
}

void print_chain_link(unsigned device, unsigned path)
{
    if (!is_expander(pal_device(device))) {
        if (const char *name = path_table_name(pal_device(device).DeviceType))
            UART_Print(0, "D%03u %s \n", device, name);
        return;
    }

    const u32 module = get_io_module_index_of_exp(drive_params[device].box_index, device);
    if (module < MAX_IO_MODULES)
        UART_Print(0, "Box %02u, IOM%u (D%03u) -> ", get_box_number_for_device(device, path), module + 1, device);
    else
        UART_Print(0, " ??? , D%03u -> ", device);
}

// `hops_left` ends a chain that a confused table has closed into a ring.
void print_chain(unsigned device, unsigned path_number, unsigned hops_left)
{
    const pal_dev_path_info &path = pal_device(device).Path[path_number];
    const unsigned parent = path.ParentDevIndex;

    if (parent < PAL_MAX_DEVICES && !(pal_device(parent).Flags & DEV_FLAG_ONBOARD_EXPANDER) && hops_left != 0) {
        print_chain(parent, 0, hops_left - 1);
    } else {
        const char *name = board_get_connector_name(path.connector_number, pal_device(device).External);
        UART_Print(0, "%.*s -> ", CONNECTOR_NAME_BYTES, name ? name : "");
    }
    print_chain_link(device, path_number);
}

}  // namespace

u32 wwn_hash(const u8 wwn[8])
{
    constexpr u32 CARRY = 1u << 24;
    constexpr u32 POLYNOMIAL = 0x1DB2777;

    const u64 address = load_le64(wwn);
    u32 hash = 0;
    for (int bit = 63; bit >= 0; bit--) {
        hash = hash << 1 ^ (address >> bit & 1 ? CARRY : 0);
        if (hash & CARRY)
            hash ^= POLYNOMIAL;
    }
    return hash;
}

void print_device_number(unsigned device)
{
    UART_Print(0, "D%03u ", device);
    if (device >= MAX_DRIVES)
        return;

    PALDeviceInfo &entry = pal_device(device);
    const pal_dev_path_info &path = active_path(entry);
    const u8 box = drive_params[device].box_index;
    const u8 bay = drive_params[device].phys_bay_in_box;

    UART_Print(0, "p%1u|0x%X ", entry.ActivePath.get(), entry.PathPresentMap.get());
    if (box == NO_BOX)
        UART_Print(0, "[?\?]");
    else
        UART_Print(0, "[%02u]", box);

    const char *name = is_behind_expander(path) && board_reports_switch_connector_instead_of_board_connector()
                           ? get_switch_connector_name(path.ParentDevIndex, path.connector_number)
                       : backplane_of_drive(device) ? get_connector_name_for_device(device, PAL_ACTIVE_PATH)
                                                    : board_get_connector_name(path.connector_number, entry.External);
    UART_Print(0, "%.*s:%02u:%02u,", CONNECTOR_NAME_BYTES, name ? name : "   ",
               box < MAX_BOXES ? get_box_number_for_device(device, PAL_ACTIVE_PATH) : 0, bay);
}

void display_link_rates()
{
    UART_Print(0, "\n***** Controller and Expander Physical Link Rates *****\n");
    print_phy_ruler("                          ", "Device                   :");

    phy_totals totals = {};
    for (unsigned index = PALMGR.MgmtDevEndIndex; index <= PAL_TOP_MGMT_INDEX; index++)
        if (pal_device(index).DevPresStatus && is_expander(pal_device(index)))
            print_expander_rates(index, totals);
    print_controller_rates(totals);
    print_phy_totals(totals);
}

void print_phy_ruler(const char *first_margin, const char *second_margin)
{
    UART_Print(0, "%s0         1         2         3         4         5         6         7\n", first_margin);
    UART_Print(0, "%s01234567890123456789012345678901234567890123456789012345678901234567890\n", second_margin);
}

void display_discovered_device_info()
{
    const device_totals totals = print_devices();
    print_addresses();
    display_link_rates();
    display_da_backplane_info();
    display_managed_cable_info();
    print_totals(totals);
}

void device_info_init()
{
    display_discovered_device_info();
}

void show_pal_device_paths()
{
    UART_Print(0, "DEV TYPE PathsPresent|PathsFailed STATE EXT_STATE\n");
    for (unsigned index = 0; index < PAL_MAX_DEVICES; index++) {
        interrupts_off lock;
        const PALDeviceInfo &device = pal_device(index);
        const char *name = path_table_name(device.DeviceType);
        if (!device.DevPresStatus || !name)
            continue;

        UART_Print(0, "D%03u %-5s %02X|%02X 0x%08X 0x%08X\n", index, name, device.PathPresentMap.get(),
                   device.PathFailureMap.get(), device.DevState.get().bits, device.ExtdDevState.get().bits);
        for (unsigned path = 0; path < PAL_MAX_PATHS; path++)
            print_path(device, path);
        UART_Print(0, "\n");
    }
}

void show_pal_detailed_device_path_info(unsigned device, unsigned path)
{
    if (device < PAL_MAX_DEVICES && path < PAL_MAX_PATHS)
        print_chain(device, path, PAL_MAX_DEVICES);
}

cli_result cli_show_dev_path_detail(int argc, char **argv)
{
    if (argc != 1) {
        UART_Print(0, "Usage:  show dev_path_detail <device #>\n");
        UART_Print(0, "Note: use at your own risk in ISR context!  The current implementation is recursive!!\n");
        return cli_result::refused;
    }

    const u64 device = aton(argv[0]);
    for (unsigned path = 0; device < PAL_MAX_DEVICES && path < PAL_MAX_PATHS; path++)
        if (path_is_present(pal_device(static_cast<u32>(device)), path))
            show_pal_detailed_device_path_info(static_cast<u32>(device), path);
    return cli_result::done;
}

}  // namespace tarvo
