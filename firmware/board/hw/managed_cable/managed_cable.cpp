// Managed cables: reading a cable that has been plugged in, bringing an active one up, and giving its connector's phys
// to it only when all that has worked.
#include "firmware/board/hw/managed_cable/managed_cable.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "firmware/base/bit_set.h"
#include "firmware/board/hal_varkel/gpio.h"
#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/ports/hooks.h"
#include "firmware/protocol/event_fields.h"
#include "firmware/records/drives/pal_types.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

// Compares the connectors the board sees occupied with cable_install_map, and discovers or removes
// a cable for each difference. Discovery marks the record, reads the EEPROM, powers and masks a
// cable that isn't passive, and turns the phys on unless the state shows a failure. Transfers work
// on a copy, and the results go back into `cables` under the global lock, where the host and
// console functions pick them up. managed_cable_init has to come first, since lookups find nothing
// until it has filled the records; after that the interrupt sets an event flag, and a task does
// the work.
shared<u8> cable_install_map;
shared<u8> cable_dbg_install_mask;

namespace {

// The precision for %.*s, which printf wants as an int. A name that fills its field has no
// terminating null, so printing it without this bound would run on into the next field.
constexpr int NAME_WIDTH = CONNECTOR_NAME_BYTES;
constexpr u8 THRESHOLD_PAGE = 3;

// Packed by connector number, not by index. A null `device` marks a record that no connector uses.
cable_record cables[MANCAB_MAX_EXT_PORTS];

// The cables share one I2C address, so the bus alone tells them apart: group 2 is on
// I2C_BUS_CARRIER_0 + 2. The size spans the lower page and the one upper page that is selected at
// the time.
constexpr nv_device cable_device(u8 group)
{
    return {.kind = NV_KIND_MEMORY,
            .bus = static_cast<u8>(I2C_BUS_CARRIER_0 + group),
            .address = I2C_ADDRESS_BACKPLANE_NVRAM,
            .offset_bytes = 1,
            .attr = 1,
            .param = 1600,
            .size = 2 * CABLE_PAGE_BYTES,
            .page_size = 8,
            .signal_group = group};
}

const cable_record *cable_numbered(u32 number)
{
    return number < MANCAB_MAX_EXT_PORTS && cables[number].device ? &cables[number] : nullptr;
}

// A transfer sleeps, so the work is done on a copy, which is stored back under the lock.
cable_record copy_of(const cable_record &cable)
{
    interrupts_off lock;
    return cable;
}

// Leaves `state` out on purpose: a failure reported while the copy was in use is in the record
// only, and the copy's older state would erase it.
void store_contents(cable_record &cable, const cable_record &copy)
{
    interrupts_off lock;
    cable.type = copy.type;
    cable.eeprom = copy.eeprom;
}

void report(cable_record &cable, cable_state condition, event_id event)
{
    interrupts_off lock;
    cable.state |= condition;
    _log_event(event, cable.connector_index);
}

// ---- What the EEPROM says.

cable_type get_cable_type(const cable_eeprom &eeprom)
{
    // The higher limit has to be tested first, because an active copper code also passes the test
    // for passive copper.
    if (eeprom.identity.technology >= CABLE_FIRST_ACTIVE_COPPER)
        return CABLE_ACTIVE_COPPER;
    return eeprom.identity.technology >= CABLE_FIRST_PASSIVE_COPPER ? CABLE_PASSIVE_COPPER : CABLE_OPTICAL;
}

u8 get_cable_max_SAS_rate(const cable_eeprom &eeprom)
{
    return eeprom.identity.sas_compliance & CABLE_SAS_12G ? LINK_RATE_12G : LINK_RATE_6G;
}

u16 get_cable_length(const cable_eeprom &eeprom)
{
    // The EEPROM's mark for an unknown length is swapped for the host's own, so that it isn't
    // taken for a number of meters.
    const u8 meters = eeprom.identity.length_meters;
    return meters == CABLE_LENGTH_NOT_GIVEN ? HOST_CABLE_LENGTH_NOT_GIVEN : meters;
}

bool is_cable_authentic(const cable_eeprom &eeprom)
{
    return eeprom.identity.vendor_id == CABLE_VENDOR_QV;
}

bool has_flat_memory(const cable_eeprom &eeprom)
{
    // The flag is in the lower page, so that page must have been read before this is asked.
    return eeprom.lower.status & CABLE_STATUS_FLAT_MEMORY;
}

// ---- Transfers.

bool write_cable(const cable_record &cable, u32 offset, u32 length, const void *bytes)
{
    return HAL_API_I2C_Direct_Write(cable.device, offset, length, bytes) == length;
}

bool read_page_at(const cable_record &cable, u32 offset, void *page)
{
    if (HAL_API_I2C_Direct_Read(cable.device, offset, CABLE_PAGE_BYTES, page) == CABLE_PAGE_BYTES)
        return true;
    UART_Print(0, "data read from managed cable on %.*s failed\n", NAME_WIDTH, cable.connector_name);
    return false;
}

bool read_lower_page(cable_record &cable)
{
    return read_page_at(cable, 0, &cable.eeprom.lower);
}

// A passive cable has no pages to select and may refuse the write, and so may one whose type isn't known yet.
bool set_upper_page_for_cable(const cable_record &cable, u8 page)
{
    // The order of the tests matters: a passive cable is never written to, and an undecided one is
    // tried but forgiven. Page 00 is read on discovery while the type is still undecided; once it
    // is known, a refusal by an active or optical cable is an error.
    if (cable.type == CABLE_PASSIVE_COPPER || write_cable(cable, offsetof(cable_lower_page, page_select), 1, &page) ||
        cable.type == CABLE_UNDECIDED)
        return true;
    sob_error("data write to managed cable on %.*s failed\n", NAME_WIDTH, cable.connector_name);
    return false;
}

bool read_upper_page(const cable_record &cable, u8 page, void *buffer)
{
    if (!set_upper_page_for_cable(cable, page))
        return false;
    OS_sleep(1);
    return read_page_at(cable, CABLE_PAGE_BYTES, buffer);
}

// Returns the name of the page that can't be read, or null.
const char *read_eeprom(cable_record &cable)
{
    cable_eeprom &eeprom = cable.eeprom;
    // Clears what the last cable left. The caller stores the copy even after a failure, so pages
    // that weren't reached must read as zeros, not as another cable's data.
    eeprom = {};
    if (!read_lower_page(cable))
        return "common";
    if (!read_upper_page(cable, 0, &eeprom.identity))
        return "page 00";
    // Needs page 00, which holds the technology code. From here on the type decides how
    // set_upper_page_for_cable treats a refused write.
    cable.type = get_cable_type(eeprom);

    if (eeprom.identity.options & CABLE_OPTION_PAGE_1 && !read_upper_page(cable, 1, eeprom.application_page))
        return "page 01";
    if (eeprom.identity.options & CABLE_OPTION_PAGE_2 && !read_upper_page(cable, 2, eeprom.user_page))
        return "page 02";
    if (!has_flat_memory(eeprom) && !read_upper_page(cable, THRESHOLD_PAGE, &eeprom.thresholds))
        return "page 03";
    return nullptr;
}

// ---- An active cable would interrupt for every wavering of its monitors. These mask that, and read the masks back.

bool mask_common_interrupts(cable_record &cable)
{
    constexpr u32 OFFSET = offsetof(cable_lower_page, masks);
    constexpr u8 ALL_LANES_BOTH_WAYS = 0xFF, ALL_LANES = 0x0F, ALARMS_AND_WARNINGS = 0xF0;

    // Starts from the masks that were read before, so the bytes not set here go back as the cable
    // had them.
    cable_interrupt_masks masks = cable.eeprom.lower.masks;
    masks.loss_of_signal = ALL_LANES_BOTH_WAYS;
    masks.transmitter_fault = ALL_LANES;
    masks.temperature = masks.voltage = ALARMS_AND_WARNINGS;
    if (!write_cable(cable, OFFSET, sizeof masks, &masks))
        UART_Print(0, "data write [offset=%u, len=%zu] to managed cable on %.*s failed\n", OFFSET, sizeof masks,
                   NAME_WIDTH, cable.connector_name);
    OS_sleep(1);
    // The masks read back decide the result, not the write: a failed write is only printed, and
    // still passes if the cable already holds these values. The read also refreshes the copy's
    // lower page and releases flags that were latched meanwhile.
    return read_lower_page(cable) && memcmp(&cable.eeprom.lower.masks, &masks, sizeof masks) == 0;
}

bool mask_channel_interrupts(cable_record &cable)
{
    constexpr u32 OFFSET = offsetof(cable_threshold_page, masks);
    constexpr u8 ALL = 0xFF;

    cable_channel_masks masks = cable.eeprom.thresholds.masks;
    memset(masks.receive_power_and_bias, ALL, sizeof masks.receive_power_and_bias);
    // Offsets from CABLE_PAGE_BYTES up reach whichever upper page is selected. If page 03 can't be
    // selected the write is skipped, as it could land in another page.
    if (set_upper_page_for_cable(cable, THRESHOLD_PAGE)) {
        OS_sleep(1);
        if (!write_cable(cable, CABLE_PAGE_BYTES + OFFSET, sizeof masks, &masks))
            UART_Print(0, "data write [page=%u, offset=%u, len=%zu] to managed cable on %.*s failed\n", THRESHOLD_PAGE,
                       OFFSET, sizeof masks, NAME_WIDTH, cable.connector_name);
    }
    OS_sleep(1);
    return read_upper_page(cable, THRESHOLD_PAGE, &cable.eeprom.thresholds) &&
           memcmp(&cable.eeprom.thresholds.masks, &masks, sizeof masks) == 0;
}

void bring_active_cable_up(cable_record &cable)
{
    // Power comes before the masks, which are written to the running cable.
    board_enable_power_for_ext_cable(cable.connector_index);
    OS_sleep(1);

    cable_record copy = copy_of(cable);
    if (!mask_common_interrupts(copy)) {
        sob_alert("cable attached to %.*s failed configuration -- can't set masks in common page!\n", NAME_WIDTH,
                  cable.connector_name);
        report(cable, CABLE_CONFIGURATION_FAILED, EVENT_CABLE_CONFIGURATION_FAILED);
    }
    if (!has_flat_memory(copy.eeprom) && !mask_channel_interrupts(copy))
        sob_alert("cable attached to %.*s failed configuration -- can't set masks in upper page 03!\n", NAME_WIDTH,
                  cable.connector_name);
    // Done even after a failure, so the record shows the masks as last read. The failure that
    // report() noted stays, since the state isn't copied.
    store_contents(cable, copy);
}

// ---- Coming and going.

// Returns the type that it had.
cable_type set_installed(cable_record &cable, bool installed)
{
    interrupts_off lock;
    // For index 2 the bit is 0x04: installing turns a map of 0x01 into 0x05, and removing turns it
    // back. The bit is set before the cable is read, so follow_presence doesn't retry an
    // unreadable cable on each pass; it has to go and come back first.
    const u8 bit = static_cast<u8>(1 << cable.connector_index);
    cable_install_map = static_cast<u8>(installed ? cable_install_map | bit : cable_install_map & ~bit);
    cable.state = installed ? CABLE_PRESENT : cable_state{};
    return std::exchange(cable.type, installed ? CABLE_UNDECIDED : CABLE_NONE);
}

void remove_cable(cable_record &cable)
{
    sob_info("Managed cable attached to %.*s was removed\n", NAME_WIDTH, cable.connector_name);
    // The old type must be taken here, as the record says CABLE_NONE afterwards. Passive cables
    // were never powered; one whose type was never decided is switched off as well.
    const cable_type type = set_installed(cable, false);
    disable_external_SAS_phys(cable.connector_number);
    if (type != CABLE_PASSIVE_COPPER)
        board_disable_power_for_ext_cable(cable.connector_index);
}

void follow_presence()
{
    const u32 wanted = board_get_ext_cable_presence_map() & ~cable_dbg_install_mask;
    // With 0b0101 wanted and 0b0011 installed the difference is 0b0110: cable 1 is removed and
    // cable 2 discovered. A connector that the console disables drops out of `wanted`, so its
    // cable is handled as if it had been pulled.
    for (const unsigned index : bits_in(wanted ^ cable_install_map)) {
        if (wanted >> index & 1)
            (void)discover_managed_cable(index);  // the cable's state and an event tell of a failure
        else if (cable_record *cable = cable_info_for_connector(index))
            remove_cable(*cable);
    }
}

// A cable holds its interrupt until the flags in its lower page have been read.
void clear_latched_flags()
{
    for (const unsigned index :
         bits_in(board_get_ext_cable_interrupt_map() & cable_install_map & ~cable_dbg_install_mask)) {
        cable_record *cable = cable_info_for_connector(index);
        if (!cable)
            continue;
        // Stored only after a good read, so a failed one leaves the record's last contents in
        // place.
        if (cable_record copy = copy_of(*cable); read_lower_page(copy))
            store_contents(*cable, copy);
    }
}

void set_up_records()
{
    interrupts_off lock;
    std::ranges::fill(cables, cable_record{});
    u8 number = 0;
    for (u8 group = 0; group < MANCAB_MAX_EXT_PORTS; group++) {
        // `number` advances only for external groups. If those are 1 and 3, cables[0] gets index 1
        // and cables[1] gets index 3.
        if (board_is_sig_group_internal(group))
            continue;
        cable_record &cable = cables[number];
        cable = {group, number, CABLE_NONE};
        cable.device = &managed_cable_devices[group];
        if (const char *name = board_get_connector_name(number, true))
            memcpy(cable.connector_name, name, sizeof cable.connector_name);
        number++;
    }
    // An empty map makes the follow_presence call after this treat the cables already plugged in
    // as new.
    cable_install_map = 0;
    cable_dbg_install_mask = 0;
}

}  // namespace

