// The drives' counters by their ids. One table says how wide each is and where it lies in each of its forms.
#include "firmware/records/drives/drive_statistics.h"

#include <array>
#include <cstring>

#include "firmware/protocol/drive_records.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

shared<u16> mp_status;
shared<u8> mp_save_needed_due_to_drive_errors;
shared<u8> predictive_failure_service_needed;
shared<u8> mon_perf_after_hotplug_delayed;

namespace {

// A field's control word.
constexpr u16 CONTROL_WIDTH = 0x003F;
constexpr u16 CONTROL_TEXT = 0x0040;
constexpr u16 CONTROL_KIND = 0x0700;
constexpr u16 CONTROL_UNSUPPORTED = 0x0800;
constexpr u16 CONTROL_WATCHED = 0x2000;
constexpr u16 CONTROL_HOST_BITS = 0xF880;

constexpr u16 KIND_IDENTITY = 0x0000;
constexpr u16 KIND_LATEST_VALUE = 0x0200;

// clang-format off
constexpr u16 default_parameter_control_data[MP_CONTROL_WORDS] = {
    0x0054, 0x0248, 0x0268, 0x2104, 0x0108, 0x0108, 0x2104, 0x2104, 0x2108, 0x2104, 0x2104,
    0x2104, 0x0A04, 0x2504, 0x2102, 0x2102, 0x2102, 0x2102, 0x2102, 0x2102, 0x2104, 0x2104,
    0x2104, 0x2902, 0x2102, 0x2102, 0x2102, 0x2102, 0x2102, 0x2202, 0x2902, 0x2104, 0x0104,
    0x0808, 0x0808, 0x0802, 0x0802, 0x0802, 0x0802, 0x0802, 0x0802, 0x0804, 0x0804, 0x0848,
};

// The ids in the order of the host's control words.
constexpr u8 host_control_order[MONITOR_HOST_CONTROL_WORDS] = {
    0,  1,  2,  3,  4,  6,  7,  8,  5,  9,  10, 33, 34, 11, 29, 35, 36, 37, 38, 12, 13, 39,
    14, 15, 30, 16, 17, 18, 40, 20, 41, 42, 21, 22, 23, 24, 43, 19, 25, 27, 28, 26, 31, 32,
};
// clang-format on

// The ids after the last counter have a control word and nothing else.
struct counter_place {
    size_t offset;
    size_t host_offset;
    size_t width;
};

#define COUNTER(name)                                                                                                  \
    {                                                                                                                  \
        offsetof(monitor_data, name), offsetof(monitor_reply, name), sizeof(monitor_reply::name)                       \
    }
constexpr counter_place counter_places[] = {
    COUNTER(service_minutes),    COUNTER(sectors_read),       COUNTER(sectors_written),    COUNTER(rd_errs_hard),
    COUNTER(rd_errs_retry_rec),  COUNTER(rd_errs_ecc_rec),    COUNTER(wr_errs_hard),       COUNTER(wr_errs_rec),
    COUNTER(spin_up_cycles),     COUNTER(field_12),           COUNTER(reallocated_sects),  COUNTER(timeouts),
    COUNTER(rebuilds),           COUNTER(rebuild_read_errs),  COUNTER(rebuild_write_errs), COUNTER(remap_failures),
    COUNTER(media_failures),     COUNTER(not_ready_failures), COUNTER(bus_faults),         COUNTER(hot_plugs),
    COUNTER(field_23),           COUNTER(remap_write_errs),   COUNTER(hardware_errors),    COUNTER(bad_target_count),
    COUNTER(abort_cmd_failures), COUNTER(spin_up_failures),   COUNTER(last_spin_up_time),  COUNTER(field_30),
    COUNTER(smart_errors),       COUNTER(marked_bad_blocks),
};
#undef COUNTER

constexpr auto all_counters = [] {
    std::array<mp_field, std::size(counter_places)> fields{};
    for (size_t i = 0; i < fields.size(); i++)
        fields[i] = static_cast<mp_field>(MP_SERVICE_MINUTES + i);
    return fields;
}();
static_assert(all_counters.back() == MP_MARKED_BAD_BLOCKS);

constexpr const counter_place &place_of(mp_field field)
{
    return counter_places[field - MP_SERVICE_MINUTES];
}

constexpr bool widths_agree()
{
    for (mp_field field : all_counters)
        if (place_of(field).width != (default_parameter_control_data[field] & CONTROL_WIDTH) ||
            (default_parameter_control_data[field] & CONTROL_TEXT))
            return false;
    return true;
}
static_assert(widths_agree());

// The three texts, which lie alike at the start of every form.
constexpr size_t IDENTITY_BYTES = offsetof(monitor_data, service_minutes);
constexpr size_t text_offsets[] = {0, offsetof(monitor_data, fw_version), offsetof(monitor_data, model)};

// Calls `action` with the counter in its own type.
template <typename Action>
auto with_counter(monitor_data &data, mp_field field, Action action)
{
    u8 *at = reinterpret_cast<u8 *>(&data) + place_of(field).offset;
    switch (place_of(field).width) {
    case sizeof(u16):
        return action(*reinterpret_cast<shared<u16> *>(at));
    case sizeof(u32):
        return action(*reinterpret_cast<shared<u32> *>(at));
    default:
        return action(*reinterpret_cast<shared<u64> *>(at));
    }
}

u64 value_of(monitor_data &data, mp_field field)
{
    return with_counter(data, field, [](auto &counter) -> u64 { return counter; });
}

void set_value(monitor_data &data, mp_field field, u64 value)
{
    with_counter(data, field, [&]<typename T>(shared<T> &counter) { counter = static_cast<T>(value); });
}

template <typename T>
void limited_add(shared<T> &counter, u32 amount)
{
    constexpr T unsupported = static_cast<T>(~T{0});
    constexpr T most = unsupported - 1;
    T old;
    do
        old = counter;
    while (old != unsupported &&
           !counter.replace(old, amount < static_cast<T>(most - old) ? static_cast<T>(old + amount) : most));
}

monitor_data &copy_of(unsigned drive, bool live)
{
    return live ? drive_params[drive].mp_live : drive_params[drive].mp_saved;
}

void put_number(u8 *at, size_t width, byte_order order, u64 value)
{
    for (size_t i = 0; i < width; i++)
        at[order == byte_order::little ? i : width - 1 - i] = static_cast<u8>(value >> 8 * i);
}

u64 get_number(const u8 *at, size_t width, byte_order order)
{
    u64 value = 0;
    for (size_t i = 0; i < width; i++)
        value |= u64{at[order == byte_order::little ? i : width - 1 - i]} << 8 * i;
    return value;
}

// Between the host's byte order and the stored one, in either direction.
drive_error_entry swapped(drive_error_entry entry)
{
    entry.block = __builtin_bswap32(entry.block);
    entry.reference_time = __builtin_bswap32(entry.reference_time);
    entry.additional_info = __builtin_bswap16(entry.additional_info);
    return entry;
}

void fill_unsupported(drive_parms &params)
{
    for (monitor_data *copy : {&params.mp_live, &params.mp_saved}) {
        for (mp_field field : all_counters)
            if (params.mp_control[field] & CONTROL_UNSUPPORTED)
                set_value(*copy, field, UINT64_MAX);
        for (size_t id = 0; id < std::size(text_offsets); id++)
            if (params.mp_control[id] & CONTROL_UNSUPPORTED)
                memset(reinterpret_cast<u8 *>(copy) + text_offsets[id], 0, params.mp_control[id] & CONTROL_WIDTH);
    }
}

}  // namespace

