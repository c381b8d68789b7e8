/*
 * Checks how export filter modules in a folder become format labels and how a label leads back to
 * its file, using empty files as modules. It also covers the native format name and the manager
 * that an application shares.
 */
#include "application/engine/hosting/export_filter_manager.h"
#include "tests/print_qt.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

using Ostrel::ExportFilterManager;

TEST(ExportFilterManager, ListsOneFormatForEachModule) {
    const QTemporaryDir folder;
    ExportFilterManager manager(folder.path());
    EXPECT_EQ(manager.labels(), QStringList());

    for (const char* name : {"A_B.so", "A B.so", "Format.old.so", "bitmap.so", "readme.txt"})
        ASSERT_TRUE(QFile(folder.filePath(name)).open(QIODevice::WriteOnly));
    // Files added after construction appear only after a rescan. "A_B.so" and "A B.so" share one
    // label, which leads to the latter.
    manager.rescan();
    EXPECT_EQ(manager.labels(), QStringList({"A B", "Format", "bitmap"}));
    EXPECT_EQ(manager.modulePath("A B"), folder.filePath("A B.so"));
    EXPECT_EQ(manager.modulePath("readme"), "");
}

TEST(ExportFilterManager, RecognizesTheNativeFormat) {
    EXPECT_TRUE(ExportFilterManager::isNativeFormat("Ostrel Video Library"));
    EXPECT_FALSE(ExportFilterManager::isNativeFormat("OSTREL VIDEO LIBRARY"));
}

TEST(ExportFilterManager, IsSharedWithinTheApplication) {
    Ostrel::Application application;
    const auto manager = application.exportFilterManager();
    EXPECT_NE(manager->modulePath("fake export filter"), "");
    EXPECT_EQ(application.exportFilterManager(), manager);
}
