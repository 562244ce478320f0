// ID_CTLR: what the controller is, what it has found, and what it is doing.
#include "firmware/commands/bmic/identify/identify.h"

#include "driver/entry_points.h"
#include "firmware/base/arithmetic.h"
#include "firmware/bkgnd/discovery/discovery.h"
#include "firmware/bkgnd/discovery/load_config.h"
#include "firmware/bkgnd/erase/erase.h"
#include "firmware/bkgnd/expand/readiness.h"
#include "firmware/bkgnd/health/monitor_pass.h"
#include "firmware/bkgnd/rebuild/rebuild.h"
#include "firmware/bkgnd/surface/surface.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hal_varkel/pci_identity.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/board/hw/cache_module.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/board/nvram/lockup_log.h"
#include "firmware/board/nvram/manufacturing.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/protocol/bmic/identify_controller_reply.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/start_flags.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/version.h"
#include "firmware/volumes/raid/common/raid_api.h"

#include <bit>
#include <cstring>

namespace tarvo {
namespace {

// What every controller of this family can do. The host's tools compare these words bit by bit.
constexpr u8 CTLR_FLAGS = 0x8C;
constexpr u8 MORE_CTLR_FLAGS = 0xE0;
constexpr u8 MORE_CTLR_FLAGS_FOR_RAID = 0x08;
constexpr u32 YET_MORE_CTLR_FLAGS = 0x1E51A204;
constexpr u8 ADVANCED_CAPABILITIES = 0x0C;
constexpr u32 CAPABILITIES = 0x42005200;
constexpr u32 CAPABILITIES_FOR_RAID = 0x2044A430;
constexpr u32 LED_AND_PHY_CONTROL = 0xC768;

// Bits that depend on this one.
constexpr u8 CTLR_FLAG_RETENTION_TEST = 0x02;
constexpr u8 HOST_FLAG_PARITY_RESPONSE = 0x02;
constexpr u8 EXPAND_WAITS_FOR_REBUILD = 0x80;
constexpr u8 SELF_TEST_MEMORY_FAILED = 0x02;
constexpr u32 CAPABILITY_NO_CACHE_RAM = 0x04000000;
constexpr u32 CAPABILITY_BOARD_STATE = 0x08000000;
constexpr u32 CONTROL_SINGLE_PHYS = 0x10;

constexpr u16 PCI_COMMAND_PARITY_RESPONSE = 0x40;

constexpr u32 MAX_REQUEST_BLOCKS = 0xFFFF;
constexpr u16 STRIP_SIZE_LIMITS[] = {0xFFFF, 0x0400, 0x0800};
constexpr u32 PARITY_CACHE_MIB = 512;

bool manager_says(palmgr_flags flag)
{
    return PALMGR.Flags.has(flag);
}

void describe_firmware(identify_controller_reply &reply)
{
    memcpy(reply.running_firmware_revision, fw_rev_string, sizeof(reply.running_firmware_revision));
    reply.firmware_build = fw_build_num;
    reply.running_image = static_cast<u8>(fw_running_image() - 'A');
    memcpy(reply.compile_date, compile_date_string, sizeof(reply.compile_date));
    reply.compile_separator = ' ';
    memcpy(reply.compile_time, compile_time_string, sizeof(reply.compile_time));
    if (optrom_passed_info) {
        memcpy(reply.option_rom_version, optrom_passed_info->version, sizeof(reply.option_rom_version));
        reply.option_rom_build = static_cast<u16>(optrom_passed_info->version_word);
    }

    reply.total_length = sizeof(reply);
    reply.fixed_length = offsetof(identify_controller_reply, maps);
    reply.offset_to_present_map = offsetof(identify_controller_reply, maps.present);
    reply.offset_to_external_map = offsetof(identify_controller_reply, maps.external);
    reply.offset_to_non_disk_map = offsetof(identify_controller_reply, maps.non_disk);
}

void describe_hardware(identify_controller_reply &reply)
{
    bridge_info bridge;
    HAL_API_Bridge_GetInfo(&bridge);
    reply.pci_revision = bridge.revision_id;
    reply.subsystem_vendor_id = bridge.subsystem_vendor_id;
    reply.subsystem_id = bridge.subsystem_id;
    reply.host_flags = bit_if(bridge.command & PCI_COMMAND_PARITY_RESPONSE, HOST_FLAG_PARITY_RESPONSE);
    reply.pcie_link_speed = bridge.pcie.link_speed();
    reply.pcie_link_width = bridge.pcie.link_width();
    reply.pci_slot = local_nvram_contents.pci.slot;

    memcpy(reply.vendor_id, board_vendor_id(), sizeof(reply.vendor_id));
    memcpy(reply.product_id, board_product_id(), sizeof(reply.product_id));
    memcpy(reply.part_number, get_board_part_number(), strnlen(get_board_part_number(), sizeof(reply.part_number)));
    reply.board_revision = get_board_revision();
    reply.cpld_revision = cpld_revision();
    reply.asic_revision = static_cast<char>('A' + asic_version);
    reply.pal_root_count = static_cast<u8>(PALMGR.PALRootCount);

    reply.cache_module_MiB = reply.total_memory_MiB = static_cast<u16>(cache_module_size_MiB());
    reply.battery_count = static_cast<u8>(battery_count);
    reply.backup_controller_revision = gb_is_cache_pic() ? gb_get_major_fw_revision() : 0;
    reply.self_test_errors = bit_if(memory_selftest_error, SELF_TEST_MEMORY_FAILED);
}

void describe_capabilities(identify_controller_reply &reply)
{
    const u32 encryption_led = get_encryption_LED_status();

    reply.ctlr_flags = CTLR_FLAGS | bit_if(diag_data_retention_testing(), CTLR_FLAG_RETENTION_TEST);
    reply.more_ctlr_flags = MORE_CTLR_FLAGS;
    reply.advanced_capabilities = ADVANCED_CAPABILITIES;
    reply.capabilities = CAPABILITIES | bit_if(board_get_state() == 1, CAPABILITY_BOARD_STATE);
    reply.led_and_phy_control = LED_AND_PHY_CONTROL | bit_if(encryption_led <= 2, encryption_led) |
                                bit_if(board_supports_right_phy_ena_dis(), CONTROL_SINGLE_PHYS) |
                                (board_get_marketing_restrictions() & RESTRICT_NO_CACHE_SETTINGS);
    reply.sw_raid_feature_flags = sw_raid_feature_flags.get();
    reply.encryption_status = enc_get_idctrl_status();
    reply.controller_mode = static_cast<u8>(get_ctrlr_mode());
    reply.max_request_blocks = MAX_REQUEST_BLOCKS;
    reply.max_physical_devices = MAX_DRIVES;
    reply.max_paths = PAL_MAX_PATHS;
    reply.max_safe_stripe_MiB = get_max_safe_parity_stripe_blocks() / (MiB / BLOCK_BYTES);
}

// What a controller in HBA mode leaves out.
void describe_raid_capabilities(identify_controller_reply &reply)
{
    reply.more_ctlr_flags |= MORE_CTLR_FLAGS_FOR_RAID;
    reply.capabilities |= CAPABILITIES_FOR_RAID;
    reply.capabilities |= bit_if(drvr_raid_resource_inf.flags & RESOURCE_NO_CACHE_RAM, CAPABILITY_NO_CACHE_RAM);
    memcpy(reply.interface_revision, "0202", sizeof(reply.interface_revision));
    reply.max_logical_drives = MAX_CONFIGURED_UNITS;
    reply.extended_logical_drive_count = reply.configured_logical_drive_count;
    reply.max_drives_per_logical = MAX_DRIVES;
    for (unsigned i = 0; i < count_of(STRIP_SIZE_LIMITS); i++)
        reply.strip_size_limits[i] = STRIP_SIZE_LIMITS[i];
}

void describe_devices(identify_controller_reply &reply)
{
    identify_drive_maps &maps = reply.maps;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const u32 bit = 1u << drive;
        if (drive_params[drive].drive_present || is_drive_sanitizing(drive)) {
            maps.present |= bit;
            maps.external |= bit_if(pal_device(drive).External, bit);
        } else if (drive_params[drive].non_disk_device_present) {
            maps.non_disk |= bit;
            reply.expander_count += is_expander(pal_device(drive));
        }
    }

