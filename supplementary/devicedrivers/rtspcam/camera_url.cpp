#include "supplementary/devicedrivers/rtspcam/camera_url.h"

#include <QList>

namespace {

/// Where the host begins.
int hostStart(const QByteArray& url) {
    const int slashes = url.indexOf("//");
    return slashes < 0 ? 0 : slashes + 2;
}

/// Where the path begins, or the URL ends.
int pathStart(const QByteArray& url) {
    const int slash = url.indexOf('/', hostStart(url));
    return slash < 0 ? url.size() : slash;
}

} // namespace

CameraUrl::CameraUrl(const QByteArray& whole) : url(whole.trimmed()) {
    // Passwords may contain an at sign too, and so may paths.
    const int start = hostStart(url), at = url.left(pathStart(url)).lastIndexOf('@');
    if (at < start)
        return;
    const QByteArray credentials = url.mid(start, at - start);
    user = credentials.split(':').first();
    password = credentials.mid(user.size() + 1);
    url.remove(start, at + 1 - start);
}

QByteArray CameraUrl::hostPart() const {
    return url.mid(hostStart(url), pathStart(url) - hostStart(url));
}

QByteArray CameraUrl::withoutPort() const {
    const int colon = url.indexOf(':', hostStart(url)), path = pathStart(url);
    return colon < 0 || colon > path ? url : url.left(colon) + url.mid(path);
}

QByteArray CameraUrl::withoutPassword() const {
    return user.isEmpty() ? url : QByteArray(url).insert(hostStart(url), user + '@');
}
