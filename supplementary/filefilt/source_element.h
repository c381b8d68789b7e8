#pragma once

#include "supplementary/filefilt/shared_source.h"

/// What GStreamer knows of an element.
struct SourceDescription {
    const char *type, *name, *longName, *kind, *purpose, *caps;
    SharedSource* (*create)(GstBaseSrc*);
};

/// The element lives on the description: it must stay where it is.
bool registerSource(GstPlugin* plugin, const SourceDescription& description);
