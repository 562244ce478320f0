// Reads the backplanes' NVRAMs, makes a box of each, and passes its bays on to the code for its kind.
#include "firmware/drives/encl/i2c_backplane/backplane.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/arithmetic.h"
#include "firmware/base/checksum.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/nvram/bootstrap_nvram.h"
#include "firmware/drives/encl/box_parts.h"
#include "firmware/drives/encl/carrier/carrier_authentication.h"
#include "firmware/drives/encl/carrier/carrier_box.h"
#include "firmware/drives/encl/i2c_backplane/tully.h"
#include "firmware/drives/encl/led_state.h"
#include "firmware/ports/pal/links/phy_settings.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

backplane_data bp_data_cache[MAX_I2C_SIGNAL_GROUPS];
shared<bool> i2c_backplane_api_initialized;

namespace {

constexpr u32 PHYS_OF_FIRST_GROUP = (1 << BAYS_PER_GROUP) - 1;

bool is_valid_bay_count(unsigned bays)
{
    return bays >= 1 && bays <= BAYS_PER_GROUP;
}

// The indexes from MaxDirectAttachDevices on are those of other drives, whatever an NVRAM says.
unsigned bays_that_fit(u32 group, unsigned bays)
{
    const u32 end = std::min(group * BAYS_PER_GROUP + bays, PALMGR.MaxDirectAttachDevices);
    return end - std::min(end, group * BAYS_PER_GROUP);
}

// ---- The start

void load_authentication_values()
{
    carrier_table table = {};
    if (read_embedded_platform_table(&table, sizeof table, PLATFORM_TABLE_CARRIER) != TABLE_OK) {
        sob_alert("Using default Vexal Carrier authentication values because table could not be found\n");
        set_default_authen_data();
    } else if (std::ranges::equal(table.challenge, table.response)) {
        sob_alert("Using default Vexal Carrier authentication values\n");
        sob_alert("because challenge value equals response value\n");
        set_default_authen_data();
    } else {
        set_authen_data(table.key_index, table.challenge, table.response);
    }
}

void init_i2c_multipath_backplane_params(u32 group)
{
    const backplane_data &data = bp_data_cache[group];
    unsigned long bays = data.image.bay_count[data.position()];
    if (!is_valid_bay_count(static_cast<unsigned>(bays))) {
        sob_alert("%s: Bad bay count -- internal_sig_grp_index = %u bay_count = %lu\n", __func__, group, bays);
        bays = BAYS_PER_GROUP;
    }

    const bool multipath = data.valid && (data.image.port[data.position()].features & BACKPLANE_PORT_MULTIPATH);
    for (unsigned bay = 0; bay < bays_that_fit(group, static_cast<unsigned>(bays)); bay++)
        drive_params[group * BAYS_PER_GROUP + bay].i2c_multipath_bp = multipath;
}

// Fills the group's entry of bp_data_cache, and tells whether the backplane is known to bear 12 Gbit/s.
bool discover_backplane(u32 group)
{
    constexpr const char *CALLER = "discover_sas_backplanes";
    backplane_data &data = bp_data_cache[group];

    const u8 handle = find_backplane_on_group(group);
    if (handle == NO_BACKPLANE_HANDLE) {
        sob_alert("%s: group %u cannot find backplane.  Assuming 6G SAS\n", CALLER, group);
        return false;
    }
    if (i2c_backplane_read_device(handle, 0, sizeof data.image, &data.image) != sizeof data.image) {
        sob_alert("%s: group %u backplane read failure.  Assuming 6G SAS\n", CALLER, group);
        return false;
    }

    data.handle = handle;
    data.valid = calculate_byte_checksum(&data.image, sizeof data.image) == 0;
    if (!data.valid) {
        sob_alert("%s: group %u backplane checksum not valid.  Assuming 6G SAS\n", CALLER, group);
    } else if (!data.image.has_valid_id()) {
        sob_alert("%s: group %u backplane ID not valid.  Assuming 6G SAS\n", CALLER, group);
        return false;
    }
    init_i2c_multipath_backplane_params(group);
    return data.valid && data.image.sas_speed == BACKPLANE_12G;
}

// ---- The boxes

void name_connector(box_record &box, u32 group)
{
    for (u32 connector = 0; connector < board_get_internal_connector_count(); connector++) {
        if (board_get_internal_connector_logical_phy_map(connector) & PHYS_OF_FIRST_GROUP << group * BAYS_PER_GROUP) {
            memcpy(box.connector_name, board_get_connector_name(connector, false), sizeof box.connector_name);
            return;
        }
    }
    UART_Print(0, "Unknown connector name for internal signal group %u\n", group);
}

// A backplane that can't be believed is taken to be fully built out.
unsigned believable_bay_count(u32 group)
{
    constexpr const char *CALLER = "init_i2c_enclosure";
    const backplane_data &data = bp_data_cache[group];
    const unsigned bays = data.image.bay_count[data.position()];

    if (!data.valid) {
        sob_alert("%s: NVRAM contents are not valid (handle = %u)\n", CALLER, data.handle);
    } else if (!data.image.has_valid_id()) {
        sob_alert("%s: Invalid backplane ID. id = 0x%04X\n", CALLER, data.image.BP_ID.get());
    } else if (!is_valid_bay_count(bays)) {
        sob_alert("%s: Bad bay count -- internal_sig_grp_index = %u bay_count = %u\n", CALLER, group, bays);
        sob_alert("%s: Adjusting bay count to %u\n", CALLER, BAYS_PER_GROUP);
    } else {
        return bays;
    }
    return BAYS_PER_GROUP;
}

void describe_box(u32 group, bool has_controller)
{
    box_record &box = sas_enclosure[group];
    const u32 first_drive = group * BAYS_PER_GROUP;

    interrupts_off lock;
    name_connector(box, group);
    box.first_bay_index = static_cast<u8>(first_drive);
    box.bay_count = static_cast<u8>(bays_that_fit(group, believable_bay_count(group)));
    box.i2c_box_phy_rate = phy_max_allowed_rate(board_logical_to_physical_phy(first_drive));
    box.protocol = has_controller ? BOX_I2C_BACKPLANE_CONTROLLER : BOX_I2C_CARRIERS;
    box.i2c_drive_bp_id = bp_data_cache[group].image.BP_ID;
    box.num_seps = 1;

    const u32 module = get_io_module(group, NO_IO_MODULE);
    box.io_module[module].sep_index = I2C_BOX_SEP_INDEX;
    set_active_sep(group, module);
    box.present = 1;
}

void build_box(u32 group)
{
    const backplane_data &data = bp_data_cache[group];
    if (!data.found()) {
        sob_alert("No Backplane NVRAM found on I2C for signal group %u\n", group);
        return;
    }

    const bool has_controller = data.valid && data.image.bp_type == BACKPLANE_WITH_CONTROLLER;
    alloc_local_alarm_data(sas_enclosure[group]);
    alloc_bay_hotplug_count(sas_enclosure[group], BAYS_PER_GROUP);
    describe_box(group, has_controller);
    (has_controller ? init_tully_bkpl_enclosure : init_vc_enclosure)(group * BAYS_PER_GROUP, group, group);
}

// A legacy backplane has no numbers for its bays.
const backplane_nvram *nvram_with_bay_numbers(u32 group)
{
    const backplane_data &data = bp_data_cache[group];
    return data.valid && data.image.bp_type != BACKPLANE_LEGACY ? &data.image : nullptr;
}

bay_leds leds_of_drive(u32 drive)
{
    interrupts_off lock;
    return bit_if(drive_led_get_fault(drive), BAY_LED_FAULT | BAY_LED_PREDICTED_FAILURE) |
           bit_if(drive_led_get_prdfail(drive), BAY_LED_PREDICTED_FAILURE) |
           bit_if(drive_led_get_identify(drive), BAY_LED_IDENTIFY) | bit_if(drive_led_get_ok(drive), BAY_LED_ONLINE) |
           bit_if(drive_led_get_do_not_remove(drive), BAY_LED_DO_NOT_REMOVE) |
           bit_if(drive_led_get_rebuild(drive), BAY_LED_REBUILD);
}

// ---- The console

void print_backplane(u32 index, const backplane_nvram &image, int address)
{
    constexpr const char *TYPES[] = {"Legacy", "VC-K7+", "Tully "};
    constexpr const char *SPEEDS[] = {"6G", "12G"};
    const box_record &box = sas_enclosure[index];

    if (box.quorin_bp_inventory_head)
        UART_Print(0, "D%03u ", box.exp_dev_index[0]);
    UART_Print(0, "%.*s[%02u]:%.20s,0x%04X,RT=%u,v%u,", int{sizeof box.connector_name}, box.connector_name, index,
               image.name, image.BP_ID.get(), image.record_type, image.nvram_version);
    UART_Print(0, "%s", image.sas_speed < count_of(SPEEDS) ? SPEEDS[image.sas_speed] : "???");
    if (address == I2C_ADDRESS_BACKPLANE_NVRAM || address == I2C_ADDRESS_BACKPLANE_NVRAM_ALTERNATE)
        UART_Print(0, ",%1u", image.bay_count[address != I2C_ADDRESS_BACKPLANE_NVRAM]);
    else
        UART_Print(0, ",?");
    UART_Print(0, " bays,0x%02X", address);
    UART_Print(0, ",type:%s", image.bp_type < count_of(TYPES) ? TYPES[image.bp_type] : "??????");

    if (const u8 sum = calculate_byte_checksum(&image, sizeof image))
        UART_Print(0, ", checksum INVALID (bp=0x%02X, actual=0x%02X)\n", image.checksum, sum);
    else
        UART_Print(0, ", checksum OK\n");
}

}  // namespace

