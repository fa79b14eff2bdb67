// A simulated PYTHON camera: what the tests of that family share.
#pragma once

#include "drivers/sim/chips/python.h"
#include "tests/inside/camera_family.h"
#include "tests/settings_folder.h"

// Mono sensors; the color model has the next id.
enum : uint16_t
{
    k1300 = 542,
    k500 = 554,
    k2000 = 556,
    k5000 = 558,
    k480 = 572,
};
// The tests that loop over this list expect different numbers from each id, so a new entry needs
// its own branch in them.
constexpr uint16_t kOneOfEachDesign[]{k2000, k500, k480};

constexpr sim::Board kFast{.type = 0x60,
                           .blockStatus = 1,
                           .blockFlags = sim::Board::kFastLink | sim::Board::kCalibrates,
                           .fastLink = true};
constexpr sim::Board kSlow = sim::SlowBoard(0x60), kGige{0x8B};

constexpr uint32_t kGreyImage = 0x20000, kStepsImage = 0x80000, kCalibrationImage = 0x8000000;
constexpr uint32_t kSwitches = 0x1001;

class PythonCamera : public CameraFamilyTest
{
protected:
    void Use(uint16_t id, const sim::Board& board = kFast) { CameraFamilyTest::Use(id, board); }

    // Call this before Use, so that the settings are already in the file when the camera is
    // opened.
    void OfferExtendedRange(bool overclocks = false)
    {
        m_folder.Write("machine.ini", std::string("[Software\\Orx\\vyra\\Parameters]\n"
                                                  "OnSemiSmallExtendedRangeSupported = 1\n"
                                                  "OnSemiSmallExtendedRangeOverclocking = ") +
                                          (overclocks ? "1\n" : "0\n"));
    }

    uint32_t Word(uint32_t address) { return camera->Register(sim::Camera::SensorChip, address); }

    int32_t SetKnees(std::vector<VY_POINT> points)
    {
        VY_KNEEPOINTS knees{uint32_t(points.size()), 0, {}};
        // The copy has no bound of its own, so points must not hold more entries than the struct.
        // Their order is kept, which lets a test pass them unsorted.
        std::ranges::copy(points, knees.points);
        return vy_SetHdrKneepoints(handle, &knees, sizeof knees);
    }

    // Of the columns, when the camera looks at a wall: the largest step between neighbours.
    int Roughness()
    {
        // 50 images a second leave 20 ms for each, enough for the 2.5 ms of exposure.
        SetRate(50);
        EXPECT_EQ(Expose(2.5), 0);
        const Picture picture = Take(kCalibrationWall, VY_CM_SENSOR_RAW8);
        // A dark image would have small steps too and pass as flat, so the wall has to be clearly
        // visible.
        EXPECT_GT(picture.Mean(), 60);
        int largest = 0;
        for (int x = 1; x < picture.width; ++x)
            largest = std::max(largest, std::abs(int(picture.At(x, 0)) - int(picture.At(x - 1, 0))));
        return largest;
    }

    // The wall is put before the camera first, because the calibration takes its images from what
    // the camera sees. With VY_EEPROM_KEY as key, a later run without it is refused.
    int32_t Calibrate(uint32_t key = 0)
    {
        camera->Pattern(kCalibrationWall);
        return Tell(vy_CalibrateFPN, VY_CALIBRATE_FPN_RUN, key);
    }

    void Bench(sim::python::BenchRegister what, uint32_t value)
    {
        camera->SetRegister(sim::python::kBench, what, value);
    }

    // Calibrate and Roughness share this wall, so a correction is judged at the light it was made
    // with.
    static constexpr sim::Pattern kCalibrationWall = sim::Wall(180, 180, 180);
    const SettingsFolder m_folder;
};
