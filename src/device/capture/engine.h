// Turns the application's wish for images into transfers, and each image that arrives into a picture in the
// application's memory.
#pragma once

#include "device/capture/callbacks.h"
#include "device/capture/image_queue.h"
#include "devicedriver/requests.h"
#include "img/conversion_request.h"
#include "oslib/event.h"
#include "pictures/image_memory.h"

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

class CDevice;
class DirectRendererBackends;
struct CapturedImage;
struct HotPixel;
class ICameraMemoryAccessProvider;
struct ImageSlot;
namespace renderer {
class CEngine;
}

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
    kFitDisplay = 0x200,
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

// When an image was taken, by the camera's clock and by the system's.
void StoreTimes(const ImageTrailer& trailer, ImageInformation& information);

// A 24-bit counter of the camera; tells how far it went since the last image.
class FrameCounter
{
public:
    // The camera counts on from one capture to the next, unless it was started anew meanwhile.
    uint32_t Advance(uint32_t counter, bool isNewCapture);

private:
    static constexpr uint32_t kRestarted = 1 << 24;

    uint32_t m_last = 0;
};

class CCaptureEngine
{
public:
    CCaptureEngine(CDevice& device, CMemory& memory);
    ~CCaptureEngine();

    [[nodiscard]] int InitCaptureEngine();
    void ExitCaptureEngine();
    void Shutdown();                   // the camera is gone
    [[nodiscard]] int ResumeCapture(); // it is back
    // The camera is being closed, which doesn't wait until all images that have arrived are converted.
    void LeaveImages() { m_leavesImages = true; }

    // Wait: 0 don't, 1 without limit, else units of 10 ms. With checkMemories the sequence is looked at
    // first.
    [[nodiscard]] int CaptureVideo(int32_t wait, bool checkMemories);
    [[nodiscard]] int FreezeVideo(int32_t wait);
    // Around a change of settings: live images, or a single one that is still awaited. Pause answers whether
    // there is something to resume.
    [[nodiscard]] int Pause(bool* paused);
    [[nodiscard]] int Resume(bool waitForFirstImage);
    [[nodiscard]] int PrepareSequence(); // the next image goes to its start, and must fit there
    [[nodiscard]] int ForceTrigger();
    // Modes are VY_TRIGGER_...; the capture configuration alone keeps them.
    [[nodiscard]] int SetExternalTrigger(uint32_t mode); // with or without VY_TRIGGER_ALLOW_LIVE
    int GetExternalTrigger(uint32_t* mode);              // as the camera is set
    uint32_t GetTriggerMode();                           // with VY_TRIGGER_ALLOW_LIVE when it was set so
    double SetFrameRate(double framesPerSecond);
    double GetFramesPerSecond();

    int IsVideoFinish(bool reportFailures); // 0 not yet, 1 finished, 3 finished and failed
    int IsVideoFinishEvent();
    [[nodiscard]] int WaitForDisplayDone(uint32_t timeoutMs);
    int GetActiveImageState(ActiveImageState& state);
    int GetRopEffect(uint32_t* effect);

    void SetImageMemoryChanged(uint32_t memoryId);
    void MarkSequenceChanged() { m_checkMemories = true; } // the next capture looks whether images fit
    void SetColorModeValue(uint32_t colorMode); // the application's: of images taken out of a display, too
    void SetCameraMemoryMode(uint32_t mode, bool supported);
    uint32_t GetCameraMemoryMode() const { return m_cameraMemoryMode; }
    std::shared_ptr<ICameraMemoryAccessProvider> GetCameraMemory();

    // Taking one image out of a running display.
    void SetStealMode(bool on) { m_stealMode = on; } // the display shows it as well
    void RequestSteal();
    uint32_t GetStealColorMode();