void i2c_backplane_init()
{
    if (i2c_backplane_api_initialized)
        return;
    UART_Print(0, "I2C Backplane Initialization\n");
    const u32 groups = board_get_internal_signal_group_count();
    if (groups > MAX_I2C_SIGNAL_GROUPS)
        return LOCKUP(LU_ASSERTION_ERROR, 0, "int_sig_grp_count <= MAX_I2C_SIGNAL_GROUPS");
    if (groups != 0)
        i2c_backplane_init_i2c();

    load_authentication_values();
    for (u32 drive = 0; drive < PALMGR.MaxDirectAttachDevices; drive++)
        drive_params[drive].i2c_device_id = NO_BACKPLANE_HANDLE;
    i2c_backplane_api_initialized = true;
}

void discover_sas_backplanes(u8 *no_backplane_map, u8 *map_6g, u8 *map_12g)
{
    *no_backplane_map = *map_6g = *map_12g = 0;
    for (u32 group = 0; group < MAX_I2C_SIGNAL_GROUPS; group++) {
        u8 *map = !signal_group_is_present(group) ? no_backplane_map : discover_backplane(group) ? map_12g : map_6g;
        *map |= static_cast<u8>(1 << group);
    }
}

void init_i2c_enclosure()
{
    for (u32 group = 0; group < MAX_I2C_SIGNAL_GROUPS; group++)
        if (signal_group_is_present(group))
            build_box(group);
    authenticate_seated_carriers();
    drive_params[I2C_BOX_SEP_INDEX].box_index = NO_BOX;
    drive_params[I2C_BOX_SEP_INDEX].phys_bay_in_box = 0;
}

