#pragma once

#include "supplementary/devicedrivers/genapi/nodes.h"

#include <QPointer>
#include <QWidget>

#include <functional>
#include <memory>

class GenicamCamera;
class QHBoxLayout;

/// What all editors are made with.
struct GenApiWidgetOptions {
    /// Keeps the node alive as long as the editor. Null: whoever made the editor does that.
    std::shared_ptr<GenicamCamera> camera;
    QString label;
    /// Never to be edited.
    bool isReadOnly = false;
    bool isEditableWhileLive = true;
};

/// Binds one feature of a camera to an editor: `editorWidget`, which stands in a form of the
/// caller's. This controller itself is never seen. It reads its camera when it is made and when it is
/// told to, in the calling thread. Deleted, it takes the editor along.
///
/// An edit is written as soon as its entry is finished. A deferred one is only reported, with every
/// key, until `apply`.
class GenApiWidget : public QWidget {
    Q_OBJECT

public:
    ~GenApiWidget() override;

    virtual QWidget* editorWidget() const { return m_editor; }
    virtual QString label() const { return m_label; }
    /// False: the feature couldn't be read, so there is nothing to show.
    virtual bool isValid() const { return m_isValid; }
    /// False: the editor bears its label.
    virtual bool hasSeparateLabel() const { return true; }
    /// Writes what the editor shows.
    virtual void apply();
    /// As it was told last.
    virtual void refreshCurrent() { refresh(m_isLive); }
    /// Shows the value that is known.
    virtual void enableControl(bool enable);
    virtual void readValues();
    /// The editor shows another value than the camera has.
    virtual bool isChangePending() const { return false; }
    virtual bool isWritable() const { return true; }

    /// False: the camera was asked last without an answer, and others will ask it in vain, too.
    bool isAnswered() const { return m_isAnswered; }
    /// For a camera that has gone live, before anything is read: off, if it can't be edited then.
    void setCameraLive(bool isLive);

    virtual void setDeferredApply(bool isDeferred) { m_isDeferred = isDeferred; }
    /// Shows other values once this one is written.
    void setDependentWidget(GenApiWidget* widget) { m_dependent = widget; }
    /// `valueChanged` then also tells that a refresh has found another value.
    void setReportRefreshChanges(bool isReporting) { m_isReportingRefresh = isReporting; }

public slots:
    /// Reads the camera anew, not what is remembered of it.
    virtual void refresh(bool cameraLiveOrRecord);
    /// The editor has changed.
    virtual void updateNode();

signals:
    /// An edit that wasn't written.
    void valueChanged(GenApiWidget* widget);
    /// The camera has taken a new value.
    void written(GenApiWidget* widget);
    void error(QString text);
    /// The last thing that the constructor does.
    void ready();

protected:
    GenApiWidget(GenApi::INode* node, const GenApiWidgetOptions& options, QWidget* parent);

private:
    GenApi::INode* const m_node;
    const std::shared_ptr<GenicamCamera> m_camera;
    const QString m_label;
    QPointer<QWidget> m_editor;
    QPointer<GenApiWidget> m_dependent;
    bool m_isValid = false;
    bool m_isAnswered = true;
    bool m_isLive = false;
    bool m_isDeferred = false;
    bool m_isReportingRefresh = false;
};