void mp_add(unsigned drive, mp_field field, u32 amount)
{
    for (bool live : {true, false})
        with_counter(copy_of(drive, live), field, [&](auto &counter) { limited_add(counter, amount); });
}

u64 mp_get(unsigned drive, mp_field field, bool live)
{
    return value_of(copy_of(drive, live), field);
}

void mp_set(unsigned drive, mp_field field, bool live_only, u64 value)
{
    set_value(drive_params[drive].mp_live, field, value);
    if (!live_only)
        set_value(drive_params[drive].mp_saved, field, value);
}

void mp_collect_sectors(unsigned drive)
{
    mp_add(drive, MP_SECTORS_READ, drive_params[drive].cached_sectors_read.exchange(0));
    mp_add(drive, MP_SECTORS_WRITTEN, drive_params[drive].cached_sectors_written.exchange(0));
}

u32 mp_failure_predictions(unsigned drive, bool live)
{
    // The control words are not stored, so after a restart the value alone says that it is no count.
    const u32 count = copy_of(drive, live).smart_errors;
    return count == UINT32_MAX || (drive_params[drive].mp_control[MP_SMART_ERRORS] & CONTROL_UNSUPPORTED) ? 0 : count;
}

void mp_set_prediction_support(unsigned drive, bool supported)
{
    const u16 usual = default_parameter_control_data[MP_SMART_ERRORS];
    drive_params[drive].mp_control[MP_SMART_ERRORS] =
        supported ? usual : (usual & ~CONTROL_WATCHED) | CONTROL_UNSUPPORTED;
}