bool isI2Cbackplane()
{
    return true;
}

u16 get_i2c_backplane_id(u32 group)
{
    return group < MAX_I2C_SIGNAL_GROUPS && bp_data_cache[group].valid ? bp_data_cache[group].image.BP_ID.get() : 0;
}

void get_i2c_backplane_name(u32 group, char *buffer, u32 length)
{
    if (group < MAX_I2C_SIGNAL_GROUPS && bp_data_cache[group].valid)
        memcpy(buffer, bp_data_cache[group].image.name, std::min<size_t>(length, sizeof(backplane_nvram::name)));
}

u32 get_i2c_bay_count()
{
    u32 bays = 0;
    for (const backplane_data &data : bp_data_cache)
        if (data.found())
            bays += data.valid ? data.image.bay_count[data.position()] : BAYS_PER_GROUP;
    return bays;
}

u8 get_i2c_bay_numbering(u32 carrier_handle)
{
    if (!is_carrier_handle(carrier_handle))
        return 0;
    const u32 place = carrier_handle % CARRIER_HANDLES_PER_GROUP;
    const backplane_nvram *image = nvram_with_bay_numbers(i2c_backplane_devices.devices[carrier_handle].signal_group);
    return image ? image->port[place / BAYS_PER_GROUP].bay_of_phy[place % BAYS_PER_GROUP] : static_cast<u8>(place + 1);
}

