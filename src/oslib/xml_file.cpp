/*
 * Reads and writes property trees as XML. Reading checks size and nesting on the plain text first,
 * because boost's parser recurses and a deep file could use up its stack; writing builds the whole
 * text in memory, so a tree that can't be written leaves the file as it was.
 */
#include "oslib/xml_file.h"

#include "base/errors.h"
#include "base/file_bytes.h"

#include <boost/property_tree/xml_parser.hpp>

#include <fstream>
#include <sstream>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

namespace oslib {

namespace {

constexpr size_t kMaxBytes = 64 * 1024;
constexpr int kMaxLevels = 16;

// Where the tag that begins the text ends. Values of attributes and comments may hold anything.
size_t EndOfTag(std::string_view text)
{
    constexpr std::pair<std::string_view, std::string_view> kBrackets[] = {
        {"<!--", "-->"}, {"<![CDATA[", "]]>"}, {"<?", "?>"}};
    for (const auto& [begin, end] : kBrackets)
        if (text.starts_with(begin))
            return text.find(end, begin.size());
    // Jumps over quoted values, so the > in b=">" doesn't end the tag; a quote left open gives
    // npos.
    size_t at = text.find_first_of(">\"'");
    while (at != text.npos && text[at] != '>') {
        at = text.find(text[at], at + 1);
        if (at != text.npos)
            at = text.find_first_of(">\"'", at + 1);
    }
    return at;
}

// The parser calls itself for every level.
bool IsWholeAndFlat(std::string_view text)
{
    int level = 0;
    for (size_t at = text.find('<'); at != text.npos; at = text.find('<')) {
        text.remove_prefix(at);
        const size_t end = EndOfTag(text);
        if (end == text.npos)
            return false;
        // Opening a, an empty b and closing a give the levels 1, 1 and 0; instructions, comments
        // and the like don't count.
        if (text[1] == '/')
            --level;
        else if (text[1] != '?' && text[1] != '!' && text[end - 1] != '/')
            ++level;
        if (level < 0 || level > kMaxLevels)
            return false;
        text.remove_prefix(end);
    }
    return true;
}

}

boost::property_tree::ptree ReadXmlFile(const std::filesystem::path& file)
{
    std::ifstream stream(file, std::ios::binary);
    if (!stream)
        throw VYIErrorException(kCannotOpenFile);
    // One byte more than allowed tells a file that is too long from one of just 65536 bytes.
    std::string text(kMaxBytes + 1, '\0');
    stream.read(text.data(), static_cast<std::streamsize>(text.size()));
    // A short file sets the stream's fail bit, which is no error here: gcount tells what came.
    text.resize(static_cast<size_t>(stream.gcount()));
    if (text.size() > kMaxBytes || !IsWholeAndFlat(text))
        throw std::runtime_error("no file of ours");

    std::istringstream source(text);
    boost::property_tree::ptree tree;
    read_xml(source, tree);
    return tree;
}

void WriteXmlFile(const std::filesystem::path& file, const boost::property_tree::ptree& tree)
{
    std::ostringstream stream;
    write_xml(stream, tree, boost::property_tree::xml_writer_make_settings<std::string>(' ', 4));
    // Looks into the stream's own buffer, so the stream must outlive the write.
    const std::string_view text = stream.view();
    const Writing result = WriteWholeFile(file, {reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    if (result != Writing::Done)
        throw VYIErrorException(result == Writing::CannotOpen ? kCannotOpenFile : kIoFailed);
}

}
