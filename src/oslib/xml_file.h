// XML files that applications hand over: read only when they are as small and flat as ours.
#pragma once

#include <boost/property_tree/ptree.hpp>

#include <filesystem>

namespace oslib {

// Throw a VYIErrorException with kCannotOpenFile, or with kIoFailed when it can't be written to its end;
// reading throws others for a bad file.
boost::property_tree::ptree ReadXmlFile(const std::filesystem::path& file);
void WriteXmlFile(const std::filesystem::path& file, const boost::property_tree::ptree& tree);

}
