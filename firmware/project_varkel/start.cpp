// The firmware's start, in two halves, and its stop.
#include "firmware/project_varkel/start.h"

#include <cstring>

#include "driver/entry_points.h"
#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/discovery/discovery.h"
#include "firmware/bkgnd/discovery/hot_plug.h"
#include "firmware/bkgnd/heartbeat.h"
#include "firmware/board/hal_varkel/companion.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hal_varkel/hal_resources.h"
#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/board/hal_varkel/pci_identity.h"
#include "firmware/board/halapi/controller_memory.h"
#include "firmware/board/halapi/nv_device.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/board/hw/cache_module.h"
#include "firmware/board/hw/sensors/sensors.h"
#include "firmware/board/hw/services/ocsd.h"
#include "firmware/board/hw/services/services.h"
#include "firmware/board/nvram/bootstrap_nvram.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/board/nvram/manufacturing.h"
#include "firmware/board/nvram/nvram_access.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/drain.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/memory_manager.h"
#include "firmware/cache/restart.h"
#include "firmware/commands/bmic/management_processor/periodic_sampling.h"
#include "firmware/commands/cli/board/board_console.h"
#include "firmware/commands/cli/board/local_nvram_console.h"
#include "firmware/commands/cli/board/mode_console.h"
#include "firmware/commands/cli/board/sensor_console.h"
#include "firmware/commands/cli/cache/cache_console.h"
#include "firmware/commands/cli/commands.h"
#include "firmware/commands/cli/drives/drive_console.h"
#include "firmware/commands/cli/drives/phy_console.h"
#include "firmware/commands/cli/volumes/ris_console.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/drives/core/request_core.h"
#include "firmware/drives/core/sg.h"
#include "firmware/drives/drive/drive_bandwidth.h"
#include "firmware/drives/drive/monitor_data.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/drives/encl/enclosures.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/drives/hooks.h"
#include "firmware/entry_points.h"
#include "firmware/ports/pal/pal_api.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/ports/pal/pal_manager.h"
#include "firmware/project_varkel/hooks.h"
#include "firmware/project_varkel/task_table.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/io_path.h"
#include "firmware/records/memory_pools.h"
#include "firmware/records/requests/host_transport.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/records/sampling_state.h"
#include "firmware/records/start_flags.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/shram.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/tasks/wait.h"
#include "firmware/runtime/version.h"
#include "firmware/volumes/raid/common/raid_api.h"
#include "firmware/volumes/raid/recovery/error_task.h"

