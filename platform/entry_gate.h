// Counts the callers that are inside a driver, so that the driver can be taken away under none of them.
#pragma once
#include <atomic>

#include "platform/wait.h"

namespace tarvo {

class entry_gate {
public:
    // Lets the caller in for its scope, unless the gate is closed.
    class pass {
    public:
        explicit pass(entry_gate &gate) : gate_(gate)
        {
            gate_.inside_++;
            admitted_ = !gate_.closed_;
        }
        ~pass() { gate_.inside_--; }
        pass(const pass &) = delete;

        explicit operator bool() const { return admitted_; }

    private:
        entry_gate &gate_;
        bool admitted_;
    };

    void close() { closed_ = true; }
    bool closed() const { return closed_; }

    // The waiter polls, so that leaving costs the callers nothing and they never touch the gate after they have left.
    void wait_until_empty() const
    {
        while (inside_ != 0)
            msleep(1);
    }

private:
    std::atomic<bool> closed_{false};
    std::atomic<unsigned> inside_{0};
};

}  // namespace tarvo
