// Whether the controller and each of its connectors present volumes or bare drives, now and at the next start.
#pragma once
#include "firmware/board/hooks.h"
#include "firmware/protocol/nvram/nvram_layout.h"

namespace tarvo {

enum ctrlr_mode : u8 { CTRLR_MODE_RAID, CTRLR_MODE_HBA, CTRLR_MODE_MIXED, CTRLR_MODE_NONE };

// The console offers two more modes, which are HBA mode with a flag in the local NVRAM.
enum : u32 { OPTION_SSP_INITIATOR = 3, OPTION_CERTIFICATION = 4, OPTION_COUNT };
constexpr const char *option_names[OPTION_COUNT] = {"RAID", "HBA", "Mixed", "SSP Initiator", "QV HD Cert Mode"};

// The internal connectors have the first ids, the external ones follow.
constexpr u32 NO_CONNECTOR_ID = 255;

// -1 when the board has no such connector.
int connector_number_to_id(u32 number, bool external);

u32 get_ctrlr_mode();
u32 get_persistent_controller_mode();  // nothing calls it

// CTRLR_MODE_NONE for an id that the board doesn't have.
u32 get_connector_mode(u32 id);
u32 get_connector_mode_flags(u32 id, const u8 *modes);
const char *ctrlr_mode_ascii(u32 mode);

// The SSP-initiator flag is set, and the next start is in HBA mode.
bool is_ssp_initiator_mode_configured();

// For a certification run every connector is in HBA mode, and the firmware leaves the drives alone as far as it can.
// The second tells whether the caller is the background task, which scans again in that mode without sending commands.
bool is_certification_mode();
bool is_certification_rescan();

// Sets the current modes and the all-connectors flags of IoPathVars. Returns the one for RAID.
bool ctrlr_mode_set_to_raid();

// Task context; a held global lock is given up for a while. Stores the modes for the next start, and tells whether a
// connector's changed. A request that would split a dual-domain device between modes is refused.
bool check_and_set_ctrlr_and_connector_modes(nvram_ctrlr_mode *request, bool write_nvram);
void ctrlr_mode_set_default(bool write_nvram);  // nothing that runs calls it

// check_and_set_ctrlr_and_connector_modes for a request of the host. The caller writes the local NVRAM.
void ctrlr_mode_flag_update(nvram_ctrlr_mode *request);
void ssp_initiator_update_power(bool was_ssp_initiator);

// Reads the stored mode of the next start, once I2C is up. Without it a host that sends back the mode which it has
// sensed would undo the stored one.
void recall_persistent_controller_mode();

void ctrlr_mode_load_from_nvram();  // nothing that runs calls it
void ctrlr_connector_modes_check();
u32 read_controller_mode();

u32 connector_count();
nvram_ctrlr_mode next_boot_modes();

// For the console.
void show_next_boot_connectors();
void ctrlr_mode_show();
void ctrlr_mode_cli_show_mode();

}  // namespace tarvo
