#pragma once

#include "application/editors/type_widget.h"

class QLineEdit;

namespace Ostrel {

/// The path of a file that a filter reads. The user selects it in a dialog.
class FileWidget : public TypeWidget {
    Q_OBJECT

public:
    FileWidget(const Common::Setting::FileType::MetaData& description, const Bastra::String& path);

private:
    void browse(const QString& filter);
    void change(const QString& path);
    void show(const QString& path);

    QLineEdit* const m_path;
};

} // namespace Ostrel
