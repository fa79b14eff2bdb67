// The commands for the module's lens and its autofocus.
#include "camera/mt9p111_module/mt9p111.h"

#include "base/command_buffer.h"

#include <algorithm>
#include <array>

using namespace mt9p111;

namespace {

constexpr uint32_t kAutomatic = 0x1, kPosition = 0x2, kWindow = 0x20; // what it has

constexpr uint8_t kFocuses = 3, kRests = 5; // modes of the autofocus

// The window counts in fields, 255 in each direction over any image. It has 25 zones.
constexpr int32_t kFields = 255;
constexpr uint32_t kZones = 25;
constexpr uint32_t kWeights[]{0, 0x21, 0x32, 0x42};
using Zones = std::array<uint32_t, kZones>;

uint64_t PackZones(const Zones& weights) // others count as 0
{
    uint64_t packed = 0;
    for (uint32_t n = 0; n < kZones; ++n) {
        const auto weight = std::ranges::find(kWeights, weights[n]) - std::begin(kWeights);
        packed |= static_cast<uint64_t>(weight % std::size(kWeights)) << 2 * n;
    }
    return packed;
}

Zones UnpackZones(uint64_t packed)
{
    Zones weights;
    for (uint32_t n = 0; n < kZones; ++n)
        weights[n] = kWeights[packed >> 2 * n & 3];
    return weights;
}

}

int MT9P111::Focus(uint32_t command, void* buffer, uint32_t size)
{
    return Guarded([&] { FocusCommand(command, buffer, size); });
}

void MT9P111::FocusCommand(uint32_t command, void* data, uint32_t size)
{
    const CommandBuffer word{data, std::min<uint32_t>(size, sizeof(uint32_t))}; // a longer one will do
    const CommandBuffer record{data, size, kNullPointer};
    const bool hasZones = data && size == sizeof(Zones); // else their commands do nothing
    const VY_RECT& window = m_set.focusWindow;
    switch (command) {
    case VY_FOCUS_CAPS:
        return word.Put(kAutomatic | kPosition | kWindow);

    case VY_FOCUS_AUTO_OFF:
        if (m_focusing) {
            Guarded([&] { m_lens.ReadPosition(); });
            SwitchAutofocus(false);
        }
        return;
    case VY_FOCUS_AUTO_ON:
        if (!m_focusing) {
            m_lens.CancelSearch();
            SwitchAutofocus(true);
        }
        return;
    case VY_FOCUS_GET_AUTO:
        return word.Put(m_set.autofocus);
    case VY_FOCUS_ONCE:
        if (m_lens.IsSearching())
            return;
        m_registers.WriteByte(reg::FocusTrigger, 1);
        if (!m_focusing)
            m_lens.WatchSearch();
        return;
    case VY_FOCUS_ONCE_STATE:
        return word.Put(m_lens.SearchState());

    case VY_FOCUS_SET:
        CheckRange(word.In(), Lens::kNearest, Lens::kFarthest, 1);
        m_lens.CancelSearch();
        if (m_focusing)
            SwitchAutofocus(false);
        return m_lens.Move(word.In());
    case VY_FOCUS_GET:
        word.Expect();
        return word.Put(m_focusing ? m_lens.ReadPosition() : m_lens.Position());
    case VY_FOCUS_MIN:
        return word.Put(Lens::kNearest);
    case VY_FOCUS_MAX:
        return word.Put(Lens::kFarthest);
    case VY_FOCUS_INC:
        return word.Put(1);
    case VY_FOCUS_GET_WINDOW_ON:
        return record.Put(1);

    case VY_FOCUS_SET_WINDOW:
        return SetFocusWindow(record.In<VY_RECT>());
    case VY_FOCUS_GET_WINDOW:
        return record.PutRecord(window);
    case VY_FOCUS_WINDOW_DEFAULT:
        return record.PutRecord(kUsualFocusWindow);
    case VY_FOCUS_WINDOW_POS_MIN:
    case VY_FOCUS_WINDOW_SIZE_MIN:
        return record.PutRecord(VY_PAIR{0, 0});
    case VY_FOCUS_WINDOW_POS_MAX:
        return record.PutRecord(VY_PAIR{kFields - window.width, kFields - window.height});
    case VY_FOCUS_WINDOW_SIZE_MAX:
        return record.PutRecord(VY_PAIR{kFields - window.x, kFields - window.y});
    case VY_FOCUS_WINDOW_POS_INC:
    case VY_FOCUS_WINDOW_SIZE_INC:
        return record.PutRecord(VY_PAIR{1, 1});

    case VY_FOCUS_ZONE_COUNT:
        return record.Put(kZones);
    case VY_FOCUS_SET_ZONES:
        if (hasZones)
            SetFocusZones(PackZones(record.In<Zones>()));
        return;
    case VY_FOCUS_GET_ZONES:
        if (hasZones)
            record.PutRecord(UnpackZones(m_set.focusZones));
        return;
    case VY_FOCUS_ZONES_DEFAULT:
        if (hasZones)
            record.PutRecord(UnpackZones(kUsualFocusZones));
        return;
    default:
        throw VYIErrorException(kNotSupportedByCamera);
    }
}

