/*
 * Looks for a specification in the last message of a thread's agent. It loads the session's
 * messages through the driver, reads the output from the last one by the assistant and parses it.
 * Talk yields undefined, a good document its content, and a faulty one an error prepared for the
 * repair.
 */
import { DEFAULT_AGENT_ID } from '../../../lib/agents.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { EngineeringSpecContent } from '../../../lib/types/planning/spec.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { threadAccountId } from '../../chat/chat-engine/threads/thread-session.ts';
import { readGeneratedOutput } from '../generation/generation-session.ts';
import type { GeneratedOutput } from '../generation/generation-session.ts';
import { GeneratedSpecOutputError, readGeneratedSpec } from './generated-spec.ts';
import type { SpecRejections } from './spec-rejections.ts';
import type { PendingSpec } from './spec-requests.ts';

/**
 * The specification that the thread's own agent ended its turn with: the content, or the error to mend it with. Undefined
 * when it submitted none.
 */
export async function readSubmittedSpecContent(
  host: ChatEngine,
  rejections: SpecRejections,
  pending: PendingSpec,
): Promise<EngineeringSpecContent | GeneratedSpecOutputError | undefined> {
  const { projectId, threadId, sessionId, settings, attempts } = pending;
  if (!sessionId) return undefined;
  // Declared outside the try so that the catch can pass it on. It changes from 'json' only once
  // the output has been read.
  let format: GeneratedOutput['format'] = 'json';
  try {
    const harnessId = settings.harnessId ?? DEFAULT_AGENT_ID;
    // The account that the running session is registered with comes first; the thread's own is
    // looked up only when the registry has none.
    const accountId =
      host.sessionRegistry.get(sessionId)?.accountId ??
      (await threadAccountId(host, host.threadManager.findThread(threadId), settings));
    const { driver, projectPath } = await host.units.turns.resolve(projectId, harnessId, threadId, accountId);
    const message = (await driver.loadMessages(projectPath, sessionId)).findLast(({ role }) => role === 'assistant');
    if (!message) return undefined;
    const output = readGeneratedOutput(message);
    ({ format } = output);
    // Words alone are part of the conversation.
    if (format === 'json' && !output.text.includes('{')) return undefined;
    return readGeneratedSpec(output, settings.assignmentMode === true);
  } catch (error) {
    host.log.info('Planning-session specification submission was invalid; using recovery:', errorText(error));
    // Other failures, such as messages that cannot be loaded, count as no submission.
    if (!(error instanceof GeneratedSpecOutputError)) return undefined;
    // The error is returned, not thrown. Attempts start at 1 here, so a count of 0 is passed on as
    // 1.
    return rejections.prepareRejectedSpecRepair({
      projectId,
      threadId,
      attempt: Math.max(1, attempts),
      format,
      settings,
      error,
    });
  }
}
