/*
 * Checks the editors placed in the rows of a tree: each reports its row number when the user
 * changes it, but not when code does. The report is delayed until the event loop runs, so the
 * tests process events before they look at the collected rows.
 */
#include "application/widgets/tree_widget_control.h"

#include <gmock/gmock.h>

#include <QCheckBox>
#include <QComboBox>
#include <QCoreApplication>
#include <QSpinBox>
#include <QTest>

using namespace Ostrel;
using testing::ElementsAre;

TEST(TreeWidgetControl, ReportsItsRowOnlyAfterUserChanges) {
    TreeWidgetCheck check(3, "Enabled", true);
    // "A" occurs twice, and the later entry, index 2, becomes the current one.
    TreeWidgetCombo combo(4, {"A", "B", "A"}, "A");
    TreeWidgetSpin spin(5, 20, 10, 100, 10);
    auto* checkBox = qobject_cast<QCheckBox*>(check.control());
    auto* comboBox = qobject_cast<QComboBox*>(combo.control());
    auto* spinBox = qobject_cast<QSpinBox*>(spin.control());
    ASSERT_TRUE(checkBox && comboBox && spinBox);
    std::vector<int> rows;
    for (TreeWidgetControl* control : std::initializer_list<TreeWidgetControl*>{&check, &combo, &spin})
        QObject::connect(control, &TreeWidgetControl::sigValueChanged, [&](int row) { rows.push_back(row); });

    EXPECT_EQ(comboBox->currentIndex(), 2);
    checkBox->setChecked(false);
    comboBox->setCurrentIndex(0);
    // Delivers pending reports, so that an unwanted one would be noticed here.
    QCoreApplication::processEvents();
    EXPECT_THAT(rows, ElementsAre());

    // Clicks near the left edge, where the box is drawn.
    QTest::mouseClick(checkBox, Qt::LeftButton, {}, {5, checkBox->height() / 2});
    QTest::keyClick(comboBox, Qt::Key_Down);
    spinBox->stepUp();
    EXPECT_THAT(rows, ElementsAre()) << "from within the control's own signal";
    QCoreApplication::processEvents();
    EXPECT_THAT(rows, ElementsAre(3, 4, 5));
    EXPECT_TRUE(checkBox->isChecked());
    EXPECT_EQ(comboBox->currentText(), "B");
    EXPECT_EQ(spinBox->value(), 30);
}

TEST(TreeWidgetControl, AcceptsUnknownAndOutOfRangeValues) {
    const TreeWidgetCombo combo(0, {"A", "B"}, "C");
    EXPECT_EQ(qobject_cast<QComboBox*>(combo.control())->currentIndex(), -1);
    // A range from 0 to 0 counts as no range, so 500 is limited by the default maximum of
    // QSpinBox, 99, and not to 0.
    const TreeWidgetSpin spin(0, 500, 0, 0, 1);
    EXPECT_EQ(qobject_cast<QSpinBox*>(spin.control())->value(), 99);
}
