/*
 * Writes images to a TIFF file by letting the TIFF library work on a `PendingPage` instead of the
 * file. `write` begins a page, opens the library's handle if there is none, sends tags and rows
 * through the callbacks into memory, and then commits them to `m_file`. The handle is kept for the
 * next page, but dropped after a failure. The first page can carry a mark that ties the file to
 * the end of another one, which `isContinuation` checks.
 */
#include "software/file_export_filters/tiff/tiff_file.h"

#include <tiffio.h>

#include <QCryptographicHash>

#include <algorithm>
#include <cstdio>
#include <new>

namespace {

constexpr std::uint32_t subSecTimeTag = 37520;

PendingPage& pageOf(thandle_t handle) {
    return *static_cast<PendingPage*>(handle);
}
tmsize_t readFile(thandle_t handle, void* data, tmsize_t size) {
    return pageOf(handle).read(data, std::uint64_t(size));
}
tmsize_t writeFile(thandle_t handle, void* data, tmsize_t size) {
    // An exception must not pass through the library's C code. The library takes -1 as a failed
    // write.
    try {
        return pageOf(handle).write(data, std::uint64_t(size));
    } catch (const std::bad_alloc&) {
        return -1;
    }
}
toff_t seekFile(thandle_t handle, toff_t offset, int origin) {
    PendingPage& page = pageOf(handle);
    // Negative offsets work although `toff_t` is unsigned, because the sum wraps around: at
    // position 100, an offset of -4 gives 96.
    page.seek(offset + (origin == SEEK_CUR ? page.position() : origin == SEEK_END ? page.size() : 0));
    return page.position();
}
toff_t fileSize(thandle_t handle) {
    return pageOf(handle).size();
}
int closeFile(thandle_t) {
    return 0;
}

// Returning 1 keeps the library from also calling its global handler. The text must be empty
// beforehand, or a new error is not stored.
int keepFirstError(TIFF*, void* error, const char*, const char* format, va_list arguments) {
    QString& text = *static_cast<QString*>(error);
    if (text.isEmpty())
        text = QString::vasprintf(format, arguments);
    return 1;
}
int ignoreWarning(TIFF*, void*, const char*, const char*, va_list) {
    return 1;
}

/// Sets the time of the image. The fraction of the second has a separate tag.
void setTime(TIFF* tiff, Common::Timestamp time) {
    // Without its fraction, the time can't be rounded up to the next second, which would
    // contradict the separate tag.
    const Common::Timestamp second = time - time.ticks() % Common::Timestamp::ticksPerSecond;
    std::string text = second.toUtcString(0).c_str();
    if (text.empty())
        return;
    std::ranges::replace(text, '-', ':'); // in the date, too, as the format requires
    TIFFSetField(tiff, TIFFTAG_DATETIME, text.c_str());

    // The library only knows this tag from the files of cameras, and forgets it after each page.
    static char name[] = "SubSecTime";
    const TIFFFieldInfo field{subSecTimeTag, -1, -1, TIFF_ASCII, FIELD_CUSTOM, 1, 0, name};
    TIFFMergeFieldInfo(tiff, &field, 1);
    const Common::DateTime parts = time.toUtcDateTime();
    char microseconds[16];
    // The digits are decimals of a second, so leading zeros count: 7 ms and 45 µs give 7045,
    // written as "007045".
    std::snprintf(microseconds, sizeof microseconds, "%06d", parts.milliseconds * 1000 + parts.microseconds);
    TIFFSetField(tiff, subSecTimeTag, microseconds);
}

using Options = std::unique_ptr<TIFFOpenOptions, decltype(&TIFFOpenOptionsFree)>;

// The library copies the options when it opens a file, but keeps the pointer to `error`. So the
// text must outlive the handle.
Options quietOptions(QString* error) {
    Options options(TIFFOpenOptionsAlloc(), TIFFOpenOptionsFree);
    if (options) {
        TIFFOpenOptionsSetErrorHandlerExtR(options.get(), keepFirstError, error);
        TIFFOpenOptionsSetWarningHandlerExtR(options.get(), ignoreWarning, nullptr);
    }
    return options;
}

/// Returns the text that identifies a file in its continuation. It is unique, because no other file ends with
/// the same picture, taken at the same time.
QByteArray continuationOf(const QString& path) {
    constexpr qint64 size = 1 << 20;
    QFile file(path);
    if (!file.open(QFile::ReadOnly | QFile::Unbuffered) ||
        !file.seek(std::max<qint64>(file.size() - size, 0)))
        return {};
    return "Continues " + QCryptographicHash::hash(file.read(size), QCryptographicHash::Sha256).toHex();
}

} // namespace

// Closing may make the library flush unfinished data. For the handle of `m_page`, that only
// reaches memory, and the next `begin` discards it.
void TiffFile::Close::operator()(tiff* handle) const {
    TIFFClose(handle);
}

bool TiffFile::open(const QString& path) {
    close();
    return begin(m_file.open(path), false);
}

