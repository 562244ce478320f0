// The start of the controller's memory and engines, and the controller's reset.
#include "firmware/board/halapi/controller_memory.h"

#include <cstring>

#include "firmware/board/hal_varkel/dma_engine.h"
#include "firmware/board/hal_varkel/gpio.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hw/cache_module.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/board/hw/gb/pic_backend.h"
#include "firmware/cache/hooks.h"
#include "firmware/commands/hooks.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/requests/host_transport.h"
#include "firmware/records/start_flags.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {

namespace {

// Brings up the cache memory, the DMA and XOR engines and the backup power, and publishes what it
// finds in globals. XOR_Init_Varkel drives the sequence: it sorts the memory regions into write
// cache and read cache, starts the engines and the backed memory, and at last checks whether a
// cache that was left on battery kept its contents. The region scan has to come first, because a
// failed start of the backed memory withdraws the write cache size that the scan recorded.
// RAC_Init_Drune looks up the read cache region again on its own, and the remaining functions
// serve power changes, reset and diagnostics.
constexpr u8 READ_CACHE_REGION = 1;
constexpr char CACHE_SIGNATURE[] = "This is the signature for a cache board!";
// Leaves out the terminating zero, so the copy in cache_name is not a C string and needs this
// length with it.
constexpr size_t CACHE_SIGNATURE_BYTES = sizeof CACHE_SIGNATURE - 1;
constexpr u32 POWER_STATE_D3 = 0x3;

// The metadata start is taken from the region's mapped base, while wcxc_ram_start takes the
// physical one. The two are not interchangeable.
void use_cache_module_region(const hal_memory_region &region)
{
    cache_meta_start = address_of(region.base);
    cache_meta_size = region.metadata_size;
    wcxc_ram_start = region.physical_base;
    wcxc_ram_size = static_cast<u32>(region.size_KiB * KiB);
    // Only ever raises the value; XOR_Init_Varkel puts it back to not backed before the scan.
    if (region.kind & HAL_MEMORY_BACKED)
        memory_module = MEMORY_MODULE_BACKED;
    DEBUG_ASSERT(sw_raid_feature_flags & FEATURE_WRITE_CACHE_SUPPORTED);
    sw_raid_feature_flags |= FEATURE_CACHE_MODULE_MEMORY | FEATURE_WRITE_CACHE_SUPPORTED;
}

void use_read_cache_region(const hal_memory_region &region)
{
    rc_ram_start = address_of(region.base);
    rc_ram_size = static_cast<u32>(region.size_KiB * KiB);
    rc_ram_phys_start = region.physical_base;
    // Without a write cache the metadata goes into the read cache's own region. This relies on
    // wcxc_ram_size being settled before the call.
    if (wcxc_ram_size == 0) {
        cache_meta_start = rc_ram_start;
        cache_meta_size = rc_ram_size;
    }
}

// Region 1 serves as read cache only if it has a size and isn't one of the two window kinds.
bool is_read_cache_region(u8 index, const hal_memory_region &region)
{
    const bool is_window = region.kind & (HAL_MEMORY_OBEL_WINDOW | HAL_MEMORY_OCSD_WINDOW);
    return index == READ_CACHE_REGION && region.size_KiB != 0 && !is_window;
}

// From the last region down, so that a cache module's memory is known before the read cache's.
void find_cache_memory(bool first_start)
{
    u8 count = 0;
    hal_memory_region region;
    // Region 0 always exists.
    (void)HAL_API_RAM_GetMemInfo(0, &count, &region);

    // The test comes before the decrement, so a count of 3 visits 2, 1 and 0, and the unsigned
    // index doesn't wrap within the body.
    for (u8 index = count; index-- > 0;) {
        // The index is below `count`.
        (void)HAL_API_RAM_GetMemInfo(index, &count, &region);
        // A cache module's region is taken at every start, but the read cache keeps the place it
        // got at the first one.
        if (region.kind & HAL_MEMORY_CACHE_MODULE)
            use_cache_module_region(region);
        else if (first_start && is_read_cache_region(index, region))
            use_read_cache_region(region);
    }

    if (wcxc_ram_size == 0)
        return;
    UART_Print(0, "Found %d MiB of cache memory\n", static_cast<int>(wcxc_ram_size / MiB));
    // A size without a physical start is unusable. Clearing the size is enough, since a size of 0
    // is what marks the write cache as absent.
    if (wcxc_ram_start == 0) {
        UART_Print(0, "!!Bad cache values.  zeroing out WC size\n");
        wcxc_ram_size = 0;
        return;
    }
    UART_Print(0, "wcxc_ram_start = 0x%lx\n", wcxc_ram_start);
    UART_Print(0, "wcxc_ram_size  = 0x%08x\n", wcxc_ram_size);
}

// Returns the status of gb_init, which also fills in the battery type. An unsupported type is
// reported on the console but doesn't change that status.
int start_backup_power(u32 *battery_type)
{
    cache_module_init();
    sw_raid_feature_flags |= FEATURE_CACHE_MODULE_UP;
    gb_pic_api_init(&gb_api);

    const int status = gb_init(battery_type, &batteries_were_left_on, &min_good_battery_count);
    if (min_good_battery_count == 0) {
        // The backend knows of no source for this memory, which doesn't make writes safe without one.
        min_good_battery_count = 1;
        return status;
    }

    // Set only when the backend needs a source; on the early return above it keeps the false from
    // XOR_Init_Varkel.
    batt_status_broke = status != 0;
    backup_status battery{};
    // After a failure `battery` is still empty: no source is present.
    (void)gb_get_status(*battery_type, &battery);
    if (*battery_type == BATTERY_TYPE_SUPERCAP) {
        if (battery.source_present)
            battery_count = 1;
        batt_bit_stuck = false;
    } else {
        UART_Print(0, "XOR_Init: Error -- Battery type is not supported.\n");
    }
    return status;
}

// A board without backed memory is no failure.
int start_backed_memory(u32 *battery_type)
{
    const hal_ram_status status = HAL_API_RAM_Init();
    if (status == HAL_RAM_READY)
        UART_Print(0, "PASSED: HAL_API_RAM_Init\n");
    else if (status == HAL_RAM_NO_BACKED_MEMORY)
        UART_Print(0, "HAL RAM Not Found\n");
    else
        UART_Print(0, "FAILED: HAL_API_RAM_Init  status=0x%x.\n", status);

    // Whatever the reason for not being ready, the write cache found by the scan must not be used.
    if (status != HAL_RAM_READY)
        wcxc_ram_size = 0;
    unsupported_cache_module = status == HAL_RAM_UNSUPPORTED_MODULE;
    init_vavav_eruzud_layer();

    if (status == HAL_RAM_NO_BACKED_MEMORY)
        return 0;
    // An unsupported module counts as a failure and its backup power is left alone. Other failures
    // go on to start the backup power, and both results are merged.
    if (status == HAL_RAM_UNSUPPORTED_MODULE)
        return status;
    return status | start_backup_power(battery_type);
}

// The supercapacitor was armed when the power went: the cache should have kept its contents.
void check_preserved_cache()
{
    // A matching signature or a running retention test ends the matter. Otherwise a deliberate
    // discard stays silent, and a brownout is tested before a restore, so at most one error flag
    // is set. With neither event nothing is reported.
    if (check_cache_id() || diag_data_retention_testing()) {
        batteries_enabled = true;
        UART_Print(0, "XOR_Init: Super-Cap was ON!\n");
    } else if (diag_data_retention_discarded()) {
        return;
    } else if (gb_brownout_event_detected()) {
        gb_set_backup_error_flag();
        sob_alert("FAILED: XOR_Init: Brownout- cache signature check failure\n");
    } else if (gb_restore_event_detected()) {
        gb_set_restore_error_flag();
        sob_alert("FAILED: XOR_Init: Restore- cache signature check failure\n");
    }
}

}  // namespace

