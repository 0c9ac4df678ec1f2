// What a plug-in has to tell the operator.
#include "plugins/support/messages.h"

#include <algorithm>
#include <cstring>

#include "plugins/support/services.h"
#include "plugins/support/text.h"

namespace rip::plugin {

PfiMessageBuffer::~PfiMessageBuffer() {
  if (device_) device_->message = MessageKind::none;
  if (context_) context_->message = MessageKind::none;
}

void PfiMessageBuffer::post(std::string_view text, MessageKind kind) {
  text_ += text;
  announce(kind);
}

void PfiMessageBuffer::announce(MessageKind kind) {
  kind_ = kind;
  if (device_) {
    device_->message = kind;
    if (device_->layout > 1) device_->answer = kAnswerPending;
  } else {
    context_->message = kind;
    context_->answer = kAnswerPending;
  }
}

bool PfiMessageBuffer::exchange(MessageBlock& block) {
  switch (block.type) {
    case MessageBlock::kFetchText: {
      if (!block.text || block.size <= 0) return false;
      const std::string_view fits = whole_characters(text_, size_t(block.size) - 1);
      std::memset(block.text, 0, size_t(block.size));
      std::copy(fits.begin(), fits.end(), block.text);
      text_.erase(0, fits.size());
      // A question is asked once, however long it is.
      if (kind_ != MessageKind::monitor || fits.empty()) text_.clear();
      if (!text_.empty()) announce(kind_);
      return true;
    }
    case MessageBlock::kTakeResolver:
      pfi_set_resolver(block.resolver);
      return true;
  }
  return false;
}

}  // namespace rip::plugin
