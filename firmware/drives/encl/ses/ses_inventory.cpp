#include "firmware/drives/encl/ses/ses_inventory.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "firmware/base/bit_set.h"
#include "firmware/base/checksum.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/encl/carrier/carrier_access.h"
#include "firmware/drives/encl/carrier/carrier_box.h"
#include "firmware/drives/encl/sep_command.h"
#include "firmware/drives/encl/ses/enclosure_error.h"
#include "firmware/drives/encl/ses/ses_pages.h"
#include "firmware/drives/encl/ses/shelf_bays.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/requests/logical_pool.h"

namespace tarvo {
namespace {

// ---- Backplanes. The processor offers their NVRAMs as the places of one buffer.

enum read_buffer_mode : u8 { READ_VENDOR_DATA = 1, READ_DESCRIPTOR = 3 };
constexpr u32 NVRAM_BUFFER = 3u << 24;  // its id, above the offset
constexpr u32 NVRAM_PLACE_DISTANCE = 256;
constexpr u32 MOST_NVRAM_PLACES = 64;
constexpr u8 LARGEST_PLACE_EXPONENT = 15;  // the command can't ask for more

struct nvram_buffer_descriptor {
    u8 place_exponent;
    wire_integer<u32, byte_order::little, 3> capacity;
};

// A place may end after the image.
struct nvram_place {
    backplane_nvram image;
    u8 address;
    u8 box_number;
};

struct nvram_reading {
    u32 index;
    u32 sep;
    bool four_bays_each;
    u32 place_bytes = 0;
    u32 bays = 0;  // of the backplanes so far
};

[[nodiscard]] bool read_nvram_buffer(u32 sep, read_buffer_mode mode, u32 offset, const owned_buffer &buffer, u32 bytes)
{
    const drive_commands commands(sep, get_thread_logical(), buffer);
    internal_cmd read = commands.describe(op::read_buffer(mode), bytes);
    read.block = NVRAM_BUFFER | offset;
    return !status_failed(commands.fetch(read, retry::never));
}

// For the backplane whose bays are the last `bays` of those counted.
void enter_backplane(const nvram_reading &reading, u32 number, const nvram_place &place, u32 bays)
{
    auto *entry = mem_alloc_zeroed<backplane_inventory>(MEM_LPRAM, MEM_WAIT);
    interrupts_off lock;
    box_record &box = sas_enclosure[reading.index];
    const pal_dev_path_info &path = active_path(pal_device(reading.sep));
    *entry = {.slot_byte = place.address, .image = place.image, .next = box.quorin_bp_inventory_head};
    std::ranges::copy(path.WWN, entry->sep_address);
    box.quorin_bp_inventory_head = entry;

    if (reading.bays > box.bay_count)
        sob_alert("NVRAM %u: has more drives than enclosure %u\n", number, reading.index);
    if (bays == 0)
        UART_Print(0, "NVRAM %u: has no bays! enclosure %u\n", number, reading.index);

    for (const u32 drive : bits_in(drives_behind_expander(path.ParentDevIndex))) {
        drive_parms &params = drive_params[drive];
        if (!params.drive_present || params.ses_array_elem_index <= reading.bays - bays ||
            params.ses_array_elem_index > reading.bays)
            continue;
        params.i2c_drive_bp_id = place.image.BP_ID;
        if (!reading.four_bays_each && reading.place_bytes < sizeof place)
            UART_Print(0, "NVRAM %u: I2C box number out of buffer! size: %u, enclosure %u\n", number,
                       reading.place_bytes, reading.index);
        else if (entry->box_number == 0)
            entry->box_number = reading.four_bays_each ? params.i2c_box_number.get() : place.box_number;
    }
}

void read_backplane(nvram_reading &reading, u32 number)
{
    const owned_buffer buffer = SHRAM_buffer(std::max<size_t>(reading.place_bytes, sizeof(nvram_place)));
    const auto &place = buffer.as<nvram_place>();
    if (!read_nvram_buffer(reading.sep, READ_VENDOR_DATA, number * NVRAM_PLACE_DISTANCE, buffer, reading.place_bytes))
        return UART_Print(0, "D%03u - Expander backplane NVRAM read failed (backplane NVRAM slot=%d)\n", reading.sep,
                          number);
    if (calculate_byte_checksum(&place.image, sizeof place.image) != 0)
        return UART_Print(0, "D%03u - Expander backplane NVRAM checksum not valid (backplane NVRAM slot=%d)\n",
                          reading.sep, number);

    const u32 bays = reading.four_bays_each ? BAYS_PER_GROUP : place.image.total_bay_count;
    reading.bays += bays;
    if (place.image.has_valid_id())
        enter_backplane(reading, number, place, bays);
    else
        sob_info("D%03u - Expander backplane NVRAM ID not valid (backplane NVRAM slot=%d)\n", reading.sep, number);
}

void get_expander_bp_nvrams(nvram_reading reading)
{
    const owned_buffer buffer = SHRAM_buffer(sizeof(nvram_buffer_descriptor));
    const auto &descriptor = buffer.as<nvram_buffer_descriptor>();
    if (!read_nvram_buffer(reading.sep, READ_DESCRIPTOR, 0, buffer, sizeof descriptor) || descriptor.capacity == 0)
        return UART_Print(0, "D%03u - Expander backplane NVRAM descriptor read failed\n", reading.sep);
    if (descriptor.place_exponent > LARGEST_PLACE_EXPONENT)
        return UART_Print(0, "D%03u - Expander reports backplane NVRAM size too large\n", reading.sep);

    reading.place_bytes = 1u << descriptor.place_exponent;
    if (reading.place_bytes < sizeof(backplane_nvram))
        return;
    for (u32 number = 0; number < std::min(descriptor.capacity / reading.place_bytes, MOST_NVRAM_PLACES); number++)
        read_backplane(reading, number);
}

bool product_begins(u32 sep, std::string_view beginning)
{
    interrupts_off lock;
    return memcmp(drive_params[sep].inquiry_data.product, beginning.data(), beginning.size()) == 0;
}

// ---- Carriers

std::optional<ses_status> status_of_slot(u32 drive)
{
    interrupts_off lock;
    const ses_config_pages *pages = active_pages(drive_params[drive].box_index);
    const std::optional<ses_type> slots = pages ? ses_types(pages->ses_config_page).find(SES_ARRAY_SLOT) : std::nullopt;
    const u32 slot = drive_params[drive].ses_array_elem_index;
    if (!slots || slot < 1 || slot > slots->count)
        return std::nullopt;
    return elements_of(pages->ses_status_page, *slots)[slot].status();
}

void identify_carrier(u32 drive)
{
    drive_parms &params = drive_params[drive];
    carrier_registers registers;
    if (!get_vexal_carrier_registers(carrier_of_drive(drive), &registers))
        return;
    params.vc_fw_version = registers.application_version;
    params.vc_bootloader_fw_version = registers.bootloader_version;
    params.vc_type = registers.type;
    if (!pal_device(drive).External)
        params.i2c_box_number = get_vc_box_number(registers, params.phys_bay_in_box);
}

// ---- Firmware versions. Each is four characters of an element's descriptor.

constexpr size_t VERSION_CHARACTERS = 4;
constexpr size_t SECOND_VERSION_OFFSET = 26;

// Gives the texts of page 7 one after the other, and empty ones when it has run out.
class descriptor_reader {
public:
    explicit descriptor_reader(ses_page page) : page_(page) {}

