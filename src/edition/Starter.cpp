// The program that people start on a disc. From a CD the viewer needs many seconds before it can show
// anything, so this program, which needs only the C library, shows at once that something happens. It also
// clears up after a viewer that was killed.
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "StarterNews.h"
#include "StarterPictures.h"

namespace {

constexpr int stripWidth = 90, stripHeight = 4, stepMs = 60, longestMs = 120000;

// Loads libX11 at run time, so that this program starts without it, too. The viewer then says what is
// missing.
struct X11 {
    void* library = dlopen("libX11.so.6", RTLD_NOW);
    bool isComplete = library != nullptr;

    template <class Function>
    Function Find(const char* name, Function) {
        void* const found = library ? dlsym(library, name) : nullptr;
        isComplete = isComplete && found;
        return reinterpret_cast<Function>(found);
    }
#define X11_FUNCTION(name) decltype(&::name) const name = Find(#name, static_cast<decltype(&::name)>(nullptr))
    X11_FUNCTION(XOpenDisplay);
    X11_FUNCTION(XCloseDisplay);
    X11_FUNCTION(XCreateSimpleWindow);
    X11_FUNCTION(XStoreName);
    X11_FUNCTION(XInternAtom);
    X11_FUNCTION(XChangeProperty);
    X11_FUNCTION(XSelectInput);
    X11_FUNCTION(XMapWindow);
    X11_FUNCTION(XMoveWindow);
    X11_FUNCTION(XPending);
    X11_FUNCTION(XNextEvent);
    X11_FUNCTION(XCreateImage);
    X11_FUNCTION(XPutImage);
    X11_FUNCTION(XSetForeground);
    X11_FUNCTION(XFillRectangle);
    X11_FUNCTION(XFlush);
#undef X11_FUNCTION
};

class Sign {
public:
    Sign() : m_display(m_x.isComplete ? m_x.XOpenDisplay(nullptr) : nullptr) {
        if (!m_display) return;
        const int screen = DefaultScreen(m_display);
        m_context = DefaultGC(m_display, screen);
        m_window = m_x.XCreateSimpleWindow(m_display, RootWindow(m_display, screen), 0, 0, openingWidth,
                                           openingHeight, 0, 0, openingGround * 0x10101);
        m_x.XStoreName(m_display, m_window, "Pellam");
        const Atom type = m_x.XInternAtom(m_display, "_NET_WM_WINDOW_TYPE_SPLASH", False);
        m_x.XChangeProperty(m_display, m_window, m_x.XInternAtom(m_display, "_NET_WM_WINDOW_TYPE", False),
                            XA_ATOM, 32, PropModeReplace, reinterpret_cast<const unsigned char*>(&type), 1);
        m_x.XSelectInput(m_display, m_window, ExposureMask | ButtonPressMask);
        m_x.XMapWindow(m_display, m_window);
        m_x.XMoveWindow(m_display, m_window, (DisplayWidth(m_display, screen) - openingWidth) / 2,
                        (DisplayHeight(m_display, screen) - openingHeight) / 2);
        Show(openingPicture);
    }
    ~Sign() {
        if (m_display) m_x.XCloseDisplay(m_display);
    }
    Sign(const Sign&) = delete;
    Sign& operator=(const Sign&) = delete;

    bool IsShown() const { return m_display != nullptr; }

    void Show(const unsigned char (&greys)[openingWidth * openingHeight]) {
        const int screen = DefaultScreen(m_display);
        if (DefaultDepth(m_display, screen) < 24) return;
        static unsigned pixels[openingWidth * openingHeight];
        std::transform(std::begin(greys), std::end(greys), pixels,
                       [](unsigned grey) { return grey * 0x10101U; });
        if (!m_picture)
            m_picture = m_x.XCreateImage(m_display, DefaultVisual(m_display, screen),
                                         unsigned(DefaultDepth(m_display, screen)), ZPixmap, 0,
                                         reinterpret_cast<char*>(pixels), openingWidth, openingHeight, 32, 0);
        Paint();
    }

    /// Handles the window's events. False when the user has clicked on it.
    bool Answer() {
        bool isWanted = true;
        while (m_x.XPending(m_display) > 0) {
            XEvent event;
            m_x.XNextEvent(m_display, &event);
            if (event.type == Expose) Paint();
            if (event.type == ButtonPress) isWanted = false;
        }
        return isWanted;
    }

