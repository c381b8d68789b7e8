/*
 * Checks that a node map loads the same description plain and zipped, even with 100 zero bytes
 * after it.
 */
#include "every_kind.h"
#include "zip.h"

using namespace GenApi;

TEST(NodeMap, LoadsPlainAndZippedFilesWithPadding) {
    for (const QByteArray& file : {everyKind(), zipped(everyKind(), "Camera.XML")}) {
        const NodeMap map(file + QByteArray(100, 0));
        EXPECT_TRUE(CIntegerPtr(map.GetNode("Width")));
        EXPECT_FALSE(map.GetNode("Mono8")) << "an entry belongs to its enumeration";
    }
}
