/*
 * Ties a camera's capture control, image pool, geometry, time-outs and colour modes together
 * behind one object and turns their results into status codes. InitCapture opens the link,
 * InitSensorGeometry then gives the pool its slots, and StartCapture follows; many calls fail
 * while m_open is false. Changes of area, padding or pixel format go through the pool, which in
 * turn asks LargestLayout for the sensor's full layout. The capture thread polls, peeks and takes
 * completions here, and m_peeked carries the slot in hand from one call to the next.
 */
#include "link/queue.h"

#include "base/errors.h"
#include "base/sensor_traits.h"
#include "img/color_mode_groups.h"
#include "img/color_modes.h"
#include "img/pixel_types.h"
#include "link/control.h"
#include "link/driver_base.h"
#include "link/fpn_eeprom.h"
#include "link/pool.h"
#include "link/timing.h"
#include "link/transfer_control.h"
#include "oslib/one_of.h"

#include <vyra/vyra.h>

#include <algorithm>
#include <cstring>
#include <limits>
#include <tuple>
#include <utility>

namespace {

constexpr uint32_t kStartTimeout = 10000; // ms, as the next two
constexpr uint32_t kStopTimeout = 12000;
constexpr uint32_t kHoldTimeout = 10000;

constexpr uint32_t kNoLimit = std::numeric_limits<uint32_t>::max();

constexpr int Status(bool done)
{
    return done ? kSuccess : kFailure;
}

}

// Members are initialised in the order of their declaration, not of this list. m_control is given
// *m_geometry, so m_geometry has to be declared before it. The pool just keeps the reference to
// this object and doesn't use it yet.
CDrvQueueMgr::CDrvQueueMgr(CDriver& driver, CEventHandler& events, DeviceHost& host)
    : board(m_board),
      turns(*this),
      m_driver(driver),
      m_events(events),
      m_host(host),
      m_timeouts(std::make_shared<CapEng::CTimeoutControl>()),
      m_geometry(std::make_unique<CapEng::ImgGeometryClass>()),
      m_control(std::make_unique<CapEng::CaptureControl>(*this, *m_geometry)),
      m_pool(std::make_unique<ImageMemoryPool>(*this)),
      m_transfer(std::make_unique<TransferControl>(driver)),
      m_colorModes(std::make_unique<CColormodeInf>()),
      m_fpnCorrection(std::make_shared<EepromFpnCorrectionAccess>(driver))
{
}

// CloseCapture does nothing for a link that isn't open; the transfer control is stopped in either
// case.
CDrvQueueMgr::~CDrvQueueMgr()
{
    CloseCapture();
    m_transfer->Stop();
}

// ---- opening and closing

bool CDrvQueueMgr::InitCapture()
{
    // A link that is already open reports false and is left as it is.
    if (m_open)
        return false;
    m_directColorMode = false;
    turns.ReturnSlots();
    m_geometry->Reset();
    boardBinning = 0;
    if (Guarded([&] { m_control->Open(false); }) != kSuccess)
        return false;
    m_timeouts->Attach(m_control.get(), this);
    m_sensor = {};
    m_status = {};

    CapabilityRecord capabilities{};
    // The steps are chained, so the first failure skips the rest and leaves m_open false. The
    // pixel types are kept because IsDelivered looks formats up in them.
    m_open = m_driver.DeviceIoRequest(request::Capabilities, &capabilities, sizeof capabilities) == 0;
    m_pixelTypes = capabilities.pixelTypes;
    m_open = m_open && ReadCapabilities() == 0 && ReadSupportedFactors() == 0;
    if (!m_open) {
        // The capture control is open by now and has to be closed again. CloseCapture wouldn't do
        // it, as m_open is already false.
        CloseParts();
        return false;
    }
    // A camera that doesn't tell would have neither trigger nor flash: an answer that got lost is asked for
    // again.
    if (board.IsZent() && RefreshIoState() != kSuccess)
        std::ignore = RefreshIoState();
    return true;
}

void CDrvQueueMgr::CloseCapture()
{
    // The exchange lets one call through, so the parts aren't closed a second time when the
    // destructor follows an explicit close.
    if (m_open.exchange(false))
        CloseParts();
}

