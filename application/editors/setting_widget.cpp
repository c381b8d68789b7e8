/*
 * Creates the control that fits a setting's description and wraps it in a `SettingWidget`, which
 * forwards its signal. `CreateTypeWidget` visits the description, picks a subclass of `TypeWidget`
 * and passes it the current value or the default. The subclasses here set any starting value
 * before they connect `valueChanged`, so that only later changes are reported. Their reset slots
 * copy the default, because the description is only borrowed during construction.
 */
#include "application/editors/setting_widget.h"

#include "application/editors/color_widget.h"
#include "application/editors/file_widget.h"
#include "application/editors/floating_point_widget.h"
#include "application/engine/questions.h"
#include "common/system/raise.h"

#include <QCheckBox>
#include <QComboBox>
#include <QCoreApplication>
#include <QFontComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QSlider>
#include <QSpinBox>

#include <limits>

namespace Ostrel {

namespace {

using namespace Common::Setting;

// Together with `stored`, converts between the UTF-8 text of settings and the text of Qt's
// controls.
QString shown(const Bastra::String& text) {
    return QString::fromUtf8(text.c_str());
}

Value stored(const QString& text) {
    return Bastra::String(text.toStdString());
}

// The box holds the value, and only its signal is reported, so a slider move emits `valueChanged`
// once. The slider and the box set each other; this ends because Qt's `setValue` emits nothing if
// the value stays the same.
class IntegerWidget : public TypeWidget {
public:
    IntegerWidget(const IntegerType::MetaData& description, int value) {
        auto* box = add(new QSpinBox);
        // Comes before `setValue`, which clamps to the range: with Qt's initial range of 0 to 99,
        // 640 would become 99. Without a minimum in the description, the lowest value is 0.
        box->setRange(description.minimum.value_or(0),
                      description.maximum.value_or(std::numeric_limits<int>::max()));
        box->setAlignment(Qt::AlignCenter);
        box->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
        // Only apply complete numbers: while the user types 640, ignore 6 and 64.
        box->setKeyboardTracking(false);
        box->setValue(value);
        if (description.minimum && description.maximum) {
            auto* slider = add(new QSlider(Qt::Horizontal));
            slider->setRange(box->minimum(), box->maximum());
            slider->setValue(value);
            connect(slider, &QSlider::valueChanged, box, &QSpinBox::setValue);
            connect(box, qOverload<int>(&QSpinBox::valueChanged), slider, &QSlider::setValue);
        }
        connect(box, qOverload<int>(&QSpinBox::valueChanged), this,
                [this](int changed) { emit valueChanged(changed); });
        addReset([box, defaultValue = description.defaultValue] { box->setValue(defaultValue); });
    }
};

// `editingFinished` comes both on Enter and when the focus leaves the field, so `change` compares
// the text with `m_value` and reports a new text only once.
class StringWidget : public TypeWidget {
public:
    StringWidget(const StringType::MetaData& description, const Bastra::String& value)
        : m_field(add(new QLineEdit(shown(value)))), m_value(m_field->text()) {
        m_field->setToolTip("Type new text and press enter to apply");
        connect(m_field, &QLineEdit::editingFinished, this, [this] { change(m_field->text()); });
        addReset([this, defaultValue = shown(description.defaultValue)] {
            // `setText` doesn't trigger `editingFinished`, so the change is reported by hand.
            m_field->setText(defaultValue);
            change(defaultValue);
        });
    }

private:
    void change(const QString& text) {
        if (std::exchange(m_value, text) != text)
            emit valueChanged(stored(text));
    }

