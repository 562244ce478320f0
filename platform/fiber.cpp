#include "platform/fiber.h"

#include <pthread.h>
#include <sys/mman.h>
#include <vector>

#include "platform/memory.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/common_interface_defs.h>
#elif defined(__SANITIZE_THREAD__)
#include <sanitizer/tsan_interface.h>
#endif

#if !defined(__x86_64__)
#error "The fibers switch stacks for x86-64 only."
#endif

extern "C" void tarvo_switch_stacks(void **save, void *load);
extern "C" void tarvo_fiber_start();

// A switch saves the registers that a call must preserve. A new fiber "returns" into tarvo_fiber_start, which calls
// the routine in rbx with the argument in r12, and at which backtraces and exceptions find the end of the stack.
asm(R"(
    .text
    .type tarvo_switch_stacks, @function
tarvo_switch_stacks:
    push %rbp; push %rbx; push %r12; push %r13; push %r14; push %r15
    mov %rsp, (%rdi)
    mov %rsi, %rsp
    pop %r15; pop %r14; pop %r13; pop %r12; pop %rbx; pop %rbp
    ret
    .type tarvo_fiber_start, @function
tarvo_fiber_start:
    .cfi_startproc
    .cfi_undefined rip
    nop
    mov %r12, %rdi
    call *%rbx
    ud2
    .cfi_endproc
)");

namespace tarvo {
namespace {

constexpr size_t STACK_BYTES = 1 * MiB;

// What tarvo_switch_stacks pops.
struct first_frame {
    void *r15, *r14, *r13;
    void (*r12)();
    void (*rbx)(void (*)());
    void *rbp;
    void (*return_address)();
};

// A stack can't be unmapped by the fiber that ends on it, and the next fiber is glad of it.
std::vector<const void *> spare_stacks;

#if defined(__SANITIZE_ADDRESS__)
void announce_switch(fiber_stack *from, fiber_stack &to)
{
    __sanitizer_start_switch_fiber(from ? &from->sanitizer_state : nullptr, to.bottom, to.size);
}
void finish_switch(fiber_stack *now)
{
    __sanitizer_finish_switch_fiber(now ? now->sanitizer_state : nullptr, nullptr, nullptr);
}
#elif defined(__SANITIZE_THREAD__)
__attribute__((tls_model("initial-exec"))) thread_local void *ended_fiber;
__attribute__((always_inline)) inline void announce_switch(fiber_stack *from, fiber_stack &to)
{
    if (!from)
        ended_fiber = __tsan_get_current_fiber();
    __tsan_switch_to_fiber(to.sanitizer_state ?: to.sanitizer_state = __tsan_create_fiber(0), 0);
}
__attribute__((noinline)) void finish_switch(fiber_stack *)  // perhaps on another thread
{
    if (ended_fiber)
        __tsan_destroy_fiber(ended_fiber);
    ended_fiber = nullptr;
}
#else
void announce_switch(fiber_stack *, fiber_stack &) {}
void finish_switch(fiber_stack *) {}
#endif

void enter(void (*entry)())
{
    finish_switch(nullptr);
    entry();
}

const void *take_stack()
{
    if (!spare_stacks.empty()) {
        const void *stack = spare_stacks.back();
        spare_stacks.pop_back();
        unpoison_memory(stack, STACK_BYTES);
        return stack;
    }
    void *guard = mmap(nullptr, PAGE_SIZE + STACK_BYTES, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (guard == MAP_FAILED)
        return nullptr;
    mprotect(guard, PAGE_SIZE, PROT_NONE);
    return static_cast<u8 *>(guard) + PAGE_SIZE;
}

}  // namespace

void fiber_adopt_current(fiber_stack &fiber)
{
    pthread_attr_t attributes;
    void *bottom;
    pthread_getattr_np(pthread_self(), &attributes);
    pthread_attr_getstack(&attributes, &bottom, &fiber.size);
    pthread_attr_destroy(&attributes);
    fiber.bottom = bottom;
#if defined(__SANITIZE_THREAD__)
    fiber.sanitizer_state = __tsan_get_current_fiber();
#endif
}

bool fiber_create(fiber_stack &fiber, void (*entry)())
{
    fiber.bottom = take_stack();
    if (!fiber.bottom)
        return false;
    fiber.size = STACK_BYTES;

    auto *frame = reinterpret_cast<first_frame *>(reinterpret_cast<uintptr_t>(fiber.bottom) + STACK_BYTES) - 1;
    *frame = {.r12 = entry, .rbx = enter, .return_address = tarvo_fiber_start};
    fiber.stack_pointer = frame;
    return true;
}

void fiber_switch(fiber_stack &from, fiber_stack &to)
{
    announce_switch(&from, to);
    tarvo_switch_stacks(&from.stack_pointer, to.stack_pointer);
    finish_switch(&from);
}

void fiber_exit(fiber_stack &from, fiber_stack &to)
{
    spare_stacks.push_back(from.bottom);
    announce_switch(nullptr, to);
    tarvo_switch_stacks(&from.stack_pointer, to.stack_pointer);
    __builtin_unreachable();
}

}  // namespace tarvo
