/*
 * Fills a list with the cameras of the active recording and keeps their texts in step with their
 * export conversions. Items store the camera's key rather than a handle, so the camera is looked
 * up again when it is needed and may be gone by then. A changed conversion updates the item's text
 * and is passed on as `sigFormatChanged`.
 */
#include "application/export/video_streams_list.h"

#include "application/editors/converted_data_type.h"
#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/library/recordings_manager.h"

#include <QSignalBlocker>

#include <algorithm>

namespace Ostrel {

namespace {

CameraKey keyOf(const QListWidgetItem* item) {
    return item->data(Qt::UserRole).toULongLong();
}

/// Returns null if the camera no longer exists.
CameraHandle reviewCamera(CameraKey key) try {
    return theApplication->cameraManager()->reviewCamera(key);
} catch (...) {
    return {};
}

} // namespace

VideoStreamsList::VideoStreamsList() {
    setSelectionMode(ExtendedSelection);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    setStyleSheet("QListView::item:selected { color: white; background-color: darkblue }");
}

void VideoStreamsList::fill() {
    const QSignalBlocker blocker(this);
    // Must come before `clear`, which deletes the items: the connected lambdas hold pointers to
    // them.
    m_cameras.clear();
    clear();
    const auto recording = theApplication->recordingsManager()->activeRecordingInfo();
    if (!recording || !recording->cameraData)
        return;
    for (const auto& stream : *recording->cameraData) {
        const CameraHandle camera = reviewCamera(reviewCameraKey(*stream));
        if (!camera)
            continue;
        auto* item = new QListWidgetItem(this);
        // Has to precede `updateText`, which finds the camera by this key.
        item->setData(Qt::UserRole, qulonglong(camera->key()));
        item->setFlags(Qt::ItemIsSelectable | Qt::ItemIsEnabled);
        updateText(item);
        m_cameras += connect(camera.get(), &Camera::sigExportConversionChanged, this, [this, item] {
            updateText(item);
            emit sigFormatChanged();
        });
    }
    selectAll();
    // `sizeHint` depends on the number of items, so the layout has to ask for it again.
    updateGeometry();
}

// Leaves the old text if the camera is gone. If the type is unknown or the conversion throws, the
// format is shown as "Unknown".
void VideoStreamsList::updateText(QListWidgetItem* item) {
    const CameraHandle camera = reviewCamera(keyOf(item));
    if (!camera)
        return;
    QString format = "Unknown";
    try {
        if (const Common::DataTypeHandle type = convertedDataType(*camera, camera->exportConversion()))
            format = QString::fromUtf8(type->toString().c_str());
    } catch (...) {
        // The conversion fails. `ExportSpace` shows the reason.
    }
    // Point out conversion steps that were changed for exports, because they apply to all exports until
    // another recording is opened.
    if (camera->exportConversion() != camera->conversion())
        format += ", changed";
    item->setText(QString("%1 (%2)").arg(camera->name(), format));
}

std::set<CameraKey> VideoStreamsList::selectedKeys() const {
    std::set<CameraKey> keys;
    for (const QListWidgetItem* item : selectedItems())
        keys.insert(keyOf(item));
    return keys;
}

/// Ignores clicks next to the names.
QItemSelectionModel::SelectionFlags VideoStreamsList::selectionCommand(const QModelIndex& index,
                                                                       const QEvent* event) const {
    // `NoUpdate` keeps the selection, where the default would clear it on a click into the empty
    // area.
    return index.isValid() ? QListWidget::selectionCommand(index, event) : QItemSelectionModel::NoUpdate;
}

QSize VideoStreamsList::sizeHint() const {
    // The vertical policy is fixed, so this is the actual height: 40 pixels for 2 streams, 60 for
    // 6, and 90 for 12, where the list scrolls. The width is left to the layout.
    return {0, std::clamp(10 * count(), 40, 90)};
}

} // namespace Ostrel
