// The live configuration record, and making and copying images of it.
#include "firmware/records/volumes/ris.h"

#include <cstring>

#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"

namespace tarvo {

shared<ris *> global_ris;
shared<bool> save_ris_needed;
shared<u32> last_save_ris_time;

ris *get_ris_memory()
{
    ris *image = mem_alloc_zeroed<ris>(MEM_LPRAM, MEM_NO_WAIT);
    if (!image)
        sob_error("Cannot allocate enough memory for ris metadata!\n");
    return image;
}

void init_empty_ris(ris *image)
{
    memset(static_cast<void *>(image), 0, sizeof *image);
    memcpy(image->header.entry.signature, ris_signature, sizeof image->header.entry.signature);
    image->header.entry.version = RIS_VERSION_BASE;

    for (logical &unit : image->array_config.logical) {
        unit.cfg.set_volume_state(VOL_UNUSED);
        unit.cfg.reset_drives();
    }

    ris_controller &defaults = image->ctlr;
    defaults.surface_delay = 30;
    defaults.mp_delay = 60;
    defaults.scan_limit = 4;
    defaults.fls_setting = 1;
    defaults.max_drive_queue_depth = 0xFFFF;
    defaults.elevator_trend_count = 50;
}

bits_in units_in_use(const ris *image)
{
    u64 units = 0;
    for (unsigned unit = 0; image && unit < MAX_UNITS; unit++)
        if (image->array_config.logical[unit].cfg.in_use())
            units |= unit_bit(unit);
    return bits_in(units);
}

void recount_units(ris *image)
{
    unsigned count = 0;
    unsigned last = 0;
    for (unsigned unit : units_in_use(image)) {
        count += unit < MAX_CONFIGURED_UNITS;
        last = unit;
    }
    image->array_config.unit_count = static_cast<u8>(count);
    image->array_config.last_unit_in_use = static_cast<u8>(last);
}

bool queued_for_expansion(const ris *image, unsigned unit)
{
    const ris_expand_queue &expansions = image->array_config.expand_stuff;
    for (unsigned place = 0; place < expansions.count && place < MAX_UNITS; place++)
        if (expansions.queue[place] == unit)
            return true;
    return false;
}

void copy_shared_words(u64 *to, const u64 *from, size_t count)
{
    for (size_t i = 0; i < count; i++)
        __atomic_store_n(&to[i], __atomic_load_n(&from[i], __ATOMIC_RELAXED), __ATOMIC_RELAXED);
}

}  // namespace tarvo
