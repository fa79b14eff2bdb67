// The C functions of the simulated image-processing library. Handles are the addresses of their objects.
#include "drivers/ipl_sdk/pixels.h"
#include "drivers/ipl_sdk/simulation.h"
#include "zent/ipl/interface.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <stdexcept>

namespace {

using ipl_sim::Format;
using ipl_sim::kMostLight;
using ipl_sim::Light;

// Thrown by the work that runs inside Answer, which keeps its code and text for the thread. The C
// caller sees only the general error as return value and asks ZENT_IPL_Library_GetLastError for
// this code.
struct Failure : std::runtime_error
{
    Failure(int32_t failureCode, const char* text) : runtime_error(text), code(failureCode) {}

    int32_t code;
};

// What tests ask and order, shared by all threads under the mutex. Both maps use function names
// without the prefix ZENT_IPL_, as Answer cuts them: "Image_ConvertTo", for example.
struct Book
{
    std::mutex mutex;
    std::map<std::string, uint64_t> calls;
    std::map<std::string, int32_t> faults;
};

// Built at the first call and never deleted, so that the mutex and the maps stay valid after the
// destructors of static objects have run.
Book& TheBook()
{
    static Book& book = *new Book; // cameras may still convert while the process ends
    return book;
}

// Counts the living objects of every handle type together. Atomic because threads construct and
// destruct at the same time without taking the book's mutex.
std::atomic<int64_t> objects;
// Code and text belong to the thread whose call failed. Another thread that asks gets the outcome
// of its own last call.
thread_local int32_t lastCode;
thread_local std::string lastText;

// Base of all objects behind handles. Copying is deleted because a default copy would not add to
// the count, yet its destructor would subtract from it. The destructor isn't virtual, so an object
// has to be deleted through its own type, as DESTRUCT does.
struct Counted
{
    Counted() { ++objects; }
    ~Counted() { --objects; }
    Counted(const Counted&) = delete;
};

// Throws for an unknown id instead of answering null, so it has to be called within the work of
// Answer.
const Format& FormatOf(uint32_t id)
{
    const Format* format = zent_sim::FindFormat(id);
    if (!format)
        throw Failure(ZENT_IPL_RETURN_CODE_IMAGE_FORMAT_NOT_SUPPORTED, "Unknown pixel format");
    return *format;
}

}

struct ZENT_IPL_IMAGE : Counted
{
    // Without a buffer the image allocates and owns its pixels. With one it works directly in the
    // caller's memory, which must outlive it.
    ZENT_IPL_IMAGE(const Format& imageFormat, uint32_t imageWidth, uint32_t imageHeight,
                   void* buffer = nullptr)
        : format(imageFormat),
          width(imageWidth),
          height(imageHeight),
          own(buffer ? 0 : Size()),
          data(buffer ? static_cast<uint8_t*>(buffer) : own.data())
    {
    }

    // Lines follow each other without a gap; FindHotPixels and the histogram step from line to
    // line by the same LineBytes.
    size_t Size() const { return format.LineBytes(int(width)) * height; }
    std::vector<Light> Read() const { return ipl_sim::ReadImage(format, data, int(width), int(height)); }
    void Write(std::span<const Light> pixels) { ipl_sim::WriteImage(format, pixels, int(width), data); }

    // The order of these members matters, as they are initialized in it: own calls Size(), which
    // needs format, width and height, and data then points into own.
    const Format& format;
    const uint32_t width, height;
    // Empty if the image lies in a buffer of the caller.
    std::vector<uint8_t> own;
    uint8_t* const data;
};

struct ZENT_IPL_ADAPTIVE_HOTPIXEL_CORRECTOR : Counted
{
    int32_t sensitivity = 3;
    uint32_t gainFactorPercent = 100;
    std::vector<ZENT_IPL_POINT> found;
};

struct ZENT_IPL_COLOR_CORRECTOR : Counted
{
    // Three rows of three, one row for each resulting channel. The identity at the start leaves
    // colors as they are.
    std::array<float, 9> factors{1, 0, 0, 0, 1, 0, 0, 0, 1};
};

struct ZENT_IPL_GAMMA_CORRECTOR : Counted
{
    float gamma = 1;
};

// Has no state, but is still counted, so one that is not given back shows up in ObjectsInUse.
struct ZENT_IPL_IMAGE_TRANSFORMER : Counted
{
};

