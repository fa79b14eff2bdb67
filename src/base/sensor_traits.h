// What the library has to know of a sensor without asking its object. Each family tells it where its models
// are (camera/sensor_table.h); the defaults are what most sensors do.
#pragma once

#include "base/sensor_family.h"

#include <cstdint>

// In which order a sensor sends the rows of an image that is put together from several readouts.
enum class RowOrder : uint8_t
{
    FromAbove,
    TwoBands, // of a line scan take turns
    FromBelow // blocks of a line scan; rows of two exposures alternate
};

// What a sensor can read and join, besides a list of areas.
enum class JoinedWindows : uint8_t
{
    None,
    Grid, // up to two ranges of columns, and of rows
    Rows
};

// How much longer than its exposure tells an image may take while the long exposure is on.
enum class LongExposureWait : uint8_t
{
    AsUsual,
    TwiceUnderTrigger,
    LongestExposure
};

// What the library can regulate by the brightness of images.
enum class Regulated : uint8_t
{
    WhatItHas, // exposure and frame rate, and its gains
    NotItsRate,
    OnlyItsGain,
    Nothing // it does so by itself
};

// The pixel clocks at which a sensor's columns are calibrated.
struct CalibratedClocks
{
    uint8_t count = 0, onNetwork = 0;   // 0: it can't be
    uint8_t firstWith8Bits = UINT8_MAX; // from there on it doesn't send more
};

// What may start the readouts that are merged to an image.
enum class MergeStart : uint8_t
{
    Never,
    FreeRun,
    Software,       // or free run
    Any,            // also an input
    AnyWithoutMode, // the software also when no trigger mode is set
};

// The same for the boards that can merge at all.
struct MergeStarts
{
    MergeStart usb3KA = MergeStart::Never, usb3KG = MergeStart::Never, compactUsb3 = MergeStart::Never;
    MergeStart gigEKA = MergeStart::Never, gigEKG = MergeStart::Never, newGigE = MergeStart::Never;
};

// Where the board leaves out or bins pixels in place of the sensor.
struct BoardReduction
{
    bool limitsCountSensorPixels = false; // those that the sensor's object tells of an area
    bool shrinksWidths = false;           // the smallest and the step between them
    bool subsamplesOnTop = false;         // each does its share of a factor
    bool binsAcrossColors = false;        // on boards of type KA and KG
};

// By which of its matrices a sensor's colours are corrected at first.
enum class ColorSet : uint8_t
{
    ByFilter, // the third, or the first, as the camera's infrared filter needs it
    First,
    Third
};

struct SensorTraits
{
    SensorFamily family = SensorFamily::None;
    bool isBlockCamera = false;   // a complete camera with a lens, whose largest images need a trigger
    bool changesByItself = false; // what it was set to
    bool hasSettings = true;

    // ---- The image
    RowOrder rowOrder = RowOrder::FromAbove;
    bool isUpsideDown = false;     // built in so: the library turns the images
    bool mirrorsRowsToo = true;    // where it mirrors by itself; else the library turns them upside down
    bool correctsHotPixels = true; // the library, in its images
    bool correctsColumns = false;  // from its start on, if it was calibrated
    CalibratedClocks calibratedClocks = {};

    // ---- Formats and colors
    bool lumaFirst = false;           // in its YUV, which a module makes by itself
    bool takesToneWithJpeg = false;   // once the library has decoded it
    bool timingFollowsFormat = false; // JPEG takes another time
    ColorSet colorSet = ColorSet::ByFilter;
    bool startsWithGamma = false;     // of its own
    bool wantsEachFormatOnce = false; // before its first image
    bool saturatesItself = false;     // in place of the library

    // ---- Start and standby
    uint8_t inputClock = 0;               // MHz, of which it makes the pixel clock itself; 0: it gets that
    bool clockedByStart = false;          // its own; the others need their clock before it
    bool hasSwitch = true;                // on the board
    bool needsPowerCut = false;           // before it
    bool needsClockBefore = false;        // the pixel clock
    bool startsUnbinned = false;          // or not at all
    bool startsAutomatic = false;         // with its automatic functions on
    bool startsWithGlobalShutter = false; // whichever it had
    bool gainsFollowVariant = false;      // which it knows only then
    bool takesRateLast = false;           // behind the area
    bool takesAreaLast = false;           // behind all else
    bool forgetsReadout = false;          // with each start: its mirror, and line scan
    bool sleepsAlone = false;             // the board's parts stay on

    // ---- Brightness
    Regulated regulated = Regulated::WhatItHas;
    bool regulatesAsOne = false;       // exposure and gain, by itself
    bool regulatesAtFirst = false;     // by itself, as long as nobody says otherwise
    bool tellsAutomaticGain = true;    // that its own control has reached
    bool keepsAutomaticOffset = false; // of the black level: it can only be set by hand
    uint8_t automaticOffset = 0;       // that the automatic black level needs; 0: any
    bool keepsAutoGain = false;        // that its own control had reached

