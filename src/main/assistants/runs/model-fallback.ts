import { setTimeout as pause } from 'node:timers/promises';
import { settingsWithAssistantModel } from '../../../lib/assistants/thread-settings.ts';
import type { ProviderIssue } from '../../../lib/providers/provider-issue.ts';
import type { AssistantAgents, AssistantModelSelection } from '../../../lib/types/assistant.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import { SETTLED_THREAD_STATUSES } from '../../../lib/workspace/thread-status.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { resumeAssistantFallback } from '../../chat/chat-engine/threads/thread-resume.ts';
import { onSessionError } from '../../chat/chat-engine/sessions/session-errors.ts';
import { handleProviderFailure } from '../../chat/chat-engine/waits/provider-waits.ts';

/** A harness tells of a failure before its turn is over, and few take seconds from there. */
const TURN_END_MS = 15_000;
const TURN_END_CHECK_MS = 50;
/** A turn that its harness has let go of is closed within moments, or by nobody. */
const UNCLOSED_CHECKS = 20;
const FRESH_FAILURE_MS = 10_000;

/** The one after the current model. A model that is not among the assistant's is the user's own choice and stays. */
export function nextAssistantModel(
  { harnessId, providerId, modelId }: ThreadSettings,
  { primary, fallbacks }: AssistantAgents,
): AssistantModelSelection | undefined {
  const models = [...(primary ? [primary] : []), ...fallbacks];
  const current = models.findIndex(
    (model) => model.harnessId === harnessId && model.providerId === providerId && model.modelId === modelId,
  );
  return current === -1 ? undefined : models[current + 1];
}

/** Moves a task whose model failed to its assistant's next one, where it goes on at once. */
export class AssistantModelFallback {
  readonly #host: ChatEngine;
  readonly #assistantAgentsResolver: (thread: Thread) => AssistantAgents | undefined;

  constructor(host: ChatEngine, assistantAgentsResolver: (thread: Thread) => AssistantAgents | undefined) {
    this.#host = host;
    this.#assistantAgentsResolver = assistantAgentsResolver;
  }

  /** False when the failure is to be handled like any other. */
  async tryNext(record: SessionRecord, sessionId: string, issue: ProviderIssue): Promise<boolean> {
    const { threadManager, state, log } = this.#host;
    const { projectId, threadId } = record;
    if (state.assistantFallbackResumes.has(threadId)) return true;
    let thread: Thread | undefined;
    try {
      thread = await threadManager.getThread(projectId, threadId);
      // Whoever stopped a run wants none of its models to go on.
      if (thread && (await threadManager.wasStoppedByUser(projectId, threadId))) return false;
    } catch (error) {
      log.error('Assistant model fallback could not read the thread:', error);
      return false;
    }
    if (!thread?.settings || thread.archived || thread.sessionId !== sessionId || !failedJustNow(thread)) return false;
    if (state.assistantFallbackResumes.has(threadId)) return true;
    const resume = Symbol(threadId);
    const agents = this.#assistantAgentsResolver(thread);
    const next = agents && nextAssistantModel(thread.settings, agents);
    if (!next) return false;
    state.assistantFallbackResumes.set(threadId, resume);
    try {
      await threadManager.updateSettings(projectId, threadId, settingsWithAssistantModel(thread.settings, next));
    } catch (error) {
      state.assistantFallbackResumes.delete(threadId);
      log.error('Assistant model fallback could not be persisted:', error);
      return false;
    }
    log.info('Assistant task falling back to the next assistant model', {
      ...namesOf(thread, next),
      issueKind: issue.kind,
    });
    void this.#resume(resume, thread, record, next, issue).catch((error: unknown) =>
      log.error('Assistant model fallback recovery failed:', error),
    );
    return true;
  }

  async #resume(
    resume: symbol,
    thread: Thread,
    record: SessionRecord,
    model: AssistantModelSelection,
    issue: ProviderIssue,
  ): Promise<void> {
    const { state, log } = this.#host;
    const { projectId, id: threadId } = thread;
    const { sessionId } = record;
    try {
      await this.#failedTurnEnded(record, issue);
      const outcome = await resumeAssistantFallback(this.#host, { projectId, threadId, sessionId });
      if (outcome === 'dispatched') return;
      if (outcome === 'busy') {
        log.info('Assistant model fallback left a live turn alone', { projectId, threadId, modelId: model.modelId });
        return;
      }
      log.error('Assistant model fallback could not resume the task:', namesOf(thread, model));
    } catch (error) {
      log.error('Assistant model fallback resume failed:', error);
      // Its turn had begun, so the engine has handled its failure like any other.
      if (state.assistantFallbackResumes.get(threadId) !== resume) return;
    } finally {
      if (state.assistantFallbackResumes.get(threadId) === resume) state.assistantFallbackResumes.delete(threadId);
    }
    await this.#goOnWithoutIt(thread, sessionId, issue);
  }

  /** The next turn must not begin on a session whose failed one still runs, nor be ended in its place. */
  async #failedTurnEnded(record: SessionRecord, issue: ProviderIssue): Promise<void> {
    const { units } = this.#host;
    const { sessionId, driverId, activeTurnId } = record;
    await units.turns.failureSettled(sessionId);
    // A turn that its harness refused is settled where it was sent. One that hangs there never is.
    await Promise.race([
      units['turns-send-prompt'].dispatchSettled(record.threadId),
      pause(TURN_END_MS, undefined, { ref: false }),
    ]);
    const deadline = Date.now() + TURN_END_MS;
    const isOpen = () => activeTurnId !== undefined && record.activeTurnId === activeTurnId;
    const isHeld = () => units.turns.driverHoldsTurn(sessionId, driverId);
    let unclosed = 0;
    while ((isOpen() || isHeld()) && Date.now() < deadline) {
      await pause(TURN_END_CHECK_MS);
      unclosed = isOpen() && !isHeld() ? unclosed + 1 : 0;
      if (unclosed >= UNCLOSED_CHECKS)
        await onSessionError(this.#host, sessionId, {
          error: issue.message,
          errorDetail: issue.rawError,
          retryScheduled: true,
          deferToLiveDriver: false,
        });
    }
  }

  /** The failure stands as it was, so the model after this one is tried, and the usual waits come after the last. */
  async #goOnWithoutIt({ projectId, id }: Thread, sessionId: string, issue: ProviderIssue): Promise<void> {
    const { threadManager, sessionStatuses } = this.#host;
    const thread = await threadManager.getThread(projectId, id);
    if (!thread || thread.archived || (await threadManager.wasStoppedByUser(projectId, id))) return;
    // A new harness may have bound its session before it refused the turn.
    const current = thread.sessionId ?? sessionId;
    if (sessionStatuses.get(current)?.state !== 'working') await handleProviderFailure(this.#host, current, issue);
  }
}

/** A failure is also reported when only the transcript of a finished run cannot be read. */
function failedJustNow({ status, lastErrorAt = 0 }: Thread): boolean {
  if (status === 'failed') return Date.now() - lastErrorAt < FRESH_FAILURE_MS;
  return !SETTLED_THREAD_STATUSES.includes(status);
}

function namesOf({ projectId, id }: Thread, { harnessId, providerId, modelId }: AssistantModelSelection) {
  return { projectId, threadId: id, harnessId, providerId, modelId };
}