// Sums for each channel, but one count of pixels that holds for all channels.
struct ZENT_IPL_HISTOGRAM : Counted
{
    std::vector<uint64_t> sums;
    uint64_t count = 0;
};

namespace {

// Every function with a result to report goes through here, except GetLastError: it counts the
// call, raises a failure that is due, runs the work and records the outcome for the thread.
// Standard exceptions end here and don't reach the C caller.
int32_t Answer(const char* function, const auto& work)
{
    const std::string name = std::string(function).substr(std::strlen("ZENT_IPL_"));
    // Functions that give an object back don't take a simulated failure; else the object would
    // stay alive. The failure remains in the book for a later call.
    const bool givesBack = name.ends_with("_Destruct");
    try {
        {
            // The lock ends with this block, before the work starts, so that conversions of
            // several threads run at the same time.
            Book& book = TheBook();
            const std::lock_guard lock(book.mutex);
            ++book.calls[name];
            // A failure ordered for this very function comes first, then one under the empty name,
            // which hits whichever function is called next. Only one is used up for each call.
            for (const std::string& due : {name, std::string()}) {
                const auto fault = book.faults.find(due);
                if (fault == book.faults.end() || givesBack)
                    continue;
                // Copied first, since erasing destroys the entry. It is erased so that the failure
                // happens once.
                const int32_t code = fault->second;
                book.faults.erase(fault);
                throw Failure(code, "A simulated failure");
            }
        }
        work();
        lastCode = ZENT_IPL_RETURN_CODE_SUCCESS;
        lastText.clear();
    } catch (const Failure& failure) {
        lastCode = failure.code;
        lastText = failure.what();
    } catch (const std::exception& failure) {
        lastCode = ZENT_IPL_RETURN_CODE_ERROR;
        lastText = failure.what();
    }
    // The return value tells only success or failure; the precise code stays in lastCode.
    return lastCode == ZENT_IPL_RETURN_CODE_SUCCESS ? lastCode : ZENT_IPL_RETURN_CODE_ERROR;
}

// The change works on fractions of kMostLight and may leave the range: 1.3 becomes kMostLight and
// -0.1 becomes 0. Without the clamp such values could wrap around in the 16 bits.
Light Map(const Light& light, const auto& change) // each channel as 0 to 1
{
    const std::array<float, 3> changed = change(
        {light.red / float(kMostLight), light.green / float(kMostLight), light.blue / float(kMostLight)});
    const auto back = [](float value) {
        return uint16_t(std::lround(std::clamp(value, 0.0f, 1.0f) * kMostLight));
    };
    return {back(changed[0]), back(changed[1]), back(changed[2])};
}

// Goes through a decoded copy, so one change serves all formats. It sees one pixel at a time and
// none of its neighbors.
void Change(ZENT_IPL_IMAGE& image, const auto& change)
{
    std::vector<Light> pixels = image.Read();
    for (Light& pixel : pixels)
        pixel = Map(pixel, change);
    image.Write(pixels);
}

// Reversing all pixels turns the image by half; reversing each line then takes back the left-right
// part. Lines "ab", "cd" become "dc", "ba" for both directions, and after the second step "cd",
// "ab" for up-down alone. Left-right alone needs just the second step.
void Mirror(ZENT_IPL_IMAGE& image, bool upDown, bool leftRight)
{
    std::vector<Light> pixels = image.Read();
    if (upDown)
        std::ranges::reverse(pixels);
    if (upDown != leftRight) { // all pixels in reverse order are mirrored both ways
        for (auto line = pixels.begin(); line != pixels.end(); line += image.width)
            std::reverse(line, line + image.width);
    }
    image.Write(pixels);
}

// Owns the target until it is written, so an exception on the way frees it. Afterwards the caller
// owns the result and gives it back with ZENT_IPL_Image_Destruct.
ZENT_IPL_IMAGE* Convert(const ZENT_IPL_IMAGE& image, std::unique_ptr<ZENT_IPL_IMAGE> converted)
{
    converted->Write(image.Read());
    return converted.release();
}

// Pixels with a sample that is brighter than the four next ones of its color.
std::vector<ZENT_IPL_POINT> FindHotPixels(const ZENT_IPL_IMAGE& image, int sensitivity)
{
    std::vector<ZENT_IPL_POINT> found;
    // In a mosaic the next sample of the same color is two pixels away. The threshold falls as
    // sensitivity rises: a third of kMostLight at level 1, a fifth at 3, a seventh at 5.
    const int step = image.format.mosaic ? 2 : 1, threshold = kMostLight / (2 + sensitivity);
    const int width = int(image.width), height = int(image.height);
    // All lines are decoded beforehand, because each test also looks at the lines above and below.
    std::vector<uint16_t> samples;
    for (int y = 0; y < height; ++y) {
        const uint8_t* line = image.data + y * image.format.LineBytes(width);
        const std::vector<uint16_t> ofLine = ipl_sim::ReadSamples(image.format, line, width);
        samples.insert(samples.end(), ofLine.begin(), ofLine.end());
    }
    // Samples of a pixel lie side by side. With 3 channels and a width of 4, channel 1 of the
    // pixel at x = 1, y = 2 has the index (2 * 4 + 1) * 3 + 1 = 28.
    const int channels = image.format.mosaic ? 1 : int(image.format.samples.size());
    const auto isHot = [&](int x, int y, int channel) {
        const auto at = [&](int column, int row) {
            return int{samples[(size_t(row) * width + column) * channels + channel]};
        };
        // Compared with the brightest neighbor, not the mean, so an edge or a line of light isn't
        // taken for a hot pixel. Two equally bright neighbors of one color hide each other, too.
        const int brightest = std::max({at(x - step, y), at(x + step, y), at(x, y - step), at(x, y + step)});
        return at(x, y) > brightest + threshold;
    };
    // A border of one step is left out, as its pixels lack a neighbor. The sizes are signed, so an
    // image smaller than the border just gives no turns.
    for (int y = step; y < height - step; ++y) {
        for (int x = step; x < width - step; ++x) {
            bool hot = false;
            // Ends at the first hot channel, which lists a pixel once even if several are hot.
            for (int channel = 0; channel < channels && !hot; ++channel)
                hot = isHot(x, y, channel);
            if (hot)
                found.push_back({uint32_t(x), uint32_t(y)});
        }
    }
    return found;
}

}

