// Types and values between PostScript and dynamic requests.
#include "remote/bridge/values.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <string_view>
#include <utility>

#include "core/devices/device_stubs.h"
#include "remote/bridge/description.h"
#include "remote/system/orb.h"

namespace rip {
namespace {

using DynamicAny::DynAny_ptr;
using DynamicAny::DynAny_var;
using enum ParamType;

constexpr int kDeepestType = 16;
// One short key may stand for all members of a struct, so a small description can be of a huge
// value. A string counts as several.
constexpr size_t kMostValues = 1'000'000, kBytesInValue = 16;

struct TypeWord {
  std::string_view word;
  CORBA::TCKind kind;
  const CORBA::TypeCode_ptr* code;  // null for those that are made of others
  ParamType takes;
  const char* wrong_type;
};
const TypeWord kTypeWords[] = {
    {"Void", CORBA::tk_void, &CORBA::_tc_void, null, nullptr},
    {"SignedShort", CORBA::tk_short, &CORBA::_tc_short, integer,
     "Wrong type given for SignedShort parameter"},
    {"SignedLong", CORBA::tk_long, &CORBA::_tc_long, integer,
     "Wrong type given for SignedLong parameter"},
    {"UnsignedShort", CORBA::tk_ushort, &CORBA::_tc_ushort, integer,
     "Wrong type given for UnsignedShort parameter"},
    {"UnsignedLong", CORBA::tk_ulong, &CORBA::_tc_ulong, integer,
     "Wrong type given for UnsignedLong parameter"},
    {"Float", CORBA::tk_float, &CORBA::_tc_float, real, "Wrong type given for Float parameter"},
    {"Double", CORBA::tk_double, &CORBA::_tc_double, real, "Wrong type given for Double parameter"},
    {"Boolean", CORBA::tk_boolean, &CORBA::_tc_boolean, boolean,
     "Wrong type given for Boolean parameter"},
    {"Char", CORBA::tk_char, &CORBA::_tc_char, integer, "Wrong type given for Char parameter"},
    {"Octet", CORBA::tk_octet, &CORBA::_tc_octet, integer,
     "Wrong type given for Char/Octet parameter"},
    {"Struct", CORBA::tk_struct, nullptr, dictionary, "Wrong type given for Struct parameter"},
    {"String", CORBA::tk_string, &CORBA::_tc_string, string,
     "Wrong type given for String parameter"},
    {"Sequence", CORBA::tk_sequence, nullptr, array, "Wrong type given for Sequence parameter"},
};

// ---------------------------------------------------------------- types

const TypeWord& corba_parse_type_kind(const device_param& description) {
  const bool is_word = description.value_type == string;
  if (!is_word && description.value_type != dictionary) {
    throw Refusal{"Unknown type for Type description"};
  }
  const std::string_view text = is_word
                                    ? description.text()
                                    : corba_find_key(description, "TypeKind", {string},
                                                     "TypeKind key not found in Type dictionary")
                                          .text();
  const TypeWord* found =
      std::ranges::find_if(kTypeWords, [&](const auto& one) { return one.word.starts_with(text); });
  if (text.empty() || found == std::end(kTypeWords)) throw Refusal{"Type value not recognized"};
  if (is_word && !found->code) throw Refusal{"Composite Type where not expected"};
  return *found;
}

DescribedType parse_type(const device_param& description, int depth);

DescribedType parse_member(const device_param& member, int depth) {
  if (member.value_type != dictionary) throw Refusal{"Struct member is not a dictionary"};
  const device_param& name = corba_find_key(member, "MemberName", {string},
                                            "MemberName key not found in Struct Member dictionary");
  DescribedType type =
      parse_type(corba_find_key(member, "MemberType", {},
                                "MemberType key not found in Struct Member dictionary"),
                 depth + 1);
  type.member_name = name.text();
  return type;
}

DescribedType parse_struct(const device_param& description, int depth) {
  const device_param& members = corba_find_key(description, "Members", {array},
                                               "Members key not found in Struct Type dictionary");
  const std::string id(corba_find_key(description, "RepositoryID", {string},
                                      "RepositoryID key not found in Struct Type dictionary")
                           .text());
  DescribedType type = {CORBA::tk_struct};
  for (const device_param& member : entries_of(members)) {
    type.parts.push_back(parse_member(member, depth));
  }
  CORBA::StructMemberSeq codes;
  codes.length(static_cast<CORBA::ULong>(type.parts.size()));
  for (CORBA::ULong i = 0; i < codes.length(); ++i) {
    codes[i].name = type.parts[i].member_name.c_str();
    codes[i].type = CORBA::TypeCode::_duplicate(type.parts[i].code);
  }
  type.code = rip_orb()->create_struct_tc(id.c_str(), "", codes);
  return type;
}

DescribedType parse_sequence(const device_param& description, int depth) {
  DescribedType content =
      parse_type(corba_find_key(description, "ContentType", {},
                                "ContentType key not found in Sequence Type dictionary"),
                 depth + 1);
  DescribedType type = {CORBA::tk_sequence, rip_orb()->create_sequence_tc(0, content.code)};
  type.parts.push_back(std::move(content));
  return type;
}

DescribedType parse_type(const device_param& description, int depth) {
  if (depth > kDeepestType) throw Refusal{"Type description is nested too deeply"};
  const TypeWord& word = corba_parse_type_kind(description);
  if (word.code) return {word.kind, CORBA::TypeCode::_duplicate(*word.code)};
  return word.kind == CORBA::tk_struct ? parse_struct(description, depth)
                                       : parse_sequence(description, depth);
}

// ---------------------------------------------------------------- values

const device_param& member_value(const device_param& value, const DescribedType& member) {
  return corba_find_key(value, member.member_name, {}, "Cannot find Member in structure");
}

void check_value(const DescribedType& type, const device_param& value, size_t& count) {
  count += 1 + (value.value_type == string ? value.text().size() / kBytesInValue : 0);
  if (count > kMostValues) throw Refusal{"Too many values in parameter"};
  const TypeWord& word = *std::ranges::find(kTypeWords, type.kind, &TypeWord::kind);
  if (word.wrong_type && value.value_type != word.takes) throw Refusal{word.wrong_type};
  if (type.kind == CORBA::tk_short && !std::in_range<int16_t>(value.value.integer)) {
    throw Refusal{"Out of range number for SignedShort parameter"};
  } else if (type.kind == CORBA::tk_ushort && !std::in_range<uint16_t>(value.value.integer)) {
    throw Refusal{"Out of range number for UnignedShort parameter"};
  } else if (type.kind == CORBA::tk_string && value.text().find('\0') != std::string_view::npos) {
    throw Refusal{word.wrong_type};  // it would arrive cut short
  } else if (type.kind == CORBA::tk_struct) {
    for (const auto& member : type.parts) check_value(member, member_value(value, member), count);
  } else if (type.kind == CORBA::tk_sequence) {
    for (const auto& element : entries_of(value)) check_value(type.parts[0], element, count);
  }
}

void fill(DynAny_ptr target, const DescribedType& type, const device_param& value);

void fill_next(DynAny_ptr container, const DescribedType& type, const device_param& value) {
  const DynAny_var component = container->current_component();
  fill(component, type, value);
  container->next();
}

void fill_sequence(DynAny_ptr target, const DescribedType& content, const device_param& value) {
  const DynamicAny::DynSequence_var sequence = DynamicAny::DynSequence::_narrow(target);
  sequence->set_length(static_cast<CORBA::ULong>(value.length));
  sequence->rewind();
  for (const device_param& element : entries_of(value)) fill_next(sequence, content, element);
}

// The value has been checked.
void fill(DynAny_ptr target, const DescribedType& type, const device_param& value) {
  const auto& given = value.value;
  switch (type.kind) {
    case CORBA::tk_short:
      return target->insert_short(static_cast<CORBA::Short>(given.integer));
    case CORBA::tk_long:
      return target->insert_long(given.integer);
    case CORBA::tk_ushort:
      return target->insert_ushort(static_cast<CORBA::UShort>(given.integer));
    case CORBA::tk_ulong:
      return target->insert_ulong(static_cast<CORBA::ULong>(given.integer));
    case CORBA::tk_float:
      return target->insert_float(given.real);
    case CORBA::tk_double:
      return target->insert_double(given.real);
    case CORBA::tk_boolean:
      return target->insert_boolean(given.boolean != 0);
    case CORBA::tk_char:
      return target->insert_char(static_cast<CORBA::Char>(given.integer));
    case CORBA::tk_octet:
      return target->insert_octet(static_cast<CORBA::Octet>(given.integer));
    case CORBA::tk_string:
      return target->insert_string(std::string(value.text()).c_str());
    case CORBA::tk_sequence:
      return fill_sequence(target, type.parts[0], value);
    default:
      target->rewind();
      for (const auto& member : type.parts) fill_next(target, member, member_value(value, member));
  }
}

DynAny_var default_value(CORBA::TypeCode_ptr code) {
  const CORBA::Object_var object = rip_orb()->resolve_initial_references("DynAnyFactory");
  const DynamicAny::DynAnyFactory_var factory = DynamicAny::DynAnyFactory::_narrow(object);
  return factory->create_dyn_any_from_type_code(code);
}

// PostScript has no infinity, and nothing that is not a number.
std::optional<device_param> real_result(double number) {
  if (std::isnan(number)) return {};
  return real_param("", static_cast<float>(std::clamp<double>(number, -FLT_MAX, FLT_MAX)));
}

}  // namespace

DescribedType corba_parse_type(const device_param& description) {
  return parse_type(description, 0);
}

CORBA::Any corba_convert_type_value(const DescribedType& type, const device_param* value,
                                    size_t& count) {
  if (type.kind == CORBA::tk_void) return {};
  if (value) check_value(type, *value, count);
  const DynAny_var dynamic = default_value(type.code);
  if (value) fill(dynamic, type, *value);
  const CORBA::Any_var any = dynamic->to_any();
  dynamic->destroy();
  return any.in();
}

std::optional<device_param> corba_result_to_param(const CORBA::Any& value) {
  using CORBA::Any;
  if (CORBA::Boolean is; value >>= Any::to_boolean(is)) return boolean_param("", is);
  if (CORBA::Char code; value >>= Any::to_char(code)) return integer_param("", code);
  if (CORBA::Octet byte; value >>= Any::to_octet(byte)) return integer_param("", byte);
  if (CORBA::Short number; value >>= number) return integer_param("", number);
  if (CORBA::UShort number; value >>= number) return integer_param("", number);
  if (CORBA::Long number; value >>= number) return integer_param("", number);
  if (CORBA::ULong number; value >>= number) return integer_param("", static_cast<int32_t>(number));
  if (CORBA::Float number; value >>= number) return real_result(number);
  if (CORBA::Double number; value >>= number) return real_result(number);
  if (const char* text; value >>= text) return string_param("", text);
  return {};
}

}  // namespace rip