void CDrvQueueMgr::CloseParts()
{
    m_board.capabilities = 0;
    m_control->Close(true);
    m_pool->Release();
    // The time-outs were given plain pointers to the capture control and to this object; they are
    // taken back here.
    m_timeouts->Attach(nullptr, nullptr);
}

int CDrvQueueMgr::ReloadCaptureControl()
{
    turns.ReturnSlots(); // of a driver that has gone in the middle of it
    return Status(m_open && m_control->Open(true));
}

void CDrvQueueMgr::CloseCaptureControl()
{
    m_control->Close(false);
    CaptureTurns::SlotChange change(turns);
    // If the change isn't granted, the pool keeps its slots and their registration.
    if (change)
        m_pool->Release();
}

int CDrvQueueMgr::InitSensorGeometry(const SensorInfoRecord& sensor, uint32_t xPadding, uint32_t yPadding,
                                     bool keepColorModes, uint32_t lookupEntries)
{
    if (!m_open)
        return kFailure;
    m_lookupEntries = lookupEntries;
    if (!keepColorModes)
        m_colorModes->InitColorModeTable(m_pixelTypes, sensor.colour, board.type);
    // Index 0 means that no format has been set yet. A multicast link chooses its format anew each
    // time, unless the colour modes are to be kept.
    const bool needsFormat = m_geometry->GetPixelTypeIndex() == 0 || (board.IsMulticast() && !keepColorModes);
    if (needsFormat && !m_geometry->SetPixelType(FirstPixelType(sensor.colour)))
        return kFailure;

    // In these cases the slots get no padding, and the horizontal part goes to the geometry as
    // extra width instead: an xPadding of 16 leaves m_xPadding at 0 and adds 16 there.
    const bool boardCutsLines = board.IsGigE() || board.blockStatus ||
                                (board.isCompact && TraitsOf(board.sensorId).compactBoardCutsLines);
    m_xPadding = boardCutsLines ? 0 : xPadding;
    m_yPadding = boardCutsLines ? 0 : yPadding;
    if (boardCutsLines) {
        m_geometry->AddExtraWidth(xPadding);
        SetExtraColumns(0);
    }
    m_sensor = sensor;
    // Right and bottom are inclusive: a sensor of 1280 by 1024 pixels gives 0, 0, 1279, 1023.
    m_area = {0, 0, sensor.width - 1, sensor.height - 1};
    if (board.blockStatus || board.isCompact) {
        constexpr uint32_t headerWords = 15; // that the camera sends behind each image
        const uint32_t words = board.blockStatus && !board.IsUsb2() ? headerWords : 0;
        // This must precede the layout below, which gets extraDataWords from the configuration by
        // way of LargestLayout. Writing 0 also clears a number left from an earlier sensor.
        m_control->Edit([&](CaptureConfigRecord& config) { config.extraDataWords = words; });
    }

    {
        CaptureTurns::SlotChange change(turns);
        if (!change)
            return kFailure;
        // Initialize refuses while blocks exist, so the old ones go first. By now sensor, padding
        // and pixel type are set, from which LargestLayout is made. If a later step fails, the
        // second Release gives back what the earlier ones got.
        m_pool->Release();
        if (!m_pool->Initialize() || !m_pool->LayOut(LargestLayout()) || !m_pool->Register()) {
            m_pool->Release();
            return kFailure;
        }
    }
    // The slot change has ended with its block before the driver is asked again.
    return TraitsOf(board.sensorId).capabilitiesFollowSize ? ReadCapabilities() : kSuccess;
}

// The raw format of a sensor before any colour mode is set.
uint32_t CDrvQueueMgr::FirstPixelType(uint8_t colour) const
{
    constexpr uint32_t yuv422 = 17;
    // A multicast link takes the format that it finds in the mask, whatever the sensor's colour.
    if (uint32_t sent = 0; board.IsMulticast() && FindPixelTypeIndex(m_pixelTypes, &sent))
        return sent;
    if (colour != VY_SENSOR_YCBCR) {
        uint32_t first = colour == VY_SENSOR_BAYER ? img::BayerRG8 : img::Raw8;
        // May put a deeper format in place of the 8-bit one: a Zent board that doesn't deliver
        // Raw8 gets Raw10, or else Raw12. What counts here is the format it leaves, not its
        // status.
        CheckDelivered(&first);
        return first;
    }
    // Two formats are tried in this order; 0 stands for neither.
    if (IsDelivered(yuv422))
        return yuv422;
    return IsDelivered(img::YCbCr422) ? uint32_t{img::YCbCr422} : 0;
}

