#pragma once

#include <cstddef>

namespace Bastra {

/// Base class of objects that one module creates and another deletes. They are allocated with the C library,
/// because the program and all modules share its heap.
class Object {
public:
    Object() = default;
    Object(const Object&) = default;
    Object& operator=(const Object&) = default;
    virtual ~Object() = default;

    static void* operator new(std::size_t size);
    static void* operator new(std::size_t, void* address) noexcept { return address; }
    static void operator delete(void* object) noexcept;
    static void operator delete(void*, void*) noexcept {}
};

} // namespace Bastra
