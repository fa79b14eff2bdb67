// Tone curves in XML files.
#include "renderer/tone_curve.h"

#include "base/errors.h"
#include "oslib/xml_file.h"

#include <boost/property_tree/stream_translator.hpp>

#include <locale>
#include <sstream>
#include <string>

namespace {

constexpr int kEntries = 64;
constexpr const char* kColors[] = {"Red", "Green", "Blue"};

// The same text in every locale.
const boost::property_tree::stream_translator<char, std::char_traits<char>, std::allocator<char>, double>
    kNumber(std::locale::classic());

std::string PathOf(const char* color, int entry)
{
    return std::string("CameraLUT.") + color + ".Value_" + std::to_string(entry);
}

void ReadChannel(const boost::property_tree::ptree& tree, const char* color, VY_POINT* points)
{
    for (int i = 0; i < kEntries; ++i) {
        std::istringstream text(tree.get<std::string>(PathOf(color, i)));
        text.imbue(std::locale::classic());
        double value = 0;
        if (!(text >> value) || !(text >> std::ws).eof() || value < 0 || value > 1)
            throw VYIErrorException(kFormatMismatch);
        (i % 2 ? points[i / 2].y : points[i / 2].x) = value;
    }
}

void WriteChannel(boost::property_tree::ptree& tree, const char* color, const VY_POINT* points)
{
    for (int i = 0; i < kEntries; ++i)
        tree.put(PathOf(color, i), i % 2 ? points[i / 2].y : points[i / 2].x, kNumber);
}

}

int LutFileRead(const std::filesystem::path& file, LutDefinition* definition)
{
    if (!definition)
        return kInvalidParameter;
    try {
        const boost::property_tree::ptree tree = oslib::ReadXmlFile(file);
        if (tree.get("CameraLUT.NumberOfEntries", 0) != kEntries)
            return kFormatMismatch;
        LutDefinition read{};
        read.equal = uint32_t(tree.get<int32_t>("CameraLUT.ChannelsEqual"));
        if (read.equal)
            ReadChannel(tree, "All", read.points[0]);
        else
            for (int channel = 0; channel < 3; ++channel)
                ReadChannel(tree, kColors[channel], read.points[channel]);
        *definition = read;
        return kSuccess;
    } catch (const VYIErrorException& error) {
        return error.code == kFormatMismatch ? kFormatMismatch : kCannotReadFile;
    } catch (const std::exception&) {
        return kFormatMismatch;
    }
}

int LutFileWrite(const std::filesystem::path& file, const LutDefinition* definition)
{
    if (!definition)
        return kFailure;
    boost::property_tree::ptree tree;
    tree.put("CameraLUT.NumberOfEntries", kEntries);
    tree.put("CameraLUT.ChannelsEqual", int32_t(definition->equal));
    if (definition->equal)
        WriteChannel(tree, "All", definition->points[0]);
    else
        for (int channel = 0; channel < 3; ++channel)
            WriteChannel(tree, kColors[channel], definition->points[channel]);
    try {
        oslib::WriteXmlFile(file, tree);
        return kSuccess;
    } catch (const VYIErrorException& error) {
        return error.code == kCannotOpenFile ? kCannotOpenFile : kInvalidParameter;
    } catch (const std::exception&) {
        return kInvalidParameter;
    }
}