bool CDrvQueueMgr::IsNetworkCamera() const
{
    return m_driver.IsNetworkCamera();
}

// ---- starting and stopping

int CDrvQueueMgr::StartCapture(uint32_t* sequence, uint32_t flags)
{
    if (!m_open)
        return kFailure;
    if (turns.IsStuck()) // a start that came before still waits for it
        return kFailure;
    turns.ReturnSlots();
    return Status(m_control->Start(flags, sequence, kStartTimeout));
}

int CDrvQueueMgr::StopLive(uint32_t mode)
{
    // The mode is checked before m_open, so a wrong one gives kInvalidParameter even on a closed
    // link.
    if (!IsOneOf(mode, {VY_DONT_WAIT, VY_WAIT, VY_STOP_NOW}))
        return kInvalidParameter;
    if (!m_open)
        return kFailure;
    bool timedOut = false;
    if (!m_control->Stop(kStopTimeout, &timedOut))
        return timedOut ? kTimeout : kFailure;
    // The other two modes return after the images that have already arrived were awaited, so the
    // caller finds none of them still under way.
    if (mode != VY_DONT_WAIT)
        turns.AwaitArrived();
    return kSuccess;
}

int CDrvQueueMgr::EnterCaptureHold()
{
    return Status(m_open && m_control->Hold(kHoldTimeout));
}

int CDrvQueueMgr::ReleaseCaptureHold()
{
    return Status(m_open && m_control->Release(kHoldTimeout));
}

// Gives two answers: the return value says whether the capture control is open, and live whether
// it is running. On a closed link both are false.
bool CDrvQueueMgr::IsCapturing(uint32_t* live)
{
    *live = m_open && m_control->IsRunning();
    return m_open && m_control->IsOpen();
}

bool CDrvQueueMgr::IsLiveEndless(uint32_t* live)
{
    *live = m_open && m_control->IsLive();
    return *live;
}

bool CDrvQueueMgr::HasSingleImage() const
{
    return m_control->HasItsAnswer();
}

// An exception stands for a link that isn't open, so the return value is left to tell running from
// idle.
bool CDrvQueueMgr::IsRunningOrThrow()
{
    uint32_t live;
    if (!IsCapturing(&live))
        throw VYIErrorException(kFailure);
    return live;
}

int CDrvQueueMgr::SetCaptureStopMode(uint32_t standby)
{
    if (!m_open)
        return kFailure;
    m_standby = standby;
    return kSuccess;
}

uint32_t CDrvQueueMgr::GetStandbyState() const
{
    // A closed link reads as 0 here, while GetBoardStatusWord reports a failure for it.
    return m_open ? m_standby.load() : 0;
}

int CDrvQueueMgr::GetBoardStatusWord(uint32_t* standby) const
{
    if (!m_open)
        return kFailure;
    *standby = m_standby;
    return kSuccess;
}

// ---- time-outs

uint32_t CDrvQueueMgr::GetFramePeriod() const
{
    return m_timeouts->GetFramePeriod();
}

uint32_t CDrvQueueMgr::GetFramePeriodMs() const
{
    return m_timeouts->GetFramePeriodMs();
}

int CDrvQueueMgr::UpdateCaptureTimeout(uint32_t mode)
{
    return m_timeouts->UpdateTimeout(mode);
}

int CDrvQueueMgr::SetUserTimeout(uint32_t ms)
{
    return m_timeouts->SetUserTimeout(ms);
}

int CDrvQueueMgr::GetUserTimeout(uint32_t* ms)
{
    return m_timeouts->GetUserTimeout(ms);
}

