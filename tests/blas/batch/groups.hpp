#pragma once

#include <random>

#include "tests/support/matrix.hpp"
#include "tests/support/teams.hpp"

// What the tests of grouped batches share.
namespace nuq::test {

class random_choice {
 public:
  explicit random_choice(unsigned seed) : engine_(seed) {}
  index_t number(index_t from, index_t to) { return std::uniform_int_distribution<index_t>(from, to)(engine_); }
  char letter(const char* letters) {
    return letters[number(0, static_cast<index_t>(std::char_traits<char>::length(letters)) - 1)];
  }
  // Of the empty sizes there are more than chance would give.
  index_t size(index_t largest) { return number(0, 9) == 0 ? 0 : number(1, largest); }

 private:
  std::mt19937 engine_;
};

// One integer of each group, in a caller's array of either width.
template <class I, class Group>
std::vector<I> column(const std::vector<Group>& groups, index_t Group::* field) {
  std::vector<I> values;
  for (const Group& group : groups) values.push_back(static_cast<I>(group.*field));
  return values;
}
template <class Value, class Group>
std::vector<Value> column(const std::vector<Group>& groups, Value Group::* field) {
  std::vector<Value> values;
  for (const Group& group : groups) values.push_back(group.*field);
  return values;
}

template <class T>
std::vector<T*> addresses(std::vector<matrix<T>>& matrices) {
  std::vector<T*> result;
  for (matrix<T>& each : matrices) result.push_back(each.data());
  return result;
}

}  // namespace nuq::test
