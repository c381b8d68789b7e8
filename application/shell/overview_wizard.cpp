/*
 * Builds one wizard page from each entry of a constant table: HTML text at the top and, if the
 * entry names one, an animation below it. Before the text is inserted, the organization's domain
 * and the alignment of the icons are filled in and the icons are registered with the document. An
 * animation runs only while its page is shown. The window is not modal and deletes itself when it
 * is closed, so it must be created with new.
 */
#include "application/shell/overview_wizard.h"

#include <QCoreApplication>
#include <QIcon>
#include <QLabel>
#include <QMovie>
#include <QRegularExpression>
#include <QScreen>
#include <QTextBrowser>
#include <QVBoxLayout>

namespace Ostrel {

namespace {

/// One page of the overview. The defaults are those of most pages.
struct Page {
    const char* title;
    // This is HTML, so a literal "<" has to be escaped. Each %1 becomes the organization's domain.
    // Icons must be written as src=":...ico", or addIcons() doesn't find them.
    const char* text;
    /// If this is null, the text fills the page.
    const char* animation = nullptr;
    // The fixed height of the text box in pixels. Longer text gets a scroll bar, so raise this for
    // a page with more lines.
    int textHeight = 110;
    // A style sheet declaration for the animation's label. If it is empty, the background stays as
    // it is.
    const char* ground = "";
};

// The pages in the order in which they are shown. The subtitles take their total from the size of
// this table, so a new entry needs nothing else but the image file for its animation.
constexpr Page pages[] = {
    {
        .title = "Welcome to Ostrel!",
        .text =
            "Ostrel records and reviews video from industrial cameras: USB3 Vision and GigE Vision cameras "
            "that comply with GenICam, network cameras and webcams.<br>"
            "This overview helps you to get started. You can try everything out while this overview is open.",
        .animation = "welcome",
        .textHeight = 130,
        .ground = "background-color: white",
    },
    {
        .title = "Create Cameras",
        .text = "The first step is to create a camera: click <img src=\":/images/icons/add_camera.ico\">. "
                "If there is no camera yet, the New Camera Wizard starts after this overview.",
        .animation = "new_camera",
    },
    {
        .title = "Show/Hide Cameras",
        .text =
            "Your cameras are listed on the left. They show live video by default. "
            "<img src=\":/images/icons/show_camera.ico\"> and <img src=\":/images/icons/hide_camera.ico\"> "
            "start and stop it.",
        .animation = "show_hide",
    },
    {
        .title = "Record Perspective",
        .text =
            "Here you manage your cameras and record them. The large record button records the selected "
            "cameras, which are outlined in blue. &lt;Shift&gt;-click or &lt;Ctrl&gt;-click selects several.",
        .animation = "record_perspective",
    },
    {
        .title = "Review Perspective",
        .text = "Here you review, export and manage recordings. The large review button plays the selected "
                "recording, a click on the timeline goes to that moment. The list above it selects another "
                "recording.",
        .animation = "review_perspective",
    },
    {
        .title = "Export",
        .text = "Click the export button to export a recording to one of several file formats such as TIFF, "
                "JPEG or MP4.",
        .animation = "export",
    },
    {
        .title = "Recording Formats",
        .text =
            "A recording is a single file, which you can review and export. To record in another format too, "
            "for example TIFF, add it with <img src=\":/images/icons/add_format.ico\"> on the tab \"Record\" "
            "of the application settings. There you can also change the default format.",
        .animation = "record_format",
        .textHeight = 130,
    },
    {
        .title = "Help",
        .text = "Click <img src=\":/images/icons/help.ico\"> at the top right, behind this window, then "
                "anything in the program: the help opens at the page about it.",
        .animation = "help",
    },
    {
        .title = "Done",
        .text = "<p align=center><img src=\":/images/icons/check.png\" align=center></p>"
                "<br>You are ready to record from USB3 Vision, GigE Vision and network cameras.<br><br>"
                "This overview is shown again by <img src=\":/images/icons/overview_wizard.ico\"> at the top "
                "right, behind this window.<br><br>"
                "Questions and comments are welcome: <a href=\"https://www.%1/support\">www.%1/support</a>, "
                "<a href=\"mailto:support@%1\">support@%1</a>",
        .textHeight = 380,
    },
};

/// An animation that fills the remaining space of the page, but is never enlarged.
class Animation : public QLabel {
public:
    explicit Animation(const QString& file) : m_movie(file) {
        // A movie has no current pixmap until a frame has been read, and the original size is
        // needed for the limits below.
        m_movie.jumpToFrame(0);
        m_size = m_movie.currentPixmap().size();
        setMovie(&m_movie);
        setAlignment(Qt::AlignCenter);
        // The label's size hint follows the current frame. If the layout respected it, the page
        // could not shrink below the size of that frame.
        setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
        // Leaves room for the border of 3 pixels on each side that GenericPage sets, so that the
        // movie can still reach its original size.
        setMaximumSize(m_size + QSize(6, 6));
    }
    QMovie& movie() { return m_movie; }

protected:
    void resizeEvent(QResizeEvent* event) override {
        QLabel::resizeEvent(event);
        // Fits the movie into the label and keeps its proportions. For an original of 600 x 400
        // and a space of 800 x 300, the bound is 600 x 300 and the result 450 x 300. In a space of
        // 900 x 700 it stays at 600 x 400.
        m_movie.setScaledSize(m_size.scaled(contentsRect().size().boundedTo(m_size), Qt::KeepAspectRatio));
    }

private:
    QMovie m_movie;
    QSize m_size;
};

// A page with text and, optionally, an animation. m_animation stays null on a page without one, so
// the event handlers have to check it.
class GenericPage : public QWizardPage {
public:
    GenericPage(const Page& page, const QString& subtitle);

protected:
    void showEvent(QShowEvent* event) override {
        QWizardPage::showEvent(event);
        if (m_animation)
            m_animation->movie().start();
    }
    /// Stops the animation. It starts from the beginning when the page is shown again.
    void hideEvent(QHideEvent* event) override {
        QWizardPage::hideEvent(event);
        if (m_animation)
            m_animation->movie().stop();
    }

private:
    Animation* m_animation = nullptr;
};

/// Adds the icons in `text` to the document. Otherwise the text would show the smallest image of each icon.
void addIcons(QTextDocument& document, const QString& text) {
    // Captures the path without its leading colon, for example "/images/icons/help.ico". Other
    // images, such as the PNG file on the last page, don't match and are loaded in the usual way.
    static const QRegularExpression icon("src=\":([^\"]*\\.ico)\"");
    for (auto found = icon.globalMatch(text); found.hasNext();) {
        const QString path = ':' + found.next().captured(1);
        // The document looks up an image named ":/..." under the URL "qrc:/...", so the pixmap
        // must be registered under that form to be found.
        document.addResource(QTextDocument::ImageResource, QUrl("qrc" + path), QIcon(path).pixmap(32));
    }
}

GenericPage::GenericPage(const Page& page, const QString& subtitle) {
    setTitle(QString("<font size=\"16\">%1</font>").arg(page.title));
    setSubTitle(subtitle);
    auto* browser = new QTextBrowser;
    browser->setOpenExternalLinks(true);
    browser->setFixedHeight(page.textHeight);
    browser->setFont(QFont(browser->font().family(), 14));
    // The last replacement adds the style after the closing quote of the path, so that the pattern
    // in addIcons(), which ends at this quote, still matches.
    const QString text = QString(page.text)
                             .replace("%1", QCoreApplication::organizationDomain())
                             .replace(".ico\"", ".ico\" style=\"vertical-align: middle\"");
    addIcons(*browser->document(), text);
    browser->insertHtml(text);
    // Inserting leaves the cursor at the end, and a text longer than the box would be shown
    // scrolled down.
    browser->moveCursor(QTextCursor::Start);

    auto* layout = new QVBoxLayout(this);
    layout->addWidget(browser);
    if (!page.animation)
        return;
    // The name "export" gives ":/images/icons/overview_wizard_export.gif".
    m_animation = new Animation(QString(":/images/icons/overview_wizard_%1.gif").arg(page.animation));
    m_animation->setStyleSheet(QString("QLabel{ border: 3px solid black; %1 }").arg(page.ground));
    layout->addWidget(m_animation, 1);
}

} // namespace

OverviewWizard::OverviewWizard() : WizardWindow("Ostrel Overview") {
    setWindowModality(Qt::NonModal);
    setWindowFlag(Qt::WindowStaysOnTopHint);
    setAttribute(Qt::WA_DeleteOnClose);
    setOption(IndependentPages);
    setOption(NoCancelButtonOnLastPage);
    // pageIds() holds the pages added so far, so the first of the nine gets "Page 1 of 9".
    for (const Page& page : pages)
        addPage(
            new GenericPage(page, QString("Page %1 of %2").arg(pageIds().size() + 1).arg(std::size(pages))));
    // All pages have the same size, so that "Next" stays under the mouse. The overview is on the right of the
    // screen, because most pages are about what is on the left.
    const QRect screen = parentWidget()->screen()->availableGeometry();
    // An allowance for the window frame, which size() doesn't include. If the available area is
    // 1366 x 700, the window gets 700 x 660 instead of 700 x 720.
    constexpr QSize frame(10, 40);
    resize(QSize(700, 720).boundedTo(screen.size() - frame));
    move(screen.right() - width() - frame.width(), screen.top());
}

} // namespace Ostrel