void flag_predicted_failure(unsigned drive)
{
    drive_params[drive].predictive_failure_save_tray_data = 1;
    drive_params[drive].predictive_failure_detected = 1;
    predictive_failure_service_needed = 1;
}

bool mp_data_is_drives_own(unsigned drive)
{
    const drive_parms &params = drive_params[drive];
    interrupts_off lock;
    return memcmp(params.mp_saved.serial_number, params.serial_number, sizeof(params.mp_saved.serial_number)) == 0;
}

void mp_update_factory(unsigned drive)
{
    drive_parms &params = drive_params[drive];
    interrupts_off lock;
    memcpy(static_cast<void *>(&params.mp_saved), &params.mp_live, IDENTITY_BYTES);
    for (mp_field field : all_counters) {
        const u16 kind = params.mp_control[field] & CONTROL_KIND;
        const u64 value = value_of(params.mp_live, field);
        if ((kind == KIND_IDENTITY || kind == KIND_LATEST_VALUE) && value != 0)
            set_value(params.mp_saved, field, value);
    }
}

void reset_monitor_data(unsigned drive)
{
    interrupts_off lock;
    for (size_t id = 0; id < MP_CONTROL_WORDS; id++)
        drive_params[drive].mp_control[id] = default_parameter_control_data[id];
    clear_monitor_data(drive, true);
}

void clear_monitor_data(unsigned drive, bool with_error_log)
{
    drive_parms &params = drive_params[drive];
    interrupts_off lock;
    params.monitor_saves = params.cached_sectors_read = params.cached_sectors_written = 0;
    for (monitor_data *copy : {&params.mp_live, &params.mp_saved})
        memset(static_cast<void *>(copy), 0, IDENTITY_BYTES);
    mp_zero_counters(drive, false);
    fill_unsupported(params);
    if (with_error_log)
        params.error_log = {};
}

void mp_zero_counters(unsigned drive, bool live_only)
{
    for (mp_field field : all_counters)
        mp_set(drive, field, live_only, 0);
}

void mp_clear_error_log(unsigned drive)
{
    interrupts_off lock;
    drive_params[drive].error_log = {};
}

