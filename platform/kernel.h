// The kernel as the program around it sees it: start and stop, threads, the module, the log. Not for the module.
#pragma once
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "platform/module.h"
#include "platform/scheduler.h"

namespace tarvo {

enum class scheduler_mode { real, simulated };

// The scheduler runs for as long as this object lives, and its creator is the first context. One at a time.
class scheduler {
public:
    explicit scheduler(scheduler_mode mode, u64 seed = 0);
    ~scheduler();
    scheduler(const scheduler &) = delete;
};

// Within its scope the real clock jumps to the next deadline whenever every context sleeps, as the simulated one always
// does. The wall clock is not touched.
class idle_time_skipped {
public:
    idle_time_skipped();
    ~idle_time_skipped();
    idle_time_skipped(const idle_time_skipped &) = delete;
};

bool is_simulated();

// A number from the run's seed, below `bound`.
u64 random_below(u64 bound);

// A simulated run that gets this far is stuck: the scheduler says who waits for what, and ends the program.
void set_simulated_time_limit(u64 limit_ns);

// Every context with what it waits for, and where.
std::string describe_contexts();

// Whose a context is. Any of them says so beforehand where it may wait for the system (step_aside), or all others may
// stand still for some milliseconds.
enum class context_role { program, kernel, module, hardware };

// A context of the program, the kernel or the machine. Only contexts may call the kernel.
//
// kernel_crash() kills all but hardware: an exception of a private type is thrown out of their next wait or
// spin_lock. So they must not catch (...), and their destructors must not wait or take a spinlock, other than to join.
class thread {
public:
    using enum context_role;

    thread() = default;
    thread(std::string name, std::function<void()> body, context_role role = program);
    thread(thread &&other) noexcept;
    thread &operator=(thread &&other) noexcept;
    ~thread();  // joins

    void join();
    bool finished() const;
    task_struct *context() const { return context_; }

private:
    task_struct *context_ = nullptr;
};

// Boots the kernel on the machine that is plugged in.
void kernel_start();

// The module must be unloaded.
void kernel_stop();

// Stops the kernel where it stands, as a power cut or the reset button does, also after a lock-up: every software
// thread but the caller is killed, and the module is dropped with all that it holds. The machine's devices must
// have stopped reaching memory.
void kernel_crash();

// Tells every driver that the system is going down, as a reboot does. kernel_crash() follows.
void kernel_shutdown_devices();

using module_parameters = std::map<std::string, int>;

// These return what went wrong, or nothing. The second is for a module that is linked into the program.
[[nodiscard]] std::string load_module(const std::string &path, const module_parameters &parameters = {});
[[nodiscard]] std::string load_module(const module_descriptor &module, const module_parameters &parameters = {});

// Whatever the module leaves behind is a kernel fault.
[[nodiscard]] std::string unload_module();
bool module_loaded();

// Receives each line of the log, without its newline and under a leaf_lock. Without a sink lines go to standard error.
using log_sink = std::function<void(int level, std::string_view line)>;
void set_log_sink(log_sink sink);

// The faults since the last call.
std::vector<std::string> take_kernel_faults();

// Lets a test make the kernel refuse. The hook gets the name of each call that can fail ("request_irq") and runs in
// the caller's context; true makes that call fail. Set it while nothing else runs.
void set_failure_hook(std::function<bool(std::string_view call)> hook);
bool injected_failure(const char *call);

// Memory for the program's own buffers, which can be mapped for DMA. Page-aligned. It outlives a kernel_crash().
void *alloc_host_memory(size_t size);
void free_host_memory(void *block);

// A part of the kernel that keeps records of the module. Each defines one of these at namespace scope.
struct kernel_service {
    // After the module's exit: adds a phrase for each thing that it left behind ("the proc file tarvo0").
    using audit_routine = void (*)(std::vector<std::string> &leftovers);
    // After a crash, when all software threads are dead: forgets everything and resets its locks, calling nobody.
    using forget_routine = void (*)();

    kernel_service(audit_routine audit, forget_routine forget);
};

}  // namespace tarvo
