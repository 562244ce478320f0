#include "firmware/drives/encl/ses/ses_setup.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/encl/box_parts.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/drives/encl/ses/enclosure_error.h"
#include "firmware/drives/encl/ses/ses_alarms.h"
#include "firmware/drives/encl/ses/ses_pages.h"
#include "firmware/drives/encl/ses/shelf_bays.h"
#include "firmware/ports/pal/links/expander_identity.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"

namespace tarvo {
namespace {

// A change of the configuration, or of the active module, then needs no new ones.
constexpr unsigned COUNTERS_FOR_ANY_SHELF = UINT8_MAX;

// In the byte after SEP_FEATURE_BYTE.
constexpr u8 SEP_MORE_FEATURE_1 = 0x02;
constexpr u8 SEP_MORE_FEATURE_2 = 0x04;

bool product_is_one_of(u32 sep, std::initializer_list<std::string_view> beginnings)
{
    interrupts_off lock;
    const std::string_view product(drive_params[sep].inquiry_data.product, sizeof(drive_inquiry::product));
    return std::ranges::any_of(beginnings, [&](std::string_view it) { return product.starts_with(it); });
}

// ---- Reading the pages

// The enclosure processor may have been switched on with its shelf just now, and has no pages until it has started.
void wait_until_started(u32 sep)
{
    constexpr u32 LIMIT_TICKS = 30 * TICKS_PER_SECOND, PAUSE_TICKS = TICKS_PER_SECOND / 2;
    const drive_commands commands(sep, get_thread_logical());
    const auto is_starting = [&] {
        return status_failed(commands.send(SCSI_TEST_UNIT_READY)) && commands.sense().key == SENSE_NOT_READY;
    };
    for (u32 waited = 0; waited < LIMIT_TICKS && is_starting(); waited += PAUSE_TICKS)
        OS_sleep(PAUSE_TICKS);
}

void get_ses_supported_diagnostic_pages(box_record &box, u32 sep)
{
    constexpr u32 ROOM = sizeof box.supported_pages_info;
    u32 length;
    if (const request_status status = ses_page_length(SES_PAGE_SUPPORTED, sep, &length); status_failed(status))
        return UART_Print(0, "%s: status-1 = %u\n", __func__, status.bits);
    const fetched_page list =
        ses_received_diags_page(SES_PAGE_SUPPORTED, sep, std::min<u32>(length + sizeof(page_header), ROOM));
    if (status_failed(list.status))
        return UART_Print(0, "%s: status-2 = %u\n", __func__, list.status.bits);

    interrupts_off lock;
    std::ranges::fill(box.supported_pages_info, 0);
    memcpy(box.supported_pages_info, list.buffer, list.size);
    box.qv_ses_2_sep_supported =
        std::count(list.buffer + sizeof(page_header), list.buffer + list.size, SES_PAGE_HOST_MODE) != 0;
}

bool takes_host_mode(const box_record &box)
{
    interrupts_off lock;
    return box.qv_ses_2_sep_supported;
}

void set_host_mode(u32 index, u32 sep)
{
    box_record &box = sas_enclosure[index];
    const bool is_ours =
        sep_is_of_vx_family(sep) || product_is_one_of(sep, {"ENQAA", "ENQAB", "ENQBAA", "ENQCE", "ENQCC", "ENQCD"});
    u8 mode = is_ours ? SEP_MODE_CONTROLLER : SEP_MODE_HOST_VISIBLE;

    if (!is_ssp_initiator_mode() && !takes_host_mode(box)) {
        UART_Print(0, "%s: box index %d does not have a SES-2 Compliant SEP.\n", "ses_initialize", index);
    } else if (!is_ssp_initiator_mode()) {
        mode = IoPathVars.all_connectors_hba ? SEP_MODE_HOST_VISIBLE : mode;
        UART_Print(0, "Setting QVHostMode page to %u on D%03u\n", mode, sep);

        const owned_buffer buffer = SHRAM_buffer(sizeof(ses_host_mode_page));
        auto &page = buffer.as<ses_host_mode_page>();
        page = {.header = {SES_PAGE_HOST_MODE, 0, sizeof page - sizeof page.header}, .mode = mode};
        memcpy(page.signature, "QVHostMode", sizeof page.signature);
        if (status_failed(ses_send_control_page(sep, buffer)))
            UART_Print(0, "could not set QVHostMode to D%03u\n", sep);
    }
    box.sep_mode = mode;
}

ses_page heap_page(u32 size, const u8 *contents = nullptr)
{
    const ses_page page = {mem_alloc_zeroed<u8>(MEM_LPRAM, MEM_WAIT, size), size};
    if (contents)
        memcpy(page.bytes, contents, size);
    return page;
}

struct shelf_pages {
    fetched_page configuration, status, slots;

