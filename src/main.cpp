// The program's entry: a prompt that reads lines from standard input until it ends.
#include <cstdio>
#include <iostream>
#include <string>

int main() {
    std::string line;
    while (std::cout << "q)" << std::flush, std::getline(std::cin, line)) std::cout << line << '\n';
    std::cout << '\n';
}
