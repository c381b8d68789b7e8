#pragma once

#include "supplementary/devicedrivers/genapi/editors/genapi_widget.h"

#include <QVector>

/// The editors of the six kinds of features.

class GenApiBoolControl : public GenApiWidget {
    Q_OBJECT
public:
    GenApiBoolControl(const GenApi::CBooleanPtr& node, const GenApiWidgetOptions& options, QWidget* parent);
};

class GenApiCommandControl : public GenApiWidget {
    Q_OBJECT
public:
    GenApiCommandControl(const GenApi::CCommandPtr& node, const GenApiWidgetOptions& options,
                         QWidget* parent);
};

class GenApiEnumerationControl : public GenApiWidget {
    Q_OBJECT
public:
    /// Of the values, only those supported can be chosen; empty: all.
    GenApiEnumerationControl(const GenApi::CEnumerationPtr& node, const GenApiWidgetOptions& options,
                             QWidget* parent, const QVector<std::int64_t>& supportedValues = {});
};

class GenApiFloatControl : public GenApiWidget {
    Q_OBJECT
public:
    GenApiFloatControl(const GenApi::CFloatPtr& node, const GenApiWidgetOptions& options, QWidget* parent);
};

class GenApiIntControl : public GenApiWidget {
    Q_OBJECT
public:
    GenApiIntControl(const GenApi::CIntegerPtr& node, const GenApiWidgetOptions& options, QWidget* parent);
};

class GenApiStringControl : public GenApiWidget {
    Q_OBJECT
public:
    GenApiStringControl(const GenApi::CStringPtr& node, const GenApiWidgetOptions& options, QWidget* parent);
};
