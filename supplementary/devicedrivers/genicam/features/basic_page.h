#pragma once

#include "supplementary/devicedrivers/genicam/features/feature_editor.h"

#include <QTimer>
#include <QVector>

class GenApiEnumerationControl;
class QComboBox;
class QFormLayout;
class QLabel;
class QPushButton;

/// The page "Basic". It shows the features that every experiment needs, in groups. Changes to the picture's
/// format are written together, when the user clicks "Apply" or selects an entry from one of the lists.
class BasicPage : public QWidget {
    Q_OBJECT

public:
    explicit BasicPage(const FeaturePageContext& context);
    ~BasicPage() override;

    void refresh();
    /// Called after `context` has changed.
    void onCameraLiveChanged();

signals:
    void refreshRequested();
    void formatApplied();
    void userSetChanged();
    void startupUserSetChanged();

private:
    struct Feature;
    enum Group { Format, Display, UserSet, Bandwidth, groupCount };

    void addGroups();
    void addEditors();
    GenApiWidget* addEditor(const Feature& feature, GenApi::INode& node);
    void addStartupUserSets(const GenApiEnumerationControl& selector);

    void refreshNext();
    void onFormatEdited(GenApiWidget* editor);
    void apply();
    void onWritten(GenApiWidget* editor);
    void showProblem(const QString& text);
    void updateApply();
    bool isFormatPending();

    const FeaturePageContext& m_context;
    QLabel* const m_problem;
    QPushButton* const m_apply;
    QLabel* const m_applyHint;
    QFormLayout* m_groups[groupCount] = {};
    QComboBox* m_startupUserSet = nullptr;
    QVector<GenApiWidget*> m_editors, m_formatEditors;
    bool m_isFormatPending = false, m_isFormatWritten = false;
    /// Refreshes one editor in each turn of the event loop.
    QTimer m_refreshing;
    int m_nextToRefresh = 0;
};
