// Must be included before Qt, which has a macro called "signals".
#include <libsecret/secret.h>

#include "common/system/profile_file.h"
#include "common/system/raise.h"
#include "supplementary/devicedrivers/rtspcam/password_store.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QJsonDocument>
#include <QJsonObject>
#include <QSaveFile>

#include <mutex>

namespace {

// The name and both attributes identify an entry in the keyring. If one of them changes, passwords
// that were saved before are no longer found.
const SecretSchema schema{
    "com.ventrock.ostrel.NetworkCamera",
    SECRET_SCHEMA_NONE,
    {{"user", SECRET_SCHEMA_ATTRIBUTE_STRING}, {"host", SECRET_SCHEMA_ATTRIBUTE_STRING}},
    0,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr};

/// Protects the file, which all cameras of the process share.
std::mutex fileMutex;

QString filePath() {
    return QString::fromStdString(Common::ProfileFile("camera_passwords.json").path());
}

// For example, user "admin" and host "cam1" give "admin@cam1".
QString fileKey(const QByteArray& user, const QByteArray& host) {
    return QString::fromUtf8(user + '@' + host);
}

// A missing file or invalid JSON counts as an empty list. The caller must hold `fileMutex`, and
// keep it until `writeFile` if it changes the list, or another camera's entry could get lost.
QJsonObject readFile() {
    QFile file(filePath());
    return file.open(QIODevice::ReadOnly) ? QJsonDocument::fromJson(file.readAll()).object() : QJsonObject();
}

void writeFile(const QJsonObject& passwords) {
    QDir().mkpath(QFileInfo(filePath()).path());
    // `QSaveFile` writes to a temporary file and replaces the real one only in `commit`. After a
    // failure, the previous passwords are still there.
    QSaveFile file(filePath());
    const QByteArray bytes = QJsonDocument(passwords).toJson();
    // Set the permissions before writing, so that other users can never read the file.
    if (!file.open(QIODevice::WriteOnly | QIODevice::Unbuffered) ||
        !file.setPermissions(QFileDevice::ReadOwner | QFileDevice::WriteOwner) ||
        file.write(bytes) != bytes.size() || !file.commit())
        Common::raise("The password can't be kept in " + file.fileName().toStdString() + ": " +
                      file.errorString().toStdString());
}

/// Repeats a call that failed: the keyring's service may have been restarted since the last one.
template <typename Operation>
auto callKeyring(Operation operation) {
    GError* error = nullptr;
    const auto result = operation(&error);
    // A locked keyring or a cancelled call is final. A second attempt could only bother the user
    // again or delay the end.
    const bool isRejected = g_error_matches(error, SECRET_ERROR, SECRET_ERROR_IS_LOCKED) ||
                            g_error_matches(error, G_IO_ERROR, G_IO_ERROR_CANCELLED);
    const bool isFinal = !error || isRejected;
    g_clear_error(&error);
    if (isFinal)
        return result;
    // Drops the connection that libsecret keeps for the process, so that the second attempt opens
    // a new one. Its error isn't examined: a failure shows only in the result, which is null or
    // false.
    secret_service_disconnect();
    return operation(nullptr);
}

} // namespace

struct PasswordStore::Impl {
    GCancellable* const cancellable = g_cancellable_new();
};

PasswordStore::PasswordStore() : m_impl(new Impl) {}

PasswordStore::~PasswordStore() {
    g_object_unref(m_impl->cancellable);
}

void PasswordStore::cancel() {
    // Nothing resets the cancellable, so each later call that gets it fails at once.
    g_cancellable_cancel(m_impl->cancellable);
}

QByteArray PasswordStore::password(const QByteArray& user, const QByteArray& host) const {
    {
        // The file contains only passwords that couldn't be saved in the keyring. They are newer than those
        // in the keyring.
        const std::lock_guard lock(fileMutex);
        const QString passwordFromFile = readFile().value(fileKey(user, host)).toString();
        if (!passwordFromFile.isEmpty())
            return passwordFromFile.toUtf8();
    }
    // The file's lock is already released here, because the keyring may wait for the user, and
    // other cameras need the file meanwhile.
    char* const found = callKeyring([&](GError** error) {
        return secret_password_lookup_sync(&schema, m_impl->cancellable, error, "user", user.constData(),
                                           "host", host.constData(), nullptr);
    });
    // The array copies the text, so `found` can be freed. Null, after a failure or if there is no
    // entry, becomes an empty array.
    const QByteArray password = found;
    secret_password_free(found);
    return password;
}

void PasswordStore::setPassword(const QByteArray& user, const QByteArray& host,
                                const QByteArray& password) const {
    const QByteArray label = "Ostrel: camera " + host;
    const bool isStored = callKeyring([&](GError** error) {
        return secret_password_store_sync(&schema, SECRET_COLLECTION_DEFAULT, label.constData(),
                                          password.constData(), m_impl->cancellable, error, "user",
                                          user.constData(), "host", host.constData(), nullptr);
    });
    const std::lock_guard lock(fileMutex);
    QJsonObject passwords = readFile();
    const QString key = fileKey(user, host);
    // If the keyring has the password, an entry in the file must go, because `password` would
    // prefer it to the newer one. If there is none, the file isn't written at all.
    if (!isStored)
        passwords[key] = QString::fromUtf8(password);
    else if (passwords.contains(key))
        passwords.remove(key);
    else
        return;
    writeFile(passwords);
}
