// The command that an operator has run after each page.
#include "plugins/tiffout/post_command.h"

#include <algorithm>

#include "platform/clock.h"
#include "plugins/support/text.h"
#include "plugins/tiffout/tiff_config.h"

namespace rip::plugin::tiffout {
namespace {

bool is_blank(char c) {
  return c == ' ' || c == '\t';
}
bool is_name_character(char c) {
  return is_letter(c) || is_digit(c);
}

std::vector<std::string> split(std::string_view command) {
  std::vector<std::string> arguments;
  bool within = false;
  char quote = 0;
  for (const char c : command) {
    if (!quote && is_blank(c)) {
      within = false;
      continue;
    }
    if (!within) arguments.emplace_back();
    within = true;
    if (quote ? c == quote : c == '"' || c == '\'') {
      quote = quote ? 0 : c;
    } else {
      arguments.back() += c;
    }
  }
  return arguments;
}

// The job's name without its page number and without remarks such as "(proof)" or "user:".
std::string short_job_name(std::string_view job) {
  std::string_view rest = job;
  const size_t blank = job.find(' ');
  if (blank != job.npos) {
    const size_t title = job.find_first_not_of(' ', blank);
    if (title != job.npos) rest = job.substr(title);
  }
  std::string name;
  int depth = 0;
  for (const char c : rest) {
    if (c == '(' || c == ')') {
      depth = std::max(0, depth + (c == '(' ? 1 : -1));
    } else if (depth > 0) {
      continue;
    } else if (is_name_character(c)) {
      name += c;
    } else if (uint8_t(c) < ' ' || uint8_t(c) >= 128 ||
               std::string_view("-:;@").find(c) != std::string::npos) {
      name.clear();
    }
  }
  if (name.empty())
    std::copy_if(job.begin(), job.end(), std::back_inserter(name), is_name_character);
  return name;
}

struct Insertion {
  std::string text;
  size_t width = std::string::npos;  // the most that is inserted where the command does not say
};

Insertion value_of(char letter, const CommandValues& values) {
  const PageHeader& page = *values.page;
  const platform::LocalTime time = platform::local_time(values.time);
  switch (letter) {
    case 'c':
      return {std::string(field_text(page.color_name)), 1};
    case 'd':
      return {std::to_string(time.year % 100 * 10000 + time.month * 100 + time.day), 6};
    case 'e':
      return {std::to_string(page.exposure)};
    case 'f':
      return {values.file_name};
    case 'j':
      return {std::string(field_text(page.job_name))};
    case 'n':
      return {std::to_string(page.job_number)};
    case 'o':
      return {std::string(values.folder)};
    case 'p':
      return {std::to_string(page.page_number)};
    case 'r':
      return {std::to_string(page.x_resolution)};
    case 's':
      return {short_job_name(field_text(page.job_name))};
    case 't':
      return {std::to_string(time.hour * 10000 + time.minute * 100 + time.second), 6};
    case 'u':
      return {"0", 2};
    case 'x':
      return {std::string(values.suffix)};
    case 'z':
      return {values.stem};
  }
  return {std::string(1, letter)};
}

char upper(char c) {
  return c >= 'a' && c <= 'z' ? char(c - 'a' + 'A') : c;
}

// Texts can also be had in capitals, by a capital letter.
std::string inserted(char letter, size_t width, const CommandValues& values) {
  const bool capitals = std::string_view("CFJOSXZ").find(letter) != std::string::npos;
  const Insertion insertion = value_of(capitals ? char(letter | 0x20) : letter, values);
  std::string text(first_characters(insertion.text, width ? width : insertion.width));
  if (capitals) std::transform(text.begin(), text.end(), text.begin(), upper);
  return text;
}

std::string expand(std::string_view argument, const CommandValues& values) {
  std::string text;
  for (size_t i = 0; i < argument.size(); i++) {
    if (argument[i] != '%') {
      text += argument[i];
      continue;
    }
    size_t width = 0;
    while (++i < argument.size() && is_digit(argument[i])) {
      width = std::min(width * 10 + size_t(argument[i] - '0'), kCommandLimit);
    }
    if (i < argument.size()) text += inserted(argument[i], width, values);
  }
  return text;
}

}  // namespace

std::vector<std::string> expand_command(std::string_view command, const CommandValues& values) {
  std::vector<std::string> arguments = split(command);
  size_t size = 0;
  for (std::string& argument : arguments) {
    argument = expand(argument, values);
    size += argument.size() + 1;
  }
  if (size > kCommandLimit + 1) arguments.clear();
  return arguments;
}

}  // namespace rip::plugin::tiffout
