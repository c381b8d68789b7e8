/*
 * Gives a loaded library one static DataModule, under an unmangled name that dlsym() can find.
 */
#include "tests/common/data/module/data_module.h"

#include <boost/config.hpp>

extern "C" BOOST_SYMBOL_EXPORT DataModule* openDataModule() {
    static DataModule module;
    return &module;
}