namespace ipl_sim {

// The next call of the function fails with this code without doing its work. A second order for
// the same name replaces one that is still waiting.
void FailOnce(const std::string& function, int32_t code)
{
    const std::lock_guard lock(TheBook().mutex);
    TheBook().faults[function] = code;
}

// Includes calls that failed, since Answer counts before anything can go wrong. A function that
// was not called yet gives 0.
uint64_t CallsOf(const std::string& function)
{
    const std::lock_guard lock(TheBook().mutex);
    return TheBook().calls[function];
}

int64_t ObjectsInUse()
{
    return objects;
}

}

int32_t ZENT_IPL_Library_GetLastError(int32_t* code, char* text, size_t* size)
{
    *code = lastCode;
    // Doesn't go through Answer, which would overwrite the very error that is asked for. Without a
    // text only the needed size is told, with the final zero: 20 for "A simulated failure". A
    // caller can ask for that first and then come with a buffer.
    if (text)
        std::memcpy(text, lastText.c_str(), std::min(*size, lastText.size() + 1));
    *size = lastText.size() + 1;
    return ZENT_IPL_RETURN_CODE_SUCCESS;
}

// A constructor without further arguments, and the function that takes the object back.
#define OBJECT(name, Type)                                                                                   \
    int32_t ZENT_IPL_##name##_Construct(Type** out)                                                          \
    {                                                                                                        \
        return Answer(__func__, [&] { *out = new Type; });                                                   \
    }                                                                                                        \
    DESTRUCT(name, Type)
// Deletes through the real type, which frees its members and lowers the count. A null handle is
// accepted, as deleting null does nothing.
#define DESTRUCT(name, Type)                                                                                 \
    int32_t ZENT_IPL_##name##_Destruct(Type* object)                                                         \
    {                                                                                                        \
        return Answer(__func__, [&] { delete object; });                                                     \
    }

// Histograms and images get only the destructor here, because their constructors take arguments
// and are written out below.
OBJECT(AdaptiveHotpixelCorrector, ZENT_IPL_ADAPTIVE_HOTPIXEL_CORRECTOR)
OBJECT(ColorCorrector, ZENT_IPL_COLOR_CORRECTOR)
OBJECT(GammaCorrector, ZENT_IPL_GAMMA_CORRECTOR)
OBJECT(ImageTransformer, ZENT_IPL_IMAGE_TRANSFORMER)
DESTRUCT(Histogram, ZENT_IPL_HISTOGRAM)
DESTRUCT(Image, ZENT_IPL_IMAGE)

