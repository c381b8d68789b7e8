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
    /// The installed filters, as users see them.
    using FilterNames = std::function<Bastra::Set<Bastra::String>()>;
    /// What can be set of a filter. May raise.
    using FilterSettings = std::function<Common::Setting::MetaDataMap(const Bastra::String& filter)>;

    ConversionSequenceWidget(FilterNames filterNames, FilterSettings filterSettings,
                             const Common::Conversion::Sequence& sequence, QWidget* parent = nullptr);
    /// With the program's own filters.
    explicit ConversionSequenceWidget(const Common::Conversion::Sequence& sequence);
    ~ConversionSequenceWidget() override;

    Common::Conversion::Sequence sequence() const;
    /// Steps that it shows already stay as they are, with their settings open or not.
    void setSequence(const Common::Conversion::Sequence& sequence);

signals:
    /// After each change by the user, and when another sequence is shown.
    void sigChanged(Common::Conversion::Sequence sequence);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