    void Step() {
        Answer();
        constexpr int way = openingWidth + stripWidth, speed = 8;
        m_place = (m_place + speed) % way;
        Fill(0, openingWidth, openingGround * 0x10101);
        Fill(std::max(0, m_place - stripWidth), std::min(stripWidth, m_place), 0xEE8100);
        m_x.XFlush(m_display);
    }

private:
    void Paint() {
        if (m_picture)
            m_x.XPutImage(m_display, m_window, m_context, m_picture, 0, 0, 0, 0, openingWidth, openingHeight);
        m_x.XFlush(m_display);
    }
    void Fill(int x, int width, unsigned long color) {
        m_x.XSetForeground(m_display, m_context, color);
        m_x.XFillRectangle(m_display, m_window, m_context, x, openingHeight - stripHeight, unsigned(width),
                           stripHeight);
    }

    X11 m_x;
    Display* m_display;
    Window m_window = 0;
    GC m_context = nullptr;
    XImage* m_picture = nullptr;
    int m_place = 0;
};

// Shows a small window until the viewer has a window or has ended. Returns the last news from the viewer. A
// viewer that does not even start lacks a library of this computer; only this program can say so.
char showSign(int viewer) {
    char news = 0;
    Sign sign;
    if (!sign.IsShown()) return news;
    pollfd end = {viewer, POLLIN, 0};
    for (int waited = 0; waited < longestMs && news != ViewerIsShown; waited += stepMs) {
        if (poll(&end, 1, stepMs) == 0)
            sign.Step();
        else if (read(viewer, &news, 1) != 1)
            break;
    }
    if (news != ViewerIsCalled) return news;
    sign.Show(failurePicture);
    for (int waited = 0; waited < longestMs && sign.Answer(); waited += stepMs) poll(nullptr, 0, stepMs);
    return news;
}

// A killed viewer has left its folder with the patient's images. Another viewer process removes it, since it
// knows which folders are still in use.
void clearUp(int viewer, char news, pid_t process, const char* program) {
    while (read(viewer, &news, 1) == 1) {
    }
    if (news != ViewerIsRunning && news != ViewerIsShown) return;
    // The killed process can still hold its folder for a moment after it has closed the socket.
    pollfd end = {int(syscall(SYS_pidfd_open, process, 0)), POLLIN, 0};
    if (end.fd >= 0) poll(&end, 1, longestMs);
    setenv(clearsUp, "", 1);
    execl(program, program, nullptr);
}

// Reads the viewer's files into the computer's memory, one after the other. The viewer itself would go back
// and forth between its libraries, and a CD drive needs longer to find a place than to read 200 KB.
void readInOrder(const char* folder) {
    char path[PATH_MAX + NAME_MAX], name[NAME_MAX];
    std::snprintf(path, sizeof path, "%s/ReadFirst.txt", folder);
    FILE* const list = std::fopen(path, "r");
    if (!list) return;
    static char block[1 << 20];
    while (std::fscanf(list, "%254s", name) == 1) {
        std::snprintf(path, sizeof path, "%s/%s", folder, name);
        const int file = open(path, O_RDONLY);
        while (file >= 0 && read(file, block, sizeof block) > 0) {
        }
        if (file >= 0) close(file);
    }
    std::fclose(list);
}

}  // namespace

int main(int, char** arguments) {
    char folder[PATH_MAX + 32] = {}, program[PATH_MAX + 64];
    if (readlink("/proc/self/exe", folder, PATH_MAX) <= 0) return 1;
    std::strcpy(std::strrchr(folder, '/'), "/Library");
    std::snprintf(program, sizeof program, "%s/Viewer", folder);

    int ends[2], sign = -1;
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) == 0) {
        // The small window is shown by a grandchild. This process becomes the viewer, which should have no
        // child that it does not know.
        const pid_t viewer = getpid(), child = fork();
        if (child == 0) {
            close(ends[1]);
            setsid();  // a closed terminal ends the viewer, but not this process
            if (fork() == 0) clearUp(ends[0], showSign(ends[0]), viewer, program);
            _exit(0);
        }
        if (child > 0) waitpid(child, nullptr, 0);
        close(ends[0]);
        sign = ends[1];
        char number[16];
        std::snprintf(number, sizeof number, "%d", sign);
        setenv("PELLAM_SIGN", number, 1);
    }
    readInOrder(folder);
    if (sign >= 0) send(sign, &ViewerIsCalled, 1, MSG_NOSIGNAL);
    execv(program, arguments);
    std::perror(program);
    return 1;
}
