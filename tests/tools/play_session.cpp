// Plays the manager of a desktop session to one program: play_session PROGRAM ARGUMENT...
//
// A line of its input says what happens to the session: "save" keeps it, "logout" ends it and lets
// the program ask questions, "fast" ends it without. It prints "saved" or "refused" for each, and
// ends with the program's status.
#include <X11/ICE/ICElib.h>
#include <X11/ICE/ICEutil.h>
#include <X11/SM/SMlib.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <string>
#include <utility>
#include <vector>

// No header has it.
extern "C" int _IceTransNoListen(const char* protocol);

namespace {

// Set when a client is accepted. obey sends to it, which is all right because input is not read
// before `registered` is true.
SmsConn client = nullptr;
// `registered` turns true with the first finished save, not with the registration itself. `ends`
// says whether the save under way is to end the session.
bool registered = false, ends = false;

// Flushed at once, since output to a pipe would otherwise wait in the buffer while its reader
// waits for the word.
void say(const char* word) {
  std::printf("%s\n", word);
  std::fflush(stdout);
}

// The library leaves it to this callback to free the previous ID. The protocol wants a new client
// to save once right after it has registered; save_is_done takes that first save as the sign that
// the program is ready.
Status register_client(SmsConn connection, SmPointer, char* previous) {
  std::free(previous);
  char id[] = "program";
  SmsRegisterClientReply(connection, id);
  SmsSaveYourself(connection, SmSaveLocal, False, SmInteractStyleNone, False);
  return True;
}

// A save that succeeds while the session ends is answered with the order to quit, any other with
// leave to go on. The exchange keeps the first save quiet, since no line of input asked for it.
void save_is_done(SmsConn connection, SmPointer, Bool success) {
  if (ends && success) {
    SmsDie(connection);
  } else {
    SmsSaveComplete(connection);
  }
  if (std::exchange(registered, true)) say(success ? "saved" : "refused");
}

// When the user has cancelled the logout, `ends` is cleared first, so that a save reported after
// this does not make the program quit.
void interaction_is_done(SmsConn connection, SmPointer, Bool cancels) {
  if (!cancels) return;
  ends = false;
  SmsShutdownCancelled(connection);
}

// The mask names the callbacks that are filled in below, so the two lists have to match. Requests
// that a single client can have at once are granted on the spot, and the rest get functions that
// do nothing.
Status accept_client(SmsConn connection, SmPointer, unsigned long* mask, SmsCallbacks* calls,
                     char**) {
  client = connection;
  *mask = SmsRegisterClientProcMask | SmsInteractRequestProcMask | SmsInteractDoneProcMask |
          SmsSaveYourselfRequestProcMask | SmsSaveYourselfP2RequestProcMask |
          SmsSaveYourselfDoneProcMask | SmsCloseConnectionProcMask | SmsSetPropertiesProcMask |
          SmsDeletePropertiesProcMask | SmsGetPropertiesProcMask;
  calls->register_client.callback = register_client;
  calls->interact_request.callback = [](SmsConn asking, SmPointer, int) { SmsInteract(asking); };
  calls->interact_done.callback = interaction_is_done;
  calls->save_yourself_request.callback = [](SmsConn, SmPointer, int, Bool, int, Bool, Bool) {};
  calls->save_yourself_phase2_request.callback = [](SmsConn asking, SmPointer) {
    SmsSaveYourselfPhase2(asking);
  };
  calls->save_yourself_done.callback = save_is_done;
  calls->close_connection.callback = [](SmsConn, SmPointer, int, char**) {};
  calls->set_properties.callback = [](SmsConn, SmPointer, int, SmProp**) {};
  calls->delete_properties.callback = [](SmsConn, SmPointer, int, char**) {};
  // An answer is owed even though no properties are kept, or the client would wait for it.
  calls->get_properties.callback = [](SmsConn asking, SmPointer) {
    SmsReturnProperties(asking, 0, nullptr);
  };
  return True;
}

// For "logout" the client is told to shut down with any interaction allowed; for "fast" to shut
// down with none, and quickly. "save" asks for neither a shutdown nor questions.
void obey(const std::string& word) {
  ends = word != "save";
  const int style = word == "logout" ? SmInteractStyleAny : SmInteractStyleNone;
  SmsSaveYourself(client, SmSaveBoth, ends, style, word == "fast");
}

}  // namespace

int main(int, char** arguments) {
  char error[256] = "", name[] = "test", release[] = "1";
  // Has to come before the listening starts, which opens a socket for each transport that is left.
  _IceTransNoListen("tcp");              // the network is not asked in
  IceSetIOErrorHandler([](IceConn) {});  // the program may end at any time
  const IceHostBasedAuthProc anybody = [](char*) -> Bool { return True; };
  int count = 0;
  IceListenObj* places = nullptr;
  if (!SmsInitialize(name, release, accept_client, nullptr, anybody, sizeof error, error) ||
      !IceListenForConnections(&count, &places, sizeof error, error)) {
    std::fprintf(stderr, "%s\n", error);
    return 2;
  }
  for (int i = 0; i < count; ++i) IceSetHostBasedAuthProc(places[i], anybody);
  // Set before the fork, so that the program inherits the address.
  setenv("SESSION_MANAGER", IceComposeNetworkIdList(count, places), 1);
  const pid_t program = fork();
  if (program == 0) {
    // The argument list ends with a null pointer, so its tail serves as the program's own. _exit
    // leaves the buffers copied from the parent unflushed; 127 is what shells report for a command
    // that can't be run.
    execvp(arguments[1], arguments + 1);
    _exit(127);
  }
  // Standard input comes first, listening place i at i + 1, and the accepted connection at the
  // back.
  std::vector<pollfd> sources = {{STDIN_FILENO, POLLIN, 0}};
  for (int i = 0; i < count; ++i) {
    sources.push_back({IceGetListenConnectionNumber(places[i]), POLLIN, 0});
  }
  IceConn connection = nullptr;
  int status = 0;
  // waitpid answers 0 while the program runs, and the call that ends the loop fills in the status.
  // The 100 ms limit on poll is there so that the program's end is noticed without any event.
  while (waitpid(program, &status, WNOHANG) == 0) {
    // No input is asked for until the program is ready. poll reports a hang-up even so, which is
    // why `registered` is tested again below.
    sources[0].events = registered ? POLLIN : 0;
    poll(sources.data(), sources.size(), 100);
    std::string word;
    if (registered && sources[0].revents) {
      // At the end of the input the descriptor becomes negative, which poll skips; a closed pipe
      // would otherwise wake it each time.
      std::getline(std::cin, word) ? obey(word) : void(sources[0].fd = -1);
    }
    if (!connection) {
      for (int i = 0; i < count && !connection; ++i) {
        IceAcceptStatus accepted = IceAcceptSuccess;
        if (sources[size_t(i) + 1].revents) connection = IceAcceptConnection(places[i], &accepted);
      }
      if (connection) sources.push_back({IceConnectionNumber(connection), POLLIN, 0});
    } else if (sources.back().revents &&
               IceProcessMessages(connection, nullptr, nullptr) == IceProcessMessagesIOError) {
      sources.pop_back();
    }
  }
  // Nobody can free what the libraries keep, and a sanitizer would ask for it.
  std::_Exit(WIFEXITED(status) ? WEXITSTATUS(status) : 1);
}
