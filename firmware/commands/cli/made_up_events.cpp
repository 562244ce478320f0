// Events that did not happen, one after another, so that the host's tools can be tried on all kinds.
#include "firmware/base/limits.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/commands/hooks.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/events/event_notifier.h"

namespace tarvo {
namespace {

// The first three parameters are drawn below these limits.
struct event_template {
    event_id event;
    u16 range[3];
};

constexpr event_template auto_event_list[] = {
    {{2, 6, 12}, {0, 279, 1}},       {{2, 6, 13}, {0, 0, 0}},        {{1, 0, 0}, {32, 2, 2}},
    {{1, 0, 1}, {32, 2, 2}},         {{1, 1, 0}, {2, 1, 1}},         {{1, 1, 1}, {2, 1, 1}},
    {{1, 2, 0}, {2, 1, 1}},          {{1, 2, 1}, {2, 1, 1}},         {{1, 3, 0}, {2, 1, 1}},
    {{1, 3, 1}, {2, 1, 1}},          {{2, 2, 0}, {2, 1, 1}},         {{2, 2, 1}, {2, 1, 1}},
    {{2, 2, 2}, {2, 1, 1}},          {{2, 4, 0}, {2, 1, 1}},         {{2, 4, 1}, {2, 1, 1}},
    {{2, 5, 0}, {2, 255, 2}},        {{3, 0, 0}, {2, 1, 1}},         {{3, 0, 1}, {2, 1, 1}},
    {{3, 0, 2}, {2, 1, 1}},          {{3, 1, 0}, {2, 1, 1}},         {{3, 1, 2}, {2, 1, 1}},
    {{3, 2, 0}, {2, 1, 1}},          {{3, 2, 2}, {2, 1, 1}},         {{3, 3, 0}, {2, 1, 1}},
    {{3, 3, 1}, {2, 1, 1}},          {{3, 4, 0}, {2, 1, 1}},         {{3, 4, 1}, {2, 1, 1}},
    {{3, 4, 2}, {2, 1, 1}},          {{4, 0, 0}, {32, 255, 2}},      {{4, 0, 1}, {32, 255, 2}},
    {{4, 1, 0}, {32, 255, 2}},       {{5, 0, 0}, {64, 13, 13}},      {{5, 0, 1}, {1, 1, 1}},
    {{5, 0, 2}, {64, 32, 32}},       {{5, 0, 3}, {64, 32, 32}},      {{5, 1, 0}, {64, 1, 255}},
    {{5, 1, 1}, {64, 65535, 65535}}, {{5, 2, 1}, {0, 65535, 65535}}, {{5, 2, 3}, {0, 65535, 65535}},
    {{5, 2, 0}, {64, 1, 1}},         {{1, 5, 0}, {32, 2, 2}},        {{1, 5, 1}, {32, 2, 2}},
};

unsigned aev_index;
u32 random_state;

u32 next_random()
{
    if (random_state == 0)
        random_state = HAL_API_Timer_ReadLPTimer() | 1;
    random_state ^= random_state << 13;
    random_state ^= random_state >> 17;
    return random_state ^= random_state << 5;
}

u32 random_below(u32 range)
{
    return range != 0 ? next_random() % range : 0;
}

// ---- Events that name a device, which has to exist.

void log_disabled_phy()
{
    for (unsigned index = 0; index < MAX_BOXES; index++) {
        const box_record &box = sas_enclosure[index];
        if (box.present && box.exp_dev_index[0] != 0) {
            be16 port;
            board_connector_name_to_qv_format(&port, box.connector_name);
            _log_event(EVENT_EXPANDER_PHY_DISABLED, index, box.exp_dev_index[0], 0, box.box_on_port, port);
            return;
        }
    }
}

void log_phy_errors()
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        if (drive_params[drive].drive_present) {
            _log_event(EVENT_DEVICE_PHY_ERRORS, drive);
            return;
        }
    }
}

}  // namespace

void auto_generate_event()
{
    const auto &[event, range] = auto_event_list[aev_index];
    aev_index = (aev_index + 1) % count_of(auto_event_list);

    const u32 p1 = random_below(range[0]);
    const u32 p2 = random_below(range[1]);
    const u32 p3 = random_below(range[2]);
    if (event == EVENT_EXPANDER_PHY_DISABLED) {
        log_disabled_phy();
    } else if (event == EVENT_DEVICE_PHY_ERRORS) {
        log_phy_errors();
    } else if (event == EVENT_FATAL_DRIVE_ERROR || event == EVENT_REBUILD_UNREADABLE) {
        const u32 block = next_random();
        const u32 opcode = random_below(UINT8_MAX);
        _log_event(event, p1, p2, 0, block, opcode << 24 | random_below(UINT16_MAX));
    } else {
        _log_event(event, p1, p2, p3);
    }
}

}  // namespace tarvo
