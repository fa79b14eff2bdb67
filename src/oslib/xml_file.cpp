#include "oslib/xml_file.h"

#include "device/errors.h"

#include <boost/property_tree/xml_parser.hpp>

#include <fstream>
#include <sstream>
#include <stdexcept>
#include <string>
#include <string_view>

namespace oslib {

namespace {

constexpr int kCannotOpenFile = 50;
constexpr size_t kMaxBytes = 64 * 1024;
constexpr int kMaxLevels = 16;

// Values of attributes may hold brackets.
size_t EndOfTag(std::string_view tag)
{
    size_t at = tag.find_first_of(">\"'");
    while (at != tag.npos && tag[at] != '>') {
        const size_t closing = tag.find(tag[at], at + 1);
        at = closing == tag.npos ? closing : tag.find_first_of(">\"'", closing + 1);
    }
    return at;
}

// The parser calls itself for every level.
bool IsTooDeep(std::string_view text)
{
    int level = 0;
    for (size_t at = text.find('<'); at != text.npos; at = text.find('<', at + 1)) {
        const std::string_view tag = text.substr(at);
        if (tag.starts_with("<!--") || tag.starts_with("<![CDATA[")) {
            const size_t end = text.find(tag[2] == '-' ? "-->" : "]]>", at);
            if (end == text.npos)
                return false;
            at = end;
            continue;
        }
        const size_t end = EndOfTag(tag);
        if (end == tag.npos)
            return true; // what the parser makes of it can't be told
        if (tag.starts_with("</"))
            --level;
        else if (!tag.starts_with("<?") && !tag.starts_with("<!") && tag[end - 1] != '/')
            ++level;
        at += end;
        if (level > kMaxLevels)
            return true;
    }
    return false;
}

}

boost::property_tree::ptree ReadXmlFile(const std::filesystem::path& file)
{
    std::ifstream stream(file, std::ios::binary);
    if (!stream)
        throw VYIErrorException(kCannotOpenFile);
    std::string text(kMaxBytes + 1, '\0');
    stream.read(text.data(), static_cast<std::streamsize>(text.size()));
    text.resize(static_cast<size_t>(stream.gcount()));
    if (text.size() > kMaxBytes || IsTooDeep(text))
        throw std::runtime_error("no file of ours");

    std::istringstream source(text);
    boost::property_tree::ptree tree;
    read_xml(source, tree);
    return tree;
}

void WriteXmlFile(const std::filesystem::path& file, const boost::property_tree::ptree& tree)
{
    std::ofstream stream(file, std::ios::binary);
    if (!stream)
        throw VYIErrorException(kCannotOpenFile);
    write_xml(stream, tree, boost::property_tree::xml_writer_make_settings<std::string>(' ', 4));
    stream.close();
    if (!stream)
        throw VYIErrorException(kFailure);
}

}