    // Older tools know only these places.
    reply.drive_present_map = maps.present;
    reply.external_drive_map = maps.external;
    reply.non_disk_map = maps.non_disk;
    reply.enclosure_count = static_cast<u8>(total_number_of_enclosures());
}

bool some_unit_is_unsupported()
{
    for (unsigned unit : units_in_use())
        if (unit_cfg(unit)->miscellaneous_unit_flags & UNIT_NOT_SUPPORTED)
            return true;
    return false;
}

void describe_configuration(identify_controller_reply &reply)
{
    if (const ris *record = global_ris) {
        reply.configured_logical_drive_count = record->array_config.unit_count;
        reply.configuration_signature = record->array_config.config_signature.get();
    } else if (!IoPathVars.all_connectors_hba) {
        reply.configuration_signature = local_nvram_contents.global_config_sig;
    }

    reply.swapped_cables = swapped_cables;
    reply.more_swapped_cables = more_swapped_cables | bit_if(manager_says(PALMGR_DEVICE_DROPPED), IDC_DEVICE_DROPPED) |
                                bit_if(manager_says(PALMGR_TOO_MANY_PATHS), IDC_TOO_MANY_PATHS) |
                                bit_if(invalid_dual_domain_was_detected(), IDC_DUAL_DOMAIN_REFUSED);

    yet_more_swapped_cables |= bit_if(manager_says(PALMGR_MIXED_BOX_REPORTED), IDC_MIXED_BOXES) |
                               bit_if(manager_says(PALMGR_PORT_LOOP_REPORTED), IDC_PORT_LOOP) |
                               bit_if(PALMGR.AddnlFlags.has(PALMGR_EXPANDER_SEEN), IDC_EXPANDER_FOUND) |
                               bit_if(some_unit_is_unsupported(), IDC_UNSUPPORTED_UNIT);
    reply.yet_more_swapped_cables = static_cast<u16>(yet_more_swapped_cables);
}

void describe_activity(identify_controller_reply &reply)
{
    reply.clock_ticks = OS_time_get();
    reply.last_lockup = get_last_lockup();
    reply.powerup_nvram_flags = powerup_nvram_flags.bits;
    reply.expand_disable_code =
        expand_disable_code.get().bits | bit_if(IoPathVars.rebuild_running, EXPAND_WAITS_FOR_REBUILD);
    reply.background_status =
        bit_if(rebuild_needed, IDC_REBUILD_NEEDED) | bit_if(IoPathVars.rebuild_running, IDC_REBUILD_RUNNING) |
        bit_if(IoPathVars.expand_needed, IDC_EXPANSION_NEEDED) |
        bit_if(IoPathVars.expand_running, IDC_EXPANSION_RUNNING) | bit_if(sa_safe_to_run, IDC_SURFACE_SAFE_TO_RUN) |
        bit_if(any_volumes_being_scanned(), IDC_SURFACE_RUNNING) | bit_if(mon_perf_needed, IDC_MONITOR_NEEDED) |
        bit_if(mon_perf_running, IDC_MONITOR_RUNNING) | bit_if(IoPathVars.pms_running, IDC_STATISTICS_RUNNING);
}

u32 multipath_flags()
{
    u8 common_paths = 0xFF;
    bool some_have_one = false;
    bool some_have_more = false;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        if (!drive_params[drive].drive_present)
            continue;
        common_paths &= pal_device(drive).PathPresentMap;
        some_have_one |= device_path_count(drive) == 1;
        some_have_more |= device_path_count(drive) > 1;
    }

