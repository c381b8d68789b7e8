#pragma once

#include <cstddef>

namespace Bastra {

/// Base of the objects that one module makes and another deletes. All of them live
/// on the C library's heap, which the program and its modules share.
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
