// The kernel's life, and the module's within it.
#include "platform/kernel.h"

#include <dlfcn.h>

#include "platform/internal.h"
#include "platform/kthread.h"
#include "platform/log.h"

namespace tarvo {
namespace {

// A thread that the module has told to leave may still be on its way out when the module's exit returns.
constexpr u64 THREAD_EXIT_GRACE_TICKS = HZ;

struct service_routines {
    kernel_service::audit_routine audit;
    kernel_service::forget_routine forget;
};

std::vector<service_routines> &services()
{
    static std::vector<service_routines> registered;
    return registered;
}

const module_descriptor *loaded_module;
void *module_object;
std::string module_path;
std::function<bool(std::string_view)> failure_hook;

void forget_everything()
{
    for (const service_routines &service : services())
        service.forget();
}

void drop_module()
{
    loaded_module = nullptr;
    if (!module_object)
        return;

    dlclose(module_object);
    module_object = nullptr;
    if (dlopen(module_path.c_str(), RTLD_NOW | RTLD_NOLOAD))
        panic("%s stays in memory after its unload", module_path.c_str());
}

// Drops the module after its exit or a failed init, and tells what it left behind.
std::string audit_and_drop_module()
{
    std::vector<std::string> leftovers;
    for (task_struct *context : living_contexts()) {
        if (context->role == context_role::module && !kthread_join(context, THREAD_EXIT_GRACE_TICKS))
            leftovers.push_back("the thread " + context->name);
    }
    for (const service_routines &service : services())
        service.audit(leftovers);
    if (leftovers.empty()) {
        drop_module();
        return "";
    }

    std::string report = "the module left behind ";
    for (const std::string &leftover : leftovers)
        report += leftover + (&leftover == &leftovers.back() ? "" : ", ");
    kernel_fault("%s", report.c_str());

    // What is left may still run or be called, and nothing short of a restart is sure to stop it.
    kernel_crash();
    kernel_start();
    return report;
}

std::string set_parameters(const module_descriptor &module, const module_parameters &parameters)
{
    for (const auto &[name, value] : parameters) {
        const module_parameter *parameter = module.parameters;
        while (parameter && parameter->name && name != parameter->name)
            parameter++;
        if (!parameter || !parameter->name)
            return "the module has no parameter " + name;
        *parameter->value = value;
    }

    if (!module.heap_initial_bytes || !module.heap_max_bytes) {
        set_module_heap_limit(SIZE_MAX);
        return "";
    }
    if (*module.heap_initial_bytes < 0 || *module.heap_initial_bytes > *module.heap_max_bytes)
        return "the module's heap can't start larger than it may grow";
    set_module_heap_limit(*module.heap_max_bytes);
    return "";
}

// The module waits for seconds while its devices come out of reset, and no person should have to wait with it.
int run_init(const module_descriptor &module)
{
    const idle_time_skipped scope;
    return module.init();
}

}  // namespace

kernel_service::kernel_service(audit_routine audit, forget_routine forget)
{
    services().push_back({audit, forget});
}

void kernel_start()
{
    enumerate_pci();
    start_timers();
}

void kernel_stop()
{
    if (loaded_module)
        panic("the kernel stops with the module loaded");
    stop_timers();
    forget_everything();
}

void kernel_crash()
{
    kill_software_contexts();
    forget_everything();
    drop_module();
}

std::string load_module(const std::string &path, const module_parameters &parameters)
{
    if (loaded_module)
        return "the module is loaded already";

    module_path = path;
    module_object = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!module_object)
        return dlerror();
    forget_symbols();

    const auto *module = static_cast<const module_descriptor *>(dlsym(module_object, "this_module"));
    if (module)
        return load_module(*module, parameters);
    drop_module();
    return path + " is no module";
}

std::string load_module(const module_descriptor &module, const module_parameters &parameters)
{
    if (loaded_module)
        return "the module is loaded already";
    if (std::string error = set_parameters(module, parameters); !error.empty()) {
        drop_module();
        return error;
    }

    loaded_module = &module;
    const int result = run_init(module);
    if (result == 0)
        return "";
    const std::string leftovers = audit_and_drop_module();
    return "the module's init failed with " + std::to_string(result) + (leftovers.empty() ? "" : "; " + leftovers);
}

std::string unload_module()
{
    if (!loaded_module)
        return "the module is not loaded";
    loaded_module->exit();
    return audit_and_drop_module();
}

bool module_loaded()
{
    return loaded_module != nullptr;
}

void set_failure_hook(std::function<bool(std::string_view)> hook)
{
    failure_hook = std::move(hook);
}

bool injected_failure(const char *call)
{
    return failure_hook && failure_hook(call);
}

}  // namespace tarvo
