// Where a device is connected, in which mode it is run, and what it says about its firmware.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/drives/hooks.h"

namespace tarvo {

constexpr u32 NO_CONNECTOR_NUM = 0xFFFFFFFF;
constexpr unsigned DEVICE_CONNECTOR_INFO_BYTES = 5;

unsigned device_path_count(unsigned device);

// The ConnID of a path, or NO_CONNECTOR_NUM.
u32 device_to_connector_num(unsigned device, unsigned path);

u8 get_connector_mode_for_device(unsigned device);

// On a mixed connector a drive is a RAID drive exactly when it carries the configuration record.
bool is_device_raid_mode(unsigned device);

// Whether the host sees the disk itself and not only the volumes on it.
bool drive_is_exposed_to_host(unsigned drive);

// The connector's mode, then the ConnID of each of the four paths.
void set_device_connector_info(unsigned device, u8 out[DEVICE_CONNECTOR_INFO_BYTES]);

bool is_enclosure_behind_hba_connector(unsigned box_index);

// Four or eight characters, as the buffer allows; terminated only when there is room.
void get_device_revision(unsigned device, char *buffer, unsigned size);

bool check_expander_present();
unsigned check_total_drives_present();  // nothing calls it
bool check_ssd_drive_present();         // nothing calls it

// The firmware version of one component of an enclosure.
struct sub_component_info_message {
    sub_component_info_message *next;
    char component[6];
    char message[27];
};

// By device index. The lists change under the global lock.
extern sub_component_info_message *sub_component_info_message_list[MAX_DRIVES];

void device_info_add_sub_comp_message_to_list(unsigned device, const char *component, const char *message,
                                              sub_component_info_message **list);
void device_info_remove_sub_component_info_message(unsigned device);

// Task context. Asks an enclosure processor for its components' versions; does nothing under the global lock.
void device_info_get_sub_component_info_message(unsigned device);
void get_psoc_firmware_versions(unsigned device, sub_component_info_message **list);

}  // namespace tarvo
