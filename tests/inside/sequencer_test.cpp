// The recording of register writes, and the limits of files from outside.
#include "base/errors.h"
#include "link/recording.h"
#include "oslib/xml_file.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>

namespace {

using Bytes = std::vector<uint8_t>;
using sequencer::RegisterKind;

TEST(SequencerRecording, KeepsTheLastWriteOfDeclaredRegisters)
{
    const auto store = std::make_shared<camera::sequencer::Sequencer>();
    auto& exposure = store->AddFeature(sequencer::Exposure);
    auto& gain = store->AddFeature(sequencer::Gain);
    store->AddRegister(exposure, RegisterKind::Command, 771);
    // Declaring the same register twice leaves a feature with one entry, while another feature may
    // declare it as well. The mask 3 has one bit for each of the two features added.
    store->AddRegister(exposure, RegisterKind::Command, 771);
    store->AddRegister(gain, RegisterKind::Command, 771);
    EXPECT_EQ(exposure.size(), 1u);
    EXPECT_EQ(store->GetFeatureMask(), 3u);
    EXPECT_THROW(store->GetRegisterStore(sequencer::Flash), std::out_of_range);

    sequencer::SequencerObserver observer;
    EXPECT_FALSE(observer.Wants(sequencer::SequencerObserver::Features));
    observer.AttachWithMask(store, sequencer::SequencerObserver::Features);
    EXPECT_TRUE(observer.Wants(sequencer::SequencerObserver::Features));
    EXPECT_FALSE(observer.Wants(sequencer::SequencerObserver::BusRegisters));

    // Three bytes replace five as a whole, so nothing of the longer value stays behind. The
    // command 771 lands in both features, as both declared it; the list 771 and the command 772
    // were declared by none and leave no entry.
    observer.Record(RegisterKind::Command, 771, Bytes{1, 2, 3, 4, 5});
    observer.Record(RegisterKind::Command, 771, Bytes{6, 7, 8});
    observer.Record(RegisterKind::List, 771, Bytes{9});
    observer.Record(RegisterKind::Command, 772, Bytes{9});
    const sequencer::RegisterStore expected{{{RegisterKind::Command, 771}, {6, 7, 8}}};
    EXPECT_EQ(exposure, expected);
    EXPECT_EQ(gain, expected);
}

std::string Nested(int levels, const char* tag = "<a>")
{
    std::string text;
    for (int i = 0; i < levels; ++i)
        text += tag;
    for (int i = 0; i < levels; ++i)
        text += "</a>";
    return text;
}

TEST(XmlFiles, LargeOrDeepOnesAreRefused)
{
    struct Case
    {
        const char* name;
        std::string text;
        bool good;
    };
    // Sixteen levels are the limit, so the tricky cases use 17 and are wrong by just one.
    // Nested(20).substr(60) cuts off the 20 opening tags of 3 characters and leaves 20 closing
    // ones: a count that went down for them would let the 17 levels after them pass. The quoted
    // "/>" would do the same if it were taken for the end of an element.
    const Case cases[]{
        {"as deep as allowed", Nested(16), true},
        {"too deep", Nested(17), false},
        {"far too deep", Nested(9000), false},
        {"many elements side by side", "<a>" + std::string(9000, ' ') + "<b/><c x=\"1\"/><d></d></a>", true},
        {"too large", "<a>" + std::string(65536, ' ') + "</a>", false},
        {"comments don't count", "<a><!-- " + Nested(20) + " --></a>", true},
        {"ends that are none", "<? " + Nested(20).substr(60) + " ?>" + Nested(17), false},
        {"an end of a tag in quotes", Nested(17, "<a b=\"/>\">"), false},
        {"no end", "<a><b>", false},
    };
    const std::string file = testing::TempDir() + "vyra_xml_test.xml";
    for (const Case& item : cases) {
        SCOPED_TRACE(item.name);
        // The temporary stream closes at the end of this statement, so the whole text is in the
        // file before it is read. Opening it again drops the text of the case before.
        std::ofstream(file) << item.text;
        if (item.good)
            EXPECT_NO_THROW(oslib::ReadXmlFile(file));
        else
            EXPECT_ANY_THROW(oslib::ReadXmlFile(file));
    }
    std::remove(file.c_str());
    EXPECT_THROW(oslib::ReadXmlFile(file), VYIErrorException);
}

}