u8 i2c_box_index_bay_to_handle(u32 group, u32 bay)
{
    if (group >= MAX_I2C_SIGNAL_GROUPS)
        return NO_BACKPLANE_HANDLE;
    const auto &handles = signal_group_to_handle_map[group];

    if (nvram_with_bay_numbers(group)) {
        // Both connectors of a backplane may count their bays from 1, so the one that we are on comes first.
        const u32 first = bp_data_cache[group].position() * BAYS_PER_GROUP;
        for (u32 i = 0; i < CARRIER_HANDLES_PER_GROUP; i++)
            if (const u8 handle = handles[(first + i) % CARRIER_HANDLES_PER_GROUP];
                get_i2c_bay_numbering(handle) == bay)
                return handle;
        return NO_BACKPLANE_HANDLE;
    }

    const u8 nvram =
        bay >= 1 && bay <= CARRIER_HANDLES_PER_GROUP ? find_backplane_on_group(group) : NO_BACKPLANE_HANDLE;
    if (nvram == NO_BACKPLANE_HANDLE)
        return NO_BACKPLANE_HANDLE;
    return handles[(nvram == i2c_backplane_primary_nvram_handle[group] ? 0 : BAYS_PER_GROUP) +
                   (bay - 1) % BAYS_PER_GROUP];
}

void i2c_led_set(u32 drive)
{
    box_record *box = backplane_of_drive(drive);
    if (!box || box->leds_lost)
        return;

    const bay_leds leds = leds_of_drive(drive);
    const bool has_controller = box->protocol == BOX_I2C_BACKPLANE_CONTROLLER;
    if (!(has_controller ? tully_set_led_state(drive, leds) : vexal_carrier_set_led_state(drive, leds)))
        box->leds_lost = true;
}

void i2c_update_enclosure_drive_presentmap(u32 drive, u32 change)
{
    if (sas_enclosure[drive / BAYS_PER_GROUP].protocol == BOX_I2C_BACKPLANE_CONTROLLER)
        tully_update_enclosure_drive_presentmap(drive, change);
    else
        vc_update_enclosure_drive_presentmap(drive, change);
}

void display_da_backplane_info()
{
    if (board_get_internal_connector_count() == 0)
        return;
    const bool timestamps = UART_timestamps_enabled();
    UART_disable_timestamps();

    interrupts_off lock;
    UART_Print(0, "\n***** Direct-Attach I2C Backplanes *****\n");
    for (u32 group = 0; group < MAX_I2C_SIGNAL_GROUPS; group++)
        if (const backplane_data &data = bp_data_cache[group]; data.found())
            print_backplane(group, data.image, get_i2c_backplane_addr_from_handle(data.handle));

    UART_Print(0, "\n***** Expander-Attach I2C Backplanes *****\n");
    for (u32 index = 0; index < MAX_BOXES; index++)
        if (const box_record *box = present_box(index))
            for (const backplane_inventory *entry = box->quorin_bp_inventory_head; entry; entry = entry->next)
                print_backplane(index, entry->image, entry->slot_byte);

    if (timestamps)
        UART_enable_timestamps();
}

}  // namespace tarvo
