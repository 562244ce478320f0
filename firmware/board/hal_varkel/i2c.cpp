// The I2C device layer: from a caller's description of a device to transfers of the engine.
#include "firmware/board/hal_varkel/i2c.h"

#include "firmware/board/hal_varkel/companion.h"
#include "firmware/board/hal_varkel/i2c_discovery.h"
#include "firmware/board/hal_varkel/i2c_engine.h"
#include "firmware/board/hal_varkel/pci_identity.h"
#include "firmware/board/hw/board/board_families.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/drives/hooks.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/start_flags.h"
#include "firmware/runtime/resource/console_output.h"

#include <algorithm>
#include <cstring>

namespace tarvo {

// Takes I2C requests, named by a handle or by an nv_device record, and turns either into a table
// row or a temporary entry for process_swr_i2c_request. That gate checks the set-up, the interrupt
// state and a running flash before it takes the engine mutex; below it the bus is selected, the
// device probed and the transfer tried up to three times. HAL_API_I2C_Init has to run first. With
// interrupts off, a write to either NVRAM becomes a flag in i2c_writes_pending, and
// process_deferred_i2c_writes later has the whole image written from memory.
i2c_deferred_writes i2c_writes_pending;
shared<u8> i2c_initialized;

namespace {

// Used as min_write_offset of the SPD row. A write at offset 127 is logged by warn_of_range but
// still carried out.
constexpr u32 SPD_FACTORY_BYTES = 128;

// Derives the bus from the address: a row without an address gets I2C_BUS_NONE, so discovery skips
// it and request_by_handle refuses it.
constexpr i2c_entry row(u8 handle, i2c_device_type type, u8 address, u32 size, u32 page_size, i2c_offset_width width,
                        const char *label, u32 min_write_offset = 0)
{
    const u8 bus = address == I2C_ADDRESS_NONE ? I2C_BUS_NONE : I2C_BUS_MAIN;
    return {handle, type, bus, address, size, min_write_offset, page_size, width, label};
}

}  // namespace

// The rows must stand in the order of their handles, because request_by_handle and
// HAL_API_I2C_GetDeviceParams use the handle as the index. The table isn't const: probes and
// discovery store presence and version in it.
constinit i2c_entry i2c_params2[I2C_DEV_COUNT] = {
    row(I2C_DEV_NONE, I2C_TYPE_REGISTERS, I2C_ADDRESS_NONE, 0, 1, I2C_OFFSET_WORD, "Other:"),
    row(I2C_DEV_BOOTSTRAP, I2C_TYPE_MEMORY, I2C_ADDRESS_BOOTSTRAP, 8192, 32, I2C_OFFSET_WORD, "Boot: "),
    row(I2C_DEV_HOST_NVRAM, I2C_TYPE_MEMORY, I2C_ADDRESS_NONE, 256, 8, I2C_OFFSET_WORD, "Other:"),
    row(I2C_DEV_CACHE_NVRAM, I2C_TYPE_MEMORY, I2C_ADDRESS_CACHE_NVRAM, 256, 8, I2C_OFFSET_BYTE, "MFG:  "),
    row(I2C_DEV_SPD_INFO, I2C_TYPE_MEMORY, I2C_ADDRESS_SPD, 256, 8, I2C_OFFSET_BYTE, "SPD:  ", SPD_FACTORY_BYTES),
    row(I2C_DEV_ASIC_TEMP_SENSOR, I2C_TYPE_REGISTERS, I2C_ADDRESS_NONE, 32, 1, I2C_OFFSET_WORD, "Other:"),
    row(I2C_DEV_BOARD_TEMP_SENSOR, I2C_TYPE_REGISTERS, I2C_ADDRESS_NONE, 32, 1, I2C_OFFSET_WORD, "Other:"),
    row(I2C_DEV_LOCAL_NVRAM, I2C_TYPE_MEMORY, I2C_ADDRESS_LOCAL_NVRAM, 8192, 32, I2C_OFFSET_WORD, "Local:"),
    row(I2C_DEV_FBWC_REGISTERS, I2C_TYPE_REGISTERS, I2C_ADDRESS_BACKUP_CONTROLLER, 64, 32, I2C_OFFSET_BYTE, "VCPIC:"),
    row(I2C_DEV_DDR_VREF_ASIC, I2C_TYPE_MEMORY, I2C_ADDRESS_VREF_ASIC, 256, 8, I2C_OFFSET_BYTE, "DDRP: "),
    row(I2C_DEV_DDR_VREF_DRAM, I2C_TYPE_MEMORY, I2C_ADDRESS_VREF_DRAM, 256, 8, I2C_OFFSET_BYTE, "DDRP: "),
    row(I2C_DEV_CACHE_MODULE_SENSOR, I2C_TYPE_REGISTERS, I2C_ADDRESS_CACHE_SENSOR, 256, 1, I2C_OFFSET_BYTE, "DDRT: "),
    row(I2C_DEV_MUX, I2C_TYPE_MUX, I2C_ADDRESS_MUX, 1, 1, I2C_OFFSET_NONE, "MUX:  "),
};

namespace {

// Stands in for a page size of zero, both in a caller's record and in write_in_pages.
constexpr u32 DEFAULT_PAGE_BYTES = 256;
// Counts the first try too, so a request is repeated at most twice.
constexpr unsigned TRANSFER_ATTEMPTS = 3;

// Indexed by i2c_mutex_id. The slots stay null until create_mutexes fills them, and
// i2c_mutex_guard relies on that.
shared<OS_Mutex *> i2c_initiator_mutex[I2C_MUTEX_COUNT];

// A read has `destination`, a write has `source`.
struct i2c_request {
    u32 offset;
    u32 length;
    u8 *destination;
    const u8 *source;

