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
    /// Reads the camera, for "Basic". Changes nothing on it. `isReadOnly`: the camera was opened so,
    /// and both pages are off.
    FeaturePages(GenicamCameraManager& manager, GenicamCameraHandle camera, bool isLive, bool isReadOnly);
    /// Takes along the pages that are still there.
    ~FeaturePages() override;

    const GenicamCameraHandle& camera() const;
    QWidget* basicPage() const;
    QWidget* advancedPage() const;

    /// The tab of this page was chosen: "Advanced" gets its tree now, at the feature that was chosen
    /// last for this manager. Refreshes what is on the page.
    void onPageShown(const QWidget* page);
    /// Reads all editors anew, one in each turn of the event loop.
    void refresh();
    /// The camera has begun to stream, or has ended. What can't be edited now is off at once; the rest
    /// is as after `refresh`. Drops edits of the format that weren't applied, with a warning.
    void setCameraLive(bool isLive);

signals:
    /// The button "Refresh": call `refresh`, unless the camera is another one by now.
    void refreshRequested();
    /// "Apply" has written a new format to the camera: the host needs to know, if it shows the camera.
    void formatApplied();
    /// A user set was loaded, or chosen for the camera's start: all settings may be others.
    void userSetChanged();
    /// The manager has a new `startupUserSet` to store.
    void startupUserSetChanged();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};