    // ---- Gain, black level and test images
    bool hasOneGainForColors = false;       // the board or the library multiplies each
    bool blackLevelFollowsGain = false;     // a manual one is counted behind it
    bool blackLevelFollowsShutter = false;  // each shutter has one of its own
    bool colorGainsTintTestImages = false;  // and the master gain leaves them as they are
    bool autoGainFollowsTestImages = false; // that of the library

    // ---- Its area
    JoinedWindows windows = JoinedWindows::None;
    MergeStarts merging = {};
    bool mergesOnlyTriggered = false;                             // but for the mode that runs freely
    bool mergingNeedsStart = false, separatingNeedsStart = false; // of the sensor
    bool closesSeparated = false; // merging is taken back before the camera is closed
    BoardReduction boardReduction = {};
    bool hasFixedPlace = false;      // all sizes show the middle of the sensor
    bool hasFixedSizes = false;      // and some come from all pixels or from half of them
    bool hasAnySize = false;         // as another host has chosen it
    bool sequenceHoldsSize = false;  // with the place, when its sequencer moves images
    bool ignoresPlace = false;       // of an area
    bool readsMoreToScale = false;   // so that its images can be smaller, and take longer
    bool binsBothWays = false;       // or not at all
    bool binsWithArea = false;       // with the next one
    bool mergesBeyondItself = false; // images may be higher than the sensor, and its clock faster

    // ---- Clock and time
    bool linkNeedsStart = false; // for another clock, or for 10 bits a pixel in place of 12
    bool choosesClock = false;   // by itself, or has but one
    bool clockedByBoard = false; // alone: the sensor has nothing to set
    bool hearsClockOnce = false; // the same one again is left out
    uint8_t timeoutFactor = 1;   // for images that take longer than their exposure tells
    uint16_t leastTimeoutMs = 0; // that a file may set
    LongExposureWait longExposureWait = LongExposureWait::AsUsual;
    // The fastest clock depends on the columns that it joins or leaves out.
    bool clockFollowsBinning = false, clockFollowsSubsampling = false;
    bool clockRangeNeedsStart = false; // the extended one
    uint8_t imagesMissed = 0;          // that may pass before one comes; then the library waits 7 s at least
    uint8_t triggeredImagesMissed = 0; // that may pass before a triggered one comes
    bool exposesWholeFrames = false;   // until it is told an exposure
    bool exposureLengthensFrame = false; // and is rounded anew when that may happen
    bool shutterDelaysReadout = false;
    bool rowTimeFollowsLevels = false; // gain boost and the correction of defects

    // ---- Trigger
    bool hasTrigger = true;
    bool startsRowsTogether = false;  // can, and the driver has to know
    bool hasLessTimeTogether = false; // in a triggered frame: the exposure is set again
    bool liveUnderTrigger = true;
    bool startsSlowly = false;          // single images take long to come
    bool triggersSynchronously = false; // can run in step with the edges, without an exposure of its own
    bool exposureFollowsTriggerDelay = false; // it has to be set again

    // ---- The module that it is part of
    uint8_t moduleAddress = 0; // on the camera's bus
    bool hasProcessor = false; // a module's, which sets clock and rate by itself; it has no flash

    // ---- The boards that it is built on
    bool powersBoard = false;            // and gives it its clock; it wakes only by a new start
    bool onSimpleGigEBoards = false;     // of type board::kGigEKG
    uint16_t mostMergedOnNewGigE = 8000; // lines of an image
    bool hasIoExtension = false;         // on a compact board, which then has pins of its own
    bool compactBoardCutsLines = true;
    bool compactBoardHasPwm = true;
    bool compactBoardDebounces = true;   // its trigger
    uint16_t compactBoardRestMs = 0;     // before live images go on
    bool compactBoardStopsTwice = false; // live images start once more before they end for good
    bool boardCorrectsRawPixels = true;  // where it corrects hot pixels at all
    bool capabilitiesFollowSize = false; // the board tells them anew for the size
    bool flashesOnlyTriggered = false;   // but on a compact board
    bool flashFollowsFrames = false;     // the flash needs the period of the images
    bool swapsPins = false;              // the board has the wires of GPIO 2 and 4 exchanged
    bool resetsPins = true;              // with its standard settings
    bool sharesBusWithMemory = false;    // of the board, and has to be off while that is used
    uint8_t flaggedBusDevice = 0;        // requests for this device on its bus need a flag; 0: for none
};

const SensorTraits& TraitsOf(uint16_t sensorId); // of an unknown id: the defaults