    // Must stay above `m_value`, whose initializer reads this field.
    QLineEdit* const m_field;
    /// The current value of the setting.
    QString m_value;
};

// Has no reset button, so the description isn't needed.
class BooleanWidget : public TypeWidget {
public:
    BooleanWidget(const BooleanType::MetaData&, bool value) {
        auto* box = add(new QCheckBox);
        box->setChecked(value);
        connect(box, &QCheckBox::toggled, this, [this](bool checked) { emit valueChanged(checked); });
    }
};

/// Makes the box use the available width, regardless of its items.
void makeNarrow(QComboBox* box) {
    box->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    // The size hint then follows from the eight characters below, not from the longest item.
    box->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    box->setMinimumContentsLength(8);
}

class SelectionWidget : public TypeWidget {
public:
    SelectionWidget(const SelectionType::MetaData& description, const Bastra::String& value) {
        auto* box = add(new QComboBox);
        makeNarrow(box);
        const SelectionType::PossibleValue::DisplayOrder choices(description.possibleValues);
        for (const Bastra::String& choice : choices.list())
            box->addItem(shown(choice));
        // `findText` returns -1 for an unknown choice, which leaves the box without a selection.
        const auto select = [box](const Bastra::String& choice) {
            box->setCurrentIndex(box->findText(shown(choice), Qt::MatchExactly | Qt::MatchCaseSensitive));
        };
        select(value);
        connect(box, qOverload<int>(&QComboBox::currentIndexChanged), this,
                [this, box] { emit valueChanged(stored(box->currentText())); });
        addReset([select, defaultValue = description.defaultValue] { select(defaultValue); });
    }
};

class FontWidget : public TypeWidget {
public:
    FontWidget(const FontType::MetaData& description, const Bastra::String& value) {
        auto* box = add(new QFontComboBox);
        makeNarrow(box);
        box->setCurrentFont(QFont(shown(value)));
        // Only the family is stored; the font's size and style are dropped.
        connect(box, &QFontComboBox::currentFontChanged, this,
                [this](const QFont& font) { emit valueChanged(stored(font.family())); });
        addReset([box, defaultValue = shown(description.defaultValue)] {
            box->setCurrentFont(QFont(defaultValue));
        });
    }
};

// Holds no value: the number is ignored and `valueChanged` is never emitted. The button only runs
// the description's command, if there is one.
class CommandWidget : public TypeWidget {
public:
    CommandWidget(const CommandType::MetaData& description, int) {
        auto* button = add(new QPushButton("Edit Default Values"));
        button->setToolTip("Edit default values.");
        button->setAutoDefault(false);
        connect(button, &QPushButton::pressed, this, [button, command = description.command] {
            // `pressed` is emitted while the button is still down. Raising it first keeps it from
            // looking pressed for as long as the command runs.
            button->setDown(false);
            // An exception must not leave the slot, because Qt doesn't support passing it through
            // its signals. The user sees its text instead.
            try {
                if (command)
                    (*command)(0);
            } catch (...) {
                Questions::instance().warn(QCoreApplication::applicationName(),
                                           QString::fromStdString(Common::currentExceptionText()));
            }
        });
    }
};

/// Creates the editor for the kind of setting that the description belongs to.
struct CreateTypeWidget {
    using result_type = TypeWidget*;
    // Only a reference, so the visitor must not outlive the value given to `createTypeWidget`.
    const Value& value;

    TypeWidget* operator()(const LargeIntegerType::MetaData&) const { return nullptr; }
    TypeWidget* operator()(const IntegerType::MetaData& description) const {
        return create<IntegerWidget>(description);
    }
    TypeWidget* operator()(const FloatingPointType::MetaData& description) const {
        return create<FloatingPointWidget>(description);
    }
    TypeWidget* operator()(const StringType::MetaData& description) const {
        return create<StringWidget>(description);
    }
    TypeWidget* operator()(const BooleanType::MetaData& description) const {
        return create<BooleanWidget>(description);
    }
    TypeWidget* operator()(const SelectionType::MetaData& description) const {
        return create<SelectionWidget>(description);
    }
    TypeWidget* operator()(const FontType::MetaData& description) const {
        return create<FontWidget>(description);
    }
    TypeWidget* operator()(const ColorType::MetaData& description) const {
        return create<ColorWidget>(description);
    }
    TypeWidget* operator()(const FileType::MetaData& description) const {
        return create<FileWidget>(description);
    }
    TypeWidget* operator()(const CommandType::MetaData& description) const {
        return create<CommandWidget>(description);
    }

    template <typename Widget, typename Description>
    TypeWidget* create(const Description& description) const {
        // The type of the default is the type that the value must have. `boost::get` on a pointer
        // returns null for another type, so text given for an integer setting isn't converted: the
        // default is used.
        const auto* current = boost::get<decltype(description.defaultValue)>(&value);
        return new Widget(description, current ? *current : description.defaultValue);
    }
};

} // namespace

SettingWidget::SettingWidget(const MetaData& description, const Value& value) {
    TypeWidget* const editor = createTypeWidget(description, value);
    if (!editor)
        return;
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(editor);
    if (const auto caption = Common::Setting::description(description)) {
        if (caption->option == Caption::showAsLabel) {
            auto* label = new QLabel(shown(caption->text));
            label->setWordWrap(true);
            layout->addWidget(label);
        } else {
            // Qt also shows this tip over child controls that have no tip of their own.
            setToolTip(shown(caption->text));
        }
    }
    connect(editor, &TypeWidget::valueChanged, this, &SettingWidget::valueChanged);
}

// Each type in the variant needs a matching overload in `CreateTypeWidget`, or this doesn't
// compile.
TypeWidget* SettingWidget::createTypeWidget(const MetaData& description, const Value& value) {
    return boost::apply_visitor(CreateTypeWidget{value}, description);
}

} // namespace Ostrel
