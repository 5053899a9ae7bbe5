/*
 * Decides what a thread needs when it comes to its specification, and leaves the writing and the
 * announcing to other units. A first request is assembled from the opening message or the agreed
 * documents, queued, run and awaited; an existing draft is announced again, and an approved
 * specification leads to a prompt for its next version. While a separate session writes, its
 * events are forwarded to the thread. At start, requests left unfinished are run again through the
 * same lifecycle, whose map of active sessions and stored requests are the state shared here.
 */
import { isDeepStrictEqual } from 'node:util';
import { errorText } from '../../../lib/error-text.ts';
import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import { CRASHED_TURN_MESSAGE } from '../../../lib/types/checkpoint.ts';
import type { EngineeringSpec, EngineeringSpecContent } from '../../../lib/types/planning/spec.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import { validateEntityId } from '../../../lib/validation.ts';
import { DEFAULT_AGENT_ID } from '../../../lib/agents.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { EngineUnit } from '../../chat/chat-engine/engine-unit.ts';
import { initialSpecWorkingStatus } from '../../chat/chat-engine/pure/document-repair.ts';
import type { SpecRequest } from '../../chat/chat-engine/workflows/spec-units.ts';
import { HAS_CHOSEN_STAGES } from '../../database/repositories/thread-repo-queries.ts';
import { validateThreadSettings } from '../../ipc/validation/thread-input.ts';
import { partingRemarks } from '../documents/annotations.ts';
import { agreedDocuments, laterBrainstorm } from './agreed-documents.ts';
import { keyOf } from './chat-engine-spec-lifecycle.ts';
import type { ChatEngineSpecLifecycle } from './chat-engine-spec-lifecycle.ts';
import type { GeneratedSpecOutputError } from './generated-spec.ts';
import type { SpecDelivery } from './spec-delivery.ts';
import { NEXT_SPEC_VERSION, specFromDocuments } from './spec-prompts.ts';
import type { RejectedSpec, SpecRejections } from './spec-rejections.ts';
import type { PendingSpec } from './spec-requests.ts';
import type { SpecServices } from './spec-services.ts';
import { specActivityLabel, specTraceUpdate } from './spec-trace.ts';
import { readSubmittedSpecContent } from './submitted-spec.ts';
import { setSessionStatus } from '../../chat/chat-engine/sessions/shown-status.ts';
import { takeTry } from '../../chat/chat-engine/waits/tries.ts';
import { deferAutomaticResumeToLiveInstance } from '../../chat/chat-engine/workflows/workflow-drive.ts';

/**
 * Only shown to the user as the upper bound in the activity. The limit that stops the attempts is
 * the lifecycle's own.
 */
const MAX_ATTEMPTS = 3;

/** Sees to it that a thread's first engineering request ends in a specification that its user can review. */
export class ChatEngineSpec extends EngineUnit {
  readonly #services: SpecServices;
  readonly #lifecycle: ChatEngineSpecLifecycle;
  readonly #delivery: SpecDelivery;
  readonly #rejections: SpecRejections;