constinit const nv_device managed_cable_devices[MANCAB_MAX_EXT_PORTS] = {cable_device(0), cable_device(1),
                                                                         cable_device(2), cable_device(3)};

void managed_cable_init()
{
    if (board_get_external_connector_count() > board_get_external_signal_group_count())
        return LOCKUP(LU_ASSERTION_ERROR, 0,
                      "board_get_external_connector_count() <= board_get_external_signal_group_count()");
    if (board_get_external_connector_count() > MANCAB_MAX_EXT_PORTS)
        return LOCKUP(LU_ASSERTION_ERROR, 0, "board_get_external_connector_count() <= MANCAB_MAX_EXT_PORTS");

    set_up_records();
    follow_presence();
    // Without the interrupt the cables that are there now still work.
    (void)HAL_API_GPIO_Setup_Callback(HAL_GPIO_MANCAB_INTERRUPT, managed_cable_isr_handler);
}

void managed_cable_isr_handler()
{
    // Reading a cable sleeps, which an interrupt can't do, so the work is left to the task that
    // waits for this flag.
    OS_event_flags_set(EVENT_MANAGED_CABLE);
}

void managed_cable_interrupt_handler()
{
    constexpr unsigned MAX_PASSES = 5;
    assert_task_context();
    // The pin reads 0 while a cable still holds the interrupt, so the work is repeated until it is
    // released. The limit keeps a cable that never lets go from holding the task here forever.
    for (unsigned pass = 0; pass < MAX_PASSES; pass++) {
        follow_presence();
        clear_latched_flags();
        u32 released;
        if (HAL_API_GPIO_Read_Pin(HAL_GPIO_MANCAB_INTERRUPT, &released) != HAL_OK || released)
            return;
    }
}