    std::string_view next()
    {
        if (at_ + sizeof(ses_descriptor_head) > page_.size)
            return {};
        const size_t start = at_ + sizeof(ses_descriptor_head);
        at_ = start + reinterpret_cast<const ses_descriptor_head *>(page_.bytes + at_)->length;
        return {reinterpret_cast<const char *>(page_.bytes) + start, std::min<size_t>(at_, page_.size) - start};
    }

private:
    const ses_page page_;
    size_t at_ = sizeof(ses_page_head);
};

struct version_list {
    u32 sep;
    sub_component_info_message **list;
    u32 controllers_seen = 0;  // the types of SES_CONTROLLER_ELECTRONICS that had a version

    // `name` may have a place for the number.
    void add(const char *name, u32 number, std::string_view text, bool with_second = false) const
    {
        if (text.size() < VERSION_CHARACTERS)
            return;
        with_second &= text.size() >= SECOND_VERSION_OFFSET + VERSION_CHARACTERS;

        char component[sizeof(sub_component_info_message::component)];
        char message[sizeof(sub_component_info_message::message)];
        if (snprintf(component, sizeof component, name, number) < 0)  // a long number is cut
            return;
        snprintf(message, sizeof message, with_second ? ",%.4s,%.4s" : ",%.4s", text.data(),
                 with_second ? text.data() + SECOND_VERSION_OFFSET : "");
        device_info_add_sub_comp_message_to_list(sep, component, message, list);
    }
};

void add_versions_of_type(version_list &versions, const ses_type &type, descriptor_reader &texts)
{
    const std::string_view overall = texts.next();
    if (type.type == SES_COOLING || type.type == SES_DISPLAY)
        versions.add(type.type == SES_COOLING ? "FAN%u" : "7SEG%u", type.occurrence + 1, overall);

    for (u32 part = 0; part < type.count; part++) {
        const std::string_view text = texts.next();
        if (type.type == SES_POWER_SUPPLY)
            versions.add("PWR%u", part, text);
        if (type.type != SES_CONTROLLER_ELECTRONICS)
            continue;

        constexpr const char *CONTROLLERS[] = {"IOM%u", "IOM%u", "HMPIC", "LEDC"};
        versions.controllers_seen += part == 0 && !text.empty();
        if (const u32 seen = versions.controllers_seen; seen >= 1 && seen <= count_of(CONTROLLERS))
            versions.add(CONTROLLERS[seen - 1], seen, text, seen <= MAX_IO_MODULES);
    }
}

}  // namespace

void read_backplanes_behind_expanders()
{
    for (u32 sep = PAL_TOP_MGMT_INDEX; sep >= PALMGR.MgmtDevEndIndex; sep--) {
        const u32 index = drive_params[sep].box_index;
        if (pal_device(sep).DeviceType != PAL_DEV_SES || !drive_params[sep].non_disk_device_present ||
            get_io_module_index(index, sep) == NO_IO_MODULE)
            continue;
        if (const bool card = product_begins(sep, "QD Expander Card"); card || product_begins(sep, "Kastrel QRT "))
            get_expander_bp_nvrams({index, sep, card});
    }
}

void ses_check_authentication(u32 drive)
{
    drive_parms &params = drive_params[drive];
    params.authentic_qv_vexal_carrier = CARRIER_NONE;
    params.vc_fw_version = params.vc_bootloader_fw_version = params.vc_type = 0;
    const std::optional<ses_status> status = status_of_slot(drive);
    if (!status || !shelf_offers(params.box_index, SEP_FEATURE_CARRIERS))
        return;

    if (status == SES_OK) {
        params.authentic_qv_vexal_carrier = CARRIER_AUTHENTIC;
        identify_carrier(drive);
    } else if (status == SES_CRITICAL) {
        params.authentic_qv_vexal_carrier = CARRIER_NOT_ANSWERING;
        sob_alert("ses_check_authentication: status = Vexal Carrier Authentication Comm Error, D%03u\n", drive);
    } else if (status == SES_NONCRITICAL) {
        params.authentic_qv_vexal_carrier = CARRIER_NOT_AUTHENTIC;
        sob_alert("ses_check_authentication: status = Vexal Carrier Failed Authentication, D%03u\n", drive);
    } else {
        sob_alert("ses_check_authentication: unknown status = 0x%02X, D%03u, ses_array_elem_index = %u\n", *status,
                  drive, params.ses_array_elem_index.get());
    }
}

void ses_get_psoc_firmware_versions(u32 sep, sub_component_info_message **list)
{
    const u32 index = drive_params[sep].box_index;
    if (index >= MAX_BOXES || sas_enclosure[index].active_io_module == NO_IO_MODULE)
        return ENCLOSURE_ERROR(index, ENCL_NO_ACTIVE_MODULE, "for the versions of D%03u", sep);

    const fetched_page configuration = ses_whole_page(SES_PAGE_CONFIGURATION, sep);
    const fetched_page descriptors = ses_whole_page(SES_PAGE_DESCRIPTORS, sep);
    descriptor_reader texts(descriptors.page());
    version_list versions = {sep, list};
    for (const ses_type type : ses_types(configuration.page()))
        add_versions_of_type(versions, type, texts);
}

}  // namespace tarvo
