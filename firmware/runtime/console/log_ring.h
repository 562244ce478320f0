// The memory of one of the console's logs. Any context appends; only the console starts, stops, reads and frees.
#pragma once
#include <span>
#include <utility>

#include "firmware/runtime/resource/memory.h"

namespace tarvo {

// `running` lets those who append pass by without the lock. It counts only under the lock, though: so when `stop` has
// returned nobody is writing, and the entries can be read or freed.
template <typename Entry>
class log_ring {
public:
    constexpr explicit log_ring(shared<u8> &running) : running_(running) {}

    // There must be no entries from before. False when the heap has no room.
    [[nodiscard]] bool start(u32 entries, bool wrap)
    {
        auto *memory = static_cast<Entry *>(__mem_alloc(MEM_LPRAM, MEM_NO_WAIT, u64{entries} * sizeof(Entry)));
        if (!memory)
            return false;

        spin_guard guard(lock_);
        entries_ = {memory, entries};
        appended_ = 0;
        wraps_ = wrap;
        running_ = 1;
        return true;
    }

    // Tells whether it was running.
    bool stop()
    {
        spin_guard guard(lock_);
        return running_.exchange(0);
    }

    // The heap has a log of its own, so the lock is given up first.
    void free()
    {
        stop();
        __mem_free(MEM_LPRAM, std::exchange(entries_, {}).data());
    }

    // Tells whether the log has taken it. A `last` entry stops the log.
    bool append(const Entry &entry, bool last = false)
    {
        spin_guard guard(lock_);
        if (!running_)
            return false;
        if (wraps_ || appended_ < entries_.size())
            entries_[appended_++ % entries_.size()] = entry;
        running_ = !last;
        return true;
    }

    bool exists() const { return !entries_.empty(); }
    bool wraps() const { return wraps_; }

    // From the oldest on, while `visit` says true. A log that wraps must have been stopped.
    template <typename Visit>
    void for_each(Visit visit)
    {
        const u64 end = appended();
        for (u64 number = end > entries_.size() ? end - entries_.size() : 0; number < end; number++)
            if (!visit(entries_[number % entries_.size()]))
                return;
    }

private:
    u64 appended()
    {
        spin_guard guard(lock_);
        return appended_;
    }

    shared<u8> &running_;
    OS_SpinLock lock_ = {{.rank = RANK_CONSOLE}};  // nothing is printed under it
    std::span<Entry> entries_;
    u64 appended_ = 0;
    bool wraps_ = false;
};

}  // namespace tarvo
