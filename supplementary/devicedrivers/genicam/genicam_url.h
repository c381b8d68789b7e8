#pragma once

#include <QByteArray>
#include <QString>

#include <cstdint>

/// The location of the description in the memory of a GigE Vision camera. The camera provides it as a string,
/// such as "Local:Cam.zip;8000;1A2B", with the file name, and the address and the length in hexadecimal.
class GenicamUrl {
public:
    enum FileType : int { Unusable = 0, Xml = 112, Zip = 113 };

    /// Returns false if `text` doesn't name a usable file in the camera's memory.
    static bool parse(GenicamUrl& url, const QByteArray& text);

    /// Returns the name without a folder, even if the camera specifies one.
    const QString& fileName() const { return m_fileName; }
    FileType fileType() const { return m_fileType; }
    std::uint32_t address() const { return m_address; }
    std::uint32_t length() const { return m_length; }

private:
    QString m_fileName;
    FileType m_fileType = Unusable;
    std::uint32_t m_address = 0;
    std::uint32_t m_length = 0;
};
