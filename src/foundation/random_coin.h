// A coin toss that falls the same way in every run.
#pragma once

#include <cstdint>

// True with probability p. The state, 0 at first, belongs to the caller and moves on only when 0 < p < 1.
inline bool random_coin(uint32_t &state, float p)
{
    constexpr uint32_t modulus = 1u << 31; // of a linear congruential generator
    if (!(p > 0))
        return false;
    if (p >= 1)
        return true;
    state = (1103515245u * state + 12345u) % modulus;
    return p * static_cast<float>(modulus) >= static_cast<float>(state);
}
