#pragma once

#include "supplementary/filefilt/shared_source.h"

/// Describes an element to GStreamer.
struct SourceDescription {
    const char *type, *name, *longName, *kind, *purpose, *caps;
    SharedSource* (*create)(GstBaseSrc*);
};

/// Registers an element. `description` must never be destroyed, because the element uses it.
bool registerSource(GstPlugin* plugin, const SourceDescription& description);