// ---- Images

int32_t ZENT_IPL_PixelFormat_CalculateStorageSizeOfPixels(uint32_t pixelFormat, size_t pixels, size_t* bytes)
{
    return Answer(__func__, [&] { *bytes = FormatOf(pixelFormat).LineBytes(int(pixels)); });
}

// Copies no pixels: changes in place go straight to the caller's buffer. If the buffer is too
// small, the image object is freed again and *out stays as it was.
int32_t ZENT_IPL_Image_ConstructFromBuffer(uint32_t pixelFormat, void* buffer, size_t size, uint32_t width,
                                           uint32_t height, ZENT_IPL_IMAGE** out)
{
    return Answer(__func__, [&] {
        auto image = std::make_unique<ZENT_IPL_IMAGE>(FormatOf(pixelFormat), width, height, buffer);
        if (image->Size() > size)
            throw Failure(ZENT_IPL_RETURN_CODE_BUFFER_TOO_SMALL, "The image is larger than its buffer");
        *out = image.release();
    });
}

int32_t ZENT_IPL_Image_GetByteCount(ZENT_IPL_IMAGE* object, size_t* bytes)
{
    return Answer(__func__, [&] { *bytes = object->Size(); });
}

// The pointer is valid as long as the image, or as the caller's buffer if the image was made from
// one.
int32_t ZENT_IPL_Image_GetData(ZENT_IPL_IMAGE* object, void** data)
{
    return Answer(__func__, [&] { *data = object->data; });
}

int32_t ZENT_IPL_Image_ConvertTo(ZENT_IPL_IMAGE* object, uint32_t pixelFormat, uint32_t, ZENT_IPL_IMAGE** out)
{
    return Answer(__func__, [&] {
        *out = Convert(
            *object, std::make_unique<ZENT_IPL_IMAGE>(FormatOf(pixelFormat), object->width, object->height));
    });
}

// The size is checked before Convert writes the first byte. The resulting image refers to the
// buffer, so the buffer has to outlive it.
int32_t ZENT_IPL_Image_ConvertToBuffer(ZENT_IPL_IMAGE* object, uint32_t pixelFormat, void* buffer,
                                       size_t size, uint32_t, ZENT_IPL_IMAGE** out)
{
    return Answer(__func__, [&] {
        auto image =
            std::make_unique<ZENT_IPL_IMAGE>(FormatOf(pixelFormat), object->width, object->height, buffer);
        if (image->Size() > size)
            throw Failure(ZENT_IPL_RETURN_CODE_BUFFER_TOO_SMALL, "The image is larger than its buffer");
        *out = Convert(*object, std::move(image));
    });
}

int32_t ZENT_IPL_ImageTransformer_MirrorUpDownInPlace(ZENT_IPL_IMAGE_TRANSFORMER*, ZENT_IPL_IMAGE* image)
{
    return Answer(__func__, [&] { Mirror(*image, true, false); });
}

int32_t ZENT_IPL_ImageTransformer_MirrorLeftRightInPlace(ZENT_IPL_IMAGE_TRANSFORMER*, ZENT_IPL_IMAGE* image)
{
    return Answer(__func__, [&] { Mirror(*image, false, true); });
}

int32_t ZENT_IPL_ImageTransformer_MirrorUpDownLeftRightInPlace(ZENT_IPL_IMAGE_TRANSFORMER*,
                                                               ZENT_IPL_IMAGE* image)
{
    return Answer(__func__, [&] { Mirror(*image, true, true); });
}

// ---- Colors

int32_t ZENT_IPL_ColorCorrector_SetColorCorrectionFactors(ZENT_IPL_COLOR_CORRECTOR* object,
                                                          const float* nineFactors)
{
    return Answer(__func__, [&] { std::copy_n(nineFactors, 9, object->factors.begin()); });
}

// An unknown format is an error here, not a "no".
int32_t ZENT_IPL_ColorCorrector_GetIsPixelFormatSupported(ZENT_IPL_COLOR_CORRECTOR*, uint32_t pixelFormat,
                                                          int8_t* supported)
{
    return Answer(__func__, [&] { *supported = FormatOf(pixelFormat).IsProcessed(); });
}

