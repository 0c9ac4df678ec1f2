// Comments that a job acts upon, such as %%BoundingBox:.
//
// Actions are procedures by keyword, in `%%actions` of the dictionary `%%dict` for comments that
// begin with two percent signs and in `%actions` of `%dict` for the others. The scanner only finds
// them. They run from the execution stack like anything else that the file says, so they may read
// the file, close it, or restore.
#pragma once

namespace rip {

struct file_record;

enum class CommentResult {
  failed,  // with an error pending
  skipped,
  action,  // the rest of the line and, above it, the procedure are on the operand stack
};

// Both take the file behind the percent sign, and leave it behind the end of the line.
void skip_comment(file_record* file);
CommentResult scan_comment_actions(file_record* file);

}  // namespace rip
