#include "firmware/drives/encl/i2c_backplane/tully_relay.h"

#include "firmware/drives/encl/sep_command.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"

namespace tarvo {
namespace {

enum relay_command : u8 {
    COUNT_CONTROLLERS = 0x41,
    WRITE_REGISTER = 0x42,
    READ_REGISTERS = 0x43,
    RESET_CONTROLLER = 0x44,
    READ_ONE_SHOT = 0x45,
    SET_LEDS = 0x48,
};

constexpr u8 SHORT_REPLY_BYTES = 4;

bool relays(u32 box)
{
    return shelf_offers(box, SEP_FEATURE_BACKPLANE_CONTROLLER);
}

bool tell(u32 box, relay_command command, u8 target, u8 offset = 0, u8 value = 0)
{
    return relays(box) &&
           relay_succeeds(
               sas_enclosure[box].drive,
               {.opcode = SCSI_BMIC_DATA_OUT, .target = target, .offset = offset, .value = value, .command = command});
}

bool ask(u32 box, relay_command command, u8 target, void *reply, u8 length)
{
    return relays(box) &&
           relay_succeeds(sas_enclosure[box].drive,
                          {.opcode = SCSI_BMIC_DATA_IN, .target = target, .command = command, .length = length}, reply,
                          length);
}

// 0 when there is no answer.
u8 ask_for_byte(u32 box, relay_command command, u8 target)
{
    u8 reply[SHORT_REPLY_BYTES] = {};
    return ask(box, command, target, reply, sizeof reply) ? reply[0] : 0;
}

bool is_disk_in_shelf(u32 drive)
{
    return drive >= PALMGR.MaxDirectAttachDevices && drive < MAX_DRIVES && drive_params[drive].drive_present;
}

}  // namespace

bool box_supports_tully(u32 box)
{
    return box < MAX_BOXES && (sas_enclosure[box].protocol == BOX_I2C_BACKPLANE_CONTROLLER || relays(box));
}

u32 get_tully_pic_count(u32 box)
{
    return relays(box) ? ask_for_byte(box, COUNT_CONTROLLERS, 0) : u8{box_supports_tully(box)};
}

bool reset_tully_pic_exp(u32 box, u8 pic)
{
    return tell(box, RESET_CONTROLLER, pic);
}

bool write_tully_pic_register_exp(u32 box, u8 pic, u8 number, u8 value)
{
    return tell(box, WRITE_REGISTER, pic, number, value);
}

bool get_tully_pic_registers_exp(u32 box, u8 pic, void *buffer, u8 length)
{
    return buffer && length != 0 && ask(box, READ_REGISTERS, pic, buffer, length);
}

bool tully_set_led_state_exp(u32 drive, bay_leds leds)
{
    return is_disk_in_shelf(drive) &&
           tell(drive_params[drive].box_index, SET_LEDS, drive_params[drive].phys_bay_in_box, 0, leds.bits);
}

bool get_tully_activity_oneshot_exp(u32 drive)
{
    return is_disk_in_shelf(drive) &&
           ask_for_byte(drive_params[drive].box_index, READ_ONE_SHOT, drive_params[drive].phys_bay_in_box) != 0;
}

}  // namespace tarvo