    // Display
    [[nodiscard]] int SetDisplayMode(uint32_t mode);
    uint32_t GetDisplayMode() const { return m_displayMode; }
    // For images of another size or place
    [[nodiscard]] int RenewSurface();
    [[nodiscard]] int SetImageSize(uint32_t width, uint32_t height, bool resetMode);
    void SetDisplayWindow(uint32_t window) { m_displayWindow = window; }
    uint32_t GetDisplayWindow() const { return m_displayWindow; }
    void SetKeyColor(uint32_t color); // 0x00BBGGRR
    uint32_t GetKeyColor() const { return m_keyColor; }
    [[nodiscard]] int InitDirectRenderer(uint32_t kind, uint32_t colorMode, uint32_t width, uint32_t height,
                                         uint32_t window, bool fitToWindow);
    void ResetDirectRenderer();
    void RedrawDisplay();
    void RenderActiveMemory();
    std::shared_ptr<CMemoryElement> GetDisplayMemory();
    uint32_t DisplayColorMode(uint32_t unchanged); // of the images there; unchanged: that of the camera

    // Conversion of images that the application holds, with settings of its own.
    [[nodiscard]] int SetConvertParam(const double* matrix, int32_t bayerMode, int32_t colorMode,
                                      int32_t gamma, const double* whiteBalance);
    int32_t GetConvertBitsPerPixel() const; // 0: SetConvertParam was never called
    [[nodiscard]] int ConvertImage(const CMemoryElement& source, const ImageMemoryDescriptor& target);
    [[nodiscard]] int ConvertRaw(const CMemoryElement& source, const ImageMemoryDescriptor& target,
                                 uint32_t colorMode);
    renderer::CEngine& Converter(); // does it
    void InvalidateTables();        // of that engine and the live one: the tone curve has changed

    // Colour correction and hot pixels, in the camera where it can.
    [[nodiscard]] int ApplyColorCorrection(uint32_t mode, const double* factor);
    [[nodiscard]] int ReapplyColorCorrection();
    [[nodiscard]] int SendColorCorrectionToDevice(uint32_t mode, const double* matrix);
    [[nodiscard]] int UpdateDeviceColorCorrection();
    [[nodiscard]] int UploadHotPixels(const std::vector<HotPixel>* pixels); // none or null: it stops
    [[nodiscard]] int SetDeviceHotPixelCorrection(bool enable);

    CImageQueue imageQueue;
    Callback::Mgr imageCallback;          // sees every image before it is converted
    std::atomic<uint32_t> imageLimit = 0; // drop images while more than this wait; 0: never

private:
    struct Parts;   // what few applications need, made when they do
    struct Arrival; // one image on its way into memory

    // The capture thread
    void StartCaptureThread();
    void StopCaptureThread();
    void RunCaptureThread();
    bool HandleCompletions();
    void HandleCompletion(const CompletionRecord& record, ImageSlot* slot);
    void HandleFailedTransfer(const CompletionRecord& record);

    // Starting a capture
    [[nodiscard]] int PrepareStart(int32_t wait, bool endless);
    [[nodiscard]] int AdaptFlashMode(bool triggered);
    bool IsFinished();
    uint32_t MemoryAt(uint32_t position); // of the sequence; the library's display has but one
    uint32_t NextMemory();
    void FollowSequence();
    [[nodiscard]] int CheckMemorySize();
    bool AwaitIdle();
    [[nodiscard]] int WaitForImage(int32_t wait, int32_t shortest, uint32_t sequence);
    int ResultOfImage();
    void ResetImageState(uint32_t memoryId);

