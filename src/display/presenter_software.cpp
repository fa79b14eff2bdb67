#include "device/errors.h"
#include "display/presenter.h"

#include <algorithm>

namespace {

class SoftwarePresenter : public Presenter
{
public:
    int Open(uint32_t window, platform::Size largest) override
    {
        m_window = window;
        const bool fits = std::max(largest.width, largest.height) <= kLargestPicture;
        return fits && platform::Desktop::Get()->IsWindow(window) ? kSuccess : kFailure;
    }

    void Show(const Picture& picture, bool stretched, bool) override
    {
        const Picture* shown = &picture;
        if (stretched) {
            const std::optional<platform::Size> area = platform::Desktop::Get()->SizeOf(m_window);
            if (!area)
                return;
            Stretch(picture, *area, m_stretched);
            shown = &m_stretched;
        }
        m_painter.Draw(m_window, shown->pixels.data(), shown->size, {0, 0});
    }

private:
    uint32_t m_window = 0;
    Picture m_stretched;
    platform::Painter m_painter;
};

}

std::unique_ptr<Presenter> MakeSoftwarePresenter()
{
    return std::make_unique<SoftwarePresenter>();
}