// Converts to a period in units of 10 microseconds: 25 frames per second give 100000 / 25 = 4000
// units, or 40 ms. Very low rates are cut to the largest 32-bit number, since converting a larger
// double would be undefined. Zero, negative rates and NaN are ignored.
void CDrvQueueMgr::SetFrameRate(double framesPerSecond)
{
    if (m_open && framesPerSecond > 0)
        SetFramePeriodUnits(static_cast<uint32_t>(std::min(100000 / framesPerSecond, double{kNoLimit})));
}

void CDrvQueueMgr::SetFramePeriodUnits(uint32_t tenMicroseconds)
{
    m_timeouts->SetFramePeriod(tenMicroseconds);
}

void CDrvQueueMgr::SetTimeoutParameter(uint32_t ms)
{
    m_timeouts->SetMinimumTimeout(ms);
}

uint32_t CDrvQueueMgr::GetWantedTimeout()
{
    return m_open ? m_control->GetWantedConfig().timeoutA : 0;
}

// ---- geometry

renderer::ConversionRequest CDrvQueueMgr::LargestLayout() const
{
    // The full sensor with the present pixel type, padding and extra data. The pool sizes its
    // blocks by it, and RebuildMemoryLayout puts the present area in its place. Left and top keep
    // their defaults, while right and bottom are inclusive, so a width of 1280 gives 1279.
    renderer::ConversionRequest layout;
    layout.sourceClass = static_cast<renderer::SourceClass>(m_sensor.colour);
    layout.sourcePixelType = m_geometry->GetPixelTypeIndex();
    layout.lumaFirst = TraitsOf(board.sensorId).lumaFirst;
    layout.xPadding = static_cast<int32_t>(m_xPadding);
    layout.yPadding = static_cast<int32_t>(m_yPadding);
    layout.extraDataWords = m_control->GetWantedConfig().extraDataWords;
    layout.aoiRight = static_cast<int32_t>(m_sensor.width - 1);
    layout.aoiBottom = static_cast<int32_t>(m_sensor.height - 1);
    return layout;
}

int CDrvQueueMgr::SetCaptureAoiSize(const Rect& area)
{
    if (!m_open)
        return kFailure;
    bool accepted = false;
    // An exception in the pool becomes a code and returns before m_area is changed. A plain
    // refusal goes on and empties m_area, so that it doesn't name an area which the slots don't
    // have.
    if (int code = Guarded([&] { accepted = m_pool->UpdateAreaOfInterest(area); }))
        return code; // the capture thread stays with an image: the sensor gets its former area back
    m_area = accepted ? area : Rect{};
    return Status(accepted || !m_pool->IsActive()); // a sensor that is being started has no buffers yet
}

int CDrvQueueMgr::GetSensorGeometry(Rect* area)
{
    if (!m_open)
        return kFailure;
    *area = m_area;
    return kSuccess;
}

// The full sizes count from the sensor's edge instead of the area's: columns 100 to 739 give a
// width of 640, or 740 with fullWidth. Without slots there is no area and the call fails.
int CDrvQueueMgr::GetCaptureSize(uint32_t* width, uint32_t* height, bool fullWidth, bool fullHeight)
{
    const auto area = m_open ? m_pool->GetAreaOfInterest() : std::nullopt;
    if (!area)
        return kFailure;
    *width = fullWidth ? area->x1 + 1 : area->width();
    *height = fullHeight ? area->y1 + 1 : area->height();
    return kSuccess;
}

void CDrvQueueMgr::SetAoiRect(const Rect& area)
{
    m_geometry->SetAoi(area, m_sensor.width, m_sensor.height);
}

void CDrvQueueMgr::SetSize(uint32_t width, uint32_t height)
{
    m_geometry->SetSize(width, height);
}

void CDrvQueueMgr::ReapplyBinning(uint32_t mode)
{
    m_geometry->SetBoardBinning(mode);
    boardBinning = mode;
}

void CDrvQueueMgr::ReapplySubsampling(uint32_t mode)
{
    m_geometry->SetBoardSubsampling(mode);
}

void CDrvQueueMgr::SetExtraColumns(uint32_t columns)
{
    m_geometry->SetExtraColumns(columns);
}

uint32_t CDrvQueueMgr::GetPixelTypeIndex()
{
    return m_geometry->GetPixelTypeIndex();
}

