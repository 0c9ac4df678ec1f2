// The lists of a page description.
#include "core/pagedev/buffers/page_description.h"

#include <cstring>
#include <utility>

#include "framework/text.h"

namespace rip {

namespace {

// Manages the lists that hang from a page header by raw pointers. Elements are copied to the end
// of a list by append, on which the copy constructor and the add methods rest, and the destructor
// gives back nodes, names and the parameter block. So a description must hold no node that another
// one also holds.
template <typename Element>
Element& append(Element*& list, const Element& element) {
  Element** end = &list;
  while (*end) end = &(*end)->next;
  *end = new Element(element);
  (*end)->next = nullptr;
  return **end;
}

template <typename Element>
void copy_list(Element*& list, const Element* other) {
  list = nullptr;
  for (; other; other = other->next) append(list, *other);
}

template <typename Element>
void free_list(Element* list) {
  while (list) delete std::exchange(list, list->next);
}

}  // namespace

PageDescription::PageDescription(const PageDescription& other) : PageForDevice(other) {
  // The base copy has left the other page's pointers in this header. Each is replaced here, or
  // both destructors would free the same nodes.
  copy_list(header.colorants, other.header.colorants);
  copy_list(header.rle_screens, other.header.rle_screens);
  header.paper_types = nullptr;
  for (const PagePaperType* type = other.header.paper_types; type; type = type->next) {
    add_paper_type(type->name);
  }
  header.device_parameters = nullptr;
  const ConfigData* data = other.header.device_parameters;
  set_device_parameters(data ? std::span(data->data, data->size / 4) : std::span<const uint32_t>());
}

PageDescription& PageDescription::operator=(PageDescription other) noexcept {
  // The old lists pass to the parameter, whose destructor frees them on return.
  std::swap(static_cast<PageForDevice&>(*this), static_cast<PageForDevice&>(other));
  return *this;
}

PageDescription::~PageDescription() {
  free_list(header.colorants);
  free_list(header.rle_screens);
  for (PagePaperType* type = header.paper_types; type; type = type->next) delete[] type->name;
  free_list(header.paper_types);
  set_device_parameters({});
}

PageColorant& PageDescription::add_colorant() {
  PageColorant colorant = {};
  colorant.cmyk_equivalent[3] = 1;
  return append(header.colorants, colorant);
}

void PageDescription::add_paper_type(std::string_view name) {
  char* copy = new char[name.size() + 1]();
  name.copy(copy, name.size());
  append(header.paper_types, PagePaperType{nullptr, copy});
}

void PageDescription::set_device_parameters(std::span<const uint32_t> values) {
  // The values must not lie in the old block, which is gone before they are copied.
  delete[] reinterpret_cast<uint32_t*>(header.device_parameters);
  header.device_parameters = nullptr;
  header.device_config = nullptr;
  if (values.empty()) return;
  auto* block = new uint32_t[values.size() + 1];
  // The size in bytes goes in front: three values make a block of 16 bytes that begins with 12,
  // and device_config points behind that number.
  block[0] = static_cast<uint32_t>(values.size_bytes());
  std::memcpy(block + 1, values.data(), values.size_bytes());
  header.device_parameters = reinterpret_cast<ConfigData*>(block);
  header.device_config = block + 1;
}

std::string_view device_settings_of(const PageHeader& page) {
  const ConfigData* values = page.device_parameters;
  if (!values) return {};
  return {reinterpret_cast<const char*>(values->data), size_t(values->size)};
}

void set_page_text(std::span<char> field, std::string_view text) {
  // One byte is kept for the closing zero, so the field must not be empty.
  text = text.substr(0, FwStrWholeCharacters(text, field.size() - 1));
  text.copy(field.data(), text.size());
  field[text.size()] = 0;
}

}  // namespace rip
