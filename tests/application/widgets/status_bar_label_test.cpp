#include "application/widgets/status_bar_label.h"

#include <gtest/gtest.h>

using Ostrel::StatusBarLabel;

TEST(StatusBarLabelTest, LeavesRatesOutBeforeItCutsTheName) {
    StatusBarLabel label("Camera Status", 100, true);
    const QString name = "Overview of hall", whole = name + "  (Detected: 30.3 fps)";
    const int nameWidth = label.fontMetrics().horizontalAdvance(name) + 2 * label.indent();
    label.setValue(whole);
    label.show();
    label.resize(label.fontMetrics().horizontalAdvance(whole) + 2 * label.indent(), 20);
    EXPECT_EQ(label.text(), whole);
    label.resize(nameWidth, 20);
    EXPECT_EQ(label.text(), name);
    EXPECT_EQ(label.toolTip(), "Camera Status: " + whole);
    label.resize(nameWidth - 20, 20);
    EXPECT_TRUE(label.text().startsWith("Overview") && label.text() != name) << label.text().toStdString();
}