int CDrvQueueMgr::RebuildMemoryLayout(uint32_t xPadding)
{
    if (!m_open)
        return kFailure;
    // Has to be set first, because LargestLayout reads it. If the rebuild fails the value stays,
    // and the next UpdateAreaOfInterest in the pool notices the difference and rebuilds.
    m_xPadding = xPadding;
    renderer::ConversionRequest layout = LargestLayout();
    layout.aoiLeft = static_cast<int32_t>(m_area.x0);
    layout.aoiTop = static_cast<int32_t>(m_area.y0);
    layout.aoiRight = static_cast<int32_t>(m_area.x1);
    layout.aoiBottom = static_cast<int32_t>(m_area.y1);
    bool isRebuilt = false;
    // New blocks are demanded here, whether or not the layout would fit the old ones.
    const int code = Guarded([&] { isRebuilt = m_pool->Rebuild(layout, true); });
    return code != kSuccess ? code : Status(isRebuilt);
}

// The area of the images that the slots now hold. Network cameras are told at once.
int CDrvQueueMgr::ApplyMemoryArea(const Rect& area)
{
    // Factors and colour type go in before the rectangle, so that the geometry has them when it
    // takes the area.
    m_geometry->SetSensorFactors(sensorBinning, sensorSubsampling);
    m_geometry->SetColorTypeFlag(m_sensor.colour == VY_SENSOR_BAYER);
    const bool isNews = m_geometry->SetMemoryRect(area);
    // An area that is already known costs no request. For the other cameras success means that the
    // geometry has noted the area, not that the driver was told.
    if (!isNews || !(board.IsGigE() || board.IsMulticast()))
        return kSuccess;
    constexpr uint32_t duringTransfer = 64;
    CaptureGeometryRecord record = m_geometry->GetRecord();
    record.change = duringTransfer;
    const int code = m_driver.DeviceIoRequest(request::Geometry, &record, sizeof record);
    // Noted after success alone, so a request that failed doesn't pass for one that reached the
    // camera.
    if (code == kSuccess)
        m_geometry->NoteMemoryRectTold();
    return code;
}

// ---- colour modes

int CDrvQueueMgr::GetConverterInfo(uint32_t mode, uint32_t* supported, uint32_t* selected, uint32_t* standard)
{
    if (!m_open)
        return kFailure;
    return m_colorModes->GetConverterInfo(static_cast<int32_t>(mode), supported, selected, standard)
               ? kSuccess
               : kInvalidColorFormat;
}

int CDrvQueueMgr::SetColorMode(uint32_t mode)
{
    return m_open ? ApplyColorMode(mode) : kFailure;
}

int CDrvQueueMgr::SetConverter(uint32_t mode, uint32_t converter)
{
    if (!m_open)
        return kFailure;
    const int code = m_colorModes->SetConverterForMode(static_cast<int32_t>(mode), converter);
    // kAllModes covers the current mode too. The current mode is then applied again rather than
    // the parameter, which may be kAllModes and no mode at all.
    const bool isCurrent = mode == colorMode || mode == CColormodeInf::kAllModes;
    return code == kSuccess && isCurrent ? ApplyColorMode(colorMode) : code;
}

bool CDrvQueueMgr::IsDirectColorMode(uint32_t mode)
{
    uint32_t selected = 0;
    // Raw modes are never direct, whatever converter is selected for them, and a mode that
    // GetConverterInfo refuses isn't either.
    return !camera::IsSensorRawMode(mode) &&
           GetConverterInfo(mode, nullptr, &selected, nullptr) == kSuccess && selected == kCameraConverts;
}

void CDrvQueueMgr::UpdateDirectFlag(uint32_t mode)
{
    m_directColorMode = IsDirectColorMode(mode);
}

int CDrvQueueMgr::CheckColorMode(uint32_t mode) const
{
    uint32_t converter = 0, index = 0;
    return m_open ? FindPixelType(mode, &converter, &index) : kFailure;
}

