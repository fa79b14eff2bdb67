/*
 * Shows pictures by handing their pixels to a painter, with no graphics library of its own.
 * SetPicture comes before Show and keeps only a pointer, so the picture has to live until the next
 * one. Show makes the stretched copy when it is first needed.
 */
#include "base/errors.h"
#include "display/presenter.h"

#include <utility>

namespace {

class SoftwarePresenter : public Presenter
{
public:
    int Open(uint32_t window, platform::Size) override
    {
        m_window = window;
        return kSuccess;
    }

    void SetPicture(const WindowPicture& picture) override
    {
        m_picture = &picture;
        // Marks the stretched copy as outdated, even if the window keeps its size.
        m_stretched.size = {};
    }

    void Show(platform::Size window, bool stretched, bool) override
    {
        if (stretched && m_stretched.size != window)
            Stretch(*m_picture, window, m_stretched);
        const WindowPicture& shown = stretched ? m_stretched : *m_picture;
        const bool coversAll = shown.size.width >= window.width && shown.size.height >= window.height;
        // The exchange stands first so that the size is recorded even when the picture covers the
        // window.
        if (std::exchange(m_drawnSize, shown.size) != shown.size && !coversAll)
            platform::Desktop::Get()->Clear(m_window); // of the former picture
        m_painter.Draw(m_window, shown.pixels.data(), shown.size, {0, 0});
    }

private:
    uint32_t m_window = 0;
    const WindowPicture* m_picture = nullptr;
    WindowPicture m_stretched;
    platform::Size m_drawnSize{};
    platform::Painter m_painter;
};

}

std::unique_ptr<Presenter> MakeSoftwarePresenter()
{
    return std::make_unique<SoftwarePresenter>();
}
