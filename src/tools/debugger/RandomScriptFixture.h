#pragma once

// Makes random scripts that try to break the engine that runs them. Most can be compiled.

#include <map>
#include <random>
#include <string>
#include <vector>

#include "util/LkStringUtils.h"

namespace talvo {

class RandomScript {
 public:
  explicit RandomScript(uint64_t seed) : random_(seed) {}

  std::string next() {
    std::string text;
    for (size_t lines = 1 + random_() % 6; lines > 0; lines--) text += fill("$S\n", 0);
    return text;
  }

 private:
  // Forms of statements, expressions, functions, numbers, texts and names, separated by "|". In a
  // form, `$E` stands for any expression, `$S` for any statement, and so on. The first two forms of
  // each list contain no others, so that a script comes to an end.
  static constexpr const char* kStatements =
      "a = 1|b = a|$V = $E|$V[$E] = $E|local $V, $V = $E, $E|print($E, $E)|wait($E)|$S $S|$S $S $S|"
      "local function $V($V, ...) $S return $E end|do return $E end|error($E, $N)|pcall($F, $E)|"
      "for $V = $N, $N do $S end|for $V, $V in pairs($E) do $S end|for $V in $E do $S end|"
      "while $E do $S $S end|repeat $S until $E|if $E then $S elseif $E then $S else $S end|"
      "coroutine.yield($E)|setmetatable(_G, $E)|collectgarbage()";
  static constexpr const char* kExpressions =
      "a|nil|$V|$N|$T|$F|{$V}|{$E, x = $E, [$N] = $E}|(...)|#$V|(-$E)|($E .. $E)|($E + $E)|"
      "($E < $E)|($E == $E)|(not $E == $E)|($E and $E or $E)|$V.x|$V[$E]|$V($E, $E)|"
      "$V:find($E, $N)|string.find($T, $E, $N, $E)|string.gsub($T, $T, $E)|string.gmatch($E, $T)|"
      "string.gsub($T, '.', $F)|string.format($T, $E, $E)|string.rep($T, 100)|string.dump($F)|"
      "string.sub($E, $N, $N)|table.concat({$E, $E}, $E)|table.sort({3, 1, 2, $E}, $F)|"
      "unpack({$E}, $N, $N)|select($N, $E, $E)|tostring($E)|tonumber($E, $N)|next($E, $E)|"
      "rawget($E, $E)|pcall($F, $E)|xpcall($F, $F)|coroutine.create($F)|coroutine.running()|"
      "coroutine.resume($E, $E)|coroutine.resume(coroutine.create($F), $E)|"
      "coroutine.wrap($F)($E)|setmetatable({}, {__index = $F, __newindex = $F, __call = $F})|"
      "setmetatable({}, {__tostring = $F, __concat = $F, __lt = $F, __eq = $F})|getmetatable($E)|"
      "setfenv($F, $E)|getfenv($E)|loadstring($E, $E)|require($T)|debug.traceback($E, $E, $N)|"
      "afterDelayP($N)|afterDelayP(1):mapDataP($F)|open('TalAlbum.albumModel', $E)|"
      "open('TalAlbum.albumModel', 'x'):open($T, $E)|json($E)|help($E)";
  static constexpr const char* kFunctions =
      "print|error|pcall|wait|$V|function($V, $V) return $E end|function($V) $S return $V end|"
      "function(...) $S return $E end";
  static constexpr const char* kNumbers =
      "1|3|0|-1|0.5|1e300|2^31|2^31 - 1|-2^31|2^53|0/0|1/0|-1/0";
  static constexpr const char* kTexts =
      R"(''|'a'|'%'|'%1'|'[a'|'%b'|'%f[a'|'a\0b'|'(.-)%s*'|('a?'):rep(2000)|'%s %d %q'|'%99.99f'|)"
      R"('return ...'|'LkData'|'cover'|'\255\254')";
  static constexpr const char* kNames = "a|b|c|d|string|_G|wait|pcall";

  std::string fill(const std::string& form, int depth) {
    constexpr int kDeepest = 5;
    std::string text;
    for (size_t i = 0; i < form.size(); i++) {
      if (form[i] != '$') {
        text += form[i];
      } else {
        const auto& forms = forms_.at(form[++i]);
        text += fill(forms[random_() % (depth < kDeepest ? forms.size() : 2)], depth + 1);
      }
    }
    return text;
  }

  std::mt19937_64 random_;
  const std::map<char, std::vector<std::string>> forms_{
      {'S', LkStringUtils::split(kStatements, "|")}, {'E', LkStringUtils::split(kExpressions, "|")},
      {'F', LkStringUtils::split(kFunctions, "|")},  {'N', LkStringUtils::split(kNumbers, "|")},
      {'T', LkStringUtils::split(kTexts, "|")},      {'V', LkStringUtils::split(kNames, "|")}};
};

}  // namespace talvo