// Finds who converts the mode and what the camera has to send for it, and changes no state, so
// CheckColorMode can use it as a mere test. The outputs count only when it returns kSuccess.
int CDrvQueueMgr::FindPixelType(uint32_t mode, uint32_t* converter, uint32_t* index) const
{
    uint32_t supported = 0;
    if (!m_colorModes->GetConverterInfo(static_cast<int32_t>(mode), &supported, converter, nullptr))
        return kFailure;
    if (supported == 0)
        return kInvalidColorFormat;
    *index = 0;
    // If the camera converts, it sends the mode's own format; otherwise it sends raw data from
    // which the library makes the mode.
    if (*converter == kCameraConverts)
        PixelTypeIndexOfColorMode(static_cast<uint16_t>(mode), m_sensor.colour != VY_SENSOR_MONO, index);
    else
        *index = RawPixelType(mode, *converter);
    // Packing is chosen before the check, so that CheckDelivered judges the format that will
    // really be asked for.
    if (packsTenBits && *index == img::Raw10)
        *index = img::Raw10p32;
    else if (packsTenBits && *index == img::BayerRG10)
        *index = img::BayerRG10p32;
    return CheckDelivered(index);
}

int CDrvQueueMgr::ApplyColorMode(uint32_t mode)
{
    uint32_t selected = 0, index = 0;
    // An unusable mode returns here, before images are awaited or slots rebuilt.
    if (int code = FindPixelType(mode, &selected, &index))
        return code;

    // Images that have arrived are still in the old format, so they are dealt with before the
    // slots change.
    turns.AwaitArrived();
    m_directColorMode = selected == kCameraConverts;
    bool isTaken = false;
    if (int code = Guarded([&] { isTaken = m_pool->UpdatePixelFormat(index); }))
        return code;
    if (!isTaken || !m_geometry->SetPixelType(index))
        return kFailure;
    // Stored after both pool and geometry have taken the format, so after a failure colorMode
    // still names the former mode.
    colorMode = mode;
    uint16_t format = 0;
    ColorModeOfPixelTypeIndex(index, &format);
    // The host gets the colour mode that matches what the camera sends along with the one the user
    // wants, as the two differ when the library converts.
    m_host.SetSourceFormat(format, mode, selected);
    return kSuccess;
}

// What the camera has to send so that the library can make the mode of it.
uint32_t CDrvQueueMgr::RawPixelType(uint32_t mode, uint32_t converter) const
{
    using namespace img;
    struct Row
    {
        uint32_t bits8, bits10, bits12, bits16;
    };
    // The Bayer row has no 16-bit format and repeats its 12-bit one, so a 16-bit mode on such a
    // sensor is made from BayerRG12.
    constexpr Row bayer{BayerRG8, BayerRG10, BayerRG12, BayerRG12}, mono{Raw8, Raw10, Raw12, Raw16};

    if (m_sensor.colour == VY_SENSOR_YCBCR) {
        // The JPEG converter decides the format alone, before the mode is looked at. Of the other
        // modes, raw and 8-bit mono use Bayer formats on these sensors too, and the rest get
        // YCbCr422.
        if (converter == VY_CONVERTER_JPEG)
            return Jpeg;
        return mode == VY_CM_SENSOR_RAW8 || mode == VY_CM_MONO8 ? bayer.bits8
               : mode == VY_CM_SENSOR_RAW10                     ? bayer.bits10
                                                                : uint32_t{YCbCr422};
    }
    const Row& row = m_sensor.colour == VY_SENSOR_BAYER ? bayer : mono;
    switch (img::SourceBits(mode)) {
    case 10:
        return row.bits10;
    case 12:
        return row.bits12;
    case 16:
        // A mono sensor that doesn't deliver Raw16 falls back to Raw12.
        return IsDelivered(row.bits16) ? row.bits16 : row.bits12;
    default:
        return row.bits8;
    }
}

bool CDrvQueueMgr::CanPackTenBits() const
{
    // Both formats are needed, whatever the sensor's colour, since FindPixelType may replace
    // either of the unpacked ones.
    return IsDelivered(img::Raw10p32) && IsDelivered(img::BayerRG10p32);
}

bool CDrvQueueMgr::IsDelivered(uint32_t pixelType) const
{
    uint32_t contained = 0;
    // Two conditions: the format must have a place in the mask, and the mask must contain it.
    return PixelTypeIndexInMask(pixelType, m_pixelTypes, &contained) && contained;
}