// A failed step doesn't stop the later ones. The statuses are ORed, so a nonzero result says that
// something failed but may not be any single step's code.
int XOR_Init_Varkel(bool reinitialize)
{
    UART_Print(0, "%s XRRAM, DMA/XOR Engine, FBWC...\n", reinitialize ? "Re-initializing" : "Initializing");
    batt_status_broke = false;
    memory_module = MEMORY_MODULE_NOT_BACKED;
    find_cache_memory(!reinitialize);

    u32 battery_type = 0;
    int status = HAL_API_DMA_Init();
    status |= start_backed_memory(&battery_type);
    status |= HAL_XOR_Init();
    // Has to precede the check of the preserved cache, which may turn it on again.
    batteries_enabled = false;
    if (!reinitialize)
        XRRAM_Init();

    // The allocation doesn't wait and may fail. cache_name is then null and the start carries on.
    cache_name = static_cast<char *>(__mem_alloc(MEM_SHRAM, MEM_NO_WAIT, CACHE_SIGNATURE_BYTES));
    if (cache_name)
        memcpy(cache_name, CACHE_SIGNATURE, CACHE_SIGNATURE_BYTES);

    // Set by gb_init during the start of the backup power, so it can't be tested any earlier.
    if (batteries_were_left_on) {
        check_for_data_retention_testing();
        if (battery_type == BATTERY_TYPE_SUPERCAP)
            check_preserved_cache();
    }
    return status;
}

// Returns the read cache's size in bytes, or 0 when there is none. If the write cache has been
// withdrawn by then, this also moves the metadata into the read cache's region.
u32 RAC_Init_Drune()
{
    u8 count = 0;
    hal_memory_region region;
    if (HAL_API_RAM_GetMemInfo(READ_CACHE_REGION, &count, &region) != HAL_OK || count <= READ_CACHE_REGION ||
        !is_read_cache_region(READ_CACHE_REGION, region))
        return 0;
    use_read_cache_region(region);
    return rc_ram_size;
}

hal_status HAL_CO_PowerStateChange(u32 state)
{
    // Both low bits must be set: 0x3 and 0x7 match, 0x2 doesn't. Other states are accepted without
    // any action.
    if ((state & POWER_STATE_D3) == POWER_STATE_D3)
        controller_pre_reset();
    return HAL_OK;
}

// The reason is the index into the table, so the order of the strings matters. 2 gives "Failed to
// margin at any speed", and 6 or more gives "Unknown".
const char *decode_hal_bad_mem_reason(u8 reason)
{
    static constexpr const char *reasons[] = {
        "Normal",
        "SPD CRC Failed",
        "Failed to margin at any speed",
        "Failed to margin at full speed",
        "Restricted to this speed",
        "Does not require full speed",
    };
    return reason < count_of(reasons) ? reasons[reason] : "Unknown";
}

void controller_pre_reset()
{
    u32 pin;
    // The order of the tests matters: the pin is read only on a board with the right cache module
    // and PIC, and its value is looked at only after a successful read, being uninitialized until
    // then. The bit is set when the pin is low.
    if (cache_module_fbwc_solution() && gb_is_cache_pic() && HAL_API_GPIO_Read_Pin(HAL_GPIO_PIN_10, &pin) == HAL_OK &&
        pin == 0)
        gb_set_pic_brn_bit();
}

}  // namespace tarvo