hal_status discover_managed_cable(u32 index)
{
    cable_record *cable = cable_info_for_connector(index);
    if (!cable)
        return HAL_UNAVAILABLE;
    // Must come before the read, because get_managed_cable_data does nothing for a cable that
    // isn't marked present. It also wipes failures left from the cable before.
    set_installed(*cable, true);
    if (get_managed_cable_data(index) != HAL_OK)
        return HAL_UNAVAILABLE;

    const cable_record found = copy_of(*cable);
    const u8 rate = get_cable_max_SAS_rate(found.eeprom);
    const bool passive = found.type == CABLE_PASSIVE_COPPER;
    sob_info("Managed cable attached to %.*s was added (%s rate=0x%X)\n", NAME_WIDTH, found.connector_name,
             passive ? "PASSIVE," : "ACTIVE, ", rate);
    if (!passive)
        bring_active_cable_up(*cable);

    if (!is_cable_authentic(found.eeprom)) {
        sob_info("The cable attached to %.*s is not an authentic QV cable\n", NAME_WIDTH, found.connector_name);
        report(*cable, CABLE_NOT_AUTHENTIC, EVENT_CABLE);
    }
    // The state is fetched again because `found` was copied before the configuration and vendor
    // checks, which may have added to it.
    if (!copy_of(*cable).state.has(CABLE_FAILED_MASK))
        enable_external_SAS_phys(found.connector_number, rate);
    return HAL_OK;
}

