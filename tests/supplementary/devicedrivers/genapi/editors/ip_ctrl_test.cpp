/*
 * Checks an editor for IPv4 addresses that consists of four line edits, by sending keys to
 * whichever field has the focus. The focus moves between the fields as a result of the keys, so
 * the tests look it up anew for each key. Edits by the user are collected in `edits`; changes made
 * by `setText` don't appear there.
 */
#include "supplementary/devicedrivers/genapi/editors/ip_ctrl.h"
#include "tests/print_qt.h"

#include <QClipboard>
#include <QLineEdit>
#include <QtTest>

#include <gmock/gmock.h>

using namespace testing;

namespace {

class IpAddressEditorTest : public Test {
protected:
    IpAddressEditorTest() {
        editor.show();
        // Without an active window there is no focus widget, and `current` would return null.
        QApplication::setActiveWindow(&editor);
        QObject::connect(&editor, &IPCtrl::textEdited, [this](const QString& text) { edits += text; });
    }
    QLineEdit* field(int number) { return editor.findChildren<QLineEdit*>()[number]; }
    QLineEdit* current() { return qobject_cast<QLineEdit*>(QApplication::focusWidget()); }
    void press(Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        QTest::keyClick(current(), key, modifiers);
    }

    IPCtrl editor;
    QStringList edits;
};

TEST_F(IpAddressEditorTest, MovesToTheNextFieldWhenOneIsFull) {
    EXPECT_EQ(editor.text(), "...");
    const auto type = [this](const char* keys) {
        field(0)->setFocus();
        field(0)->selectAll();
        // Send each key to the field that has the focus after the previous key.
        for (; *keys; ++keys)
            QTest::keyClick(current(), *keys);
    };
    // 192 fills the first field and moves on. After 25 the 6 is refused, so the 0 makes 250 and
    // fills the second field. The dot that follows must not skip the third, still empty field.
    type("1922560.0.7");
    EXPECT_EQ(editor.text(), "192.250.0.7") << "256 isn't a part of an address";
    type("10.0.0.1");
    EXPECT_EQ(editor.text(), "10.0.0.1");
    type("192.168.100.20");
    EXPECT_EQ(editor.text(), "192.168.100.20");
}

TEST_F(IpAddressEditorTest, ContinuesInThePreviousFieldOnBackspace) {
    editor.setText("192.168.100.5");
    field(2)->setFocus();
    field(2)->setCursorPosition(0);
    // The first Backspace just moves to the end of 168, and the second deletes the 8. Hence there
    // is one edit.
    press(Qt::Key_Backspace);
    press(Qt::Key_Backspace);
    EXPECT_EQ(editor.text(), "192.16.100.5");
    EXPECT_EQ(edits, QStringList("192.16.100.5"));
    // Keys that change nothing aren't reported as edits, and don't move the focus.
    field(2)->setFocus();
    press(Qt::Key_End);
    press(Qt::Key_Shift);
    EXPECT_EQ(current(), field(2));
    EXPECT_EQ(edits.size(), 1);
}

TEST_F(IpAddressEditorTest, PastesOnlyValidAddresses) {
    field(0)->setFocus();
    QApplication::clipboard()->setText("10.20.30.40");
    press(Qt::Key_V, Qt::ControlModifier);
    EXPECT_EQ(editor.text(), "10.20.30.40");
    EXPECT_EQ(edits, QStringList("10.20.30.40"));
    // One part above 255 makes the whole paste ineffective.
    QApplication::clipboard()->setText("10.20.300.40");
    press(Qt::Key_V, Qt::ControlModifier);
    EXPECT_EQ(editor.text(), "10.20.30.40");
}

TEST_F(IpAddressEditorTest, ReportsWhetherAllFieldsAreFull) {
    QVector<bool> states;
    QObject::connect(&editor, &IPCtrl::sigTextFull, [&](bool isFull) { states += isFull; });
    editor.setText("192.168.100.20");
    field(3)->setFocus();
    press(Qt::Key_End);
    // Makes the last field 200, so that all four have three digits. Backspace returns it to 20.
    press(Qt::Key_0);
    press(Qt::Key_Backspace);
    EXPECT_EQ(states, (QVector<bool>{true, false}));
    // Two parts replace the first two fields and leave the others as they were.
    editor.setText("10.0");
    EXPECT_EQ(editor.text(), "10.0.100.20");
}

} // namespace
