#pragma once

#include "application/engine/hosting/camera_services.h"
#include "application/widgets/connections.h"

#include <QListWidget>

#include <set>

namespace Ostrel {

/// The streams of the active recording. Those that are selected are to be exported.
class VideoStreamsList : public QListWidget {
    Q_OBJECT

public:
    VideoStreamsList();

    /// Lists the active recording's streams and selects them all; nobody is told.
    void fill();
    std::set<CameraKey> selectedKeys() const;
    QSize sizeHint() const override;

signals:
    /// A stream will be exported in another form.
    void sigFormatChanged();

protected:
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex& index,
                                                         const QEvent* event) const override;

private:
    void updateText(QListWidgetItem* item);

    /// To the cameras listed.
    Connections m_cameras;
};

} // namespace Ostrel