    // The direction follows from the pointer alone. A write request built from a null buffer
    // therefore looks like a read without a destination, which hal_i2c_masterWriteRead rejects.
    bool is_write() const { return source != nullptr; }

    // A read that fails without reaching the device leaves zeros.
    u32 fail() const
    {
        // Writes come through here as well, and they have no destination to clear.
        if (destination)
            memset(destination, 0, length);
        return 0;
    }
};

i2c_request read_request(u32 offset, u32 length, void *buffer)
{
    return {offset, length, static_cast<u8 *>(buffer), nullptr};
}

i2c_request write_request(u32 offset, u32 length, const void *buffer)
{
    return {offset, length, nullptr, static_cast<const u8 *>(buffer)};
}

bool i2c_is_working()
{
    return sw_raid_feature_flags & FEATURE_I2C_WORKING;
}

// The flag mirrors the latest outcome: set-up and each reported transfer overwrite it.
void set_i2c_working(bool working)
{
    if (working)
        sw_raid_feature_flags |= FEATURE_I2C_WORKING;
    else
        sw_raid_feature_flags &= ~FEATURE_I2C_WORKING;
}

// ---- One transfer. The engine mutex is held.

// An EEPROM wraps around inside a page, so a write must end with it.
u32 write_in_pages(const i2c_entry *entry, const i2c_request &request)
{
    const u32 page_boundary = entry->page_boundary;
    DEBUG_ASSERT(page_boundary);
    // A page of zero would make the remainder below a division by zero where the assertion doesn't
    // stop.
    const u32 page = page_boundary ? page_boundary : DEFAULT_PAGE_BYTES;

    u32 done = 0;
    while (done < request.length) {
        const u32 offset = request.offset + done;
        u32 chunk = request.length - done;
        // With pages of 32 bytes, 40 bytes at offset 30 go out as 2, 32 and 6. Register devices
        // get all that is left in one piece.
        if (entry->device_type != I2C_TYPE_REGISTERS)
            chunk = std::min(chunk, page - offset % page);
        const u32 written = fenn_i2c_write_api(entry, offset, chunk, request.source + done);

        // An EEPROM that drops out of a page may have stored none of it, whatever it has acknowledged. A carrier
        // can't be given the rest either: its tray runs on beyond register 255, where an offset would wrap to its LEDs.
        const bool resumes = entry->device_type != I2C_TYPE_MEMORY && !is_valid_vexal_carrier_bus(entry->bus);
        // Zero bytes must end the loop, or it would repeat the same chunk forever. A short chunk
        // is continued just for devices that resume; for the others the short count goes back to
        // the caller, who restarts the whole request.
        if (written == 0 || (written != chunk && !resumes)) {
            UART_Print(0, "i2c_err: bad write to device 0x%x\n", entry->address);
            break;
        }
        done += written;
    }
    return done;
}

// The cache module sensor goes through the block-transfer engine, which refuses anything but
// single bytes; a longer request to it by handle thus returns 0.
u32 attempt_transfer(const i2c_entry *entry, const i2c_request &request)
{
    const bool by_bte = entry->device_handle == I2C_DEV_CACHE_MODULE_SENSOR;
    if (!request.is_write())
        return (by_bte ? fenn_i2c_bte_read_api : fenn_i2c_read_api)(entry, request.offset, request.length,
                                                                    request.destination);
    // The block-transfer path skips the paging, as it moves one byte at most.
    return by_bte ? fenn_i2c_bte_write_api(entry, request.offset, request.length, request.source)
                  : write_in_pages(entry, request);
}

// Prints warnings and nothing more; the request goes ahead in either case.
void warn_of_range(const i2c_entry *entry, const i2c_request &request)
{
    if (request.is_write() && request.offset < entry->min_write_offset)
        UART_Print(0, "Is this write doing what you think it's doing?  May want to double check...\n");
    // The sum is formed in 64 bits because it could wrap in 32: offset 0xFFFFFFF0 plus 0x20 would
    // come out as 0x10 and pass for a valid range. For a device of 256 bytes, 10 bytes at offset
    // 250 end at 260 and are reported.
    if (entry->device_type == I2C_TYPE_MEMORY && u64{request.offset} + request.length > entry->size)
        UART_Print(0,
                   request.is_write()
                       ? "Attempt to write beyond device for handle %d! Request=%d. offset=%d. Actual=%d\n"
                       : "Attempt to read beyond device for handle %d! Request=%d. offset=%d. Actual=%d\n",
                   entry->device_handle, request.length, request.offset, entry->size);
}

void report_outcome(const i2c_entry *entry, const i2c_request &request, u32 moved)
{
    const bool complete = moved == request.length;
    if (!complete) {
        UART_Print(0, "I2C not working! Handle= 0x%x. Address= 0x%x. RetLength=%d. wrCnt=%d. rdCnt=%d.\n",
                   entry->device_handle, entry->address, moved, request.is_write() ? request.length : 0,
                   request.is_write() ? 0 : request.length);
        // A failure on a carrier bus is logged without stopping in the debugger.
        if (!is_valid_vexal_carrier_bus(entry->bus))
            DBGBREAKPOINT();
    } else if (!i2c_is_working()) {
        // The flag still holds the outcome of an earlier transfer here, so the message appears
        // once, at the first success after a failure.
        UART_Print(0, "Re-enabling i2c_working feature\n");
    }
    set_i2c_working(complete);
}

// Expects the engine mutex to be held and the entry's bus to be selected already. The result is
// the byte count of the last attempt, not a sum over the attempts.
u32 transfer_on_selected_bus(i2c_entry *entry, const i2c_request &request)
{
    // A microcontroller that is being reprogrammed must not be disturbed by a probe.
    const bool flashing =
        entry->flash_in_progress || (entry->device_handle == I2C_DEV_FBWC_REGISTERS && cache.pic_flash_in_progress);
    // The short circuit matters: during a flash the device counts as present and
    // detect_fenn_i2c_device_api isn't called here.
    entry->present = flashing || detect_fenn_i2c_device_api(entry->address);

    // These two are tried even if the probe finds nothing, so that their failure reaches
    // report_outcome and clears the working flag. Another absent device just yields 0, and zeros
    // for a read, with the flag left as it was.
    const bool on_every_board =
        entry->is_on_main_bus_at(I2C_ADDRESS_LOCAL_NVRAM) || entry->is_on_main_bus_at(I2C_ADDRESS_BOOTSTRAP);
    if (!entry->present && !on_every_board)
        return request.fail();

    warn_of_range(entry, request);
    u32 moved = attempt_transfer(entry, request);
    // Starts at 1 because one attempt has been made above.
    for (unsigned attempts = 1; attempts < TRANSFER_ATTEMPTS && moved != request.length; attempts++) {
        // Without an answer to the probe another attempt is pointless, and the short count is
        // reported as it is.
        if (!detect_fenn_i2c_device_api(entry->address))
            break;
        // Repeats the request from its first byte; what an earlier attempt moved doesn't count.
        moved = attempt_transfer(entry, request);
    }
    report_outcome(entry, request, moved);
    return moved;
}

// Runs with the engine mutex held, since it changes the bus selection that other transfers depend
// on.
u32 hal_i2c_masterWriteRead(i2c_entry *entry, const i2c_request &request)
{
    // The layers below expect at least one byte and a buffer. Such a request returns 0 and leaves
    // the working flag alone.
    if (request.length == 0 || (!request.source && !request.destination)) {
        UART_Print(0, "i2c_err: bad request\n");
        return 0;
    }
    // Without an engine there are no registers to touch. A read still gets its buffer zeroed.
    if (!gen_hal_reg.engine) {
        DEBUG_ASSERT(!i2c_is_working());
        set_i2c_working(false);
        UART_Print(0, "i2c_err: i2c not up yet. addr=%x, bus=%x, %s=%d\n", entry->address, entry->bus,
                   request.is_write() ? "wrCnt" : "rdCnt", request.length);
        return request.fail();
    }
    // Requests for other buses do no selecting of their own. They count on the main bus being
    // selected whenever the mutex is free.
    if (!is_valid_vexal_carrier_bus(entry->bus))
        return transfer_on_selected_bus(entry, request);

    hal_i2c_select_bus(entry->bus);
    const u32 moved = transfer_on_selected_bus(entry, request);
    // Restores the main bus on success and failure alike, before the caller lets go of the mutex.
    hal_i2c_select_bus(I2C_BUS_MAIN);
    return moved;
}

// ---- The gate in front of it.

// Only the two NVRAMs have an image in memory from which a write can be made up for.
shared<u8> *deferral_flag(const i2c_entry *entry)
{
    if (entry->is_on_main_bus_at(I2C_ADDRESS_LOCAL_NVRAM))
        return &i2c_writes_pending.local_nvram;
    if (entry->is_on_main_bus_at(I2C_ADDRESS_CACHE_NVRAM))
        return &i2c_writes_pending.cache_nvram;
    return nullptr;
}

// Nothing here may sleep, so no transfer is possible. Unlike a failed read elsewhere, a refused
// read leaves the caller's buffer untouched.
u32 serve_with_interrupts_off(const i2c_entry *entry, const i2c_request &request)
{
    if (is_valid_vexal_carrier_bus(entry->bus))
        UART_Print(0, "Vexal carrier access called with INTS disabled! addr=0x%x\n", entry->address);
    else if (request.is_write())
        return locked_increment_deferred_i2c(entry) ? request.length : 0;
    else
        UART_Print(0, "DONT CALL I2C READ WITH INTS DISABLED!\n");
    // Reached by reads and carrier accesses. A refused deferral has had its own breakpoint in
    // locked_increment_deferred_i2c.
    DBGBREAKPOINT();
    return 0;
}

// False when the flash doesn't end.
bool wait_out_flash(const i2c_entry *entry, const i2c_request &request)
{
    // 150 looks of 11 ticks each make 1650 ticks at the longest.
    constexpr unsigned MAX_LOOKS = 150;
    constexpr u32 LOOK_TICKS = 11;
    constexpr u32 RESTART_MS = 5000;

    if (!entry->flash_in_progress)
        return true;
    // Lets the requests of the flash itself through, or it would wait for its own end. They are
    // known by their offset and, for a write, by the buffer they send from.
    if (request.offset == entry->flash_offset && (!request.is_write() || request.source == entry->flash_buffer))
        return true;

    UART_Print(0, "i2c %s request made while pic flash in progress.  Attempting to wait it out...\n",
               request.is_write() ? "write" : "read");
    // Leaves as soon as the flag drops, so a short flash costs few sleeps.
    for (unsigned looks = 0; looks < MAX_LOOKS && entry->flash_in_progress; looks++)
        OS_sleep(LOOK_TICKS);
    if (entry->flash_in_progress) {
        UART_Print(0, "Rejecting i2c request because PIC Flash didn't complete within 15 seconds!\n");
        return false;
    }
    // The flash is over, but the device gets time to restart before it is addressed.
    i2c_waitTechnique(RESTART_MS);
    UART_Print(0, "PIC flash finished, proceeding with read...\n");
    return true;
}

// The order of the checks matters. The interrupt state is tested before the flash is waited out
// and the mutex taken, because both of these can block.
u32 process_swr_i2c_request(i2c_entry *entry, const i2c_request &request)
{
    // Set by hal_i2c_init once the engine's registers are set up, and still clear on a board where
    // no engine was found.
    if (!i2c_initialized) {
        UART_Print(0, "i2c_err: I2C Has Not Been Initialized Yet!!!\n");
        DBGBREAKPOINT();
        return 0;
    }
    if (!OS_interrupt_status_get())
        return serve_with_interrupts_off(entry, request);
    // Waits before the engine mutex is taken. Holding it here would lock out the transfers that
    // the flash needs to finish.
    if (!wait_out_flash(entry, request))
        return request.fail();

    i2c_mutex_guard guard(I2C_ENGINE_MUTEX);
    return hal_i2c_masterWriteRead(entry, request);
}

// Prefers the table row to a copy, so that the request sees the row's flash_in_progress and
// updates its presence.
u32 request_by_record(const nv_device *device, const i2c_request &request)
{
    if (!device) {
        UART_Print(0, "i2c_err: bad pointer\n");
        return 0;
    }
    // Table rows lie on the main bus or on none, so a search for a carrier device would be wasted.
    if (!is_valid_vexal_carrier_bus(device->bus)) {
        const auto matches = [device](const i2c_entry &row) {
            return row.bus == device->bus && row.address == device->address;
        };
        // Exactly one match is required. The four rows without an address share bus and address,
        // so a record with those values matches four times and can't be told apart.
        if (std::ranges::count_if(i2c_params2, matches) == 1)
            return process_swr_i2c_request(std::ranges::find_if(i2c_params2, matches), request);
        UART_Print(0, "No match found in table.  Attempting to talk to device anyways..\n");
    }
    // Lives on the stack for this one request; what the transfer notes in it is lost afterwards.
    i2c_entry entry = temporary_i2c_entry(device);
    return process_swr_i2c_request(&entry, request);
}

u32 request_by_handle(u32 handle, const i2c_request &request)
{
    // The range test comes first and guards the index. Rows without an address exist in the table
    // but can't be reached.
    const bool found = handle < I2C_DEV_COUNT && i2c_params2[handle].address != I2C_ADDRESS_NONE;
    if (found)
        return process_swr_i2c_request(&i2c_params2[handle], request);
    UART_Print(0, "i2c_err: Found %d matches from handle 0x%x!!\n", 0, handle);
    DEBUG_ASSERT(found);
    return 0;
}

// ---- Set-up.

// The engine mutex is held.
bool engine_detected()
{
    if (!gen_hal_reg.engine)
        UART_Print(0, "HAL I2C bus not detected. \n");
    return gen_hal_reg.engine != nullptr;
}

// Serves the first set-up and the repeated one, and creates no mutexes. A board without an engine
// gives HAL_OK, yet i2c_initialized isn't set for it.
hal_status hal_i2c_init()
{
    {
        i2c_mutex_guard guard(I2C_ENGINE_MUTEX);
        if (!engine_detected())
            return HAL_OK;
        gen_hal_reg.gpio_init.get()(&gen_hal_reg);
        // The engine code keeps these pointers, so they have to be assigned before the register
        // set-up on the next line uses them.
        fenn_i2c_assign_registers_api(gen_hal_reg.engine, gen_hal_reg.bte_control, gen_hal_reg.bte_data);
        const bool engine_is_up = fenn_i2c_register_setup_api() == HAL_OK;
        set_i2c_working(engine_is_up);
        if (!engine_is_up) {
            UART_Print(0, "!!! I2C initialization Failed\n");
            return HAL_FAILED;
        }
        // Set before the topology update below, whose requests would otherwise be turned away at
        // the gate.
        i2c_initialized = 1;
    }

    // The update of the topology and that of the LEDs make I2C requests, and these take the engine mutex themselves.
    hal_i2c_update_topology();
    HAL_API_I2C_ReDiscover();
    update_drive_leds(ALL_DRIVE_LEDS);
    return HAL_OK;
}

void print_initiator()
{
    if (board_arch_is_any_varkel())
        UART_Print(0, "I2C using Varkel brintal\n");
    else if (board_arch_is_any_drune())
        UART_Print(0, "I2C using Drune KZT\n");
    else
        UART_Print(0, "I2C init:  Unrecognized I2C initiator: 0x%08x.\n", GetPCISubsystemID());
}

// Stops at the first failure and leaves the mutexes made until then in their slots.
bool create_mutexes()
{
    for (shared<OS_Mutex *> &slot : i2c_initiator_mutex) {
        OS_Mutex *mutex;
        if (OS_mutex_create(&mutex, "GEN_I2C") != OS_SUCCESS) {
            UART_Print(0, "I2C initialization failure.\n");
            return false;
        }
        // Stored after the creation has succeeded, so a slot holds either null or a usable mutex.
        slot = mutex;
    }
    return true;
}

// Takes the mutex and drops it at once, which waits until the present holder has finished.
void pass_through(i2c_mutex_id barrier)
{
    i2c_mutex_guard guard(barrier);
}

}  // namespace

// Before the set-up there is no mutex, and no transfer to keep out.
i2c_mutex_guard::i2c_mutex_guard(i2c_mutex_id id) : mutex_(i2c_initiator_mutex[id])
{
    // The slot is read once into mutex_. A guard built before the set-up thus releases nothing,
    // even if the slot has been filled meanwhile.
    const os_status osReturn = mutex_ ? OS_mutex_get(mutex_, OS_WAIT_FOREVER) : OS_SUCCESS;
    DEBUG_ASSERT(osReturn == OS_SUCCESS);
}

i2c_mutex_guard::~i2c_mutex_guard()
{
    if (mutex_)
        OS_mutex_put(mutex_);
}

bool is_valid_vexal_carrier_bus(u8 bus)
{
    // The third carrier bus counts just on boards with the Drune 6/4 split; elsewhere the range
    // ends at I2C_BUS_CARRIER_1.
    return bus >= I2C_BUS_CARRIER_0 && bus <= (board_arch_is_drune_6_4_split() ? I2C_BUS_CARRIER_2 : I2C_BUS_CARRIER_1);
}

// Any offset_bytes other than 2 is taken as a one-byte offset, and any kind other than memory as
// registers.
i2c_entry temporary_i2c_entry(const nv_device *device)
{
    i2c_entry entry = {.device_handle = I2C_DEV_TEMPORARY,
                       .device_type = device->kind == NV_KIND_MEMORY ? I2C_TYPE_MEMORY : I2C_TYPE_REGISTERS,
                       .bus = device->bus,
                       .address = device->address,
                       .size = device->size,
                       .page_boundary = device->page_size ? device->page_size : DEFAULT_PAGE_BYTES,
                       .offset_width = device->offset_bytes == 2 ? I2C_OFFSET_WORD : I2C_OFFSET_BYTE,
                       .label = is_valid_vexal_carrier_bus(device->bus) ? "KzR:  " : "Other:"};
    // A record can't express a device without offsets, so the address decides. With a byte offset
    // the engine would send the mux an extra byte ahead of the data.
    if (device->address == I2C_ADDRESS_MUX) {
        entry.device_type = I2C_TYPE_MUX;
        entry.offset_width = I2C_OFFSET_NONE;
    }
    return entry;
}

hal_status HAL_API_I2C_Init()
{
    assert_task_context();
    print_initiator();
    // The mutexes come first, since hal_i2c_init already guards its work with one.
    if (create_mutexes() && hal_i2c_init() == HAL_OK)
        return HAL_OK;
    UART_Print(0, "I2C initialization failure .. disabling I2C.\n");
    return HAL_FAILED;
}

hal_status HAL_API_I2C_ReInit()
{
    assert_task_context();
    return hal_i2c_init();
}

u32 HAL_API_I2C_Direct_Read(const nv_device *device, u32 offset, u32 length, void *buffer)
{
    return request_by_record(device, read_request(offset, length, buffer));
}

u32 HAL_API_I2C_Direct_Write(const nv_device *device, u32 offset, u32 length, const void *buffer)
{
    return request_by_record(device, write_request(offset, length, buffer));
}

// Buffer, offset and length are ordered differently here than in the direct calls.
u32 HAL_API_I2C_Read(u32 handle, void *buffer, u32 offset, u32 length)
{
    return request_by_handle(handle, read_request(offset, length, buffer));
}

u32 HAL_API_I2C_Write(u32 handle, const void *buffer, u32 offset, u32 length)
{
    return request_by_handle(handle, write_request(offset, length, buffer));
}

hal_status HAL_API_I2C_GetDeviceParams(u32 handle, nv_device *device)
{
    DEBUG_ASSERT(handle <= I2C_DEV_CACHE_MODULE_SENSOR);
    if (handle >= I2C_DEV_COUNT)
        return HAL_FAILED;

    const i2c_entry &entry = i2c_params2[handle];
    // The mux is reported as registers with a one-byte offset. temporary_i2c_entry recognizes it
    // by its address when the record comes back.
    device->kind = entry.device_type == I2C_TYPE_MEMORY ? NV_KIND_MEMORY : NV_KIND_REGISTERS;
    device->bus = entry.bus;
    device->address = entry.address;
    device->offset_bytes = entry.offset_width == I2C_OFFSET_WORD ? 2 : 1;
    device->size = entry.size;
    device->page_size = entry.page_boundary;
    return HAL_OK;
}

// Marks the image for a later write. Repeated calls before that write collapse into one.
bool locked_increment_deferred_i2c(const i2c_entry *entry)
{
    enum { NOT_AN_NVRAM = 2, NOT_IN_THE_TABLE = 3 };
    assert_interrupts_off();

    shared<u8> *flag = deferral_flag(entry);
    // The handle must belong to the table; an entry with a handle beyond it is refused even at an
    // NVRAM's address.
    if (entry->device_handle >= I2C_DEV_COUNT || !flag) {
        UART_Print(0, "i2c_err: bad deferral. status = %d\n",
                   entry->device_handle >= I2C_DEV_COUNT ? NOT_IN_THE_TABLE : NOT_AN_NVRAM);
        DBGBREAKPOINT();
        return false;
    }
    // exchange returns the old value, so the total counts waiting devices, not requests: three
    // writes to the local NVRAM add 1.
    if (!flag->exchange(1))
        i2c_writes_pending.total_count++;
    return true;
}

bool locked_decrement_deferred_i2c(const i2c_entry *entry)
{
    assert_interrupts_off();
    if (OS_interrupt_status_get())
        UART_Print(0, "improper usage of decrement i2c\n");
    shared<u8> *flag = deferral_flag(entry);
    // Clearing and testing in one step gives the deferral to a single caller; the next one gets
    // false.
    if (!flag || !flag->exchange(0))
        return false;

    // The decrement sits in the argument of the message, so the line can't be dropped as mere
    // logging. With two deferrals waiting it prints 2 and leaves 1.
    UART_Print(0, "processing deferred i2c write for addr 0x%x. total_count=%d\n", entry->address,
               i2c_writes_pending.total_count--);
    return true;
}

void process_deferred_i2c_writes()
{
    if (!OS_interrupt_status_get())
        return;

    // Another task may have taken a deferral over. A caller that is about to cut the power must outwait its write.
    pass_through(I2C_IMAGE_MUTEX);
    // The flags are looked at after the barrier, so a write that has failed meanwhile and was
    // deferred again is picked up.
    if (i2c_writes_pending.local_nvram) {
        UART_Print(0, "Background/flush local i2c...\n");
        // After a failure either image is deferred again.
        (void)I2C_WriteDevice(I2C_DEV_LOCAL_NVRAM, &local_nvram_contents);
    }
    if (i2c_writes_pending.cache_nvram) {
        UART_Print(0, "Background/flush cache i2c...\n");
        (void)I2C_WriteDevice(I2C_DEV_CACHE_NVRAM, &cache_nvram_contents);
    }
}

// Takes the engine mutex for the whole listing, so requests from other tasks wait until it ends.
void HAL_API_I2C_ReDiscover()
{
    assert_task_context();
    i2c_mutex_guard guard(I2C_ENGINE_MUTEX);
    if (engine_detected())
        discover_hal_i2c_devices();
}

void HAL_API_I2C_Scan()
{
    assert_task_context();
    i2c_mutex_guard guard(I2C_ENGINE_MUTEX);
    if (engine_detected())
        scan_hal_i2c_devices();
}

void HAL_API_I2C_Reset_Bus(u8 bus, u32 duration_ms)
{
    assert_task_context();
    // Has to precede the guard: the deferred writes take the engine mutex themselves, and it
    // doesn't nest.
    process_deferred_i2c_writes();
    i2c_mutex_guard guard(I2C_ENGINE_MUTEX);
    hal_i2c_reset_bus(bus, duration_ms);
}

// Does nothing but log the handle; the other arguments are ignored.
void I2C_Dev_State_Update(u32 handle, const void *buffer, u32 offset, bool in_progress)
{
    UART_Print(0, "Online flash unsupported! Handle=0x%x\n", handle);
}

}  // namespace tarvo
