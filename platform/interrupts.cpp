// Interrupt lines. Each one that a function raises is served by a context of its own.
#include <cerrno>
#include <map>
#include <mutex>

#include "platform/internal.h"
#include "platform/log.h"

namespace tarvo {
namespace {

// An interrupt that nobody claims is offered again after this time, and not in a storm.
constexpr u64 UNCLAIMED_BACKOFF_NS = 10 * NS_PER_MS;
constexpr u64 SYNC_POLL_US = 50;

struct irq_line {
    pci_function *function = nullptr;
    bool raised_here = false;

    irq_handler_t handler = nullptr;
    void *cookie = nullptr;
    std::string name;
    thread server;
    std::atomic<bool> stopping{false};
    std::atomic<u64> edges{0};  // odd while the handler runs
};

// Lines come and go in probes and removals, which run one at a time.
std::map<unsigned, irq_line> lines;

int run_handler(unsigned irq, irq_line &line)
{
    interrupt_scope scope;
    line.edges++;
    const int result = line.handler(irq, line.cookie);
    line.edges++;
    return result;
}

void serve(unsigned irq, irq_line &line)
{
    line.function->interrupt_context = current_context();
    while (!line.stopping) {
        if (!line.function->interrupt_asserted())
            park(NO_DEADLINE, "its interrupt");
        else if (run_handler(irq, line) == IRQ_NONE)
            park(clock_ns() + UNCLAIMED_BACKOFF_NS, "its interrupt");
        preemption_point();
    }
    line.function->interrupt_context = nullptr;
}

void audit_interrupts(std::vector<std::string> &leftovers)
{
    for (const auto &[irq, line] : lines) {
        if (line.handler)
            leftovers.push_back("interrupt " + std::to_string(irq) + " of " + line.name);
    }
}

void forget_interrupts()
{
    for (const auto &[irq, line] : lines)
        line.function->interrupt_context = nullptr;
    lines.clear();
}

const kernel_service interrupt_service(audit_interrupts, forget_interrupts);

}  // namespace

void pci_function::set_interrupt(bool asserted)
{
    if (asserted_.load(std::memory_order_relaxed) == asserted)
        return;
    asserted_ = asserted;
    if (task_struct *server = asserted ? interrupt_context.load() : nullptr)
        unpark(server);
}

void route_irq(unsigned irq, pci_function &function, bool raised_here)
{
    lines[irq].function = &function;
    lines[irq].raised_here = raised_here;
}

void unroute_irq(unsigned irq)
{
    const auto it = lines.find(irq);
    if (it != lines.end() && it->second.handler) {
        kernel_fault("interrupt %u is taken away while it has a handler", irq);
        free_irq(irq, it->second.cookie);
    }
    lines.erase(irq);
}

int request_irq(unsigned irq, irq_handler_t handler, u32, const char *name, void *cookie)
{
    might_sleep("an interrupt line");
    const auto it = lines.find(irq);
    if (it == lines.end())
        return -EINVAL;
    irq_line &line = it->second;
    if (line.handler || injected_failure("request_irq"))
        return -EBUSY;

    line.handler = handler;
    line.cookie = cookie;
    line.name = name;
    line.stopping = false;
    if (line.raised_here)
        line.server = thread(
            "irq " + line.name, [irq, &line] { serve(irq, line); }, thread::kernel);
    return 0;
}

void free_irq(unsigned irq, void *cookie)
{
    might_sleep("an interrupt handler");
    const auto it = lines.find(irq);
    if (it == lines.end() || !it->second.handler || it->second.cookie != cookie)
        return kernel_fault("interrupt %u is freed, but is not requested with that cookie", irq);

    irq_line &line = it->second;
    line.stopping = true;
    if (line.server.context())
        unpark(line.server.context());
    line.server.join();
    line.handler = nullptr;
}

void synchronize_irq(unsigned irq)
{
    might_sleep("an interrupt handler");
    const auto it = lines.find(irq);
    if (it == lines.end())
        return;
    const u64 edges = it->second.edges;
    while (edges % 2 && it->second.edges == edges)
        udelay(SYNC_POLL_US);
}

}  // namespace tarvo