    // One image
    void ReadImageHeader(const ImageSlot& slot, ImageTrailer& trailer);
    void AnnounceImage(const ImageTrailer& trailer);
    void ProcessImage(const ImageSlot& slot, const ImageTrailer& trailer);
    void GiveUp(Arrival& image, std::unique_lock<std::recursive_mutex>& memories, int code);
    bool ChooseTarget(Arrival& image);
    ImageLock FindNextFreeMemory(uint32_t* position);
    void FillRequest(Arrival& image);
    void SkipEmbeddedLines(Arrival& image);
    static void SkipSource(renderer::ConversionRequest& request, size_t bytes);
    uint32_t TargetColorMode(const Arrival& image);
    bool HasWrongChecksum(const Arrival& image);
    void InvokeCallback(const Arrival& image, std::unique_lock<std::recursive_mutex>& memories);
    [[nodiscard]] int Convert(Arrival& image);
    std::optional<FirstRed> FirstRedIn(const renderer::ConversionRequest& image) const; // once it is stored
    void StoreInformation(const Arrival& image);
    void ShowWithConversion(Arrival& image);
    CapturedImage Describe(const Arrival& image) const;
    bool PassOn(Arrival& image, bool isDamaged);
    void ShowAfterwards(uint32_t memoryId, bool isStolen);

    // What became of it
    void ReportFailure(uint8_t code, uint32_t detail);
    void ReportInterruption();
    void FailImage(const ImageTrailer& trailer, uint8_t code, int result);
    void SetResult(std::optional<uint32_t> status, int result); // no status: leaves the last one
    void SignalFrameDone(uint32_t sequence, bool failed);
    void WakeWaiters();

    // Display
    [[nodiscard]] int ReplaceDisplayMemory(uint32_t mode, bool goesOn = false); // the overlay surface
    void ReleaseDisplayMemory();
    [[nodiscard]] int AttachDisplayMemory(CMemoryElement& memory);
    [[nodiscard]] int StartRenderer(uint32_t mode, uint32_t width, uint32_t height);
    DirectRendererBackends& Renderer();

    bool CorrectsColorInCamera();

    CDevice& m_device;
    CMemory& m_memory;
    std::unique_ptr<Parts> m_parts;

    std::mutex m_initMutex;
    std::recursive_mutex
        m_memoryMutex; // held while an image is converted and while sequence or display change
    std::thread m_thread;
    std::atomic<bool> m_exit = false, m_isIdle = false, m_leavesImages = false;
    std::atomic<bool> m_initialised = false;

    std::mutex m_stateMutex; // of the following
    std::condition_variable m_stateChanged;
    ActiveImageState m_state;
    ImageTrailer m_current{}, m_previous{}; // what is known of the last two images
    uint32_t m_finishedSequence = 0;        // request whose last image is done
    uint64_t m_interruptions = 0;

    std::atomic<bool> m_frameReceived = false, m_frameDone = false, m_transferFailed = false;
    oslib::Event m_displayDone{false};

    uint32_t m_position = 0; // of the last image in the sequence; under the memory mutex, as the next
    uint32_t m_starts = 0;   // how often the sequence was started anew
    FrameCounter m_lostFrames, m_otherCount;
    std::atomic<bool> m_isNewCapture = false;
    std::atomic<uint32_t> m_lastReportedSequence = 0;

    struct
    {
        bool wasLive = false;
        uint32_t width = 0, height = 0; // of the images
    } m_paused;

    std::atomic<bool> m_allowsLiveWithTrigger = false;
    std::atomic<bool> m_checkMemories = true;
    std::mutex m_cameraMemoryMutex;
    std::shared_ptr<ICameraMemoryAccessProvider> m_cameraMemory;
    std::atomic<uint32_t> m_cameraMemoryMode = 0;

    std::atomic<uint32_t> m_displayMode = kBitmapDisplay;
    uint32_t m_displayBitsOfFile = 0; // grey or raw, as a loaded colour mode was; the next one ends them
    std::atomic<uint32_t> m_displayWindow = 0;
    std::atomic<uint32_t> m_keyColor = 0xFF00FF;
    std::atomic<uint32_t> m_stolenColorMode = 0;
    std::atomic<uint32_t> m_displayColorMode = 0; // the camera's when the display memory was made
    std::atomic<bool> m_stealMode = false, m_stealRequest = false;
    std::atomic<int> m_stealResult = 0; // once the display is done

    double m_colorMatrix[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
    bool m_cameraCorrectsColor = false;
};
