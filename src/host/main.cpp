#include <cstdio>

int main() {
  std::puts("Talvo, the logic of a photo library. This program will be its host shell.");
}
