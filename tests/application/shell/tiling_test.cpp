/*
 * Checks the rectangles for windows on one screen and the distribution of windows over several.
 */
#include "application/shell/tiling.h"

#include <gmock/gmock.h>

using namespace Ostrel;
using testing::ElementsAre;

TEST(Tiling, FillsColumnsFromTheTop) {
    const QRect screen(0, 0, 3840, 2160);
    // Five windows need two columns of three rows, each tile being 3840 / 2 = 1920 wide and 2160 /
    // 3 = 720 high. The sixth place stays empty.
    EXPECT_THAT(tiles(5, screen, TileArrangement::Grid),
                ElementsAre(QRect(0, 0, 1920, 720), QRect(0, 720, 1920, 720), QRect(0, 1440, 1920, 720),
                            QRect(1920, 0, 1920, 720), QRect(1920, 720, 1920, 720)));
    EXPECT_THAT(tiles(2, screen, TileArrangement::Vertical),
                ElementsAre(QRect(0, 0, 1920, 2160), QRect(1920, 0, 1920, 2160)));
    const QRect belowTaskBar(100, 40, 1000, 800);
    EXPECT_THAT(tiles(2, belowTaskBar, TileArrangement::Horizontal),
                ElementsAre(QRect(100, 40, 1000, 400), QRect(100, 440, 1000, 400)));
    EXPECT_TRUE(tiles(0, screen, TileArrangement::Grid).empty());
}

TEST(Tiling, DistributesWindowsBackAndForthAcrossScreens) {
    EXPECT_THAT(dealOverScreens(5, 2), ElementsAre(0, 1, 1, 0, 0));
    // The direction turns at each end, so screens 2 and 0 get two windows in a row.
    EXPECT_THAT(dealOverScreens(7, 3), ElementsAre(0, 1, 2, 2, 1, 0, 0));
    EXPECT_THAT(dealOverScreens(3, 1), ElementsAre(0, 0, 0));
}
