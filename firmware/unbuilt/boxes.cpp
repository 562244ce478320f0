// Stand-in: the boxes. It is a server without backplanes, in which every drive is cabled straight to a port.
#include "firmware/records/drives/boxes.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/drives/encl/enclosures.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"

#include <algorithm>

namespace tarvo {

box_record sas_enclosure[MAX_BOXES + 1];

void clear_sas_enclosures()
{
    std::fill_n(sas_enclosure, MAX_BOXES, box_record{});
}

void initialize_sas_enclosures()
{
    for (box_record &box : sas_enclosure)
        box.active_io_module = NO_IO_MODULE;

    for (u32 index = 0; index < PALMGR.MaxDirectAttachDevices; index++) {
        drive_parms &drive = drive_params[index];
        drive.box_index = NO_BOX;
        drive.phys_bay_in_box = static_cast<u8>(index + 1);
        if (drive.drive_present)
            drive.drive_installed = 1;
    }
}

u8 get_box_number_for_device(u32 device, u32 path)
{
    return 0;
}

u32 get_io_module_index_of_exp(u32 box, u32 expander)
{
    return NO_IO_MODULE;
}

u32 total_number_of_enclosures(box_summary *summary)
{
    return 0;
}

// Every rule of cabling is about expanders, and discovery refuses those before it asks.
bool SAS_cabling_is_valid()
{
    return true;
}

void update_box_cabling_status() {}

bool is_switch_exp_upstream(u32 device)
{
    return false;
}

const char *get_switch_connector_name(u32 device, u32 connector)
{
    return device < PAL_MAX_DEVICES ? board_get_connector_name(connector, false) : nullptr;
}

void check_drive_install_state() {}

void enclosure_drive_overheated_check(u32 box) {}

}  // namespace tarvo
