// XML files that applications hand over: read only when they are as small and flat as ours.
#pragma once

#include <boost/property_tree/ptree.hpp>

#include <filesystem>

namespace oslib {

// Throw kCannotOpenFile when the file can't be opened; reading throws others for a bad file.
boost::property_tree::ptree ReadXmlFile(const std::filesystem::path& file);
void WriteXmlFile(const std::filesystem::path& file, const boost::property_tree::ptree& tree);

}