    bool are_complete() const
    {
        const ses_types types(configuration.page());
        return types.begin() != types.end() && status.size >= types.page_bytes();
    }

    bool is_of_same_generation(const fetched_page &other) const
    {
        return other.size >= sizeof(ses_page_head) &&
               head_of(configuration.page()).generation == head_of(other.page()).generation;
    }
};

std::optional<shelf_pages> fetch_pages(u32 sep)
{
    shelf_pages pages = {.configuration = ses_whole_page(SES_PAGE_CONFIGURATION, sep)};
    if (status_failed(pages.configuration.status))
        return std::nullopt;
    pages.status = ses_whole_page(SES_PAGE_STATUS, sep);
    if (status_failed(pages.status.status))
        return std::nullopt;

    u32 length;
    if (const request_status asked = ses_page_length(SES_PAGE_ADDITIONAL_STATUS, sep, &length); status_failed(asked)) {
        UART_Print(0, "get_ses_config_pages: Error getting Additional Status page length. status = %u\n", asked.bits);
        return std::nullopt;
    }
    pages.slots = ses_received_diags_page(SES_PAGE_ADDITIONAL_STATUS, sep, length + u32{sizeof(page_header)});
    if (status_failed(pages.slots.status)) {
        UART_Print(0, "get_ses_config_pages: Error getting Additional Status page. status = %u\n",
                   pages.slots.status.bits);
        return std::nullopt;
    }
    return pages;
}

// A shelf that has just come may change its configuration while it is read.
std::optional<shelf_pages> fetch_matching_pages(u32 sep)
{
    constexpr unsigned ATTEMPTS = 3;
    for (unsigned attempt = 1;; attempt++) {
        std::optional<shelf_pages> pages = fetch_pages(sep);
        if (!pages || attempt == ATTEMPTS ||
            (pages->are_complete() && pages->is_of_same_generation(pages->status) &&
             pages->is_of_same_generation(pages->slots)))
            return pages;
    }
}

// The caller owns them.
std::optional<ses_config_pages> get_ses_config_pages(u32 index, u32 sep)
{
    const std::optional<shelf_pages> pages = fetch_matching_pages(sep);
    if (!pages)
        return std::nullopt;
    const auto &[configuration, status, slots] = *pages;
    if (!pages->are_complete()) {
        const ses_types types(configuration.page());
        ENCLOSURE_ERROR(index, ENCL_INVALID_PAGE_LENGTH | ENCL_ONCE, "of %u < %u for %u bays", status.size,
                        types.page_bytes(), types.count(SES_ARRAY_SLOT));
        return std::nullopt;
    }
    if (!pages->is_of_same_generation(status))
        return std::nullopt;

    return ses_config_pages{.ses_config_page = heap_page(configuration.size, configuration.buffer),
                            .ses_status_page = heap_page(status.size, status.buffer),
                            .ses_add_status_page = heap_page(slots.size, slots.buffer),
                            .ses_control_page = heap_page(status.size)};
}

const ses_enclosure_descriptor &ses_encl_desc(const ses_config_pages &pages)
{
    return *reinterpret_cast<const ses_enclosure_descriptor *>(pages.ses_config_page.bytes + sizeof(ses_page_head));
}

// ---- The I/O module

// What stood in for the processor while the expander had none, or is left of one that failed, makes way.
void free_stale_modules(u32 index, u32 expander)
{
    const box_record &box = sas_enclosure[index];
    for (u32 number = 0; number < MAX_IO_MODULES; number++) {
        const enclosure_io_module &module = box.io_module[number];
        if (box.has_io_module(number) && (module.sep_index == NO_SEP_INDEX || (module.state != IO_MODULE_IN_SERVICE &&
                                                                               module.parent_dev_index == expander)))
            free_io_module(index, number);
    }
}

// Returns the module, which then owns the pages; or NO_IO_MODULE.
u32 enter_module(u32 index, u32 sep, const ses_config_pages &pages)
{
    assert_interrupts_off();
    const pal_dev_path_info &path = active_path(pal_device(sep));
    if (!drive_params[sep].non_disk_device_present || !has_parent_expander(path))
        return NO_IO_MODULE;
    free_stale_modules(index, path.ParentDevIndex);

    const u8 process = ses_encl_desc(pages).process_number();
    const u32 number = get_io_module(index, process == 0 ? NO_IO_MODULE : process - 1u);
    if (number == NO_IO_MODULE)
        return number;

    box_record &box = sas_enclosure[index];
    box.io_module[number] = {.wwn_id = load_be64(path.WWN),
                             .state = IO_MODULE_IN_SERVICE,
                             .parent_dev_index = path.ParentDevIndex,
                             .sep_index = static_cast<u16>(sep),
                             .ses_pages = pages};

    const u8 *features = &drive_params[sep].inquiry_data.vendor_specific[SEP_FEATURE_BYTE];
    box.flags.set(BOX_HAS_REDUNDANT_MODULES, features[0] & SEP_FEATURE_MULTIPLE_IO_MODULES);
    box.flags.set(BOX_SEP_FEATURE_1, features[1] & SEP_MORE_FEATURE_1);
    box.flags.set(BOX_SEP_FEATURE_2, features[1] & SEP_MORE_FEATURE_2);
    box.flags.set(BOX_UNLISTED_MODEL, !sep_is_of_vx_family(sep) && !product_is_one_of(sep, {"ENQCD", "ENQCC"}));
    return number;
}

void count_parts(box_record &box, const ses_config_pages &pages)
{
    const ses_types types(pages.ses_config_page);
    box.bay_count = types.count(SES_ARRAY_SLOT);
    box.num_power_supplies = types.count(SES_POWER_SUPPLY);
    box.num_fans = types.count(SES_COOLING);
    box.num_temp_sensors = types.count(SES_TEMPERATURE_SENSOR);
    box.num_enclosure_elem = types.count(SES_ENCLOSURE);

    const u8 features = drive_params[box.drive].inquiry_data.vendor_specific[SEP_FEATURE_BYTE];
    const u8 processes = features & SEP_FEATURE_MULTIPLE_PROCESSES ? ses_encl_desc(pages).process_count() : 0;
    box.num_seps = types.find(SES_FURTHER_PROCESSORS)
                       ? static_cast<u8>(types.count(SES_FURTHER_PROCESSORS) + types.count(SES_CONTROLLER_ELECTRONICS))
                       : std::max<u8>(processes, 1);
}

void allocate_counters(box_record &box)
{
    alloc_local_alarm_data(box);
    interrupts_off lock;
    if (!box.bay_hotplug_cnt)
        alloc_bay_hotplug_count(box, COUNTERS_FOR_ANY_SHELF);
}

// ---- After a scan

bool is_shelf_expander(u32 device)
{
    const PALDeviceInfo &entry = pal_device(device);
    return entry.DevPresStatus && is_expander(entry) && !(entry.Flags & DEV_FLAG_ONBOARD_EXPANDER);
}

// `exp_dev_index` has room for all expanders that there can be, even if they are in one box.
void put_expanders_into_boxes()
{
    interrupts_off lock;
    for (u32 expander = PAL_TOP_MGMT_INDEX; expander >= PALMGR.MgmtDevEndIndex; expander--) {
        if (!is_shelf_expander(expander))
            continue;
        PAL_API_AssignBoxIndex(expander, false);
        const u8 index = drive_params[expander].box_index = pal_expander(expander).BoxIndex;
        if (index < MAX_BOXES)
            sas_enclosure[index].exp_dev_index[sas_enclosure[index].num_expanders++] = static_cast<u16>(expander);
    }
}

// PAL_NO_DEVICE when it has none.
u32 processor_of(u32 expander)
{
    interrupts_off lock;
    for (u32 sep = PAL_TOP_MGMT_INDEX; sep >= PALMGR.MgmtDevEndIndex; sep--)
        if (pal_device(sep).DeviceType == PAL_DEV_SES && drive_params[sep].non_disk_device_present &&
            active_path(pal_device(sep)).ParentDevIndex == expander)
            return sep;
    return PAL_NO_DEVICE;
}

void build_shelf(u32 index)
{
    u16 expanders[MAX_BOX_EXPANDERS];
    {
        interrupts_off lock;
        std::ranges::copy(sas_enclosure[index].exp_dev_index, expanders);
    }
    if (expanders[0] == 0)
        return;

    const bool reachable = !(pal_device(expanders[0]).Flags & DEV_FLAG_UNSUPPORTED_UPSTREAM);
    bool managed = false;
    for (const u32 expander : expanders)
        if (const u32 sep = expander ? processor_of(expander) : PAL_NO_DEVICE; sep != PAL_NO_DEVICE && reachable)
            managed |= ses_initialize(index, sep);

    if (!managed) {
        UART_Print(0, "initialize_sas_enclosures: enclosure %u has non operational SEP\n", index);
        initialize_encl_without_mgmt(expanders[0]);
    }
}

}  // namespace

bool sep_is_of_vx_family(u32 sep)
{
    return product_is_one_of(sep, {"QCB VX", "QCA VX", "ENQCB VX", "ENQCA VX"});
}

void ses_adopt_active_module(u32 index)
{
    assert_interrupts_off();
    box_record &box = sas_enclosure[index];
    enclosure_io_module &module = *box.active_module();

    box.external = pal_device(module.parent_dev_index).External.get();
    count_parts(box, module.ses_pages);
    ses_update_misc_encl_params(index);
    ses_update_drive_bay_info(index);
    rewrite_box_leds(index);
}

bool ses_initialize(u32 index, u32 sep)
{
    if (index >= MAX_BOXES)
        return false;
    box_record &box = sas_enclosure[index];
    drive_params[sep].box_index = static_cast<u8>(index);

    wait_until_started(sep);
    get_ses_supported_diagnostic_pages(box, sep);
    set_host_mode(index, sep);
    std::optional<ses_config_pages> pages = get_ses_config_pages(index, sep);
    if (!pages)
        return false;
    allocate_counters(box);

    interrupts_off lock;
    const u32 number = enter_module(index, sep, *pages);
    if (number == NO_IO_MODULE) {
        free_ses_config_pages(*pages);
        return false;
    }
    update_io_module_exp_info(index);

    const bool is_first = !box.active_module();
    if (is_first) {
        UART_Print(0, "Enclosure %u 1st IO module(# %u) with SEP D%03u detected\n", index, number + 1, sep);
        set_active_sep(index, number);
        box.protocol = BOX_SES;
        box.present = 1;
        ses_adopt_active_module(index);
    } else {
        UART_Print(0, "Enclosure %u dual IO modules detected with SEP D%03u active\n", index, box.drive.get());
    }

    enclosure_io_module &module = box.io_module[number];
    std::ranges::copy(pal_expander(module.parent_dev_index).PhyConnName[box.first_bay_phy_index],
                      module.connector_name);
    if (is_first)
        ses_initial_check_status_page(index);
    return true;
}

bool ses_reload_pages(u32 index)
{
    const u32 sep = sas_enclosure[index].drive;
    std::optional<ses_config_pages> pages = get_ses_config_pages(index, sep);
    if (!pages)
        return false;

    interrupts_off lock;
    if (ses_config_pages *old = active_pages(index); old && sas_enclosure[index].drive == sep) {
        carry_over_status(*old, *pages);
        std::swap(*old, *pages);
        ses_adopt_active_module(index);
    }
    free_ses_config_pages(*pages);
    return true;
}

void initialize_encl_without_mgmt(u32 expander)
{
    const u32 index = drive_params[expander].box_index;
    if (index >= MAX_BOXES)
        return;
    box_record &box = sas_enclosure[index];
    allocate_counters(box);

    interrupts_off lock;
    if (const u32 number = get_io_module(index, NO_IO_MODULE); number != NO_IO_MODULE)
        box.io_module[number] = {.parent_dev_index = static_cast<u16>(expander), .sep_index = NO_SEP_INDEX};
    box.protocol = BOX_UNMANAGED;
    box.active_io_module = NO_IO_MODULE;
    box.num_seps = 0;
    box.external = pal_device(expander).External.get();
    box.bay_count = 0;
    box.present = 1;

    box.flags.set(BOX_WITHOUT_BAYS, pal_device(expander).Flags.has(DEV_FLAG_UNSUPPORTED_UPSTREAM));
    if (box.flags & BOX_WITHOUT_BAYS)
        return;
    update_io_module_exp_info(index);
    ses_update_misc_encl_params(index);
    box.bay_count = box.num_drive_entries;
    ses_update_drive_bay_info(index);
}

void init_ses_enclosures()
{
    put_expanders_into_boxes();
    for (u32 index = 0; index < MAX_BOXES; index++)
        if (!sas_enclosure[index].present)
            build_shelf(index);
}

}  // namespace tarvo