    if (!some_have_more)
        return 0;
    return IDC_SOME_DRIVE_MULTIPATH | bit_if(!some_have_one, IDC_EVERY_DRIVE_MULTIPATH) |
           bit_if(std::popcount(common_paths) > 1, IDC_COMMON_REDUNDANT_PATHS);
}

bool parity_raid_is_withheld()
{
    const u32 restrictions = board_get_marketing_restrictions();
    return IoPathVars.all_connectors_hba ||
           ((restrictions & RESTRICT_PARITY_NEEDS_WRITE_CACHE) &&
            !(sw_raid_feature_flags & FEATURE_CACHE_MODULE_MEMORY)) ||
           ((restrictions & RESTRICT_PARITY_NEEDS_512_MIB) && cache_module_size_MiB() < PARITY_CACHE_MIB);
}

u32 yet_more_ctlr_flags()
{
    return YET_MORE_CTLR_FLAGS | multipath_flags() | bit_if(get_last_lockup(), IDC_LOCKED_UP_BEFORE) |
           bit_if(dual_domain_supported, IDC_DUAL_DOMAIN_SUPPORTED) | bit_if(manager_says(PALMGR_ZONING), IDC_ZONING) |
           bit_if(board_get_external_connector_count(), IDC_EXTERNAL_CONNECTORS) |
           bit_if(!is_ssp_initiator_mode() && IoPathVars.transport.type == HOST_TRANSPORT_CISS, IDC_CISS_TRANSPORT) |
           bit_if(parity_raid_is_withheld(), IDC_RESTRICTED);
}

}  // namespace

handler_result bmic_identify_controller(logical_request *lreq)
{
    const owned_buffer buffer = heap_buffer(sizeof(identify_controller_reply));
    auto &reply = buffer.as<identify_controller_reply>();

    describe_firmware(reply);
    describe_hardware(reply);
    describe_devices(reply);
    describe_configuration(reply);
    describe_activity(reply);
    describe_capabilities(reply);
    if (!IoPathVars.all_connectors_hba)
        describe_raid_capabilities(reply);
    reply.yet_more_ctlr_flags = yet_more_ctlr_flags();

    return finish_with_buffer(lreq, buffer, sizeof(reply));
}

}  // namespace tarvo