monitor_reply mp_to_host(unsigned drive, bool live)
{
    monitor_reply reply{};
    u8 *bytes = reinterpret_cast<u8 *>(&reply);
    memset(bytes, 0xFF, offsetof(monitor_reply, reserved_190));
    reply.reserved_134 = 0;

    interrupts_off lock;
    memcpy(bytes, &copy_of(drive, live), IDENTITY_BYTES);
    for (mp_field field : all_counters)
        put_number(bytes + place_of(field).host_offset, place_of(field).width, byte_order::little,
                   mp_get(drive, field, live));

    // The host can set these, but is not shown them.
    reply.reallocated_sects = UINT32_MAX;
    reply.field_23 = reply.field_30 = UINT16_MAX;
    return reply;
}

void mp_from_host(unsigned drive, bool live, const monitor_reply &values)
{
    const u8 *bytes = reinterpret_cast<const u8 *>(&values);
    monitor_data &data = copy_of(drive, live);
    interrupts_off lock;
    memcpy(static_cast<void *>(&data), bytes, IDENTITY_BYTES);
    for (mp_field field : all_counters)
        set_value(data, field,
                  get_number(bytes + place_of(field).host_offset, place_of(field).width, byte_order::little));
}

monitor_controls mp_controls_to_host(unsigned drive)
{
    monitor_controls controls;
    for (size_t word = 0; word < MONITOR_HOST_CONTROL_WORDS; word++)
        controls.word[word] = drive_params[drive].mp_control[host_control_order[word]].get();
    return controls;
}

void mp_controls_from_host(unsigned drive, const monitor_controls &controls)
{
    for (size_t word = 0; word < MONITOR_HOST_CONTROL_WORDS; word++) {
        const u8 id = host_control_order[word];
        const u16 fixed = default_parameter_control_data[id] & (~CONTROL_HOST_BITS | CONTROL_UNSUPPORTED);
        drive_params[drive].mp_control[id] = fixed | (controls.word[word] & CONTROL_HOST_BITS);
    }
}

drive_error_log mp_error_log_to_host(unsigned drive)
{
    interrupts_off lock;
    drive_error_log reply = drive_params[drive].error_log;
    reply.error_parameter_length = sizeof(drive_error_entry);
    reply.error_log_size = DRIVE_ERROR_LOG_ENTRIES;
    reply.error_param_offset = reply.errors_logged % DRIVE_ERROR_LOG_ENTRIES;
    reply.service_time = drive_params[drive].mp_saved.service_minutes.get();
    return reply;
}

void mp_to_stored(unsigned drive, monitor_block_entry &entry)
{
    drive_parms &params = drive_params[drive];
    interrupts_off lock;
    memcpy(entry.counters, &params.mp_saved, IDENTITY_BYTES);
    for (mp_field field : all_counters)
        if (field != MP_MARKED_BAD_BLOCKS)
            put_number(entry.counters + place_of(field).offset, place_of(field).width, byte_order::big,
                       value_of(params.mp_saved, field));

    entry.errors_logged = params.error_log.errors_logged.get();
    entry.next_error = entry.errors_logged % DRIVE_ERROR_LOG_ENTRIES;
    for (size_t i = 0; i < DRIVE_ERROR_LOG_ENTRIES; i++)
        entry.log[i] = swapped(params.error_log.log[i]);
}

void mp_from_stored(unsigned drive, const monitor_block_entry &entry, u32 marked_bad_blocks)
{
    drive_parms &params = drive_params[drive];
    interrupts_off lock;
    memcpy(static_cast<void *>(&params.mp_saved), entry.counters, IDENTITY_BYTES);
    for (mp_field field : all_counters)
        if (field != MP_MARKED_BAD_BLOCKS)
            set_value(params.mp_saved, field,
                      get_number(entry.counters + place_of(field).offset, place_of(field).width, byte_order::big));
    params.mp_saved.marked_bad_blocks = marked_bad_blocks;
    fill_unsupported(params);

    // `next_error` is not trusted: the place of the next entry always follows from the count.
    params.error_log.errors_logged = entry.errors_logged.get();
    for (size_t i = 0; i < DRIVE_ERROR_LOG_ENTRIES; i++)
        params.error_log.log[i] = swapped(entry.log[i]);
}

}  // namespace tarvo
