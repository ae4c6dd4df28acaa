#include "runtime/HxRatio.h"

#include "core/Call.h"

namespace talvo::HxRatio {

namespace {

constexpr int64_t kLargest = int64_t{1} << 53;
using Wide = __int128;  // holds the product of any two numbers, and sums of those

struct Ratio {
  Wide numerator;
  Wide denominator;
};

Wide read(const Value& number) {
  if (!Parameter<int64_t>::fits(number) || std::abs(number.number()) > kLargest)
    throw Error("A ratio is made of two whole numbers, not of " + number.toText());
  return static_cast<int64_t>(number.number());
}

Ratio read(const Table& ratio) { return {read(ratio[1]), read(ratio[2])}; }

Table reduced(Ratio ratio) {
  if (ratio.denominator == 0) throw Error("A ratio has the denominator 0");
  Wide divisor = ratio.denominator;  // becomes the greatest common one
  for (Wide rest = ratio.numerator; rest != 0;) {
    Wide next = divisor % rest;
    divisor = rest;
    rest = next;
  }
  if ((divisor < 0) != (ratio.denominator < 0)) divisor = -divisor;
  Wide numerator = ratio.numerator / divisor;
  Wide denominator = ratio.denominator / divisor;
  if (numerator > kLargest || numerator < -kLargest || denominator > kLargest)
    throw Error("A ratio has become too large");
  return Table::list({static_cast<double>(numerator), static_cast<double>(denominator)});
}

}  // namespace

Table reduce(const Table& ratio) { return reduced(read(ratio)); }

Table add(const Table& a, const Table& b) {
  Ratio x = read(a), y = read(b);
  return reduced(
      {x.numerator * y.denominator + y.numerator * x.denominator, x.denominator * y.denominator});
}

Table multiply(const Table& a, const Table& b) {
  Ratio x = read(a), y = read(b);
  return reduced({x.numerator * y.numerator, x.denominator * y.denominator});
}

}  // namespace talvo::HxRatio
