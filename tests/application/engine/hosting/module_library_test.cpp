/*
 * Checks how a stored module name is turned into a file in a folder, and how that file is then
 * loaded and its functions are resolved. The search tests work on small files in temporary
 * folders, since the search needs just their names. The loading tests use a real driver module, or
 * altered and shortened copies of it, and expect a failed load to leave an error text behind.
 */
#include "application/engine/hosting/module_library.h"

#include "tests/print_qt.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <QTemporaryDir>

#include <string>

// Returns the stamp of the interface that this program was built with. The same text is embedded
// in the modules, where a test searches for it.
extern "C" const char* qvInterfaceStamp();

using namespace Ostrel;

namespace {

// A failed assertion leaves just this function, and the calling test continues.
void writeFile(const QString& path, const QByteArray& content) {
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(content);
}

TEST(FindModule, PrefersExactMatchesThenIgnoresCase) {
    const QTemporaryDir folder;
    for (const char* name : {"unpack.so", "ccdata.so", "CCDATA.so", "two.parts.so", "readme.txt"})
        writeFile(folder.filePath(name), "x");

    // The extension is replaced, so "unpack.dll" finds "unpack.so". An exact match wins over one
    // that differs in case: "ccdata.dll" and "CCDATA.dll" find different files, while "CCData.dll"
    // matches neither exactly and gets "CCDATA.so". Names with a path separator find nothing.
    const std::pair<const char*, const char*> cases[] = {
        {"Unpack", "unpack.so"},
        {"unpack.dll", "unpack.so"},
        {"UNPACK.DLL", "unpack.so"},
        {"ccdata.dll", "ccdata.so"},
        {"CCDATA.dll", "CCDATA.so"},
        {"CCData.dll", "CCDATA.so"},
        {"unpack.so", "unpack.so"},
        {"two.parts.dll", "two.parts.so"},
        {"two", nullptr},
        {"readme.txt", nullptr},
        {"missing.dll", nullptr},
        {".dll", nullptr},
        {"", nullptr},
        {"../unpack.dll", nullptr},
        {"./unpack", nullptr},
        {"sub\\unpack", nullptr},
        {"..", nullptr},
    };
    for (const auto& [name, file] : cases)
        EXPECT_EQ(findModule(folder.path(), name), file ? folder.filePath(file) : QString()) << name;
    EXPECT_EQ(storedModuleName(folder.filePath("two.parts.so")), "two.parts.dll");
}

TEST(FindModule, FindsNoModulesOutsideTheFolder) {
    const QTemporaryDir folder;
    QDir(folder.path()).mkpath("inner");
    writeFile(folder.filePath("outside.so"), "x");
    // "../outside" would lead to an existing file, so the empty result shows that the name itself
    // is refused.
    EXPECT_EQ(findModule(folder.filePath("inner"), "../outside"), "");
    EXPECT_EQ(findModule("", "outside"), "");
}

TEST(ModuleLibrary, LoadsAModuleAndResolvesItsFunctions) {
    ModuleLibrary library;
    // Resolving before a module is loaded yields null instead of failing.
    EXPECT_FALSE(library.resolve<void (*)()>("qvGetFilterLabel"));
    ASSERT_TRUE(library.load(QCoreApplication::applicationDirPath() + "/DeviceDrivers/untyped_driver.so"))
        << library.errorString();
    EXPECT_TRUE(library.resolve<void (*)(char16_t*)>("qvGetFilterLabel"));
    EXPECT_FALSE(library.resolve<void (*)(char16_t*)>("qvGetFilterType"));
}

/// Uses a copy of a module with a different stamp.
TEST(ModuleLibrary, RejectsModulesBuiltForAnotherVersion) {
    QFile module(QCoreApplication::applicationDirPath() + "/DeviceDrivers/untyped_driver.so");
    ASSERT_TRUE(module.open(QIODevice::ReadOnly));
    QByteArray content = module.readAll();
    // The index is -1 if the stamp isn't found, and then the next assertion stops the test before
    // the content is changed at a wrong place.
    const int stamp = content.indexOf(qvInterfaceStamp());
    ASSERT_GT(stamp, 0);
    // Replaces one character by another, so the length and all offsets in the module stay valid
    // and just the stamp differs.
    content[stamp] = content[stamp] == '0' ? '1' : '0';
    const QTemporaryDir folder;
    const QString path = folder.filePath("untyped_driver.so");
    writeFile(path, content);
    ModuleLibrary library;
    EXPECT_FALSE(library.load(path));
    EXPECT_TRUE(library.errorString().contains("untyped_driver.so: the module was built for another version"))
        << library.errorString();
    // A refused module must not stay usable through the library object.
    EXPECT_FALSE(library.resolve<void (*)(char16_t*)>("qvGetFilterLabel"));
}

TEST(ModuleLibrary, RejectsInvalidAndTruncatedFiles) {
    QFile module(QCoreApplication::applicationDirPath() + "/DeviceDrivers/untyped_driver.so");
    ASSERT_TRUE(module.open(QIODevice::ReadOnly));
    const QByteArray whole = module.readAll();

    const QTemporaryDir folder;
    const QString path = folder.filePath("broken.so");
    ModuleLibrary library;
    // The cases are a text, an empty file, and a module cut after 40, 100 and 1000 bytes. The same
    // library object is used for all of them, so a failed load must not hinder the next one.
    for (const QByteArray& content :
         {QByteArray("I am a text\n"), QByteArray(), whole.left(40), whole.left(100), whole.left(1000)}) {
        writeFile(path, content);
        EXPECT_FALSE(library.load(path)) << content.size();
        EXPECT_TRUE(library.errorString().contains("broken.so")) << library.errorString();
    }
    EXPECT_FALSE(library.load(folder.filePath("missing.so")));
    EXPECT_FALSE(library.load(""));
    EXPECT_NE(library.errorString(), "");
}

} // namespace