int32_t ZENT_IPL_ColorCorrector_ProcessInPlace(ZENT_IPL_COLOR_CORRECTOR* object, ZENT_IPL_IMAGE* image)
{
    return Answer(__func__, [&] {
        // Mixed into a new array, since each row needs all three old values. A row of 1.5, -0.5, 0
        // makes 0.6 - 0.1 = 0.5 of red 0.4 and green 0.2. Sums beyond 0 to 1 are cut by Map.
        Change(*image, [&](const std::array<float, 3>& rgb) {
            const std::array<float, 9>& f = object->factors;
            std::array<float, 3> mixed{};
            for (int i = 0; i < 3; ++i)
                mixed[i] = f[3 * i] * rgb[0] + f[3 * i + 1] * rgb[1] + f[3 * i + 2] * rgb[2];
            return mixed;
        });
    });
}

// One pair of limits for the two queries and for the check of new values, so a caller that keeps
// to the told range is not refused. Both ends are allowed.
constexpr float kLeastGamma = 0.3f, kGreatestGamma = 3.0f;

int32_t ZENT_IPL_GammaCorrector_GetGammaCorrectionMin(ZENT_IPL_GAMMA_CORRECTOR*, float* gamma)
{
    return Answer(__func__, [&] { *gamma = kLeastGamma; });
}

int32_t ZENT_IPL_GammaCorrector_GetGammaCorrectionMax(ZENT_IPL_GAMMA_CORRECTOR*, float* gamma)
{
    return Answer(__func__, [&] { *gamma = kGreatestGamma; });
}

int32_t ZENT_IPL_GammaCorrector_SetGammaCorrectionValue(ZENT_IPL_GAMMA_CORRECTOR* object, const float* gamma)
{
    return Answer(__func__, [&] {
        if (*gamma < kLeastGamma || *gamma > kGreatestGamma)
            throw Failure(ZENT_IPL_RETURN_CODE_OUT_OF_RANGE, "The gamma value is out of range");
        object->gamma = *gamma;
    });
}

int32_t ZENT_IPL_GammaCorrector_ProcessInPlace(ZENT_IPL_GAMMA_CORRECTOR* object, ZENT_IPL_IMAGE* image)
{
    return Answer(__func__, [&] {
        // Black and full light stay where they are; values between get brighter with a gamma above
        // 1: 0.25 becomes 0.5 at a gamma of 2. The lower limit keeps the division away from zero.
        Change(*image, [&](std::array<float, 3> rgb) {
            for (float& value : rgb)
                value = std::pow(value, 1 / object->gamma);
            return rgb;
        });
    });
}

// Everything is summed up here, so later changes of the image don't alter the histogram.
int32_t ZENT_IPL_Histogram_Construct(ZENT_IPL_IMAGE* image, ZENT_IPL_HISTOGRAM** out)
{
    return Answer(__func__, [&] {
        auto histogram = std::make_unique<ZENT_IPL_HISTOGRAM>();
        const Format& format = image->format;
        histogram->sums.resize(format.mosaic ? 1 : format.samples.size());
        histogram->count = uint64_t{image->width} * image->height;
        for (uint32_t y = 0; y < image->height; ++y) {
            const uint8_t* line = image->data + y * format.LineBytes(int(image->width));
            const std::vector<uint16_t> samples = ipl_sim::ReadSamples(format, line, int(image->width));
            // The shift brings a sample to the depth of the format: by 4 for 8 bits, where 4080
            // adds 255, and not at all for 12. The remainder picks the channel, so with three of
            // them sample 4 goes to channel 1; a mosaic has a single sum.
            for (size_t i = 0; i < samples.size(); ++i)
                histogram->sums[i % histogram->sums.size()] += samples[i] >> (12 - format.bits);
        }
        *out = histogram.release();
    });
}

int32_t ZENT_IPL_Histogram_GetNumChannels(ZENT_IPL_HISTOGRAM* object, size_t* count)
{
    return Answer(__func__, [&] { *count = object->sums.size(); });
}

int32_t ZENT_IPL_Histogram_GetPixelSumForChannel(ZENT_IPL_HISTOGRAM* object, size_t channel, uint64_t* sum)
{
    // A channel that doesn't exist makes at() throw, which Answer reports as a general error.
    return Answer(__func__, [&] { *sum = object->sums.at(channel); });
}

int32_t ZENT_IPL_Histogram_GetPixelCountForChannel(ZENT_IPL_HISTOGRAM* object, size_t, uint64_t* count)
{
    return Answer(__func__, [&] { *count = object->count; });
}

// ---- Hot pixels

