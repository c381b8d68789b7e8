#pragma once

#include "supplementary/devicedrivers/genicam/features/feature_editor.h"

#include <QWidget>

#include <cstdint>
#include <memory>
#include <vector>

class QFormLayout;
class QLabel;
class QTreeWidgetItem;
class FeatureTree;

/// The page "Advanced". It shows all features of the camera in a tree, and an editor for the selected
/// feature.
class AdvancedPage : public QWidget {
    Q_OBJECT

public:
    explicit AdvancedPage(const FeaturePageContext& context);
    ~AdvancedPage() override;

    /// Lists the features when the page is shown for the first time, and refreshes it later.
    void onShown();
    void refresh();
    /// Called after `context` has changed.
    void onCameraLiveChanged();

signals:
    void formatApplied();
    void userSetChanged();

private:
    void listFeatures(GenApi::INode& root);
    void choose(const QTreeWidgetItem& item);
    void removeEditor();
    void onWritten(GenApiWidget* editor);
    void showProblem(const QString& text);
    /// Returns the width, height and pixel format, or nothing if the camera can't report them.
    std::vector<std::int64_t> pictureFormat() const;

    const FeaturePageContext& m_context;
    QFormLayout* m_selected = nullptr;
    QLabel* m_problem = nullptr;
    FeatureTree* m_tree = nullptr;
    /// Null if the selected feature can't be edited.
    std::unique_ptr<GenApiWidget> m_editor;
    /// The format before the selected feature is changed.
    std::vector<std::int64_t> m_formatBefore;
};
