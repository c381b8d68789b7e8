#pragma once

#include "application/engine/hosting/camera_services.h"
#include "application/widgets/connections.h"

#include <QListWidget>

#include <set>

namespace Ostrel {

/// Lists the streams of the active recording. The selected ones will be exported.
class VideoStreamsList : public QListWidget {
    Q_OBJECT

public:
    VideoStreamsList();

    /// Lists the active recording's streams and selects all of them, without emitting signals.
    void fill();
    std::set<CameraKey> selectedKeys() const;
    QSize sizeHint() const override;

signals:
    /// Emitted when the conversion of a stream for exports has changed.
    void sigFormatChanged();

protected:
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex& index,
                                                         const QEvent* event) const override;

private:
    void updateText(QListWidgetItem* item);

    /// Connections to the listed cameras.
    Connections m_cameras;
};

} // namespace Ostrel
