/*
 * Lets the program and two shared libraries exchange data types and buffers, each through its own
 * DataModule. Types pass between them as text archives, and freed buffers through reuse of their
 * memory. The libraries are never closed here, so the object pointers stay valid.
 */
#include "tests/common/data/module/data_module.h"

#include <gtest/gtest.h>

#include <dlfcn.h>

#include <array>
#include <stdexcept>

namespace Common {
namespace {

DataModule* open(const char* name) {
    // RTLD_LOCAL keeps the symbols of one module from resolving those of the other.
    void* library = dlopen((MODULE_FOLDER + std::string(name)).c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library)
        throw std::runtime_error(dlerror());
    return reinterpret_cast<DataModule* (*)()>(dlsym(library, "openDataModule"))();
}

/// Returns the program's object and those of two modules.
std::array<DataModule*, 3> openModules() {
    static DataModule program;
    return {&program, open("data_module_1.so"), open("data_module_2.so")};
}

} // namespace

TEST(PluginModules, CanReadDataTypesOfOtherModules) {
    const auto modules = openModules();
    for (DataModule* maker : modules)
        for (DataModule* writer : modules)
            for (DataModule* reader : modules) {
                // Covers all 27 combinations, including a type that is made, stored and loaded by
                // three different modules.
                const DataTypeHandle type = maker->makeDataType();
                EXPECT_TRUE(reader->load(writer->store(type))->equals(type));
            }
}

#ifndef OSTREL_NO_RECYCLING
TEST(PluginModules, ReuseBuffersFreedByOtherModules) {
    // So large that the system would take the memory back, and later return zeros.
    const std::uint64_t size = 48 << 20;
    // Each buffer is freed at the end of its statement. The second loop must find 1, 2 and 3,
    // which works only if one block passes from module to module and keeps its bytes.
    std::uint8_t mark = 1;
    for (DataModule* module : openModules())
        module->makeBuffer(size)->getData()[size / 2] = mark;
    for (DataModule* module : openModules())
        EXPECT_EQ(module->makeBuffer(size - 1000)->getData()[size / 2]++, mark++);
    EXPECT_EQ(Buffer::create(size / 2)->getData()[size / 4], 0);
}
#endif

} // namespace Common
