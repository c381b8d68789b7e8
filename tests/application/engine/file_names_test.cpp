/*
 * Checks how camera names become valid file names that differ from each other.
 */
#include "application/engine/file_names.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

using namespace Ostrel;

TEST(FileNames, AreValidAndUniqueForEachCamera) {
    // Upper and lower case count as equal, so "A_B" clashes with "a_b" and "a_b_2" and gets the
    // next number.
    EXPECT_EQ(uniqueFileNames({"Cam 1", "a/b", "a\\b", "..", "", "A_B", "_"}),
              QStringList({"Cam 1", "a_b", "a_b_2", "_", "__2", "A_B_3", "__3"}));
    // File systems allow names of up to 255 bytes.
    const QString many(200, 'a'), umlauts(200, QChar(0xE4));
    // 120 letters and 60 umlauts both take 120 bytes in UTF-8.
    EXPECT_EQ(uniqueFileNames({many + '1', many + '2', umlauts}),
              QStringList({many.left(120), many.left(120) + "_2", umlauts.left(60)}));
}
