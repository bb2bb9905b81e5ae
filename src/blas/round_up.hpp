#pragma once

namespace nuq {

// How many steps cover a length, and how long they are together. Neither is negative.
constexpr auto quotient_up(auto length, auto step) { return (length + step - 1) / step; }
constexpr auto round_up(auto length, auto step) { return quotient_up(length, step) * step; }

}  // namespace nuq
