// From a description to a dynamic request.
#include "remote/bridge/invocation.h"

#include <string_view>

#include "remote/bridge/description.h"
#include "remote/bridge/values.h"
#include "remote/system/orb.h"

namespace rip {
namespace {

using enum ParamType;

constexpr int32_t kNewestVersion = 2;

std::string text_at(const device_param& dict, std::string_view key, const char* missing) {
  const std::string_view text = corba_find_key(dict, key, {string}, missing).text();
  if (text.find('\0') != text.npos) throw Refusal{missing};  // the ORB would take it for a shorter
  return std::string(text);
}

void check_version(const device_param& description) {
  const device_param& version = corba_find_key(description, "Version", {integer},
                                               "Version not found in InvokeMethod dictionary");
  if (version.value.integer > kNewestVersion) {
    throw Refusal{"Cannot work with this version of the InvokeMethod dictionary"};
  }
}

bool is_one_way(const device_param& description) {
  constexpr std::string_view kCallTypes[] = {"OneWay", "TwoWay"};
  const auto type = corba_match_keyword(
      text_at(description, "CallType", "CallType not found in InvokeMethod dictionary"),
      kCallTypes);
  if (!type) throw Refusal{"Unknown CallType"};
  return *type == 0;
}

std::string target_reference(const device_param& description, const IorRegistry& registry) {
  const std::string given =
      text_at(description, "Interface", "Interface not given in InvokeMethod dictionary");
  if (given.starts_with("IOR:")) return given;
  const auto found = registry.find(given);
  if (found == registry.end()) throw Refusal{"IOR parameter is not an IOR, nor a Registry name"};
  return found->second;
}

DescribedType return_type(const device_param& description) {
  DescribedType type =
      corba_parse_type(corba_find_key(description, "ReturnType", {string, dictionary},
                                      "ReturnType not found in InvokeMethod dictionary"));
  if (type.kind == CORBA::tk_struct || type.kind == CORBA::tk_sequence) {
    throw Refusal{"Cannot return Sequence or Struct type from method call"};
  }
  return type;
}

void add_argument(CORBA::NVList_ptr arguments, const device_param& parameter, size_t& values) {
  constexpr std::string_view kStyles[] = {"In", "Out", "InOut"};
  const CORBA::Flags kModes[] = {CORBA::ARG_IN, CORBA::ARG_OUT, CORBA::ARG_INOUT};
  if (parameter.value_type != dictionary) throw Refusal{"Parameter is not a dictionary"};
  const device_param& type = corba_find_key(parameter, "ParamType", {string, dictionary},
                                            "ParamType key not found in Parameter dictionary");
  const auto style = corba_match_keyword(
      text_at(parameter, "ParamStyle", "ParamStyle key not found in Parameter dictionary"),
      kStyles);
  if (!style) throw Refusal{"ParamStyle value not recognized"};
  const device_param* value = nullptr;
  if (kModes[*style] != CORBA::ARG_OUT) {
    value = &corba_find_key(parameter, "ParamValue", {},
                            "ParamValue key not found in Parameter dictionary");
  }
  arguments->add_value("", corba_convert_type_value(corba_parse_type(type), value, values),
                       kModes[*style]);
}

CORBA::NVList_var corba_parse_parameters(const device_param& description) {
  const device_param& parameters = corba_find_key(
      description, "Parameters", {array}, "Parameters not found in InvokeMethod dictionary");
  CORBA::NVList_var arguments;
  rip_orb()->create_list(0, arguments.out());
  size_t values = 0;
  for (const device_param& parameter : entries_of(parameters)) {
    add_argument(arguments, parameter, values);
  }
  return arguments;
}

CORBA::TypeCode_var exception_type(const device_param& exception) {
  constexpr const char* kNoId = "Exception name not a Repository ID";
  if (exception.value_type == dictionary)
    throw Refusal{"Exceptions with members not supported yet"};
  if (exception.value_type != string) throw Refusal{"Wrong type given for Exception"};
  const std::string id(exception.text());
  const size_t colon = id.rfind(':');
  const size_t slash = colon == id.npos ? id.npos : id.rfind('/', colon);
  if (slash == id.npos) throw Refusal{kNoId};
  try {
    const std::string name = id.substr(slash + 1, colon - slash - 1);
    return rip_orb()->create_exception_tc(id.c_str(), name.c_str(), {});
  } catch (const CORBA::BAD_PARAM&) {
    throw Refusal{kNoId};
  }
}

CORBA::ExceptionList_var corba_parse_exception_list(const device_param& description) {
  const device_param& ids = corba_find_key(description, "ExceptionList", {array},
                                           "ExceptionList not found in InvokeMethod dictionary");
  CORBA::ExceptionList_var exceptions;
  rip_orb()->create_exception_list(exceptions.out());
  for (const device_param& id : entries_of(ids)) exceptions->add(exception_type(id));
  return exceptions;
}

// Other kinds of reference would have the ORB ask a naming service, on the main thread.
CORBA::Request_var make_request(const std::string& reference, const std::string& operation,
                                CORBA::NVList_ptr arguments,
                                CORBA::ExceptionList_ptr exceptions) try {
  if (!reference.starts_with("IOR:")) throw Refusal{};
  const CORBA::Object_var target = rip_orb()->string_to_object(reference.c_str());
  if (CORBA::is_nil(target)) throw Refusal{};
  CORBA::NamedValue_var result;
  rip_orb()->create_named_value(result.out());
  CORBA::Request_var request;
  target->_create_request(CORBA::Context::_nil(), operation.c_str(), arguments, result, exceptions,
                          CORBA::ContextList::_nil(), request.out(), 0);
  return request;
} catch (const CORBA::Exception&) {
  throw Refusal{};
}

std::string exception_name(CORBA::Exception& exception) {
  auto* described = CORBA::UnknownUserException::_downcast(&exception);
  if (!described) return exception._rep_id();
  const CORBA::TypeCode_var type = described->exception().type();
  return type->id();
}

}  // namespace

corba_invocation corba_parse_invoke_method(const device_param& description,
                                           const IorRegistry& registry) try {
  check_version(description);
  const bool one_way = is_one_way(description);
  const std::string reference = target_reference(description, registry);
  const std::string operation =
      text_at(description, "MethodName", "MethodName not found in InvokeMethod dictionary");
  const DescribedType result = return_type(description);
  const CORBA::NVList_var arguments = corba_parse_parameters(description);
  const CORBA::ExceptionList_var exceptions = corba_parse_exception_list(description);
  CORBA::Request_var request = make_request(reference, operation, arguments, exceptions);
  request->set_return_type(result.code);
  return {request, one_way, !one_way && result.kind != CORBA::tk_void};
} catch (const CORBA::Exception&) {
  throw Refusal{"Internal error parsing parameters"};
}

std::string corba_invocation_run(const corba_invocation& invocation) try {
  invocation.one_way ? invocation.request->send_oneway() : invocation.request->invoke();
  CORBA::Exception* raised = invocation.request->env()->exception();
  return raised ? exception_name(*raised) : "";
} catch (const CORBA::SystemException& raised) {
  return raised._rep_id();
} catch (...) {
  return "InternalError";
}

}  // namespace rip
