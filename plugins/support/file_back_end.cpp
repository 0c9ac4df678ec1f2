// The writer takes requests in the order of their arrival.
#include "plugins/support/file_back_end.h"

namespace rip::plugin {
namespace {

using platform::Error;
using Action = OutputRequest::Action;

constexpr uint32_t kLongestPath = 4095;
constexpr int64_t kSyncStep = 1 << 20;

constexpr OutputStatusText kTexts[] = {
    {kCannotCreate, "CreateFile", "Unable to create file"},
    {kMissingParameters, "Missing parameters", "Folder or filename parameters missing"},
    {kCannotWrite, "WriteFile", "Error reported by WriteFile"},
    {kUnknownAction, "Unknown action", "Unknown action requested"},
    {kSynchronisationError, "Synchronisation error", "Synchronisation error"},
    {kCannotSeek, "Seek error", "Seek error"},
};

void finish(OutputRequest& request, int status) {
  request.status = status;
  request.finished = true;
}

}  // namespace

const char* reason_of(Error error) {
  switch (error) {
    case Error::not_found:
      return "its folder is gone";
    case Error::exists:
      return "something of that name is there already";
    case Error::access:
      return "the RIP may not write there";
    case Error::no_space:
      return "the disk or a quota is full";
    case Error::too_many:
      return "too many files are open";
    case Error::no_memory:
      return "there is no memory left";
    case Error::invalid:
      return "the system doesn't accept the name";
    default:
      return "the disk or the network has failed";
  }
}

std::span<const OutputStatusText> FileBackEnd::status_texts() const {
  return kTexts;
}

// ---------------------------------------------------------------- the caller's thread

OutputBackEnd::Mode FileBackEnd::start(Parameters& parameters) {
  parameters.add_text(2000, "/FileFolder", "", kLongestPath);
  parameters.add_text(2001, "/FileName", "output.dat", kLongestPath);
  parameters_ = &parameters;
  stopping_ = false;
  writer_ = std::thread([this] { work(); });
  return Mode::queued;
}

void FileBackEnd::stop() {
  {
    const std::lock_guard lock(mutex_);
    stopping_ = true;
  }
  changed_.notify_all();
  writer_.join();
  for (const Work& work : waiting_) finish(*work.request, kStatusCancelled);
  waiting_.clear();
  static_cast<void>(file_.close());
}

void FileBackEnd::begin(OutputRequest& request) {
  Work work = {&request, {}};
  if (request.action == Action::read) return finish(request, kStatusError);
  if (request.action == Action::query) {
    request.channel = request.first;
    request.channel_name = request.first ? "file" : nullptr;
    return finish(request, kStatusSuccess);
  }
  if (request.action == Action::open) {
    const auto* folder = parameters_->get<std::string>("/FileFolder");
    const auto* name = parameters_->get<std::string>("/FileName");
    if (!folder || !name) return finish(request, kMissingParameters);
    work.path = *folder + (folder->empty() || folder->ends_with('/') ? "" : "/") + *name;
  }
  {
    const std::lock_guard lock(mutex_);
    waiting_.push_back(std::move(work));
  }
  changed_.notify_all();
}

void FileBackEnd::rest(OutputRequest& request) {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return request.finished.load(); });
}

// ---------------------------------------------------------------- the writer's

Error FileBackEnd::seek(const OutputRequest& request) {
  using Whence = OutputRequest::Whence;
  if (request.whence < Whence::start || request.whence > Whence::end) return Error::invalid;
  int64_t target = request.whence == Whence::current ? position_ : 0;
  const Error error = request.whence == Whence::end ? file_size(file_, target) : Error::none;
  if (error != Error::none) return error;
  if (__builtin_add_overflow(target, request.offset, &target) || target < 0) return Error::invalid;
  position_ = target;
  return Error::none;
}

// Some disks say only now that they are full.
Error FileBackEnd::close() {
  if (!file_.is_open()) return Error::none;
  const Error synced = failed_ ? Error::none : sync_file(file_);
  const Error closed = file_.close();
  return synced == Error::none ? closed : synced;
}

void FileBackEnd::perform(OutputRequest& request, const std::string& path) {
  auto answer = [&](Error error, FileStatus failure) {
    if (error == Error::none) return;
    request.status = failure;
    request.detail = int64_t(error);
  };
  switch (request.action) {
    case Action::open:
      static_cast<void>(close());
      position_ = 0;
      failed_ = false;
      return answer(
          open_file(path, platform::kWrite | platform::kCreate | platform::kExclusive, file_),
          kCannotCreate);
    case Action::write:
      if (failed_) {
        request.status = kStatusCancelled;
        return;
      }
      request.detail = std::ssize(request.data);
      answer(write_at(file_, position_, request.data.data(), request.data.size()), kCannotWrite);
      position_ += std::ssize(request.data);
      // The disk works meanwhile, and little is left for it when the file is closed.
      if (position_ / kSyncStep > (position_ - std::ssize(request.data)) / kSyncStep) {
        begin_sync(file_, 0, position_);
      }
      failed_ = request.status != kStatusSuccess;
      return;
    case Action::seek:
      return answer(seek(request), kCannotSeek);
    case Action::close:
      return answer(close(), kCannotWrite);
    default:
      request.status = kUnknownAction;
  }
}

void FileBackEnd::work() {
  std::unique_lock lock(mutex_);
  for (;;) {
    changed_.wait(lock, [this] { return stopping_ || !waiting_.empty(); });
    if (stopping_) return;
    const Work work = std::move(waiting_.front());
    waiting_.pop_front();
    lock.unlock();
    perform(*work.request, work.path);
    lock.lock();
    work.request->finished = true;
    changed_.notify_all();
  }
}

}  // namespace rip::plugin
