#include "tests/common/data/module/data_module.h"

#include <gtest/gtest.h>

#include <dlfcn.h>

#include <array>
#include <stdexcept>

namespace Common {
namespace {

DataModule* open(const char* name) {
    void* library = dlopen((MODULE_FOLDER + std::string(name)).c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library)
        throw std::runtime_error(dlerror());
    return reinterpret_cast<DataModule* (*)()>(dlsym(library, "openDataModule"))();
}

/// The program and two plug-ins.
std::array<DataModule*, 3> openModules() {
    static DataModule program;
    return {&program, open("data_module_1.so"), open("data_module_2.so")};
}

} // namespace

TEST(DataModules, DataTypesAreTheSameEverywhere) {
    const auto modules = openModules();
    for (DataModule* maker : modules)
        for (DataModule* writer : modules)
            for (DataModule* reader : modules) {
                const DataTypeHandle type = maker->makeDataType();
                EXPECT_TRUE(reader->load(writer->store(type))->equals(type));
            }
}

} // namespace Common