  constructor(
    host: ChatEngine,
    services: SpecServices,
    lifecycle: ChatEngineSpecLifecycle,
    delivery: SpecDelivery,
    rejections: SpecRejections,
  ) {
    super(host);
    this.#services = services;
    this.#lifecycle = lifecycle;
    this.#delivery = delivery;
    this.#rejections = rejections;
    // The handler hears the events of disposable sessions in general, so it filters for the ones
    // that write a specification.
    host.disposableSessionEvent.add((record, event) => this.#forwardInitialSpecTrace(record, event));
  }

  async getActiveSpec(projectId: string, threadId: string): Promise<EngineeringSpec | null> {
    return this.#services.specs.getActive(projectId, threadId);
  }

  /** For the agent that builds what was agreed on. */
  async implementationPrompt(thread: Thread): Promise<string> {
    const { specs } = this.#services;
    const ids = [thread.projectId, thread.id] as const;
    const spec = specs.getActive(...ids);
    // Without an approved specification the builder gets the agreed documents, and an empty text
    // when there are none either.
    if (spec?.status !== 'approved') return (await agreedDocuments(this.#services, thread))?.text ?? '';
    const path = await specs.markdownPath(...ids, spec.id, spec.version);
    const specified = `The approved specification: ${path}\n\n${partingRemarks(spec)}`;
    // Comes after the specification in the text, as its wording refers back to it and overrules it
    // where the two differ.
    const later = await laterBrainstorm(this.#services, spec);
    return later ? `${specified}\n\n${later}` : specified;
  }

  /** What a run does that comes to the specification: one from before is reviewed, or followed by its next version. */
  async beginSpecification(projectId: string, threadId: string, wishes = ''): Promise<unknown> {
    // Three ways on: nothing written leads to the first specification, an unapproved one is
    // announced again as it stands, and only an approved one gets a next version. The wishes are
    // used in that last case alone.
    const written = this.#services.specs.getActive(projectId, threadId);
    if (!written) return this.ensureInitialSpec(projectId, threadId);
    if (written.status !== 'approved') return this.publishInitialSpecReady(written);
    const later = await laterBrainstorm(this.#services, written);
    // Missing parts are dropped before joining, so with no later Brainstorm and no wishes the
    // prompt is the fixed instruction without trailing blank lines.
    const prompt = [NEXT_SPEC_VERSION, later, wishes].filter(Boolean).join('\n\n');
    const presentation = { action: 'Revise the specification' };
    // As they are now: whoever asked for it may have done so long before.
    const { settings = {} } = (await this.host.threadManager.getThread(projectId, threadId)) ?? {};
    return this.host.sendInternalPrompt(projectId, threadId, settings, prompt, { presentation });
  }

  /** The thread's specification, which is written first when there is none. */
  async ensureInitialSpec(projectId: string, threadId: string): Promise<EngineeringSpec> {
    validateEntityId(projectId, 'Project ID');
    validateEntityId(threadId, 'Thread ID');
    const thread = await this.host.threadManager.getThread(projectId, threadId);
    // Checked before anything is queued, so a thread outside the engineering stage leaves no
    // pending request behind.
    if (!thread || !this.host.engineeringLifecycle.isActive(projectId, threadId))
      throw new Error('Specifications are available only in Engineering');
    const active = this.#services.specs.getActive(projectId, threadId);
    // Whatever its status, an existing specification is returned, and no second one is written
    // beside it.
    if (active) return active;

    const pending = await this.#lifecycle.readPendingInitialSpec(projectId, threadId);
    // A request that is pending or generating is left as it is and merely run or joined below.
    // Only a missing or failed one is queued, with the failed one's source as a fallback for the
    // text.
    if (!pending || pending.state === 'failed') {
      const request = await this.#requestOf(thread, pending?.source);
      await this.#lifecycle.queuePendingInitialSpec(pending ? askedAgain(pending, request) : request);
    }
    const spec = await this.#lifecycle.runPendingInitialSpec(projectId, threadId);
    if (spec) return spec;
    // The run yields undefined on failure instead of rejecting, so the reason is read back from
    // the stored request. The fallback text serves when no error was stored.
    const failure = (await this.#lifecycle.readPendingInitialSpec(projectId, threadId))?.error;
    throw new Error(`The specification could not be written. ${failure ?? 'Send the request again.'}`);
  }

  readSubmittedSpecContent(
    pending: PendingSpec,
  ): Promise<EngineeringSpecContent | GeneratedSpecOutputError | undefined> {
    return readSubmittedSpecContent(this.host, this.#rejections, pending);
  }

  prepareRejectedSpecRepair(rejected: RejectedSpec): Promise<GeneratedSpecOutputError> {
    return this.#rejections.prepareRejectedSpecRepair(rejected);
  }

  finalizeInitialSpec(
    spec: EngineeringSpec,
    pending: Pick<PendingSpec, 'settings' | 'sessionId'>,
  ): Promise<EngineeringSpec> {
    return this.#delivery.finalizeInitialSpec(spec, pending);
  }

  publishInitialSpecReady(spec: EngineeringSpec, fallbackSessionId?: string): Promise<void> {
    return this.#delivery.publishInitialSpecReady(spec, fallbackSessionId);
  }

  /** Shows the thread what the session that writes its specification is at. */
  #forwardInitialSpecTrace({ projectId, threadId, sessionId }: SessionRecord, event: AgentEvent): void {
    const active = this.#lifecycle.activeInitialSpecSessions.get(keyOf(projectId, threadId));
    // Also returns when no session is active for the thread, since undefined differs from the id.
    // Events from any other session are dropped this way.
    if (active?.sessionId !== sessionId) return;
    const update = specTraceUpdate(threadId, sessionId, event);
    if (!update) return;
    this.host.broadcast({ type: 'spec.trace', sessionId, projectId, threadId, update });
    const label = update.type === 'part.updated' ? specActivityLabel(update.part) : undefined;
    // The trace has been broadcast by now. Only the activity needs a session of the thread's own,
    // whose id is empty when it has none.
    if (!label || !active.threadSessionId) return;
    const { startedAt, attempt } = active;
    setSessionStatus(this.host, active.threadSessionId, {
      state: 'working',
      startedAt,
      activity: { kind: 'spec_generation', label, attempt, maxAttempts: MAX_ATTEMPTS, updatedAt: Date.now() },
    });
  }

  /** Goes on with the specifications that the end of the app cut short. Never rejects. */
  async recoverReadyInitialSpecs(): Promise<void> {
    const { threadManager, engineeringLifecycle, log } = this.host;
    if (deferAutomaticResumeToLiveInstance(this.host, 'ready specifications')) return;
    try {
      for (const thread of await threadManager.listAllThreads(HAS_CHOSEN_STAGES)) {
        const { projectId, id: threadId, sessionId } = thread;
        // Threads that have left the engineering stage are passed over, as are those with no
        // request or a failed one.
        if (!engineeringLifecycle.isActive(projectId, threadId)) continue;
        const pending = await this.#lifecycle.readPendingInitialSpec(projectId, threadId);
        if (!pending || pending.state === 'failed') continue;
        // When no further try is granted, the request is stored as failed. The check above then
        // skips it at the next start, so one that brings the app down is not resumed without end.
        if (!(await takeTry(this.host, thread))) {
          await this.#lifecycle.fail(pending, CRASHED_TURN_MESSAGE);
          continue;
        }
        // Its session counts as at work at once, so that nobody else resumes it. Writing takes minutes.
        if (sessionId) setSessionStatus(this.host, sessionId, initialSpecWorkingStatus(pending));
        // Not awaited, so one thread's minutes of writing do not hold up the others. The
        // surrounding try cannot see a later rejection, which is why the promise has its own
        // catch.
        void this.#lifecycle
          .runPendingInitialSpec(projectId, threadId)
          .catch((error: unknown) =>
            log.error('Ready specification thread recovery failed', { projectId, threadId, error: errorText(error) }),
          );
      }
    } catch (error) {
      log.error('Ready specification recovery failed', { error: errorText(error) });
    }
  }

  async #requestOf(thread: Thread, askedBefore = ''): Promise<SpecRequest> {
    const { projectId, id: threadId, sessionId = '' } = thread;
    const messages = await this.host.threadManager.loadMessages(projectId, threadId);
    // The first user message counts as the request. When it is missing or has no text, the source
    // of the failed request steps in, and with neither the method throws before anything is
    // stored.
    const source = textOf(messages.find(({ role }) => role === 'user')) || askedBefore;
    if (source === '') throw new Error('Send an initial engineering request before reviewing its specification.');
    const settings = validateThreadSettings(thread.settings ?? defaultSettings(thread));
    const request = { projectId, threadId, sessionId, settings };
    const documents = await agreedDocuments(this.#services, thread);
    if (!documents) return { ...request, source };
    const { text, ...origin } = documents;
    // The documents replace the opening message as the source. Their versions travel along so that
    // a later request can be compared with this one, and the flag sends the lifecycle straight to
    // writing.
    return { ...request, ...origin, source: specFromDocuments(text), skipSubmittedRead: true };
  }
}

/** The same is asked for, unless more was agreed on since. Another agent may be chosen by now. */
function askedAgain({ error: _error, ...failed }: PendingSpec, now: SpecRequest): SpecRequest {
  // Compares the documents and not the text. A request that failed on PRD version 1 is repeated
  // with its old source while version 1 is current, but once version 2 is finalized the new
  // request takes its place.
  const isSame = isDeepStrictEqual([failed.prd, failed.brainstorm], [now.prd, now.brainstorm]);
  return isSame ? { ...failed, settings: now.settings } : now;
}

function textOf(message: AgentMessage | undefined): string {
  // Parts other than text are dropped. A missing message gives an empty string, which is what lets
  // the caller fall back to the earlier source.
  return (message?.parts ?? [])
    .flatMap((part) => (part.type === 'text' ? [part.text] : []))
    .join('\n')
    .trim();
}

/**
 * Stands in only for a thread without stored settings, and keeps the provider that the thread
 * already has.
 */
function defaultSettings({ providerId }: Thread): ThreadSettings {
  return {
    harnessId: DEFAULT_AGENT_ID,
    providerId,
    modelId: '',
    thinkingLevel: 'medium',
    permissionLevel: 'auto_review',
  };
}
