#include "platform/memory.h"

#include <cerrno>
#include <cstring>
#include <deque>
#include <fcntl.h>
#include <map>
#include <mutex>
#include <sanitizer/asan_interface.h>
#include <sys/mman.h>
#include <sys/uio.h>
#include <unistd.h>

#include "platform/internal.h"
#include "platform/log.h"

#ifdef __SANITIZE_THREAD__
extern "C" void AnnotateIgnoreWritesBegin(const char *file, int line);
extern "C" void AnnotateIgnoreWritesEnd(const char *file, int line);
extern "C" void AnnotateBenignRaceSized(const char *file, int line, const void *start, size_t bytes, const char *why);
#else
static void AnnotateBenignRaceSized(const char *, int, const void *, size_t, const char *) {}
static void AnnotateIgnoreWritesBegin(const char *, int) {}
static void AnnotateIgnoreWritesEnd(const char *, int) {}
#endif

namespace tarvo {
namespace {

constexpr size_t BLOCK_ALIGNMENT = 64;
constexpr size_t RED_ZONE_BYTES = 64;
constexpr size_t RAM_BYTES = PCI_WINDOWS_START - MACHINE_MEMORY_START;

// Small blocks come filled with this, so that nobody comes to rely on zeros that he was not promised.
constexpr u8 UNCLEARED = 0x6B;
constexpr size_t LARGEST_FILLED_BLOCK = 64 * KiB;

// A freed block stays poisoned for a while before it is handed out again.
#if defined(__SANITIZE_ADDRESS__)
constexpr size_t QUARANTINE_BYTES = 8 * MiB;
#else
constexpr size_t QUARANTINE_BYTES = 0;
#endif

enum class owner { module_heap, module_pages, host };

struct extent {
    u64 start;
    size_t bytes;
};

struct block {
    extent taken;  // with the red zones
    size_t size;
    owner kind;
};

int memory_file = -1;
bool booted_by_efi;
u64 smbios_address;

leaf_lock memory_lock;
std::map<u64, size_t> free_extents{{MACHINE_MEMORY_START, RESERVED_MEMORY_START - MACHINE_MEMORY_START}};
std::map<u64, block> blocks;
std::deque<extent> quarantine;
size_t quarantined_bytes;
size_t module_heap_bytes;
size_t module_heap_limit = SIZE_MAX;
std::map<void *, size_t> views;

void *pointer_to(u64 address)
{
    return reinterpret_cast<void *>(address);
}

// Needs memory_lock held, as do the next three.
void add_free_extent(extent freed)
{
    auto next = free_extents.lower_bound(freed.start);
    if (next != free_extents.end() && freed.start + freed.bytes == next->first) {
        freed.bytes += next->second;
        next = free_extents.erase(next);
    }
    if (next != free_extents.begin() && std::prev(next)->first + std::prev(next)->second == freed.start)
        std::prev(next)->second += freed.bytes;
    else
        free_extents.emplace(freed.start, freed.bytes);
}

void shrink_quarantine_to(size_t bytes)
{
    for (; quarantined_bytes > bytes; quarantine.pop_front()) {
        quarantined_bytes -= quarantine.front().bytes;
        add_free_extent(quarantine.front());
    }
}

void retire(std::map<u64, block>::iterator it)
{
    const block freed = it->second;
    blocks.erase(it);
    if (freed.kind == owner::module_heap)
        module_heap_bytes -= freed.size;

    poison_memory(pointer_to(freed.taken.start), freed.taken.bytes);
    quarantine.push_back(freed.taken);
    quarantined_bytes += freed.taken.bytes;
    shrink_quarantine_to(QUARANTINE_BYTES);
}

// The first fit; 0 when there is none.
u64 carve(size_t size, size_t alignment, owner kind)
{
    for (auto [start, bytes] : free_extents) {
        const u64 address = round_up(start + RED_ZONE_BYTES, alignment);
        const size_t needed = round_up(address + size, BLOCK_ALIGNMENT) + RED_ZONE_BYTES - start;
        if (needed > bytes)
            continue;

        free_extents.erase(start);
        if (needed < bytes)
            free_extents.emplace(start + needed, bytes - needed);
        blocks.emplace(address, block{{start, needed}, size, kind});
        poison_memory(pointer_to(start), address - start);
        poison_memory(pointer_to(address + size), start + needed - address - size);
        unpoison_memory(pointer_to(address), size);
        return address;
    }
    return 0;
}

void *allocate(size_t size, size_t alignment, owner kind)
{
    preemption_point();
    std::lock_guard guard(memory_lock);
    if (size > RAM_BYTES || (kind == owner::module_heap && module_heap_bytes + size > module_heap_limit))
        return nullptr;

    void *memory = pointer_to(carve(size, alignment, kind));
    if (memory && kind == owner::module_heap)
        module_heap_bytes += size;
    if (memory && kind != owner::host && size <= LARGEST_FILLED_BLOCK)
        memset(memory, UNCLEARED, size);
    return memory;
}

void release(void *memory, owner kind)
{
    if (!memory)
        return;
    std::unique_lock guard(memory_lock);
    const auto it = blocks.find(reinterpret_cast<u64>(memory));
    if (it != blocks.end() && it->second.kind == kind)
        return retire(it);
    guard.unlock();
    kernel_fault("%p is freed, but is no block of this allocator", memory);
}

void map_machine_memory()
{
    memory_file = memfd_create("machine memory", MFD_CLOEXEC);
    void *ram = pointer_to(MACHINE_MEMORY_START);
    void *windows = pointer_to(PCI_WINDOWS_START);
    const bool mapped =
        memory_file >= 0 && ftruncate(memory_file, RAM_BYTES) == 0 &&
        mmap(ram, RAM_BYTES, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_FIXED_NOREPLACE, memory_file, 0) == ram &&
        mmap(windows, MACHINE_MEMORY_END - PCI_WINDOWS_START, PROT_NONE,
             MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED_NOREPLACE, -1, 0) == windows;
    if (!mapped)
        panic("can't map machine memory: %s", strerror(errno));
}

// Without a file it is fresh memory, in large pages where the system has them: to fill small ones costs far more.
void map_over(u64 address, size_t bytes, int file, u64 offset)
{
    const int kind = file < 0 ? MAP_PRIVATE | MAP_ANONYMOUS : MAP_SHARED;
    if (!in_reserved_memory(address, bytes) ||
        mmap(pointer_to(address), bytes, PROT_READ | PROT_WRITE, kind | MAP_FIXED, file, offset) == MAP_FAILED)
        panic("can't map memory at %#lx: %s", address, strerror(errno));
    if (file < 0)
        madvise(pointer_to(address), bytes, MADV_HUGEPAGE);
}

// Used pages are overwritten, not given back: to get them anew costs more than all else that a start does.
void clear(extent range)
{
    static const std::vector<u8> zeros(MiB);
    const off_t end = range.start + range.bytes - MACHINE_MEMORY_START;
    for (off_t at = range.start - MACHINE_MEMORY_START; (at = lseek(memory_file, at, SEEK_DATA)) >= 0 && at < end;) {
        const off_t unused = std::min(lseek(memory_file, at, SEEK_HOLE), end);
        while (at < unused) {
            const ssize_t written = pwrite(memory_file, zeros.data(), std::min<size_t>(unused - at, zeros.size()), at);
            if (written <= 0)
                panic("can't clear machine memory: %s", strerror(errno));
            at += written;
        }
    }
}

bool within(u64 address, size_t bytes, u64 start, u64 end)
{
    return address >= start && address < end && bytes <= end - address;
}

void audit_memory(std::vector<std::string> &leftovers)
{
    std::lock_guard guard(memory_lock);
    for (const auto &[address, held] : blocks) {
        if (held.kind != owner::host)
            leftovers.push_back("an allocation of " + std::to_string(held.size) + " bytes");
    }
    if (!views.empty())
        leftovers.push_back("a view of scattered pages");
}

void forget_memory()
{
    std::lock_guard guard(memory_lock);
    for (auto it = blocks.begin(); it != blocks.end();) {
        const auto candidate = it++;
        if (candidate->second.kind != owner::host)
            retire(candidate);
    }
    for (const auto &[view, bytes] : views)
        munmap(view, bytes);
    views.clear();
}

const kernel_service memory_service(audit_memory, forget_memory);

}  // namespace

void machine_memory_power_on()
{
    if (memory_file < 0)
        map_machine_memory();

    std::lock_guard guard(memory_lock);
    shrink_quarantine_to(0);
    for (const auto &[start, bytes] : free_extents)
        clear({start, bytes});
    clear({RESERVED_MEMORY_START, PCI_WINDOWS_START - RESERVED_MEMORY_START});
}

void map_device_memory(u64 address, size_t bytes, int file)
{
    if (memory_file < 0)
        map_machine_memory();
    map_over(address, bytes, file, 0);
}

void unmap_device_memory(u64 address, size_t bytes)
{
    map_over(address, bytes, memory_file, address - MACHINE_MEMORY_START);
}

bool in_kernel_memory(u64 address, size_t bytes)
{
    return within(address, bytes, MACHINE_MEMORY_START, RESERVED_MEMORY_START);
}

bool in_reserved_memory(u64 address, size_t bytes)
{
    return within(address, bytes, RESERVED_MEMORY_START, PCI_WINDOWS_START);
}

void set_module_heap_limit(size_t bytes)
{
    std::lock_guard guard(memory_lock);
    module_heap_limit = bytes;
}

void *vmklnx_kmalloc(size_t size)
{
    return injected_failure("vmklnx_kmalloc") ? nullptr : allocate(size, BLOCK_ALIGNMENT, owner::module_heap);
}

void *vmklnx_kzalloc(size_t size)
{
    void *memory = vmklnx_kmalloc(size);
    return memory ? memset(memory, 0, size) : nullptr;
}

void vmklnx_kfree(void *memory)
{
    release(memory, owner::module_heap);
}

void *__vmalloc(size_t size)
{
    return injected_failure("__vmalloc") ? nullptr : allocate(size, PAGE_SIZE, owner::module_pages);
}

void vfree(void *memory)
{
    release(memory, owner::module_pages);
}

void *alloc_host_memory(size_t size)
{
    return allocate(size, PAGE_SIZE, owner::host);
}

void free_host_memory(void *memory)
{
    release(memory, owner::host);
}

void *vmap(const u64 *pages, size_t count)
{
    might_sleep("a mapping");
    if (count == 0 || injected_failure("vmap"))
        return nullptr;

    const size_t bytes = count * PAGE_SIZE;
    auto *view = static_cast<u8 *>(mmap(nullptr, bytes, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    if (view == MAP_FAILED)
        return nullptr;
    for (size_t i = 0; i < count; i++) {
        if (pages[i] % PAGE_SIZE != 0 || !vmk_MA2VA(pages[i]) ||
            mmap(view + i * PAGE_SIZE, PAGE_SIZE, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_FIXED, memory_file,
                 pages[i] - MACHINE_MEMORY_START) == MAP_FAILED) {
            munmap(view, bytes);
            return nullptr;
        }
    }

    std::lock_guard guard(memory_lock);
    views.emplace(view, bytes);
    return view;
}

void vunmap(void *view)
{
    might_sleep("a mapping");
    std::unique_lock guard(memory_lock);
    const auto entry = views.extract(view);
    guard.unlock();

    if (entry)
        munmap(view, entry.mapped());
    else
        kernel_fault("%p is unmapped, but is no view", view);
}

void *vmk_MA2VA(u64 physical)
{
    return within(physical, 1, MACHINE_MEMORY_START, PCI_WINDOWS_START) ? pointer_to(physical) : nullptr;
}

u64 vmk_VA2MA(const void *address)
{
    return reinterpret_cast<u64>(vmk_MA2VA(reinterpret_cast<u64>(address)));
}

void poison_memory(const void *start, size_t bytes)
{
    ASAN_POISON_MEMORY_REGION(start, bytes);
}

void unpoison_memory(const void *start, size_t bytes)
{
    ASAN_UNPOISON_MEMORY_REGION(start, bytes);
}

void declare_sink(const void *start, size_t bytes)
{
    AnnotateBenignRaceSized(__FILE__, __LINE__, start, bytes, "a sink");
}

tolerated_race::tolerated_race(bool possible) : possible_(possible)
{
    if (possible_)
        AnnotateIgnoreWritesBegin(__FILE__, __LINE__);
}

tolerated_race::~tolerated_race()
{
    if (possible_)
        AnnotateIgnoreWritesEnd(__FILE__, __LINE__);
}

void set_efi(bool enabled, u64 smbios)
{
    booted_by_efi = enabled;
    smbios_address = smbios;
}

// The system does the reading, so a bad address is an error and not a signal, and the sanitizers have no say.
bool probe_kernel_read(void *to, u64 from, size_t bytes)
{
    const iovec local = {to, bytes};
    const iovec remote = {reinterpret_cast<void *>(from), bytes};
    return process_vm_readv(getpid(), &local, 1, &remote, 1, 0) == static_cast<ssize_t>(bytes);
}

bool efi_enabled()
{
    return booted_by_efi;
}

u64 efi_smbios_address()
{
    return smbios_address;
}

}  // namespace tarvo