int CDrvQueueMgr::CheckDelivered(uint32_t* index) const
{
    using namespace img;
    if (*index == 0)
        return kInvalidPixelFormat;
    const bool isOfSdk = board.IsZent();
    // Works in place, so the caller's index may come back changed. With BayerRG8 missing but
    // BayerRG10 present it becomes BayerRG10; if both are missing it becomes BayerRG12, which
    // still has to pass the check below.
    if (!IsDelivered(*index) && isOfSdk) { // these cameras may have more bits only
        if (*index == Raw8)
            *index = IsDelivered(Raw10) ? Raw10 : Raw12;
        else if (*index == BayerRG8)
            *index = IsDelivered(BayerRG10) ? BayerRG10 : BayerRG12;
    }
    if (!IsDelivered(*index))
        return kPixelFormatNotSupported;
    // Comes after the check, so the mask is asked about the format itself and not about BGR12a64.
    if (isOfSdk && IsOneOf(*index, {RGB10, BGR10, RGB12, BGR12}))
        *index = BGR12a64; // room for the fourth word that they send
    return kSuccess;
}

// ---- the driver's image buffers

uint32_t CDrvQueueMgr::GetImageMemoryCount() const
{
    return m_pool->GetMinimumBlocks();
}

uint32_t CDrvQueueMgr::GetImageMemoryCountDefault() const
{
    return m_pool->GetDefaultMinimumBlocks();
}

uint32_t CDrvQueueMgr::GetImageMemoryTarget() const
{
    return m_pool->GetTargetMemory();
}

uint32_t CDrvQueueMgr::GetImageMemoryTargetDefault() const
{
    return m_pool->GetDefaultTargetMemory();
}

void CDrvQueueMgr::SetImageMemoryCount(uint32_t blocks)
{
    // A closed link throws kFailure from within the condition, a running capture leads to
    // kCaptureRunning. Both are settled before the pool is asked, as it rebuilds its slots at
    // once.
    if (IsRunningOrThrow())
        throw VYIErrorException(kCaptureRunning);
    m_pool->SetMinimumBlocks(blocks);
}

void CDrvQueueMgr::SetImageMemoryTarget(uint32_t mib)
{
    if (IsRunningOrThrow())
        throw VYIErrorException(kCaptureRunning);
    m_pool->SetTargetMemory(mib);
}

// ---- what went wrong

bool CDrvQueueMgr::GetCaptureStatus(void* record, uint32_t size) const
{
    // The size must match exactly, because the whole record is copied into the caller's memory.
    if (!m_open || !record || size != sizeof m_status)
        return false;
    // Keeps CountCaptureError from changing the counters in the middle of the copy.
    std::lock_guard lock(m_statusLock);
    std::memcpy(record, &m_status, sizeof m_status);
    return true;
}

bool CDrvQueueMgr::ResetCaptureStatus()
{
    if (!m_open)
        return false;
    std::lock_guard lock(m_statusLock);
    m_status = {};
    return true;
}

// Decides which codes get a counter of their own; CountCaptureError ignores the others, apart from
// kLostImages.
bool CaptureStatusRecord::IsCounted(uint8_t code)
{
    const bool isNamed = IsOneOf(
        code, {VY_LOST_NO_MEMORY, VY_LOST_CONVERSION, VY_LOST_CHECKSUM, VY_LOST_NO_BUFFER, VY_LOST_TIMEOUT});
    // Mostly from drivers; the interface has no names for these.
    return isNamed || IsOneOf(code, {160, 165, 176, 177, 180, 192, 199, 208, 217, 224, 226, 227, 228, 230});
}

// Counts the error once and the lost images by their number. For VY_LOST_NO_BUFFER with a count of
// 3, its own counter grows by 1, that of kLostImages by 3 and the total by 4. The code kLostImages
// passes the return as well, so that images can be added without a cause.
void CDrvQueueMgr::CountCaptureError(uint8_t code, uint32_t count)
{
    if (!m_open)
        return;
    std::lock_guard lock(m_statusLock);
    if (CaptureStatusRecord::IsCounted(code)) {
        ++m_status.counts[code];
        ++m_status.total;
    } else if (code != CaptureStatusRecord::kLostImages) {
        return;
    }
    m_status.counts[CaptureStatusRecord::kLostImages] += count;
    m_status.total += count;
}