namespace tarvo {

namespace {

// Brings the firmware up and takes it down again. raid_application_define runs first: it sets up
// the HAL, the memory and the tables of the layers above, and ends with Task_Init_Varkel.
// Init_Task then starts the adapters, I2C, the cache, discovery and the sensors from within a
// task, and raises startup_complete, for which wait_for_vx_init waits. On the way down
// stop_background_ios flushes the cache and disables the adapter, and perform_power_action decides
// how much more is stopped.
constexpr int START_WAIT_SECONDS = 60;
constexpr u32 IDLE_LIMIT_TICKS = 90 * TICKS_PER_SECOND;
constexpr u32 PAUSE_LIMIT_TICKS = 15 * TICKS_PER_MINUTE;

// Of the device indexes beyond the directly attached drives, 7 in 16 can hold an expander.
constexpr u8 MANAGEMENT_DEVICES_PER = 7;
constexpr u8 MANAGEMENT_DEVICES_OF = 16;

constexpr u32 BOOTSTRAP_WWID_OFFSET = 256;

// Filled by start_hal. While the count is zero there is no adapter to disable, and
// stop_background_ios leaves that step out.
u32 chip_count;
pal_chip_params *chips;

// ---- The first half

void initialize_orom_data(orom_data *block)
{
    optrom_passed_info = block;
    // Without the signature the block holds no message from the option ROM. It is zeroed, so that
    // later readers such as initialize_obel_communication find zeros and not leftovers.
    if (block->signature != OROM_SIGNATURE)
        memset(block, 0, sizeof *block);
    else if (block->flags & OROM_FLAG_FEATURE)
        sw_raid_feature_flags |= FEATURE_ASKED_BY_OPTION_ROM;
}

// Cuts region 0 in two: SHRAM_BYTES at its start, and the rest for XRRAM. A region of exactly
// SHRAM_BYTES is refused too, since XRRAM would get nothing, and so is memory that is backed or
// belongs to the cache module. Nothing is set before all the tests have passed.
bool divide_shared_ram()
{
    u8 count = 0;
    hal_memory_region region;
    if (HAL_API_RAM_GetMemInfo(0, &count, &region) != HAL_OK || !region.base || region.size_KiB * KiB <= SHRAM_BYTES ||
        (region.kind & (HAL_MEMORY_BACKED | HAL_MEMORY_CACHE_MODULE)))
        return false;

    SHRAM_START = region.base;
    set_xrram_start_address(region.base + SHRAM_BYTES);
    set_xrram_size_in_bytes(static_cast<u32>(region.size_KiB * KiB - SHRAM_BYTES));
    initialize_orom_data(reinterpret_cast<orom_data *>(region.base));
    return true;
}

void initialize_obel_communication()
{
    DEBUG_ASSERT(ps.obel_host_virt_addr == 0);
    ps.obel_host_virt_addr = nullptr;

    u8 count = 0;
    hal_memory_region region;
    // Region 0 is the shared memory, so with fewer than two regions there can be no window.
    if (HAL_API_RAM_GetMemInfo(0, &count, &region) != HAL_OK || count < 2) {
        UART_Print(0, "initialize_obel_communication error\n");
        return;
    }

    for (u8 index = 1; index < count; index++) {
        // The index is below `count`.
        (void)HAL_API_RAM_GetMemInfo(index, &count, &region);
        // The two tests are separate, so one region may carry both flags. If several have the
        // first flag, the last of them counts.
        if (region.kind & HAL_MEMORY_OBEL_WINDOW) {
            ps.obel_host_virt_addr = region.base;
            ps.window_bytes = optrom_passed_info->obel_mem_size;
        }
        if (region.kind & HAL_MEMORY_OCSD_WINDOW) {
            UART_Print(0, "Found OCSD Record. Starting now...\n");
            ocsd_init(region.base, optrom_passed_info->ocsd.parameter);
        }
    }
}

bool start_hal()
{
    // The status is judged only further down. The shared memory and the board data are set up
    // first, and a failure of the shared memory ends the start before the status is looked at.
    const hal_status status = HAL_API_Init(&hal_dev_params, &chip_count, &chips);
    memcpy(bootblk_ver, hal_dev_params.bootblock_version, sizeof bootblk_ver);
    if (!divide_shared_ram()) {
        UART_Print(0, "FAILED: HAL API Initialization no shared memory!\n");
        LOCKUP(LU_MEM_INVALID_CFG, 0, nullptr);
        return false;
    }

    // Needs optrom_passed_info, which divide_shared_ram has just set.
    initialize_obel_communication();
    board_api_init(GetPCISubsystemID(), hal_dev_params.board_param);
    if (status != 0) {
        LOCKUP(HAL_SHIM_ASSERT_ERROR, 0, nullptr);
        return false;
    }
    UART_Print(0, "PASSED: HAL API Initialization\n");
    return true;
}

bool start_memory()
{
    if (const int status = MEM_Init()) {
        UART_Print(0, "FAILED: Memory Initialization (rtn =0x%08x)\n\n", status);
        LOCKUP(LU_MEM_INVALID_CFG, 0, nullptr);
        return false;
    }

    UART_Print(0, "PASSED: Memory Initialization\n\n");
    UART_Print(0, "Physical Requests supported  = %8u\n", MAX_PHYSICAL_REQUESTS);
    UART_Print(0, "Logical Requests supported   = %8u\n", MAX_LOGICAL_REQUESTS);
    UART_Print(0, "Command Lists supported      = %8u\n\n", MAX_COMMAND_LISTS);
    MEM_Info();
    return true;
}

void start_host_transport()
{
    UART_Print(0, "Initializing command I/O...\n");
    // A failure is only reported, and the start goes on.
    if (const int status = host_transport_initialize(HOST_TRANSPORT_CISS))
        UART_Print(0, "FAILED: Command I/O initialization (rtn=0x%08X)\n", status);
    else
        UART_Print(0, "PASSED: Command I/O initialization\n");
}

void start_drive_layer()
{
    // The number of roots is the count that start_hal received, so this can't run before it.
    PALMGR_init = {.PALRootCount = chip_count,
                   .MaxDrivesOnCtlr = MAX_DRIVES,
                   .MaxDirectAttachDevices = board_get_max_da_devices(),
                   .MgmtDevRatioNum = MANAGEMENT_DEVICES_PER,
                   .MgmtDevRatioDen = MANAGEMENT_DEVICES_OF};
    dual_domain_supported = 0;
    PAL_MGR_Init(&PALMGR_init);
    drive_init();
    drive_cli_init();
    drive_bandwidth_init();
    init_core();
}

// ---- The second half

void start_adapters()
{
    for (u8 chip = 0; chip < chip_count; chip++)
        // PAL_API_Init fails only for a board without a port driver, and get_pal_init has then locked up.
        (void)PAL_API_Init(chip, chips[chip].bar_virtual[0]);
    // Root 0 supplies the board's name only when it speaks SAS.
    if (PALRoot[0].Protocol == PAL_PROTOCOL_SAS)
        assign_board_wwid(PALRoot[0].WWN);
    UART_Print(0, "PL Rev: %s\n", PALRoot[0].PLRev);
}

void start_i2c()
{
    const int status = HAL_API_I2C_Init();
    // Runs even if the start of I2C has failed, because it also sets nvram_init_complete. It
    // reports for itself what it can't read.
    I2C_Init_Varkel();
    if (status != 0)
        UART_Print(0, "FAILED: I2C Initialization (rtn=0x%08x)\n\n", status);
    else
        UART_Print(0, "PASSED: I2C Initialization\n\n");
}

void start_engines_and_cache()
{
    if (const int status = XOR_Init_Varkel(false))
        UART_Print(0, "FAILED: DMAXOR Controller Initialization (rtn=0x%08x)\n\n", status);
    else
        UART_Print(0, "PASSED: DMAXOR Initialization\n");
    backup_controller_cli_init();
    sg_init();
    board_set_marketing_restrictions(cache_module_size_MiB());

    // Whatever the outcome, it is only printed here, and the start goes on.
    const cache_start_result cache_status = Cache_PreInit();
    if (cache_status == CACHE_STARTED)
        UART_Print(0, "PASSED: Cache Controller Initialization\n\n");
    else if (cache_status == CACHE_HOLDS_DISABLE_STARTUP)
        UART_Print(0, "DIAGS: Disable_Startup string found in cache!!!");
    else
        UART_Print(0, "FAILED: Cache Controller Initialization (rtn=0x%08x)\n\n", static_cast<u32>(cache_status));
}

void enable_board_phys()
{
    // PhyEnable is a mask by physical number: a logical phy that maps to physical 5 sets bit 5,
    // which is 0x20.
    for (u32 phy = 0; phy < board_get_number_of_phys(); phy++)
        PALRoot[0].PhyEnable |= 1u << board_logical_to_physical_phy(phy);
}

void cache_module_service_start()
{
    cache_module_init();
    // A board without sensors, or whose sensors don't start, still serves its volumes.
    (void)board_start();
    (void)sensor_start();
    ocsd_initiate_sampling();
}

void start_sensors_and_services()
{
    if (cache_board_present())
        cache_module_service_start();
    else
        service_task_start();

    task_start(TASK_IDLE);
    // A board without sensors, or whose sensors don't start, still serves its volumes. With a cache module both
    // have run already, because `ocsd_initiate_sampling` needs the sensors.
    (void)board_start();
    (void)sensor_start();
    service_start(SERVICE_SENSOR_MONITORING, nullptr, 0, 0);
}

bool read_local_nvram()
{
    // The result is a count of bytes, so a short read is a failure too.
    return I2C_ReadDevice(I2C_DEV_LOCAL_NVRAM, &local_nvram_contents) == sizeof local_nvram_contents;
}

// These flags are meant for one run of the firmware, so each start clears them.
void clear_nvram_flags()
{
    shared_flags<nvram_flag_set> &flags = local_nvram_contents.nvram_flags;
    // Printed before the clearing, as the old value is lost afterwards.
    UART_Print(0, "I2C_Init: Clearing HAL nvram flags.  Was set to 0x%x\n", flags.get().bits);
    flags.clear();
    // The image is read back below, which tells more than the result.
    (void)I2C_WriteDevice(I2C_DEV_LOCAL_NVRAM, &local_nvram_contents);
    if (!read_local_nvram() || flags.get())
        UART_Print(0, "\nI2C_Init: Unable to clear NVRAM flags!!! flag=0x%x\n", flags.get().bits);
}

// A read that fails leaves an empty image, which then replaces the device's.
void load_cache_nvram()
{
    const cache_nvram_image &image = cache_nvram_contents;
    if (I2C_ReadDevice(I2C_DEV_CACHE_NVRAM, &cache_nvram_contents) != sizeof(image))
        cache_nvram_write();
    UART_Print(0, "Cache NVRAM: cnv_flags=0x%02X, lifetime read_errs=%u write_errs=%u, perm_disable=%u\n",
               image.cache_nvram_flags, image.read_errors.get(), image.write_errors.get(), image.perm_disabled);
}

// ---- The host's waits

void wait_for_flag(const shared<u8> &flag, const char *waiter)
{
    constexpr u32 LIMIT_TICKS = START_WAIT_SECONDS * TICKS_PER_SECOND;
    // Counts down during the wait, for the message alone: after 2.5 seconds 57.5 remain, and the
    // integer division prints 57. If the flag never rises, the wait ends in the breakpoint, and
    // nothing tells the caller of it.
    u32 ticks_left = LIMIT_TICKS;
    const bool raised = wait_until([&] { return flag != 0; }, LIMIT_TICKS, [&] { ticks_left--; });

    UART_Print(0, "%s: i= %d.\n", waiter, ticks_left / TICKS_PER_SECOND);
    if (!raised)
        DBGBREAKPOINT();
}

// ---- The stop

// A task that is in the middle of a hot plug or a recovery would wait for ever for the adapter that is to be disabled.
// Once neither is, later hot-plug events are held back.
bool hold_hot_plug_if_idle()
{
    // With interrupts off, no interrupt can queue an event between the test and the setting of the
    // flag. Equal pointers mean that the queue is empty.
    interrupts_off lock;
    if (PALEvtQRdPtr != PALEvtQWrPtr || !is_error_task_idle())
        return false;
    disable_hot_plug_events |= HOT_PLUG_SUSPENDED;
    return true;
}

// A disk that takes seconds for each command can hold its arrival or a recovery up for minutes. So the short limit only
// counts time in which no drive has a command. The host may have sent one without a time-out: hence the long limit.
bool wait_for_background_pause()
{
    // The wait ends in the same way for a pause and for a drive layer that has been idle too long,
    // so this tells the two apart.
    bool paused = false;
    u32 idle_ticks = 0;
    const auto paused_or_stuck = [&] {
        // hold_hot_plug_if_idle stands last because it changes something: the && calls it only
        // once the other conditions hold, so hot plugging isn't suspended too early.
        paused = (host_background_paused || background_waiting_for_cli_bmic) && parse_ready_to_accept_cmd &&
                 hold_hot_plug_if_idle();
        // Adds 1 when no drive has a command and 0 otherwise. The count is never set back, so the
        // 90 seconds are a total over the whole wait and needn't be in one piece.
        idle_ticks += IoPathVars.physicals_outstanding == 0;
        return paused || idle_ticks > IDLE_LIMIT_TICKS;
    };
    return wait_until(paused_or_stuck, PAUSE_LIMIT_TICKS) && paused;
}

}  // namespace

void raid_application_define()
{
    initialize_core_spinlocks();
    print_copyright_and_versions();
    print_compilation_options();
    UART_Print(0, "Operating System: %s\n", get_operating_system());
    cli_init();
    sw_raid_feature_flags |= FEATURE_SOFTWARE_RAID;

    // The || keeps start_memory from running after a failed HAL. Each of them has called LOCKUP
    // before it returns false, and nothing below is initialized then.
    if (!start_hal() || !start_memory())
        return;

    board_init();
    board_cli_init();
    init_raid();
    services_init();
    cmm_init();
    ris_print_init();
    phy_test_init();
    sensor_init();
    start_host_transport();
    Timer_Init();
    heartbeat_timer_start();

    // The revision counts from A, so an asic_version of 2 is printed as C.
    UART_Print(0, "Board is %.16s Rev=%c\n", board_product_id(), 'A' + asic_version);
    start_drive_layer();
    scsi_init();
    // Set before Task_Init_Varkel, so that the tasks find it set from their first step.
    cache.restart_in_progress = true;
    ctrlr_mode_set_to_raid();
    // Comes last, because Init_Task builds on what has been set up above.
    Task_Init_Varkel();
}

void Init_Task()
{
    start_adapters();
    start_i2c();
    start_engines_and_cache();
    enable_board_phys();

    hot_plug_init();
    encl_init();
    init_event_notifier();
    i2c_backplane_init();
    // discover_sas_backplanes needs somewhere to put its counts, but nothing here uses them.
    u8 without_backplane = 0, at_6g = 0, at_12g = 0;
    discover_sas_backplanes(&without_backplane, &at_6g, &at_12g);
    error_handling_init();
    mon_perf_init();
    start_sensors_and_services();

    // Set after all the steps above, because wait_for_vx_init lets its caller go on as soon as
    // this is nonzero.
    startup_complete = 1;
    UART_Print(0, "Start Up Complete\n\n");
}

// Runs at the start and again from HAL_API_ReInit, so each step in it must bear being repeated.
void I2C_Init_Varkel()
{
    u8 wwid[PAL_WWN_BYTES];
    // The bytes themselves are not used. The read only shows whether the device answers in full.
    if (board_get_bootstrap_nv_data(wwid, BOOTSTRAP_WWID_OFFSET, sizeof wwid) < sizeof wwid)
        UART_Print(0, "I2C_Init: Bootstrap NVRAM not accessible!!!\n");
    if (!read_local_nvram())
        UART_Print(0, "I2C_Init: Local NVRAM not accessible!!!\n");

    // With no flag set there is nothing to clear, which spares the device a write.
    if (local_nvram_contents.nvram_flags.get())
        clear_nvram_flags();
    powerup_nvram_flags = local_nvram_contents.nvram_flags;

    if (i2c_initialized)
        recall_persistent_controller_mode();
    local_nvram_pci_init();
    nvram_init_complete = 1;
    local_nvram_cli_init();
}

// Ends as I2C_Init_Varkel does, with powerup_nvram_flags and nvram_init_complete set, but also
// loads the manufacturing data and, where the cache module has an NVRAM, its image.
void nvram_init()
{
    local_nvram_init();
    powerup_nvram_flags = local_nvram_contents.nvram_flags;
    UART_Print(0, "Local NVRAM: nv_flags=0x%02X/0x%08X, cfg_sig=0x%08X\n", powerup_nvram_flags.bits,
               local_nvram_contents.more_nvram_flags.get().bits, local_nvram_contents.global_config_sig.get());
    ctrlr_mode_show();

    board_manufacturing_data_init();
    cache_manufacturing_data_init();
    if (cache_module_has_nvram())
        load_cache_nvram();
    UART_Print(0, "\n");

    local_nvram_cli_init();
    ctrlr_mode_cli_init();
    nvram_init_complete = 1;
}

// Repeats the HAL and I2C part of the start with fresh resource data from the host driver. The
// memory, the cache and the tasks are not set up again. A failure of I2C is printed, and the
// enclosures and LEDs are still brought up to date.
void HAL_API_ReInit()
{
    UART_Print(0, "Enter function HAL_API_ReInit\n");
    drvr_get_raid_resource_info(&raid_resource_inf);
    // Without the companion function there is no I2C, which the start of I2C finds out for itself.
    (void)init_hal();

    const int result = HAL_API_I2C_ReInit();
    I2C_Init_Varkel();
    if (result != 0)
        UART_Print(0, "FAILED: I2C Initialization (rtn=0x%08x)\n\n", result);
    else
        UART_Print(0, "PASSED: I2C Initialization\n\n");

    initialize_sas_enclosures();
    update_drive_leds(ALL_DRIVE_LEDS);
}

void update_obel_data()
{
    drvr_get_raid_resource_info(&raid_resource_inf);
    initialize_obel_communication();
}

void wait_for_vx_init()
{
    wait_for_flag(startup_complete, __func__);
}

void wait_for_vx_start()
{
    // Looks at another flag than wait_for_vx_init, since a complete start alone doesn't say that
    // commands are accepted.
    wait_for_flag(parse_ready_to_accept_cmd, __func__);
}

void stop_background_ios()
{
    // The pause is requested before the flush and awaited after it. The adapter must stay enabled
    // until then, because the flush needs the drives, and a hot plug or recovery under way would
    // wait for ever without it.
    host_background_pause_for_stop();
    if (cease_cache_activity(false))
        UART_Print(0, "stop_background_ios: cache flush succeeded!\n");
    else
        UART_Print(0, "stop_background_ios: cache flush failed!!!\n");
    DEBUG_ASSERT((DirtyQLength() == 0) && (cache.flush_write_reqs_pending == 0));

    // A pause that doesn't come within the limits doesn't keep the adapter enabled: after the
    // breakpoint the stop goes on.
    if (!wait_for_background_pause())
        DBGBREAKPOINT();
    if (chip_count != 0)
        PAL_API_DisableAdapter(0);
}

// The numbers are the management tools' own. The firmware only needs to know how much each of them stops.
bool perform_power_action(u8 action)
{
    switch (action) {
    case 2:
    case 3:
    case 8:
        UART_Print(0, "calling stop_background_ios...\n");
        stop_background_ios();
        return true;
    case 4:
    case 5:
    case 6:
    case 9:
    case 16:
        UART_Print(0, "calling stop_background_ios, stop_all_threads, and stop_hal_adapter...\n");
        // stop_background_ios waits for flags that running tasks must raise, so the threads can be
        // stopped only after it. The HAL goes last.
        stop_background_ios();
        stop_all_threads();
        hal_device_stop();
        return true;
    // For 17 to 21 only the HAL is stopped. stop_background_ios isn't called, so the cache is not
    // flushed here and the result is false.
    case 17 ... 21:
        UART_Print(0, "calling stop_hal_adapter for SPA=0x%x...\n", action);
        hal_device_stop();
        break;
    }
    return false;
}

const char *get_operating_system()
{
    return "Linux";
}

}  // namespace tarvo
