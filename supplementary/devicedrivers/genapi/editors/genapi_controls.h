#pragma once

#include "supplementary/devicedrivers/genapi/editors/genapi_widget.h"
#include "supplementary/devicedrivers/genapi/enumeration_entries.h"

#include <QElapsedTimer>
#include <QTimer>
#include <QVector>

#include <cstdint>
#include <optional>

class QCheckBox;
class QComboBox;
class QDoubleSpinBox;
class QLabel;
class QLineEdit;
class QPushButton;
class QSpinBox;
class RangeLabel;

class GenApiBoolControl : public GenApiWidget {
    Q_OBJECT

public:
    GenApiBoolControl(const GenApi::CBooleanPtr& node, const GenApiWidgetOptions& options, QWidget* parent);

private:
    void readFeature() override;
    void writeFeature() override;
    void showFeature() override;

    const GenApi::CBooleanPtr m_boolean;
    QCheckBox* const m_box;
    bool m_value = false;
};

/// A button that executes a command. The button is disabled until the camera reports that the command is
/// done, or until a timeout.
class GenApiCommandControl : public GenApiWidget {
    Q_OBJECT

public:
    GenApiCommandControl(const GenApi::CCommandPtr& node, const GenApiWidgetOptions& options,
                         QWidget* parent);

    bool hasSeparateLabel() const override { return false; }
    bool isCommandPending() const override { return m_polling.isActive(); }

private:
    void readFeature() override {}
    void writeFeature() override;
    void showFeature() override {}
    bool isEditable() const override;
    void write() override;
    void checkCompletion();

    const GenApi::CCommandPtr m_command;
    QPushButton* const m_button;
    QTimer m_polling;
    QElapsedTimer m_sinceStart;
};

class GenApiEnumerationControl : public GenApiWidget {
    Q_OBJECT

public:
    /// If `supportedValues` isn't empty, the user can select only these values.
    GenApiEnumerationControl(const GenApi::CEnumerationPtr& node, const GenApiWidgetOptions& options,
                             QWidget* parent, const QVector<std::int64_t>& supportedValues = {});

    bool isChangePending() override;
    const GenApi::EnumerationEntries& entries() const { return m_entries; }
    /// Returns -1 if no entry has this name.
    std::int64_t entryValue(const QString& symbolic) const;

public slots:
    void updateNode() override;

private:
    void readTexts() override;
    void readFeature() override;
    void writeFeature() override;
    void showFeature() override;
    bool isEdited() const override;
    bool isEditable() const override;
    QString lockedProblem() const override;
    QString shownSymbolic() const;

    const GenApi::CEnumerationPtr m_enumeration;
    const QVector<std::int64_t> m_supportedValues;
    QComboBox* const m_box;
    GenApi::EnumerationEntries m_entries;
    /// Symbolic name of the camera's current entry. Empty if it is unknown.
    QString m_symbolic;
};

class GenApiFloatControl : public GenApiWidget {
    Q_OBJECT

public:
    GenApiFloatControl(const GenApi::CFloatPtr& node, const GenApiWidgetOptions& options, QWidget* parent);

private:
    void readTexts() override;
    void readFeature() override;
    void writeFeature() override;
    void showFeature() override;
    bool isEdited() const override;
    QString writingProblem() const override { return problem(); }

    const GenApi::CFloatPtr m_float;
    QDoubleSpinBox* const m_box;
    RangeLabel* const m_range;
    double m_value = 0, m_minimum = 0, m_maximum = 0;
    /// `m_value` as rounded by the spin box.
    double m_shown = 0;
};

/// Shows a spin box if the feature's limits fit into 32 bits, otherwise a text field.
class GenApiIntControl : public GenApiWidget {
    Q_OBJECT

public:
    GenApiIntControl(const GenApi::CIntegerPtr& node, const GenApiWidgetOptions& options, QWidget* parent);

    bool isChangePending() override;

private:
    void readFeature() override;
    void writeFeature() override;
    void showFeature() override;
    bool isEdited() const override;
    QString readingProblem() const override;
    QString lockedProblem() const override { return {}; }
    int base() const;
    QString inBase(std::int64_t value) const;
    /// Returns nothing if the text isn't a number.
    std::optional<std::int64_t> shownValue() const;
    std::int64_t shownNumber() const override { return shownValue().value_or(0); }
    void makeInput();

    const GenApi::CIntegerPtr m_integer;
    QLabel* const m_hexadecimal;
    RangeLabel* const m_range;
    // `makeInput` creates one of these two. The other one stays null.
    QSpinBox* m_box = nullptr;
    QLineEdit* m_line = nullptr;
    std::int64_t m_value = 0, m_minimum = 0, m_maximum = 0, m_increment = 1;
    bool m_isHexadecimal = false;
};

class GenApiStringControl : public GenApiWidget {
    Q_OBJECT

public:
    GenApiStringControl(const GenApi::CStringPtr& node, const GenApiWidgetOptions& options, QWidget* parent);

private:
    void readFeature() override;
    void writeFeature() override;
    void showFeature() override;
    bool isEdited() const override;

    const GenApi::CStringPtr m_string;
    QLineEdit* const m_line;
    QString m_value;
};
