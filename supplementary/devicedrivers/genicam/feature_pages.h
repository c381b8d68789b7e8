#pragma once

#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"

#include <QObject>
#include <QPointer>

class QWidget;

/// The pages "Basic" and "Advanced", on which the user edits the features of one camera. The pages are
/// implemented in features/. The caller adds both pages to its tabs. It must create them again for another
/// camera, and when the same camera comes back as a new object. The pages show and log changes that the
/// camera rejects and edits that are lost.
///
/// The features are read on the main thread. `refresh` reads only one editor in each turn of the event loop,
/// so that live pictures don't freeze. If the camera doesn't reply, the pages stop reading, because each
/// further request would time out as well. The benchmark feature_pages measures whether live pictures
/// continue.
///
/// The pages may be deleted while one of the signals is being emitted.
class FeaturePages : public QObject {
    Q_OBJECT

public:
    /// Creates both pages, and reads the features for "Basic". Doesn't change any settings of the camera.
    /// `isReadOnly` is true if the camera was opened with read-only access. The features are then disabled on
    /// both pages.
    FeaturePages(GenicamCameraManager& manager, GenicamCameraHandle camera, bool isLive, bool isReadOnly);
    /// Deletes the pages if they still exist.
    ~FeaturePages() override;

    const GenicamCameraHandle& camera() const;
    QWidget* basicPage() const;
    QWidget* advancedPage() const;

    /// Called when the tab with this page has been opened. Refreshes the features on the page. When
    /// "Advanced" is opened for the first time, it is filled, and the feature that was last selected for this
    /// manager is selected again.
    void onPageShown(const QWidget* page);
    /// Reads all features on the pages again, one in each turn of the event loop.
    void refresh();
    /// Called when the camera has started or stopped streaming. Immediately disables everything that can't be
    /// edited now, and then does the same as `refresh`. If the camera has started, changes to the format that
    /// weren't applied are discarded, with a warning.
    void setCameraLive(bool isLive);

signals:
    /// The user has clicked "Refresh". Call `refresh`, unless the camera has been replaced in the meantime.
    void refreshRequested();
    /// A new format has been written to the camera. If the host is showing the camera, it must be notified.
    void formatApplied();
    /// A user set was loaded, or selected as the one with which the camera starts. All features may have
    /// changed.
    void userSetChanged();
    /// The manager has a new `startupUserSet`, which must be stored.
    void startupUserSetChanged();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};
