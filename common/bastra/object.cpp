/*
 * Allocates with malloc and releases with free, and reports a failed allocation as std::bad_alloc.
 */
#include "common/bastra/object.h"

#include <cstdlib>
#include <new>

namespace Bastra {

void* Object::operator new(std::size_t size) {
    // malloc(0) may return null, which would look like a failure.
    if (void* memory = std::malloc(size ? size : 1))
        return memory;
    throw std::bad_alloc();
}

void Object::operator delete(void* object) noexcept {
    std::free(object);
}

} // namespace Bastra
