// Turns the application's wish for images into transfers, and each image that arrives into a picture in the
// application's memory.
#pragma once

#include "device/capture/image_queue.h"
#include "device/memory/images.h"
#include "device/requests.h"
#include "oslib/event.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

class CDevice;
class ICameraMemoryAccessProvider;
struct ImageSlot;
namespace renderer {
class CEngine;
struct ConversionRequest;
}

constexpr uint32_t kStopByForce = 0x4000; // for CDrvQueueMgr::StopLive

// Bits of the display mode.
enum DisplayModeBits : uint32_t
{
    kBitmapDisplay = 0x1,
    kDirectDrawDisplay = 0x2,
    kDirect3dDisplay = 0x4,
    kOpenGlDisplay = 0x8,
    kRendererDisplay = kDirect3dDisplay | kOpenGlDisplay,
    kLibraryDisplay = kDirectDrawDisplay | kRendererDisplay, // images go to the library's own memory first
    kOverlayDisplay = 0x100,
    kHalfSizeDisplay = 0x200,
    kMonoDisplay = 0x800,
    kBayerDisplay = 0x1000,
    kBackBufferDisplay = 0x2000,
};

struct ActiveImageState
{
    uint32_t size = 40;
    uint32_t reserved4 = 0;
    uint32_t lastImage = 1; // memory that holds the newest image
    uint32_t nextImage = 1; // memory that the next image will go to
    uint32_t position = 0;  // in the sequence
    uint32_t received = 0, failed = 0;
    uint32_t reserved28 = 0;
    uint32_t lastStatus = 0;
    int32_t lastResult = 0;
};
static_assert(sizeof(ActiveImageState) == 40);

// A function of the application that sees every image before it is converted.
struct ImageCallback
{
    uint32_t (*function)(void* context, const void* image, void* answer);
    void* context;
};

class CCaptureEngine
{
public:
    CCaptureEngine(CDevice& device, CMemory& memory);
    ~CCaptureEngine();

    int InitCaptureEngine();
    int ExitCaptureEngine();
    int Shutdown();      // the camera is gone
    int ResumeCapture(); // it is back

    // Wait: 0 don't, 1 without limit, else units of 10 ms. With checkMemories the sequence is looked at
    // first.
    int CaptureVideo(int32_t wait, bool checkMemories);
    int FreezeVideo(int32_t wait);
    int ForceTrigger();
    int SetExternalTrigger(uint32_t mode);
    int GetExternalTrigger(uint32_t* mode);
    double SetFrameRate(double framesPerSecond);
    double GetFramesPerSecond();

    int IsVideoFinish(bool reportFailures); // 0 not yet, 1 finished, 3 finished and failed
    int IsVideoFinishEvent();
    int WaitForDisplayDone(uint32_t timeoutMs);
    int GetActiveImageState(ActiveImageState& state);
    int GetRopEffect(uint32_t* effect);

    int SetImageMemoryChanged();
    void MarkSequenceChanged() { m_checkMemories = true; } // the next capture looks whether images fit
    int SetColorModeValue(uint32_t colorMode);             // of images taken out of a DirectDraw display
    int SetCameraMemoryMode(uint32_t mode, bool supported);
    uint32_t GetCameraMemoryMode() const { return m_cameraMemoryMode; }
    std::shared_ptr<ICameraMemoryAccessProvider> GetCameraMemory();

    int RegisterCallback(uint32_t kind, const ImageCallback& callback, uint32_t* id);
    int UnregisterCallback(uint32_t id);

    // Taking one image out of a running display.
    void SetStealMode(bool on) { m_stealMode = on; } // the display shows it as well
    void RequestSteal();

    // Display
    int SetDisplayMode(uint32_t mode);
    uint32_t GetDisplayMode() const { return m_displayMode; }
    int SetImageSize(uint32_t width, uint32_t height, bool resetMode);
    void SetDisplayWindow(uint32_t window) { m_displayWindow = window; }
    uint32_t GetDisplayWindow() const { return m_displayWindow; }
    int SetKeyColor(uint32_t color); // 0x00BBGGRR
    uint32_t GetKeyColor() const { return m_keyColor; }
    int InitDirectRenderer(uint32_t kind, uint32_t colorMode, uint32_t width, uint32_t height,
                           uint32_t window, bool show);
    int ResetDirectRenderer();
    int DrawWithDirectRenderer(CMemoryElement& memory);
    int RedrawDisplay();
    int RenderActiveMemory();
    std::shared_ptr<CMemoryElement> GetDisplayMemory();

    // Conversion of images that the application holds, with settings of its own.
    int SetConvertParam(const double* matrix, int32_t bayerMode, int32_t colorMode, int32_t gamma,
                        const double* whiteBalance);
    int ConvertImage(const ImageMemoryDescriptor& source, const ImageMemoryDescriptor& target);

    // Colour correction and hot pixels, in the camera where it can.
    int ApplyColorCorrection(uint32_t mode, const double* factor);
    int ReapplyColorCorrection();
    int SendColorCorrectionToDevice(uint32_t mode, const double* matrix);
    int UpdateDeviceColorCorrection(bool send);
    int UploadUserHotPixelList();
    int UploadFactoryHotPixelList();
    int SetDeviceHotPixelCorrection(bool enable);
    bool IsHotPixelListTruncated() const { return m_hotPixelListTruncated; }

    CImageQueue imageQueue;
    std::atomic<uint32_t> imageLimit = 0;  // drop images while more than this wait; 0: never
    std::atomic<uint32_t> triggerMode = 0; // last one given to vy_SetExternalTrigger

private:
    struct Parts;    // the second conversion engine and the direct renderer
    struct Transfer; // what the driver has completed
    struct Arrival;  // one image on its way

    CDevice& m_device;
    CMemory& m_memory;
    std::unique_ptr<Parts> m_parts;

    std::atomic<bool> m_initialised = false;
    std::atomic<bool> m_checkMemories = true;
    std::atomic<uint32_t> m_cameraMemoryMode = 0;
    std::atomic<uint32_t> m_displayMode = kBitmapDisplay;
    std::atomic<uint32_t> m_displayWindow = 0;
    std::atomic<uint32_t> m_keyColor = 0xFF00FF;
    std::atomic<bool> m_stealMode = false, m_stealRequest = false;
    std::atomic<bool> m_hotPixelListTruncated = false;
};
