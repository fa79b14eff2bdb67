// OpenGL through EGL on XCB: unlike GLX, it survives that the application destroys its window meanwhile.
#include "base/errors.h"
#include "display/drawing_thread.h"
#include "display/presenter.h"
#include "platform/shared_library.h"
#include "platform/x_connection.h"

#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <GL/gl.h>
#include <xcb/xcb.h>

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <string_view>
#include <utility>
#include <vector>

namespace {

// Loaded when first used, so that the library runs where there is no OpenGL.
struct Functions
{
    // Created once, at the first call, and not destroyed, so that the pointers stay valid while
    // the process ends.
    static const Functions& Get()
    {
        static const Functions& functions = *new Functions;
        return functions;
    }

    template <class Function>
    Function* Find(const char* name) const
    {
        // Without EGL all the pointers below are null. Open looks at one of them before it calls
        // through any.
        return getProcAddress ? reinterpret_cast<Function*>(getProcAddress(name)) : nullptr;
    }

    // The library, getProcAddress and the functions are initialised in this order, and each step
    // needs the one before.
    platform::SharedLibrary egl{"libEGL.so.1"};
    decltype(eglGetProcAddress)* getProcAddress =
        egl ? egl.Get<decltype(eglGetProcAddress)>("eglGetProcAddress") : nullptr;

// The types come from the headers, where ::name means the global function and not the member it
// declares. As decltype doesn't evaluate it, nothing has to be linked with EGL or OpenGL.
#define FUNCTION(name) decltype(::name)* name = Find<decltype(::name)>(#name)
    FUNCTION(eglGetPlatformDisplay);
    FUNCTION(eglInitialize);
    FUNCTION(eglQueryString);
    FUNCTION(eglBindAPI);
    FUNCTION(eglChooseConfig);
    FUNCTION(eglGetConfigAttrib);
    FUNCTION(eglCreatePlatformWindowSurface);
    FUNCTION(eglCreateContext);
    FUNCTION(eglDestroyContext);
    FUNCTION(eglDestroySurface);
    FUNCTION(eglMakeCurrent);
    FUNCTION(eglSwapInterval);
    FUNCTION(eglSwapBuffers);
    FUNCTION(eglReleaseThread);
    FUNCTION(glGetIntegerv);
    FUNCTION(glEnable);
    FUNCTION(glGenTextures);
    FUNCTION(glBindTexture);
    FUNCTION(glTexParameteri);
    FUNCTION(glTexImage2D);
    FUNCTION(glTexSubImage2D);
    FUNCTION(glViewport);
    FUNCTION(glClearColor);
    FUNCTION(glClear);
    FUNCTION(glBegin);
    FUNCTION(glTexCoord2f);
    FUNCTION(glVertex2f);
    FUNCTION(glEnd);
    FUNCTION(glFinish);
#undef FUNCTION
};

// Shared by all presenters, and never closed: that would unload graphics drivers, which needs the loader's
// lock. Whoever unloads this library has it, and waits for our threads.
struct Connection
{
    xcb_connection_t* x = nullptr;
    EGLDisplay display = EGL_NO_DISPLAY;
};

// Guards the shared connection, and the time in which MakeSurface may have grabbed the server.
std::mutex& ConnectionMutex()
{
    static std::mutex& mutex = *new std::mutex;
    return mutex;
}

// Returns a copy that can be used without the lock. A lost connection is replaced but not closed,
// because presenters opened with it still have its pointer.
Connection Connect()
{
    static Connection connection;
    const Functions& gl = Functions::Get();
    const std::lock_guard lock(ConnectionMutex());
    if (connection.x && platform::IsConnected(connection.x))
        return connection;
    connection = {};
    // xcb_connect returns an object even when it fails, so the error has to be asked for, and
    // xcb_disconnect is due in that case as well.
    xcb_connection_t* x = xcb_connect(nullptr, nullptr);
    const EGLDisplay display = xcb_connection_has_error(x)
                                   ? EGL_NO_DISPLAY
                                   : gl.eglGetPlatformDisplay(EGL_PLATFORM_XCB_EXT, x, nullptr);
    if (display != EGL_NO_DISPLAY && gl.eglInitialize(display, nullptr, nullptr))
        connection = {x, display};
    else
        xcb_disconnect(x);
    return connection;
}

// Shows the picture as a texture on one rectangle. The context is current in the thread that
// called Open, so SetPicture, Show and the destructor have to run in that same thread.
class OpenGlPresenter : public Presenter
{
public:
    ~OpenGlPresenter() override
    {
        // Context and surface are only made once there is a display, so without one nothing is to
        // be given back.
        if (m_display == EGL_NO_DISPLAY)
            return;
        CloseContext();
        gl.eglReleaseThread();
        platform::DropErrors(m_x);
    }

