/*
 * Prepares what the model reads: the full source of a report, and the error that carries a refused
 * answer into its repair. The source puts the instructions first and then joins the non-empty
 * context blocks with blank lines.
 */
import { errorText } from '../../../lib/error-text.ts';
import { GeneratedBrainstormOutputError } from '../../../lib/planning/generated-brainstorm.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { FeatureFiles } from '../documents/feature-files.ts';
import { decisionsBlock, transcriptBlock } from '../generation/conversation-blocks.ts';
import { saveRejectedOutput } from '../generation/rejected-output.ts';
import type { RejectedOutput } from '../generation/rejected-output.ts';
import type { ChatEngineBrainstormReview } from './chat-engine-brainstorm-review.ts';
import { RESEARCH_MESSAGE_PREFIX } from './research-conversation.ts';

/** Everything that a report is written from, behind the instructions. */
export async function brainstormSourceWithConversationContext(
  host: ChatEngine,
  review: Pick<ChatEngineBrainstormReview, 'brainstormAlignmentContext'>,
  projectId: string,
  threadId: string,
  instructions: string,
): Promise<string> {
  const [alignment, messages] = await Promise.all([
    review.brainstormAlignmentContext(projectId, threadId, false),
    host.threadManager.loadMessageRecords(projectId, threadId),
  ]);
  // The instructions must stay in front, as the research turn tells a revision by how its source
  // begins. Research messages are dropped by id prefix, which keeps earlier progress reports out
  // of the transcript.
  return [
    instructions,
    alignment,
    decisionsBlock(messages),
    transcriptBlock(messages.filter(({ id }) => !id.startsWith(RESEARCH_MESSAGE_PREFIX))),
  ]
    .filter(Boolean)
    .join('\n\n');
}

/** Keeps a refused answer for the model to read. Without the file the repair goes on all the same. */
export async function prepareRejectedBrainstormRepair(
  { log }: ChatEngine,
  files: FeatureFiles,
  rejected: RejectedOutput,
): Promise<GeneratedBrainstormOutputError> {
  const { projectId, threadId, attempt, format, error } = rejected;
  // A failed save is logged and gives an undefined path, so it cannot replace the error that is
  // being repaired.
  const path = await saveRejectedOutput(files, 'err-brainstorm', rejected).catch((failure: unknown) => {
    log.error('Rejected Brainstorm artifact persistence failed', {
      projectId,
      threadId,
      attempt,
      format,
      error: errorText(failure),
    });
    return undefined;
  });
  // Returned, not thrown: the caller gets the same diagnostic and output again, now with the path.
  return new GeneratedBrainstormOutputError(error.diagnostic, error.rejectedOutput, path);
}
