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

// The working folder is a new one, until the end.
class folder_to_work_in {
public:
    folder_to_work_in() { std::filesystem::current_path(folder.c_str()); }
    ~folder_to_work_in() { std::filesystem::current_path(before); }

private:
    std::filesystem::path before = std::filesystem::current_path();
    temporary_folder folder;
};