    int Open(uint32_t window, platform::Size largest) override
    {
        m_window = window;
        // The order matters: the pointer is checked before EGL is called, and configurations can
        // only be asked of an open display.
        if (!gl.eglGetPlatformDisplay || !OpenDisplay() || !MakeContext())
            return kNotSupported;
        // The limit can be asked only now, since OpenGL needs a current context. Should the query
        // fail, it remains 0 and the picture is refused.
        GLint limit = 0;
        gl.glGetIntegerv(GL_MAX_TEXTURE_SIZE, &limit);
        if (uint32_t(limit) < largest.width || uint32_t(limit) < largest.height)
            return kCannotCreateTexture;
        GLuint texture = 0;
        gl.glGenTextures(1, &texture);
        gl.glBindTexture(GL_TEXTURE_2D, texture);
        gl.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
        // This can't be left out: the default filter expects mipmaps, and a texture without them
        // counts as incomplete and isn't shown.
        gl.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        gl.glEnable(GL_TEXTURE_2D);
        gl.glClearColor(0, 0, 0, 1);
        ShowBlack(largest);
        DrawingThread::EndBeforeDrivers();
        return kSuccess;
    }

    void SetPicture(const WindowPicture& picture) override
    {
        const auto [width, height] = picture.size;
        if (picture.size != m_textureSize) {
            // On a little-endian machine 0x00RRGGBB lies in memory as blue, green, red and 0,
            // which is GL_BGRA. GL_RGB as the inner format drops the fourth byte, so its 0 isn't
            // taken for transparency.
            gl.glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB, width, height, 0, GL_BGRA, GL_UNSIGNED_BYTE,
                            picture.pixels.data());
            m_textureSize = picture.size;
        } else {
            gl.glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, GL_BGRA, GL_UNSIGNED_BYTE,
                               picture.pixels.data());
        }
    }

    void Show(platform::Size window, bool stretched, bool waitForRefresh) override
    {
        if (!platform::IsConnected(m_x)) // Mesa 22 would go on for up to a minute
            return;
        Draw(window, stretched);
        // Set before each swap, as the caller may decide anew for every picture. With 1 the swap
        // waits for a refresh, with 0 it doesn't.
        gl.eglSwapInterval(m_display, waitForRefresh ? 1 : 0);
        gl.eglSwapBuffers(m_display, m_surface);
    }