// ---- the capture thread

void CDrvQueueMgr::AwaitTransfers()
{
    m_control->WaitRemoteEvent(kNoLimit);
}

void CDrvQueueMgr::WakeCaptureThread()
{
    m_control->SignalDriverEvent();
}

bool CDrvQueueMgr::IsGone()
{
    return m_driver.IsGone();
}

bool CDrvQueueMgr::IsImageOnItsWay() const
{
    return m_control->IsImageOnItsWay();
}

bool CDrvQueueMgr::HasWaitingImages() const
{
    return m_pool->GetWaitingCompletions() > 0;
}

void CDrvQueueMgr::LoseWaitingImages()
{
    // Clearing m_peeked makes the next TakeCompletion return false, so the slot in hand isn't
    // handed back after it has gone.
    const ImageSlot* const inHand = std::exchange(m_peeked, nullptr); // the capture thread itself asks
    m_pool->LoseCompletions(inHand);
    // An image still on its way will find no slot either. Its failure is added behind those that
    // waited, which keeps the order of arrival.
    if (IsImageOnItsWay())
        m_pool->AddLostImage(m_control->StartSequence());
}

int CDrvQueueMgr::HandleBufferRequest()
{
    if (int code = Guarded([this] { turns.LendSlots(); }))
        return code;
    // Asked after the lending, as the link may have been closed in the meantime.
    return Status(m_open);
}

void CDrvQueueMgr::WaitRequestIdle(uint32_t timeoutMs)
{
    m_control->WaitRequestIdle(timeoutMs);
}

void CDrvQueueMgr::PollCompletions()
{
    // Without blocks there are no slots, and the exchange would offer the driver room for 0
    // records.
    if (m_open && m_pool->IsActive())
        m_pool->PollCompletions();
}

bool CDrvQueueMgr::PeekCompletion(CompletionRecord* record, ImageSlot** slot)
{
    // On a closed link the pool isn't asked and record stays unwritten, which is why its tag is
    // read below only after a successful peek.
    const bool peeked = m_open && m_pool->PeekCompletion(record, slot);
    m_peeked = peeked ? *slot : nullptr;
    // An image is reported by the sequence number in its trailer and a failure as a failed
    // transfer. Events and an empty queue are neither, so the capture control doesn't hear of
    // them.
    if (m_peeked)
        m_control->OnImageArrived(m_peeked->trailer->sequence);
    else if (peeked && record->tag != CompletionRecord::NothingWaits &&
             !(record->tag & CompletionRecord::Event))
        m_control->OnTransferFailed();
    return peeked;
}

renderer::ConversionRequest CDrvQueueMgr::GetLayout(const ImageSlot& slot) const
{
    return m_pool->GetLayout(slot);
}

bool CDrvQueueMgr::TakeCompletion(uint32_t* remaining)
{
    const ImageSlot* const slot = std::exchange(m_peeked, nullptr); // null: its slots have changed meanwhile
    // The null test stands before the pool's call, since the pool would drop its front record even
    // without a slot. The number in remaining is set only if the slot matched.
    return m_open && slot && m_pool->TakeCompletion(slot, remaining);
}

uint32_t CDrvQueueMgr::GetWaitingCompletions() const
{
    return m_pool->GetWaitingCompletions();
}

void CDrvQueueMgr::OnStopAcknowledged(uint32_t sequence)
{
    m_control->OnStopAcknowledged(sequence);
}

bool CDrvQueueMgr::TryLockStop()
{
    return m_control->TryLockStop();
}

void CDrvQueueMgr::UnlockStop()
{
    m_control->UnlockStop();
}

// Both outputs are written even when the return value says that the capture control isn't open.
bool CDrvQueueMgr::GetCaptureState(uint32_t* state, uint32_t* sequence)
{
    *state = static_cast<uint32_t>(m_control->GetState());
    *sequence = m_control->StartSequence();
    return m_control->IsOpen();
}
