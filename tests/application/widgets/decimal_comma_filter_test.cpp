/*
 * Sends key presses to number fields and checks that a comma works as the decimal point while a
 * DecimalCommaFilter exists. The fields are never connected to the filter, so each test just has
 * to create it first and keep it until the end.
 */
#include "application/widgets/decimal_comma_filter.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QClipboard>
#include <QDoubleSpinBox>
#include <QDoubleValidator>
#include <QLineEdit>
#include <QTest>

using namespace Ostrel;

namespace {

/// Replaces the content of a field with `text`, by typing and by pasting it, and checks the resulting number.
void expectNumber(const QString& text, double number) {
    for (const bool pasted : {false, true}) {
        QDoubleSpinBox box;
        box.setRange(0, 100000);
        // selectAll() leaves out the suffix, so the new text is entered in front of it.
        box.setSuffix(" fps");
        box.show();
        box.selectAll();
        // Pasted text arrives as a whole, without a key press for the comma, so it needs a check
        // of its own.
        if (pasted) {
            QApplication::clipboard()->setText(text);
            QTest::keyClick(&box, Qt::Key_V, Qt::ControlModifier);
        } else {
            QTest::keyClicks(&box, text);
        }
        QTest::keyClick(&box, Qt::Key_Return);
        EXPECT_EQ(box.value(), number) << text.toStdString() << (pasted ? ", pasted" : ", typed");
    }
}

} // namespace

TEST(DecimalComma, IsAcceptedAsDecimalPoint) {
    const DecimalCommaFilter filter;
    expectNumber("16,7", 16.7);
    expectNumber("16.7", 16.7);
}

TEST(DecimalComma, CutsOffDecimalsInIntegerFields) {
    const DecimalCommaFilter filter;
    QSpinBox box;
    box.setRange(0, 100000);
    box.show();
    // Some fields don't read their text until it is complete.
    for (const bool tracksKeys : {true, false})
        for (const char* text : {"29,97", "29.97"}) {
            box.setKeyboardTracking(tracksKeys);
            // Each round starts from a value that differs from the result, so ignored input can't
            // pass.
            box.setValue(5);
            box.selectAll();
            QTest::keyClicks(&box, text);
            QTest::keyClick(&box, Qt::Key_Return);
            EXPECT_EQ(box.value(), 29) << text;
            EXPECT_EQ(box.text(), "29");
        }
}

TEST(DecimalComma, IsAcceptedInFieldsWithAValidator) {
    const DecimalCommaFilter filter;
    QLineEdit field;
    field.setValidator(new QDoubleValidator(0, 1000, 4, &field));
    field.show();
    // Typed key by key, so the field must also accept the unfinished "33,".
    QTest::keyClicks(&field, "33,3333");
    EXPECT_EQ(field.text(), "33.3333");
}
