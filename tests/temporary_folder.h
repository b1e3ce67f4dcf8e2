// A folder of its own for a test, which goes with it.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <stdexcept>
#include <string>

// Its name can stand in a symbol.
struct temporary_folder : std::string {
    temporary_folder() : std::string(std::filesystem::temp_directory_path() / "vorlenXXXXXX") {
        if (!mkdtemp(data())) throw std::runtime_error("no temporary folder");
    }
    ~temporary_folder() {
        std::error_code ignored;
        std::filesystem::remove_all(c_str(), ignored);
    }
    temporary_folder(const temporary_folder&) = delete;
};
