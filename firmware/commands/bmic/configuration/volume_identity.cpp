// A volume's device identifier and label.
#include "firmware/commands/bmic/configuration/volume_identity.h"

#include <cstdio>
#include <cstring>
#include <initializer_list>

#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/board/nvram/manufacturing.h"
#include "firmware/cache/drain.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/records/volumes/unit_attention.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/volumes/raid/state/member_data.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/ris/device_identifier.h"

namespace tarvo {
namespace {

void generate_default_volume_label(unsigned unit)
{
    char(&label)[64] = unit_entry(unit)->volume_label;
    memset(label, 0, sizeof label);

    char *next = label + snprintf(label, sizeof label, "%08X", global_ris->array_config.config_signature.get());
    memcpy(next, get_board_serial_number(), BOARD_SERIAL_NUMBER_CHARS);
    snprintf(next + BOARD_SERIAL_NUMBER_CHARS, sizeof "FFFF", "%04X", static_cast<u16>(HAL_API_Timer_ReadLPTimer()));
}

}  // namespace

void give_new_identity(unsigned unit)
{
    assert_interrupts_off();
    generate_default_volume_label(unit);
    generate_page83_data(unit_cfg(unit)->page_83_data, global_ris->array_config.config_signature);
    invalidate_cache_for_volume(static_cast<u8>(unit));
    forget_returned_drives(unit);
    sldd[unit].data_lost = 0;
    sldd[unit].catching_up = 0;
    SetPendingUAcondition(unit, UA_CONFIGURATION_CHANGED);
}

void forget_boot_volume(const logical_data *layout)
{
    assert_interrupts_off();
    for (u8 *boot_id : {local_nvram_contents.primary_boot_unit_id, local_nvram_contents.secondary_boot_unit_id})
        if (memcmp(boot_id, layout->page_83_data, sizeof layout->page_83_data) == 0)
            memset(boot_id, 0, sizeof layout->page_83_data);
}

}  // namespace tarvo
