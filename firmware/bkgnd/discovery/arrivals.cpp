// With which saves of the record the drives came to the controller that loads it.
#include "firmware/bkgnd/discovery/arrivals.h"

#include <cstring>

#include "firmware/base/crc32.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

struct stored_save {
    le32 config_signature;
    le32 save_count;
};

struct arrivals {
    le32 crc;         // of the rest: other firmware may have left anything in these bytes
    le32 save_count;  // of the copy that tells them. Other firmware takes these bytes over into later ones
    stored_save came_with[MAX_DRIVES];
};
static_assert(sizeof(arrivals) == ARRIVALS_BYTES && ARRIVALS_BYTES <= sizeof(ris_array::reserved_2376));

u32 crc_of(const arrivals &told)
{
    return crc32(&told.save_count, sizeof told - offsetof(arrivals, save_count));
}

bool are_told(const u8 *arrivals_in_copy, u32 save_count)
{
    arrivals told;
    memcpy(&told, arrivals_in_copy, sizeof told);
    return told.save_count == save_count && told.crc == crc_of(told);
}

}  // namespace

void tell_arrivals(const drive_saves (&came_with)[MAX_DRIVES])
{
    interrupts_off lock;
    arrivals told{.crc = 0, .save_count = global_ris->array_config.save_count + 1, .came_with = {}};
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        told.came_with[drive] = {came_with[drive].in_service.config_signature, came_with[drive].in_service.save_count};
    told.crc = crc_of(told);
    memcpy(global_ris->array_config.reserved_2376, &told, sizeof told);
}

void forget_arrivals()
{
    interrupts_off lock;
    memset(global_ris->array_config.reserved_2376, 0, sizeof(arrivals));
}

bool tells_arrivals(const ris *copy)
{
    return are_told(copy->array_config.reserved_2376, copy->array_config.save_count);
}

ris_save last_save_in_service(const u8 *arrivals_in_copy, ris_save own, unsigned drive_id)
{
    arrivals told;
    memcpy(&told, arrivals_in_copy, sizeof told);
    const bool counts = are_told(arrivals_in_copy, own.save_count) && drive_id < MAX_DRIVES;
    const stored_save before = counts ? told.came_with[drive_id] : stored_save{};
    return before.save_count != 0 ? ris_save{before.config_signature, before.save_count} : own;
}

ris_save last_save_in_service(const ris *copy, unsigned drive_id)
{
    const ris_array &array = copy->array_config;
    return last_save_in_service(array.reserved_2376, {array.config_signature, array.save_count}, drive_id);
}

}  // namespace tarvo