// ---- The region that shall be sharp

void MT9P111::SetFocusWindow(const VY_RECT& window)
{
    const auto fits = [](int32_t field, int32_t fields) {
        return field >= 0 && fields >= 0 && field <= kFields && fields <= kFields;
    };
    Require(fits(window.x, window.width) && fits(window.y, window.height));
    const VY_RECT& old = m_set.focusWindow;
    if (std::tie(window.x, window.y, window.width, window.height) !=
        std::tie(old.x, old.y, old.width, old.height))
        ChangeFocusRegion(&m_set.focusWindow, window, &MT9P111::ProgramFocusWindow);
}

void MT9P111::SetFocusZones(uint64_t zones)
{
    if (zones != m_set.focusZones)
        ChangeFocusRegion(&m_set.focusZones, zones, &MT9P111::ProgramFocusZones);
}

template <class Region>
void MT9P111::ChangeFocusRegion(Region* region, Region wanted, void (MT9P111::*program)())
{
    m_lens.CancelSearch();
    if (m_focusing)
        Guarded([&] { SetFocusMode(kRests); });
    const Region old = std::exchange(*region, wanted);
    if (const int code = Guarded([&] { (this->*program)(); }); code != kSuccess) {
        *region = old;
        throw VYIErrorException(code);
    }

    Guarded([&] {
        SendCommand(Command::Refresh);
        TriggerFocus();
    });
    if (m_focusing)
        Guarded([&] { SetFocusMode(kFocuses); });
    else
        m_lens.Move(m_lens.Position()); // the trigger may have moved it
}

void MT9P111::ProgramFocusWindow()
{
    const VY_RECT& window = m_set.focusWindow;
    const int32_t values[]{window.x, window.y, window.width, window.height};
    for (uint32_t n = 0; n < std::size(values); ++n)
        m_registers.WriteByte(reg::FocusWindow + n, static_cast<uint8_t>(values[n]));
}

void MT9P111::ProgramFocusZones()
{
    constexpr uint32_t kWords = 4;
    for (uint32_t n = 0; n < kWords; ++n) // the lowest is the last in the module
        m_registers.Write(reg::FocusZones + 2 * (kWords - 1 - n),
                          static_cast<uint16_t>(m_set.focusZones >> 16 * n));
}

// ---- Continuous focus

void MT9P111::SwitchAutofocus(bool on)
{
    m_registers.Write(reg::VariableAddress, 0x03E8);
    m_focusing = false;
    if (on) {
        SetFocusMode(kFocuses);
        m_focusing = m_set.autofocus = true;
        TriggerFocus();
        m_registers.WriteByte(reg::FocusTrigger, 1);
    } else {
        m_set.autofocus = false;
        m_registers.Run({Byte(reg::FocusTrigger, 0), {reg::FocusStatus, 0}});
        SetFocusMode(kRests);
    }
}

void MT9P111::SetFocusMode(uint8_t mode)
{
    m_registers.Run({Byte(reg::FocusModePreview, mode), Byte(reg::FocusModeCapture, mode)});
    SendCommand(Command::Refresh);
}

// It may take long; the module then goes on by itself.
void MT9P111::TriggerFocus()
{
    constexpr uint32_t kPatienceMs = 20000;
    m_registers.WriteByte(reg::FocusTrigger, 1);
    Guarded([&] { m_registers.AwaitTaken(reg::FocusTrigger, kPatienceMs); });
}
