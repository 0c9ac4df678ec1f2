// Asks the resolver.
#include "platform/network.h"

#include <netdb.h>
#include <sys/socket.h>

namespace rip::platform {
namespace {

// Only the older call knows aliases.
std::vector<std::string> names_of(const std::string& name) {
  // The entry's strings lie in `room`, so they are copied before the function returns.
  hostent entry, *found = nullptr;
  char room[8192];
  int reason = 0;
  gethostbyname_r(name.c_str(), &entry, room, sizeof room, &found, &reason);
  if (!found) return {};
  std::vector<std::string> names = {found->h_name};
  for (char** alias = found->h_aliases; *alias; ++alias) names.push_back(*alias);
  return names;
}

}  // namespace

HostEntry look_up_host(const std::string& name) {
  addrinfo wanted = {}, *list = nullptr;
  // Without a socket type the resolver would list an address once for each type it knows.
  wanted.ai_socktype = SOCK_STREAM;
  // After a failure there is no list to free.
  if (name.empty() || getaddrinfo(name.c_str(), nullptr, &wanted, &list) != 0) return {};
  HostEntry entry = {names_of(name), {}};
  for (const addrinfo* one = list; one; one = one->ai_next) {
    char text[NI_MAXHOST];
    // The numeric flag turns the address into figures without asking a name server back.
    if (getnameinfo(one->ai_addr, one->ai_addrlen, text, sizeof text, nullptr, 0, NI_NUMERICHOST) ==
        0)
      entry.addresses.push_back(text);
  }
  freeaddrinfo(list);
  return entry;
}

}  // namespace rip::platform
