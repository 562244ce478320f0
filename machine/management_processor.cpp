#include "machine/management_processor.h"

#include <algorithm>
#include <cstring>

#include "platform/memory.h"
#include "platform/wait.h"

namespace tarvo::machine {
namespace {

constexpr unsigned LOOK_EVERY_MS = 10;

constexpr u32 ownership_of(u16 owner, u16 next_owner)
{
    return u32{next_owner} << 16 | owner;
}

}  // namespace

std::atomic_ref<u32> management_processor::ownership() const
{
    return std::atomic_ref(*reinterpret_cast<u32 *>(window_.data() + WINDOW_OWNERSHIP_OFFSET));
}

void management_processor::power_on(u64 window_address, u32 window_bytes)
{
    window_ = {static_cast<u8 *>(vmk_MA2VA(window_address)), window_bytes};
    slot_ = EMBEDDED_SLOT;
    take_back();
}

CommandList_struct management_processor::command(const ciss_lun &lun, std::span<const u8> cdb, ciss_direction direction,
                                                 u32 data_bytes) const
{
    const u64 window = vmk_VA2MA(window_.data());
    const u8 descriptors = data_bytes != 0;
    CommandList_struct list = {.SgInList = descriptors,
                               .sg_total = descriptors,
                               .LunAddrBytes = lun,
                               .CdbLength = u8(cdb.size()),
                               .TypeAttrDir = ciss_type_attr_dir(CISS_TYPE_COMMAND, CISS_ATTR_SIMPLE, direction),
                               .ErrorInfoAddress = window + WINDOW_REPLY_OFFSET,
                               .ErrorInfoLength =
                                   u32(std::min(sizeof(ErrorInfo), window_.size() - WINDOW_REPLY_OFFSET)),
                               .SgList = {{window + DATA_OFFSET, data_bytes, 0}}};
    std::ranges::copy(cdb, list.Cdb);
    return list;
}

void management_processor::hand_over(const CommandList_struct &command, std::span<const u8> data)
{
    const u32 room = std::max<size_t>(window_.size(), DATA_OFFSET) - DATA_OFFSET;
    data_bytes_ = std::min<u32>(command.SgList[0].length, room);
    std::fill_n(window_.data() + DATA_OFFSET, data_bytes_, 0);
    std::copy_n(data.begin(), std::min<size_t>(data.size(), room), window_.data() + DATA_OFFSET);
    memcpy(window_.data() + WINDOW_COMMAND_OFFSET, &command, WINDOW_COMMAND_BYTES);
    ownership() = ownership_of(slot_, OWNER_ID);
}

std::optional<management_processor::answer> management_processor::await(double seconds)
{
    const u64 deadline = clock_ns() + u64(seconds * NS_PER_SECOND);
    for (u32 word; window_owner(word = ownership()) != OWNER_ID; msleep(LOOK_EVERY_MS)) {
        if (clock_ns() >= deadline)
            return std::nullopt;
        if (window_owner(word) != slot_)
            ownership().compare_exchange_strong(word, ownership_of(slot_, OWNER_ID));
    }

    answer result{.data = {window_.data() + DATA_OFFSET, window_.data() + DATA_OFFSET + data_bytes_}};
    memcpy(&result.error_info, window_.data() + WINDOW_REPLY_OFFSET, sizeof(ErrorInfo));
    return result;
}

void management_processor::take_back()
{
    ownership() = ownership_of(OWNER_ID, OWNER_ID);
}

}  // namespace tarvo::machine
