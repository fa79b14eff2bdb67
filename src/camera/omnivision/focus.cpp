// The commands for the module's lens.
#include "camera/omnivision/ov5640.h"

#include "base/command_buffer.h"
#include "img/image_descriptor.h"

using namespace camera::omnivision;

namespace camera {

namespace {

// The window counts in fields, 255 in each direction over any image.
constexpr int32_t kFields = 255;
constexpr VY_PAIR kFirstField{0, 0}, kLastField{245, 245}, kSmallestWindow{10, 10}, kExtent{kFields, kFields},
    kStep{1, 1};

// The pixels under a range of fields.
struct Pixels
{
    int32_t first, count;
};

Pixels PixelsUnder(int32_t field, int32_t fields, uint32_t size)
{
    const auto pixels = static_cast<int32_t>(size);
    const int32_t first = (2 * field * pixels + kFields) / (2 * kFields);
    const int32_t last = (2 * (field + fields) * pixels - kFields) / (2 * kFields);
    return {first, last - first + 1};
}

}

int CCameraOmniOV5640::Focus(uint32_t command, void* buffer, uint32_t size)
{
    return Guarded([&] { FocusCommand(command, {buffer, size, kNullPointer}); });
}

void CCameraOmniOV5640::FocusCommand(uint32_t command, const CommandBuffer& buffer)
{
    constexpr uint32_t kAutomatic = 0x1, kPosition = 0x2, kWindow = 0x20; // what it has
    switch (command) {
    case VY_FOCUS_CAPS:
        return buffer.Put(kAutomatic | kPosition | kWindow);

    case VY_FOCUS_AUTO_OFF:
        m_autofocus.Stop();
        m_set.autofocus = false;
        return;
    case VY_FOCUS_AUTO_ON:
        StartFocusRun(Autofocus::Run::Continuous);
        m_set.autofocus = true;
        return;
    case VY_FOCUS_GET_AUTO:
        return buffer.Put(m_set.autofocus);
    case VY_FOCUS_ONCE:
        if (!m_set.autofocus)
            StartFocusRun(Autofocus::Run::Once);
        else if (!m_autofocus.SearchAgain())
            StartFocusRun(Autofocus::Run::Continuous);
        return;
    case VY_FOCUS_ONCE_STATE:
        return buffer.Put(m_autofocus.State());

    case VY_FOCUS_SET:
        CheckRange(buffer.In(), Lens::kNearest, Lens::kFarthest, 1);
        m_autofocus.Stop();
        m_set.autofocus = false; // else the next size or start would move the lens away
        return m_lens.SetPosition(buffer.In());
    case VY_FOCUS_GET:
        buffer.Expect();
        return buffer.Put(m_lens.ReadPosition());
    case VY_FOCUS_MIN:
        return buffer.Put(Lens::kNearest);
    case VY_FOCUS_MAX:
        return buffer.Put(Lens::kFarthest);
    case VY_FOCUS_INC:
    case VY_FOCUS_GET_WINDOW_ON:
    case VY_FOCUS_AREA_COUNT:
        return buffer.Put(1);

    case VY_FOCUS_SET_WINDOW:
        return SetFocusWindow(buffer.In<VY_RECT>());
    case VY_FOCUS_GET_WINDOW:
        return buffer.PutRecord(m_set.focusWindow);
    case VY_FOCUS_WINDOW_DEFAULT:
        return buffer.PutRecord(kUsualFocusWindow);
    case VY_FOCUS_WINDOW_POS_MIN:
        return buffer.PutRecord(kFirstField);
    case VY_FOCUS_WINDOW_POS_MAX:
        return buffer.PutRecord(kLastField);
    case VY_FOCUS_WINDOW_POS_INC:
    case VY_FOCUS_WINDOW_SIZE_INC:
        return buffer.PutRecord(kStep);
    case VY_FOCUS_WINDOW_SIZE_MIN:
        return buffer.PutRecord(kSmallestWindow);
    case VY_FOCUS_WINDOW_SIZE_MAX:
        return buffer.PutRecord(kExtent);
    default:
        throw VYIErrorException(kNotSupported);
    }
}

void CCameraOmniOV5640::SetFocusWindow(const VY_RECT& window)
{
    const auto fits = [](int32_t field, int32_t fields) {
        return field >= kFirstField.x && field <= kLastField.x && fields >= kSmallestWindow.x &&
               fields <= kFields - field;
    };
    Require(fits(window.x, window.width) && fits(window.y, window.height));
    m_set.focusWindow = window;
    if (m_set.autofocus)
        StartFocusRun(Autofocus::Run::Continuous);
}

void CCameraOmniOV5640::StartFocusRun(Autofocus::Run run)
{
    m_autofocus.Start(run, FocusRegion());
}

VY_RECT CCameraOmniOV5640::FocusRegion() const
{
    const VY_RECT& window = m_set.focusWindow;
    const Pixels x = PixelsUnder(window.x, window.width, m_set.width);
    const Pixels y = PixelsUnder(window.y, window.height, m_set.height);
    return {x.first, y.first, x.count, y.count};
}

void CCameraOmniOV5640::FocusOnImage(const CapturedImage& image, uint64_t time, ImageInformation* information)
{
    uint32_t compressedSize = 0;
    if (information) {
        information->reserved100 = m_lens.LastPosition();
        information->reserved108 = m_autofocus.IsSearching();
        compressedSize = information->compressedSize;
    }
    m_autofocus.OnImage(image, time, compressedSize);
}

}
