/*
 * Gives labels of the status bar a certain width and checks which part of their text they give up
 * first. All widths are measured with the label's own font, so the tests don't depend on the fonts
 * installed.
 */
#include "application/widgets/status_bar_label.h"

#include <gtest/gtest.h>

using Ostrel::StatusBarLabel;

TEST(StatusBarLabel, HidesRatesBeforeShorteningTheName) {
    StatusBarLabel label("Camera Status", 100, true);
    const QString name = "Overview of hall", withRate = name + "  (Detected: 30.3 fps)",
                  whole = name + "  (Detected: 30.3 fps - Display: 25.0 fps)";
    // The indent counts on both sides of the text.
    const int nameWidth = label.fontMetrics().horizontalAdvance(name) + 2 * label.indent();
    label.setValue(whole);
    label.show();
    label.resize(label.fontMetrics().horizontalAdvance(whole) + 2 * label.indent(), 20);
    EXPECT_EQ(label.text(), whole);
    label.resize(label.fontMetrics().horizontalAdvance(withRate) + 2 * label.indent(), 20);
    EXPECT_EQ(label.text(), withRate);
    label.resize(nameWidth, 20);
    EXPECT_EQ(label.text(), name);
    EXPECT_EQ(label.toolTip(), "Camera Status: " + whole);
    // Too narrow even for the name, which is then cut. How many letters remain depends on the
    // font, so only the beginning is checked.
    label.resize(nameWidth - 20, 20);
    EXPECT_TRUE(label.text().startsWith("Overview") && label.text() != name) << label.text().toStdString();
}

TEST(StatusBarLabel, ShrinksOnlyForMuchShorterValues) {
    StatusBarLabel label("Position", 10);
    label.setValue("1000/1000");
    const int whole = label.sizeHint().width();
    // One character shorter, which is too little to shrink the label. "-" is short enough.
    label.setValue("998/1000");
    EXPECT_EQ(label.sizeHint().width(), whole);
    label.setValue("-");
    EXPECT_LT(label.sizeHint().width(), whole / 2);
}

TEST(StatusBarLabel, ShortensPathsBeforeCuttingTheReason) {
    StatusBarLabel label("Latest problem", 100, true);
    const QString shortened = "Can't move \"Rec_01\" to \"Videos\": The drive is full.";
    const QString whole = "Can't move \"/home/user/Documents/Rec_01\" to \"/data/Videos\": "
                          "The drive is full.";
    label.setValue(whole, Qt::ElideMiddle);
    label.show();
    // Enough room for the text with shortened paths, but not for the full ones. The reason after
    // the colon must stay complete.
    label.resize(label.fontMetrics().horizontalAdvance(shortened) + 2 * label.indent() + 2, 20);
    EXPECT_EQ(label.text(), shortened);
    EXPECT_EQ(label.toolTip(), "Latest problem: " + whole);
}
