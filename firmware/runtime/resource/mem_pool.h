// Pools of elements of one size, in the heap or in the cache module's memory. Nothing calls them.
#pragma once
#include "platform/types.h"

namespace tarvo {

struct mem_pool;

enum mem_pool_region : u32 { POOL_IN_HEAP = 1, POOL_IN_CACHE_MODULE = 2 };

// Null, after saying why, when it can't be made. The name must stay where it is.
mem_pool *mem_pool_create(const char *name, u32 region, u32 element_size, u32 count);
void mem_pool_destroy(mem_pool *pool);

// With `wait`, which is for tasks, it sleeps until there is an element; otherwise the result may be null.
void *mem_pool_alloc(mem_pool *pool, bool wait);

// Any context.
void mem_pool_free(mem_pool *pool, void *element);
bool mem_pool_find_in_use(mem_pool *pool, const void *element);
void mem_pool_print_stats(mem_pool *pool);

}  // namespace tarvo
