#pragma once

#include "supplementary/devicedrivers/rtspcam/rtsp/rtsp_request.h"

/// The user's credentials, and the state of the authentication.
struct RtspCredentials {
    QByteArray user;
    QByteArray password;
    /// The nonce from the camera's latest challenge, and the number of requests that have used it.
    QByteArray nonce = {};
    int nonceCount = 0;
};

/// Adds the credentials that the camera requires in `response`, its rejection of the request. Uses Digest if
/// the camera offers it, and otherwise Basic. Adds nothing if the camera offers no supported method.
void addAuthorization(RtspRequest& request, RtspCredentials& credentials, const RtspParser& response);

/// Returns the name of the algorithm if the camera requires one that isn't supported. Otherwise, returns an
/// empty string.
QString unknownAlgorithm(const RtspParser& response);
