/*
 * Checks that a PanelScroll takes its height from its content, also after the content has grown,
 * and scrolls sideways instead of demanding the full width.
 */
#include "application/cameras/panel_scroll.h"

#include "tests/wait_for.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QScrollBar>
#include <QVBoxLayout>

TEST(PanelScroll, MatchesTheContentHeightAndScrollsHorizontally) {
    auto* content = new QWidget;
    auto* control = new QWidget;
    control->setMinimumSize(200, 100);
    (new QVBoxLayout(content))->addWidget(control);
    content->layout()->setContentsMargins(0, 0, 0, 0);
    Ostrel::PanelScroll scroll(content);
    scroll.resize(300, 50);
    scroll.show();
    QCoreApplication::processEvents();
    EXPECT_EQ(scroll.height(), 100);

    control->setMinimumSize(600, 150);
    EXPECT_TRUE(waitFor([&] { return scroll.viewport()->height() == 150; }));
    // The content is 600 wide and the view 300, which leaves 300 to scroll.
    EXPECT_EQ(scroll.horizontalScrollBar()->maximum(), 300);
    EXPECT_LT(scroll.minimumSizeHint().width(), 200);
}