bool TiffFile::openForPages(const QString& path, QIODevice::OpenMode mode, bool big) {
    close();
    return begin(m_file.openForMultipleFrames(path, QIODevice::ReadWrite | mode), big);
}

bool TiffFile::openContinuation(const QString& previous, const QString& path, bool big) {
    const bool isOpen = openForPages(path, QIODevice::NewOnly, big);
    // Set after `openForPages`, which clears the mark. The previous file must be complete by now,
    // because the mark depends on its last bytes.
    if (isOpen)
        m_continuationMark = continuationOf(previous);
    return isOpen;
}

bool TiffFile::isContinuation(const QString& previous, const QString& path) {
    QString error;
    const Options options = quietOptions(&error);
    const std::unique_ptr<tiff, Close> file(TIFFOpenExt(QFile::encodeName(path), "r", options.get()));
    const char* name = nullptr;
    if (!file || !TIFFGetField(file.get(), TIFFTAG_DOCUMENTNAME, &name))
        return false;
    const QByteArray expected = continuationOf(previous);
    // If the previous file can't be read, the expected text is empty and must not match an empty
    // name.
    return !expected.isEmpty() && name == expected;
}

bool TiffFile::begin(bool isOpen, bool big) {
    m_continuationMark.clear();
    m_page.forgetPreviousPage();
    m_isBig = big;
    m_pageCount = 0;
    if (!isOpen)
        m_error = m_file.errorString();
    return isOpen;
}

void TiffFile::close() {
    m_handle.reset();
    m_file.close();
}

bool TiffFile::finish() {
    m_handle.reset();
    if (m_file.finish())
        return true;
    m_error = "Error writing TIFF file. " + m_file.errorString();
    return false;
}

bool TiffFile::write(const Image& image, bool isPage) {
    m_error.clear();
    // Has to come before `openHandle`, because the library writes the header of an empty file into
    // the page. The size is an estimate: 64 MiB of pixels reserve 65 MiB and 4 KiB.
    m_page.begin(image.bytes() + image.bytes() / 64 + 4096);
    if (!m_handle)
        m_handle = openHandle();
    if (!m_handle) {
        m_error = "Unable to initialize TIFF library. " + m_error;
        return false;
    }
    if (writeImage(image, isPage)) {
        if (m_page.commit()) {
            ++m_pageCount;
            return true;
        }
        m_error = m_file.errorString();
        // Removes what was written of the page, so that the file ends with the previous one again.
        if (isPage)
            m_file.cutAt(m_page.start());
    }
    m_error = "Error writing TIFF file. " + m_error;
    // The library assumes that the image has been written, so let it read the file again.
    m_handle.reset();
    return false;
}

std::unique_ptr<tiff, TiffFile::Close> TiffFile::openHandle() {
    const Options options = quietOptions(&m_error);
    if (!options)
        return nullptr;
    // The library reads the header from the current position, which is still where the last page
    // left it.
    m_page.seek(0);
    // Appending also works for an empty file.
    return std::unique_ptr<tiff, Close>(TIFFClientOpenExt("", m_isBig ? "a8" : "a", &m_page, readFile,
                                                          writeFile, seekFile, closeFile, fileSize, nullptr,
                                                          nullptr, options.get()));
}

bool TiffFile::writeImage(const Image& image, bool isPage) {
    TIFF* const tiff = m_handle.get();
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC,
                 image.samplesPerPixel == 1 ? PHOTOMETRIC_MINISBLACK : PHOTOMETRIC_RGB);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, image.bitsPerSample);
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, image.samplesPerPixel);
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, image.width);
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, image.height);
    // A strip has up to 8192 pixels, but at least one row: a width of 1920 gives 4 rows, and a
    // width of 10000 gives 0, which is raised to 1.
    TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, std::max(8192 / std::max(image.width, 1u), 1u));
    TIFFSetField(tiff, TIFFTAG_COMPRESSION, image.compress ? COMPRESSION_LZW : COMPRESSION_NONE);
    TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    TIFFSetField(tiff, TIFFTAG_SOFTWARE, "Lumetra");
    setTime(tiff, image.time);
    if (isPage) {
        // Numbers begin at 0, so the first 65536 pages get one. A total of 0 means that the number
        // of pages is unknown.
        TIFFSetField(tiff, TIFFTAG_SUBFILETYPE, FILETYPE_PAGE);
        // The field has 16 bits.
        if (m_pageCount <= 0xFFFF)
            TIFFSetField(tiff, TIFFTAG_PAGENUMBER, int(m_pageCount), 0);
        if (m_pageCount == 0 && !m_continuationMark.isEmpty())
            TIFFSetField(tiff, TIFFTAG_DOCUMENTNAME, m_continuationMark.constData());
    }
    for (std::uint32_t y = 0; y < image.height; ++y)
        if (TIFFWriteScanline(tiff, image.rows.row(y), y, 0) != 1)
            return false;
    // Completes the last strip and adds the page's directory, still only in memory until `commit`.
    return TIFFWriteDirectory(tiff) == 1;
}
