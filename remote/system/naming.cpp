// Paths in the naming service.
#include "remote/system/naming.h"

#include <mutex>

#include "Names.hh"
#include "remote/system/orb.h"

namespace rip {
namespace {

using CosNaming::NamingContext;
using CosNaming::NamingContext_ptr;
using CosNaming::NamingContext_var;
using Ids = Names::NamesConstants;
using Kinds = TsnNaming::TsnNamingConstants;

// Parents may stand in a circle, and one service can't be known again by its references.
constexpr int kMostParents = 16;

CosNaming::Name name_of(const NamingPath& path, size_t length) {
  CosNaming::Name name;
  name.length(static_cast<CORBA::ULong>(length));
  for (CORBA::ULong i = 0; i < length; ++i) {
    name[i].id = path[i].id.c_str();
    name[i].kind = path[i].kind.c_str();
  }
  return name;
}

NamingContext_var start_of(NamingContext_ptr context) {
  if (CORBA::is_nil(context)) return naming_root_context();
  return NamingContext::_duplicate(context);
}

void bind_or_replace(NamingContext_ptr context, const CosNaming::Name& name,
                     CORBA::Object_ptr object) {
  try {
    context->bind(name, object);
  } catch (const NamingContext::AlreadyBound&) {
    context->rebind(name, object);
  }
}

void make_contexts(NamingContext_ptr context, const NamingPath& path) {
  for (size_t length = 1; length < path.size(); ++length) {
    try {
      CORBA::release(context->bind_new_context(name_of(path, length)));
    } catch (const NamingContext::AlreadyBound&) {
      // Another server has made it.
    }
  }
}

}  // namespace

NamingPath server_path(const char* module, const char* interface) {
  return {{Kinds::company_id, Kinds::company_kind},
          {Ids::product_id, Kinds::product_kind},
          {module, Kinds::module_kind},
          {interface, Kinds::interface_kind}};
}

NamingContext_var naming_root_context() {
  static std::mutex mutex;
  static NamingContext_var& root = *new NamingContext_var;
  if (std::scoped_lock lock(mutex); !CORBA::is_nil(root)) return root;
  CORBA::Object_var service = rip_orb()->resolve_initial_references("NameService");
  NamingContext_var found = narrow_with_patience<NamingContext>(service);
  if (CORBA::is_nil(found)) throw CORBA::INV_OBJREF(0, CORBA::COMPLETED_NO);
  std::scoped_lock lock(mutex);
  return root = found;
}

CORBA::Object_var naming_resolve_path(const NamingPath& path, NamingContext_ptr context) {
  return start_of(context)->resolve(name_of(path, path.size()));
}

void naming_bind_path(CORBA::Object_ptr object, const NamingPath& path, NamingContext_ptr context) {
  const NamingContext_var start = start_of(context);
  const CosNaming::Name name = name_of(path, path.size());
  try {
    bind_or_replace(start, name, object);
  } catch (const NamingContext::NotFound&) {
    make_contexts(start, path);
    bind_or_replace(start, name, object);
  }
}

NamingContext_var naming_parent_context(NamingContext_ptr context) {
  const NamingPath naming_parent_path = {{Kinds::company_id, Kinds::company_kind},
                                         {Ids::name_server_id, Kinds::product_kind},
                                         {Ids::parent_id, Ids::parent_kind}};
  try {
    return narrow_with_patience<NamingContext>(naming_resolve_path(naming_parent_path, context));
  } catch (const NamingContext::NotFound&) {
    return {};
  }
}

CORBA::Object_var naming_resolve_upwards(const NamingPath& path, NamingContext_ptr context) {
  NamingContext_var current = start_of(context);
  for (int parents = 0; parents <= kMostParents && !CORBA::is_nil(current); ++parents) {
    try {
      return naming_resolve_path(path, current);
    } catch (const NamingContext::NotFound&) {
      current = naming_parent_context(current);
    }
  }
  throw NamingContext::NotFound(NamingContext::missing_node, {});
}

CORBA::Object_var naming_find(const NamingPath& path, NamingContext_ptr context) {
  try {
    return naming_resolve_upwards(path, context);
  } catch (const CORBA::Exception&) {
    return {};
  }
}

}  // namespace rip