hal_status get_managed_cable_data(u32 index)
{
    assert_task_context();
    cable_record *cable = cable_info_for_connector(index);
    if (!cable)
        return HAL_UNAVAILABLE;
    cable_record copy = copy_of(*cable);
    // With no cable there is nothing to read, which counts as success.
    if (!copy.state.has(CABLE_PRESENT))
        return HAL_OK;

    const char *unreadable_page = read_eeprom(copy);
    store_contents(*cable, copy);
    if (!unreadable_page)
        return HAL_OK;
    sob_error("could not read %s cable data for %.*s\n", unreadable_page, NAME_WIDTH, copy.connector_name);
    report(*cable, CABLE_MANAGEMENT_FAILED, EVENT_CABLE_MANAGEMENT_FAILED);
    return HAL_UNAVAILABLE;
}

bool check_valid_cable_index(u32 index)
{
    return index < MANCAB_MAX_EXT_PORTS && index < board_get_total_connector_count() &&
           !board_is_sig_group_internal(index);
}

cable_record *cable_info_for_connector(u32 index)
{
    if (!check_valid_cable_index(index))
        return nullptr;
    // A search, since the table is ordered by connector number. The pointer stays valid, but the
    // fields under the lock still need it.
    for (cable_record &cable : cables)
        if (cable.device && cable.connector_index == index)
            return &cable;
    return nullptr;
}