int32_t ZENT_IPL_AdaptiveHotpixelCorrector_SetSensitivity(ZENT_IPL_ADAPTIVE_HOTPIXEL_CORRECTOR* object,
                                                          int32_t level)
{
    return Answer(__func__, [&] {
        // The limits also keep the divisor in FindHotPixels between 3 and 7.
        if (level < 1 || level > 5)
            throw Failure(ZENT_IPL_RETURN_CODE_INVALID_ARGUMENT, "The levels are 1 to 5");
        object->sensitivity = level;
    });
}

int32_t ZENT_IPL_AdaptiveHotpixelCorrector_GetSensitivity(ZENT_IPL_ADAPTIVE_HOTPIXEL_CORRECTOR* object,
                                                          int32_t* level)
{
    return Answer(__func__, [&] { *level = object->sensitivity; });
}

int32_t ZENT_IPL_AdaptiveHotpixelCorrector_SetGainFactorPercent(ZENT_IPL_ADAPTIVE_HOTPIXEL_CORRECTOR* object,
                                                                uint32_t factor)
{
    return Answer(__func__, [&] { object->gainFactorPercent = factor; });
}

int32_t ZENT_IPL_AdaptiveHotpixelCorrector_GetGainFactorPercent(ZENT_IPL_ADAPTIVE_HOTPIXEL_CORRECTOR* object,
                                                                uint32_t* factor)
{
    return Answer(__func__, [&] { *factor = object->gainFactorPercent; });
}

int32_t ZENT_IPL_AdaptiveHotpixelCorrector_Detect(ZENT_IPL_ADAPTIVE_HOTPIXEL_CORRECTOR* object,
                                                  ZENT_IPL_IMAGE* image)
{
    // Replaces what an earlier detection found; GetHotpixels answers from this list.
    return Answer(__func__, [&] { object->found = FindHotPixels(*image, object->sensitivity); });
}

int32_t ZENT_IPL_AdaptiveHotpixelCorrector_GetHotpixels(ZENT_IPL_ADAPTIVE_HOTPIXEL_CORRECTOR* object,
                                                        ZENT_IPL_POINT* points, uint32_t* count)
{
    return Answer(__func__, [&] {
        // The count goes both ways: room in the array before, number of found points after. With
        // room for 3 and 5 found, 3 are copied and the answer is 5. Without an array the call only
        // tells how much room is needed.
        if (points)
            std::copy_n(object->found.begin(), std::min<size_t>(*count, object->found.size()), points);
        *count = uint32_t(object->found.size());
    });
}

int32_t ZENT_IPL_AdaptiveHotpixelCorrector_Correct(ZENT_IPL_ADAPTIVE_HOTPIXEL_CORRECTOR*,
                                                   ZENT_IPL_IMAGE* image, const ZENT_IPL_POINT* points,
                                                   uint32_t count, ZENT_IPL_IMAGE** out)
{
    return Answer(__func__, [&] {
        // The repair is done on a copy, so the given image stays as it is. The points come from
        // the caller and need not be those of the last detection.
        auto repaired = std::make_unique<ZENT_IPL_IMAGE>(image->format, image->width, image->height);
        std::copy_n(image->data, image->Size(), repaired->data);
        const size_t bytes = image->format.LineBytes(1), step = image->format.mosaic ? 2 : 1; // of a pixel
        for (const ZENT_IPL_POINT& point : std::span(points, count)) {
            // Takes over the left neighbor of the same color: in a mosaic x = 10 gets the value of
            // x = 8. A point therefore needs an x of at least step, which those from FindHotPixels
            // have. Points are handled in the given order, so a neighbor repaired earlier passes
            // on its new value.
            uint8_t* pixel = repaired->data + (size_t{point.y} * image->width + point.x) * bytes;
            std::copy_n(pixel - step * bytes, bytes, pixel);
        }
        *out = repaired.release();
    });
}

// ---- What nobody calls

#define IPL_FUNCTION(name, arguments)
// For the list in functions.inc: IPL_FUNCTION expands to nothing, while IPL_UNUSED defines a
// function that is counted like the others and then fails, so an unexpected call is noticed.
#define IPL_UNUSED(name)                                                                                     \
    int32_t ZENT_IPL_##name()                                                                                \
    {                                                                                                        \
        return Answer(__func__,                                                                              \
                      [] { throw Failure(ZENT_IPL_RETURN_CODE_ERROR, "This function is not simulated"); });  \
    }
#include "zent/ipl/functions.inc"
