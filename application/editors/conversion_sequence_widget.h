#pragma once

#include "common/bastra/set.h"
#include "common/data/conversion_step.h"
#include "common/data/setting.h"

#include <QGroupBox>

#include <functional>
#include <memory>

namespace Ostrel {

/// Edits the steps of a camera's conversion (`CameraConvert`) or of an export's
/// (`SingleExportConversionWidget`).
///
/// The widget doesn't save the conversion. Its owner does, either after each `sigChanged` or when the user
/// accepts the dialog. If the conversion changes elsewhere, the owner calls `setSequence`.
class ConversionSequenceWidget : public QGroupBox {
    Q_OBJECT

public:
    /// Returns the names of the installed filters, as shown to users.
    using FilterNames = std::function<Bastra::Set<Bastra::String>()>;
    /// Returns the descriptions of a filter's settings. May throw.
    using FilterSettings = std::function<Common::Setting::MetaDataMap(const Bastra::String& filter)>;

    ConversionSequenceWidget(FilterNames filterNames, FilterSettings filterSettings,
                             const Common::Conversion::Sequence& sequence, QWidget* parent = nullptr);
    /// Uses the program's own filters.
    explicit ConversionSequenceWidget(const Common::Conversion::Sequence& sequence);
    ~ConversionSequenceWidget() override;

    Common::Conversion::Sequence sequence() const;
    /// Steps that haven't changed keep their rows, with their settings expanded or collapsed.
    void setSequence(const Common::Conversion::Sequence& sequence);

signals:
    /// Emitted after each change by the user, and after `setSequence` has shown another sequence.
    void sigChanged(Common::Conversion::Sequence sequence);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
