/*
 * Types texts key by key into a field with a limit of 5000, and checks what the field shows and
 * reports.
 */
#include "common/common_qt/number_up_to.h"

#include "tests/print_qt.h"

#include <gtest/gtest.h>

#include <QLineEdit>
#include <QTest>

TEST(NumberUpTo, AcceptsDigitsAndCapsValuesAtTheLimit) {
    const std::pair<const char*, const char*> cases[] = {
        {"2000 MB", "2000"},
        {"2,000", "2000"},
        {"-5", "5"},
        {"9999999999", "5000"},
        {"99999999999999999999999", "5000"},
        {"", ""},
    };
    for (const auto& [typed, shown] : cases) {
        QLineEdit field;
        field.setValidator(new CommonQt::NumberUpTo(5000, &field));
        QString editedText;
        QObject::connect(&field, &QLineEdit::textEdited, [&](const QString& text) { editedText = text; });
        // Refused keys are skipped, so "-5" becomes 5. The longest number doesn't fit into 64 bits
        // and must still be capped.
        QTest::keyClicks(&field, typed);
        EXPECT_EQ(field.text(), shown);
        EXPECT_EQ(editedText, shown);
    }
}
