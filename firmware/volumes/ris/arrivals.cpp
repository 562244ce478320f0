// With which saves of the record the drives came to the controller.
#include "firmware/volumes/ris/arrivals.h"

#include <cstring>

#include "firmware/base/crc32.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/volumes/ris/save_ris.h"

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

// Since the load told the arrivals; under the global lock.
bool nothing_written;

// A save that tells them may be the drives' last. Every write reads it.
shared<bool> told_on_drives;

u8 *arrival_of(unsigned drive)
{
    return global_ris->array_config.reserved_2376 + offsetof(arrivals, came_with) + drive * sizeof(stored_save);
}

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
    arrivals told{};
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        told.came_with[drive] = {came_with[drive].in_service.config_signature, came_with[drive].in_service.save_count};
    memcpy(global_ris->array_config.reserved_2376, &told, sizeof told);
    nothing_written = told_on_drives = true;
}

void renew_arrivals()
{
    assert_interrupts_off();
    if (!nothing_written)
        return;
    ris_array &array = global_ris->array_config;
    arrivals told;
    memcpy(&told, array.reserved_2376, sizeof told);
    told.save_count = array.save_count.get();
    told.crc = crc_of(told);
    memcpy(array.reserved_2376, &told, sizeof told);
}

void forget_arrival(unsigned drive)
{
    interrupts_off lock;
    if (nothing_written)
        memset(arrival_of(drive), 0, sizeof(stored_save));
}

void take_over_arrival(unsigned drive, unsigned source)
{
    interrupts_off lock;
    if (nothing_written)
        memcpy(arrival_of(drive), arrival_of(source), sizeof(stored_save));
}

void end_arrivals()
{
    if (!told_on_drives)
        return;
    {
        interrupts_off lock;
        nothing_written = false;
    }
    save_ris_and_wait();
    told_on_drives = false;
}

bool tells_arrivals(const ris *copy)
{
    return are_told(copy->array_config.reserved_2376, copy->array_config.save_count);
}

bool has_been_used_since(const ris *copy, unsigned index, ris_save in_service)
{
    const ris_save own = {copy->array_config.config_signature, copy->array_config.save_count};
    const ris_save found = last_save_in_service(copy, index);
    return found != own && found != in_service;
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
