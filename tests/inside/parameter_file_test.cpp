// What a parameter file may look like, and what becomes of it.
#include "base/errors.h"
#include "camera/parameter_record.h"
#include "parameters/parameter_file.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <unistd.h>

namespace {

using Record = CameraParameterRecord;

class ParameterFile : public testing::Test
{
protected:
    ~ParameterFile() override { std::filesystem::remove(path); }

    int Read(const std::string& text)
    {
        // The temporary stream is closed at the end of this statement, so the whole text is in the
        // file before it is read. Binary mode keeps line ends as the test wrote them.
        std::ofstream(path, std::ios::binary) << text;
        CSimpleIniA rest;
        return ParameterFileReader(path, record, rest);
    }

    // The value of one line in a section of a readable file.
    template <class T>
    std::optional<T> Read(const std::string& section, const std::string& line, T Record::*member)
    {
        // A file must name its sensor to be readable, so that section comes first. If the tested
        // section is Sensor too, it appears twice and the line in the second one still counts.
        EXPECT_EQ(Read("[Sensor]\nSensor=X\n[" + section + "]\n" + line + "\n"), 0);
        return Given(record, member);
    }

    // The process number keeps test programs that run at the same time from writing to each
    // other's file.
    const std::filesystem::path path =
        std::filesystem::temp_directory_path() / ("vyra-" + std::to_string(getpid()) + ".ini");
    Record record{};
};

TEST_F(ParameterFile, NumbersAreReadAsPeopleWriteThem)
{
    EXPECT_EQ(Read("Image size", "Width=640 pixels", &Record::Width), 640);
    EXPECT_EQ(Read("image SIZE", "width= +640", &Record::Width), 640);
    EXPECT_EQ(Read("Image size", "Width=wide", &Record::Width), std::nullopt);
    // The largest value of a signed 32-bit number is 2147483647. The same text is accepted below
    // for the image delay, which is unsigned.
    EXPECT_EQ(Read("Image size", "Width=4294967295", &Record::Width), std::nullopt) << "not 32 bits";
    EXPECT_EQ(Read("Timing", "Framerate=12.5", &Record::FrameRate), 12.5);
    // Reading stops at the first character that does not fit, here the comma. Text without any
    // number leaves a field not given, but "nan" gives 0.
    EXPECT_EQ(Read("Timing", "Framerate=12,5", &Record::FrameRate), 12);
    EXPECT_EQ(Read("Timing", "Framerate=nan", &Record::FrameRate), 0);
    EXPECT_EQ(Read("Transfer", "ImageDelay_us=4294967295", &Record::ImageDelayUs), 4294967295u);
    EXPECT_EQ(Read("Sensor", "Sensor source gain=-3", &Record::SensorSourceGain), -3);
}

TEST_F(ParameterFile, SomeValuesLookDifferentInAFile)
{
    EXPECT_EQ(Read("Parameters", "GlobalShutter=7", &Record::GlobalShutter), 0);
    // The value sits in the upper 16 bits in the file: 196608 = 3 * 65536.
    EXPECT_EQ(Read("Trigger and Flash", "Flash strobe=196608", &Record::FlashStrobe), 3);
    EXPECT_EQ(Read("Timing", "Long exposure=2", &Record::LongExposure), 0);
    EXPECT_EQ(Read("Lens Focus", "Focus AF number of aois=5", &Record::FocusAfAoiCount), 1);
    EXPECT_EQ(+record.FocusAfAoi[0].Weight, 66);
    EXPECT_EQ(Read("Lens Focus", "Focus AF number of aois=256", &Record::FocusAfAoiCount), 0);
    // Two different keys fill the same field.
    EXPECT_EQ(Read("Lens Focus", "Focus AF lens response time=7", &Record::FocusAfSkipFrames), 7);
    EXPECT_EQ(Read("Lens Focus", "Focus AF skip frames=8", &Record::FocusAfSkipFrames), 8);
}

TEST_F(ParameterFile, WhatBelongsTogetherComesTogether)
{
    std::string corners = "x1=1\nx2=2\nx3=3\nx4=4\ny1=5\ny2=6\ny3=7\n";
    // Without y4 the group is incomplete, and none of the other seven corners is taken over.
    EXPECT_EQ(Read("Multi AOI", corners, &Record::MultiAoiX1), std::nullopt);
    EXPECT_EQ(+record.MultiAoiX2, 0);
    EXPECT_EQ(Read("Multi AOI", corners + "y4=8", &Record::MultiAoiX1), 1);
    EXPECT_EQ(+record.MultiAoiY4, 8);

    const std::string control = "AutoImageControlMode=1\nAutoImageControlPeakWhiteChannel=7\n";
    const std::string minimum = "AutoImageControlExposureMinimum=0.5\n";
    EXPECT_EQ(Read("Auto features", control, &Record::AutoImageControlMode), std::nullopt);
    EXPECT_EQ(Read("Auto features", control + minimum, &Record::AutoImageControlMode), 1);
    EXPECT_EQ(Read("Auto features", "AutoImageControlPeakWhiteGranularity=1", &Record::AutoImageControlMode),
              std::nullopt);
}

TEST_F(ParameterFile, NamesItsSensor)
{
    EXPECT_EQ(Read("\xEF\xBB\xBF[Sensor]\r\nSensor=A camera with a name of more than 31 characters\r\n"), 0);
    // 31 characters are kept, followed by the terminating zero.
    EXPECT_STREQ(record.SensorName, "A camera with a name of more th");
    EXPECT_EQ(Read("[Sensor]\nSensor=\n"), kInvalidCameraType);
    EXPECT_EQ(Read(""), kInvalidCameraType);
    // One byte more than 1 MiB is refused as if it could not be opened. The size decides here, not
    // the content: an empty file is opened and only lacks its sensor.
    EXPECT_EQ(Read(std::string((1 << 20) + 1, ' ')), kCannotOpenFile);
    std::filesystem::remove(path);
    CSimpleIniA rest;
    EXPECT_EQ(ParameterFileReader(path, record, rest), kCannotOpenFile);
}

TEST(ParameterRecord, StoredPartsTellWhatTheyHold)
{
    // All values are zero, so what Given reports comes from the marks alone and not from the
    // contents of the fields.
    Record record{};
    MarkStoredFields(record, 70, 3); // as an older library stored it
    EXPECT_TRUE(Given(record, &Record::Subsampling));
    EXPECT_FALSE(Given(record, &Record::PixelClock));
    EXPECT_TRUE(Given(record, &Record::SequenceAoiCount));
    EXPECT_FALSE(Given(record, &Record::LogMode));
    MarkStoredFields(record, 476, 0); // the last of three values that belong together is missing
    EXPECT_TRUE(Given(record, &Record::EdgeEnhancementFactor));
    EXPECT_FALSE(Given(record, &Record::PwmMode));
}

}