private:
    // Drivers compile their shaders with the first pictures, which needs the loader's lock, too. So that is
    // done while the application still waits for the display.
    void ShowBlack(platform::Size size)
    {
        WindowPicture picture;
        picture.Fill(size, 0);
        const xcb_get_geometry_reply_t window = Geometry();
        // The first round creates the texture and the others overwrite it, so both branches of
        // SetPicture are run, and both forms of the rectangle twice.
        for (const bool stretched : {true, false, true, false}) {
            SetPicture(picture);
            Show({window.width, window.height}, stretched, false);
        }
        // Waits until the drawing is done, so that none of this work is left for the first real
        // picture.
        gl.glFinish();
    }

    void Draw(platform::Size window, bool stretched)
    {
        // The window goes from -1 to 1, upwards.
        const float right = stretched ? 1.0f : 2.0f * m_textureSize.width / window.width - 1;
        // A picture of 150 lines in a window of 600 ends at 1 - 300 / 600 = 0.5, a quarter of the
        // way down. One that is larger than the window ends beyond -1 and is cut off there.
        const float bottom = stretched ? -1.0f : 1 - 2.0f * m_textureSize.height / window.height;
        gl.glViewport(0, 0, window.width, window.height);
        // Blackens what an unstretched picture leaves free; after a swap the contents of the back
        // buffer are undefined.
        gl.glClear(GL_COLOR_BUFFER_BIT);
        gl.glBegin(GL_QUADS);
        // The first line of the picture is at v = 0, so v grows downwards while y falls from 1.
        Corner(0, 0, -1, 1);
        Corner(1, 0, right, 1);
        Corner(1, 1, right, bottom);
        Corner(0, 1, -1, bottom);
        gl.glEnd();
    }

    bool OpenDisplay()
    {
        const Connection connection = Connect();
        m_x = connection.x;
        m_display = connection.display;
        // EGL starts each thread with OpenGL ES, so OpenGL has to be chosen here before a context
        // is created.
        return m_display != EGL_NO_DISPLAY && gl.eglBindAPI(EGL_OPENGL_API);
    }

    EGLint Attribute(EGLConfig configuration, EGLint name) const
    {
        EGLint value = 0;
        gl.eglGetConfigAttrib(m_display, configuration, name, &value);
        return value;
    }

    // 0: the window is gone.
    EGLint WindowVisual() const
    {
        // XCB hands over replies that the caller has to free. For a window that is gone there is
        // none, and freeing a null pointer does nothing.
        xcb_get_window_attributes_reply_t* attributes =
            xcb_get_window_attributes_reply(m_x, xcb_get_window_attributes(m_x, m_window), nullptr);
        const EGLint visual = attributes ? EGLint(attributes->visual) : 0;
        std::free(attributes);
        return visual;
    }

    xcb_get_geometry_reply_t Geometry() const
    {
        xcb_get_geometry_reply_t* reply =
            xcb_get_geometry_reply(m_x, xcb_get_geometry(m_x, m_window), nullptr);
        // All zeros when the window is gone, the depth included.
        const xcb_get_geometry_reply_t geometry = reply ? *reply : xcb_get_geometry_reply_t{};
        std::free(reply);
        return geometry;
    }

    // Mesa 22 crashes when it makes a surface for a window that is gone, so the server serves nobody else
    // between our look and its own. Other drivers might talk through a second connection, and wait for ever.
    EGLSurface MakeSurface(EGLConfig configuration)
    {
        const std::lock_guard lock(ConnectionMutex()); // another presenter would end the grab
        const char* vendor = gl.eglQueryString(m_display, EGL_VENDOR);
        if (vendor && std::string_view(vendor).starts_with("Mesa"))
            xcb_grab_server(m_x);
        EGLSurface surface = EGL_NO_SURFACE;
        // The server handles the requests of a connection in order, so once this answer is here
        // the grab is in force, and the window can't go before the surface is made.
        if (WindowVisual() != 0)
            surface = gl.eglCreatePlatformWindowSurface(m_display, configuration, &m_window, nullptr);
        // Sent even if there was no grab, which the server accepts. Without the flush it could
        // wait in the buffer, and all other clients with it.
        xcb_ungrab_server(m_x);
        xcb_flush(m_x);
        return surface;
    }

    std::vector<EGLConfig> Configurations() const
    {
        constexpr EGLint wanted[]{EGL_SURFACE_TYPE, EGL_WINDOW_BIT, EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT,
                                  EGL_NONE};
        EGLint count = 0;
        // Without an array the first call only counts, and the second fills the vector of that
        // size.
        gl.eglChooseConfig(m_display, wanted, nullptr, 0, &count);
        std::vector<EGLConfig> configurations(count);
        gl.eglChooseConfig(m_display, wanted, configurations.data(), count, &count);
        return configurations;
    }

    // Not every visual has a configuration of its own: then one of the same depth does, or any.
    bool MakeContext()
    {
        const EGLint visual = WindowVisual(), depth = Geometry().depth;
        std::vector<EGLConfig> configurations = Configurations();
        // Being stable, the sort keeps the order in which EGL prefers configurations within each
        // of the three ranks. For a window of depth 24, one of 32 bits with another visual comes
        // last.
        std::ranges::stable_sort(configurations, {}, [&](EGLConfig configuration) {
            return Attribute(configuration, EGL_NATIVE_VISUAL_ID) == visual ? 0
                   : Attribute(configuration, EGL_BUFFER_SIZE) == depth     ? 1
                                                                            : 2;
        });
        // Stops at the first configuration that opens. The window is looked for before each
        // attempt, as it may go in between, and then the rest are passed over.
        return std::ranges::any_of(configurations, [&](EGLConfig configuration) {
            return WindowVisual() != 0 && OpenContext(configuration);
        });
    }

    bool OpenContext(EGLConfig configuration)
    {
        m_surface = MakeSurface(configuration);
        if (m_surface != EGL_NO_SURFACE)
            m_context = gl.eglCreateContext(m_display, configuration, EGL_NO_CONTEXT, nullptr);
        // Without a surface no context was created, so this one condition covers all three
        // failures. CloseContext then sets both back, and the next configuration starts afresh.
        if (m_context != EGL_NO_CONTEXT && gl.eglMakeCurrent(m_display, m_surface, m_surface, m_context))
            return true;
        CloseContext();
        return false;
    }

    void CloseContext()
    {
        // What is current would live on after being destroyed, so it is let go first. The
        // exchanges below make a second call find nothing to destroy, as happens when Open fails
        // and the destructor follows.
        gl.eglMakeCurrent(m_display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
        if (m_context != EGL_NO_CONTEXT)
            gl.eglDestroyContext(m_display, std::exchange(m_context, EGL_NO_CONTEXT));
        if (m_surface != EGL_NO_SURFACE)
            gl.eglDestroySurface(m_display, std::exchange(m_surface, EGL_NO_SURFACE));
    }

    void Corner(float u, float v, float x, float y)
    {
        gl.glTexCoord2f(u, v);
        gl.glVertex2f(x, y);
    }

    const Functions& gl = Functions::Get();
    uint32_t m_window = 0;
    xcb_connection_t* m_x = nullptr;
    EGLDisplay m_display = EGL_NO_DISPLAY;
    EGLSurface m_surface = EGL_NO_SURFACE;
    EGLContext m_context = EGL_NO_CONTEXT;
    // Empty at first, so that the first picture creates the texture.
    platform::Size m_textureSize{};
};

}

std::unique_ptr<Presenter> MakeOpenGlPresenter()
{
    return std::make_unique<OpenGlPresenter>();
}