cable_type managed_cable_type(u32 connector_number)
{
    interrupts_off lock;
    const cable_record *cable = cable_numbered(connector_number);
    return cable ? cable->type : CABLE_NONE;
}

// ---- Telling the host and the console.

void fill_bmic_sense_subsystem_info_cable_data(u32 connector_number, host_cable_record *out)
{
    interrupts_off lock;
    const cable_record *cable = cable_numbered(connector_number);
    if (!cable || !board_is_managed_cable_supported())
        return;

    // The record still holds the EEPROM of a cable that has been pulled.
    *out = {.state = cable->state.bits};
    if (!cable->state)
        return;
    // Copies no terminating null and at most the size of the destination. The rest of the field is
    // already zero from the assignment above, so a four-character text copies just four bytes.
    const auto copy_text = [](auto &to, const auto &from) { memcpy(to, from, strnlen(from, sizeof to)); };
    copy_text(out->part_number, cable->eeprom.identity.part_number);
    copy_text(out->revision, cable->eeprom.identity.revision);
    copy_text(out->serial_number, cable->eeprom.identity.serial_number);
    out->length_meters = get_cable_length(cable->eeprom);
}

void mancab_fill_async_event_info(event_notify_record *event, u32 detail, u32 connector)
{
    static constexpr const char *phrases[] = {"is not an authentic QV cable", "mgmt interface has failed",
                                              "is reporting link errors", "configuration has failed"};
    // `detail` picks the phrase, so only 0 to 3 are accepted. With 1 and a port named 1E the text
    // reads "The cable attached to P1E mgmt interface has failed".
    if (detail >= count_of(phrases))
        return sob_alert("Invalid Managed Cable async host event (detail=%u)\n", detail);
    const cable_record *cable = cable_info_for_connector(connector);
    if (!cable)
        return sob_alert("Invalid Managed Cable async host event (detail=%u, data1=%u)\n", detail, connector);

    auto &fields = *reinterpret_cast<cable_fields *>(event->fields);
    fields.connector = static_cast<u16>(connector);
    board_connector_name_to_qv_format(&fields.port, cable->connector_name);
    snprintf(event->text, sizeof event->text, "The cable attached to P%2.2s %s", fields.port.name, phrases[detail]);
}

void display_managed_cable_info()
{
    if (!board_is_managed_cable_supported())
        return;

    UART_Print(0, "***** Managed Cable Info *****\n");
    for (const cable_record &record : cables) {
        if (!record.device)
            continue;
        // Copied so that the lock isn't held while printing. A failed cable gets no details, as
        // its EEPROM may have been read only in part.
        const cable_record cable = copy_of(record);
        const cable_identity_page &identity = cable.eeprom.identity;
        if (!cable.state)
            UART_Print(0, "%.*s has no cable attached\n", NAME_WIDTH, cable.connector_name);
        else if (cable.state.has(CABLE_FAILED_MASK))
            UART_Print(0, "%.*s cable is failed\n", NAME_WIDTH, cable.connector_name);
        else
            UART_Print(0, "%.*s Vendor:%.16s PN:%.16s rev %.2s   SN:%.16s Length=%03u meters\n", NAME_WIDTH,
                       cable.connector_name, identity.vendor_name, identity.part_number, identity.revision,
                       identity.serial_number, get_cable_length(cable.eeprom));
    }
    UART_Print(0, "\n");
}

}  // namespace tarvo
