/*
 * Carries values between a feature's node and the control that edits it. Reading and writing run
 * inside `attempt`, which turns an exception into a stored problem text, and `showKnown` then
 * displays whatever was last read. An edit enters through `updateNode`, which either writes at
 * once or only reports it, leaving the write to `apply`. `write` reads the feature back, so the
 * control ends up with the camera's value, not the typed one.
 */
#include "supplementary/devicedrivers/genapi/editors/genapi_widget.h"

#include "common/common_qt/qt_helper.h"
#include "supplementary/devicedrivers/genapi/exceptions.h"

#include <QAbstractSpinBox>
#include <QSignalBlocker>

GenApiWidget::GenApiWidget(GenApi::INode* node, const GenApiWidgetOptions& options, QWidget* parent)
    : QWidget(parent),
      m_node(node),
      m_camera(options.camera),
      m_label(options.label),
      m_isReadOnly(options.isReadOnly),
      m_isEditableWhileLive(options.isEditableWhileLive) {
    hide();
}

GenApiWidget::~GenApiWidget() {
    // The control may already be gone, for example with its form. If it isn't, silence it first: a
    // signal during its deletion would reach an object whose derived part no longer exists.
    if (m_editor)
        blockEditor(true);
    delete m_editor;
}

void GenApiWidget::begin(QWidget* editor) {
    m_editor = editor;
    m_isValid = attempt([this] {
        m_isWritable = GenApi::IsWritable(m_node);
        readTexts();
        readFeature();
    });
    if (m_isValid)
        showKnown();
    m_editor->setToolTip(CommonQt::plainToolTip(QString::fromStdString(m_node->GetToolTip())));
    emit ready();
}

bool GenApiWidget::attempt(const std::function<void()>& action) {
    m_hasCameraResponded = true;
    m_problem.clear();
    try {
        action();
        return true;
    } catch (const GenICam_3_1::NoResponseException& exception) {
        // This handler has to come before the one for `std::exception`, a base class that would
        // catch the exception too and leave the flag true.
        m_hasCameraResponded = false;
        m_problem = exception.what();
    } catch (const std::exception& exception) {
        m_problem = exception.what();
    }
    return false;
}

// Reading

void GenApiWidget::refresh(bool cameraLiveOrRecord) {
    m_isLive = cameraLiveOrRecord;
    m_node->InvalidateNode();
    enableControl(true);
}

void GenApiWidget::enableControl(bool enable) {
    m_isEnabled = enable;
    // `showKnown` blocks the control's signals, so a change caused by the refresh is found by
    // comparing the number before and after.
    const std::int64_t before = shownNumber();
    readValues();
    showKnown();
    if (m_isReportingRefresh && shownNumber() != before)
        emit valueChanged(this);
}

void GenApiWidget::readValues() {
    const bool isRead = attempt([this] {
        m_isWritable = GenApi::IsWritable(m_node);
        readFeature();
    });
    if (!isRead)
        emit error(readingProblem());
}

void GenApiWidget::showKnown() {
    blockEditor(true);
    showFeature();
    blockEditor(false);
    m_editor->setEnabled(isEditable());
}

void GenApiWidget::blockEditor(bool isBlocked) {
    m_editor->blockSignals(isBlocked);
    // `blockSignals` affects one object only, so the parts of a composite control are blocked one
    // by one.
    for (QWidget* part : m_editor->findChildren<QWidget*>(QString(), Qt::FindDirectChildrenOnly))
        part->blockSignals(isBlocked);
}

void GenApiWidget::setCameraLive(bool isLive) {
    m_isLive = isLive;
    m_editor->setEnabled(isEditable());
}

bool GenApiWidget::isEditable() const {
    return m_isWritable && m_isEnabled && !m_isReadOnly && (m_isEditableWhileLive || !m_isLive);
}

// Writing

bool GenApiWidget::isWritable() {
    bool isWritable = false;
    attempt([&] { isWritable = GenApi::IsWritable(m_node); });
    return isWritable;
}

void GenApiWidget::setDeferredApply(bool isDeferred) {
    m_isDeferred = isDeferred;
    for (QAbstractSpinBox* box : m_editor->findChildren<QAbstractSpinBox*>())
        box->setKeyboardTracking(isDeferred);
}

void GenApiWidget::updateNode() {
    if (m_isDeferred)
        emit valueChanged(this);
    else if (isEdited() && checkAccess()) {
        if (m_isWritable)
            write();
        else
            emit valueChanged(this);
    }
}

void GenApiWidget::apply() {
    if (!isEdited() || !checkAccess())
        return;
    if (m_isWritable) {
        write();
        return;
    }
    if (const QString problem = lockedProblem(); !problem.isEmpty())
        emit error(problem);
    // The entry couldn't be written, so replace it with the last known value.
    showKnown();
}

/// Updates `m_isWritable`, which stays the same if the camera rejects the request. Returns false if the
/// camera doesn't respond.
bool GenApiWidget::checkAccess() {
    attempt([this] { m_isWritable = GenApi::IsWritable(m_node); });
    if (!m_hasCameraResponded) {
        emit error(writingProblem());
        showKnown();
    }
    return m_hasCameraResponded;
}

void GenApiWidget::write() {
    const bool isWritten = attempt([this] { writeFeature(); });
    // Emit the error before the value is read again, because `readValues` clears `m_problem`.
    if (!isWritten)
        emit error(writingProblem());
    // Read the value again, because the camera may have rounded it, or kept the old value if it rejected the
    // new one.
    if (m_hasCameraResponded) {
        m_node->InvalidateNode();
        readValues();
    }
    showKnown();
    if (!isWritten)
        return;
    // Refresh the dependent control first, so that it has already been read again when `written`
    // is emitted.
    if (m_dependent)
        m_dependent->refreshCurrent();
    emit written(this);
}
