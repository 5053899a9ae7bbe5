/*
 * Takes a thread's first specification from a stored request to a delivered draft. A run, keyed by
 * thread, picks up the queued request and delivers a draft that is already there, else uses what
 * the thread's agent submitted, else has a separate session generate the content. Active sessions,
 * stop marks and runs share one key, which is how a stop finds its session. A request must be
 * queued before it is run, since a run without one yields undefined. Most failures are stored on
 * the request, where callers read the reason.
 */
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { formatConversationTranscript } from '../../../lib/conversation/history-recap.ts';
import { errorText } from '../../../lib/error-text.ts';
import { SPEC_GENERATION_SCHEMA } from '../../../lib/planning/document-contracts.ts';
import type { GeneratedOutputError } from '../../../lib/planning/generated-output-error.ts';
import type { EngineeringSpec, EngineeringSpecContent } from '../../../lib/types/planning/spec.ts';
import type { SessionStatus } from '../../../lib/types/session.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { EngineUnit } from '../../chat/chat-engine/engine-unit.ts';
import { composeBrainstormSystemPrompt } from '../../chat/chat-engine/prompts/system-prompt.ts';
import { initialSpecWorkingStatus, specRepairInstruction } from '../../chat/chat-engine/pure/document-repair.ts';
import { AppClosingError } from '../../chat/chat-engine/turns/completion-waiters.ts';
import type { SpecRequest } from '../../chat/chat-engine/workflows/spec-units.ts';
import { agentAuthor } from '../documents/authorship.ts';
import { decisionsBlock } from '../generation/conversation-blocks.ts';
import { generateDocument } from '../generation/generate-document.ts';
import { GenerationSession } from '../generation/generation-session.ts';
import type { ChatEngineSpecAuthoring } from './chat-engine-spec-authoring.ts';
import { GeneratedSpecOutputError, readGeneratedSpec } from './generated-spec.ts';
import type { SpecDelivery } from './spec-delivery.ts';
import { SPEC_GENERATION_PROMPT, specGenerationText } from './spec-prompts.ts';
import type { SpecRejections } from './spec-rejections.ts';
import type { PendingSpec } from './spec-requests.ts';
import type { SpecServices } from './spec-services.ts';
import { readSubmittedSpecContent } from './submitted-spec.ts';
import { setSessionStatus } from '../../chat/chat-engine/sessions/shown-status.ts';

/**
 * The activity that the thread shows takes its maximum from a constant of the same value in the
 * engine unit, so the two have to change together.
 */
const MAX_ATTEMPTS = 3;
const MAX_TRANSCRIPT_CHARACTERS = 60_000;

/** The session that writes a thread's specification. */
export interface ActiveSpecSession {
  /**
   * Events are matched against this id, so that only the session registered for the thread reaches
   * its trace.
   */
  sessionId: string;
  /** The thread's own; empty when it has none. */
  threadSessionId: string;
  startedAt: number;
  /** Counted from 1. */
  attempt: number;
  session: GenerationSession;
}

/**
 * The input of one generation, apart from any stored request: progress goes out through the
 * callback, and saving it is up to the caller.
 */
interface Writing {
  projectId: string;
  threadId: string;
  settings: ThreadSettings;
  source: string;
  /** What the thread's own agent submitted, and the app refused. */
  rejected?: GeneratedSpecOutputError | undefined;
  onAttempt?: (attempt: number) => Promise<void>;
}

/** Has the specifications written that threads wait for, one at a time for each thread. */
export class ChatEngineSpecLifecycle extends EngineUnit {
  /** By `projectId:threadId`. */
  readonly activeInitialSpecSessions = new Map<string, ActiveSpecSession>();
  readonly #services: SpecServices;
  readonly #authoring: ChatEngineSpecAuthoring;
  readonly #delivery: SpecDelivery;
  readonly #rejections: SpecRejections;
  /**
   * Shares one run among the callers for the same thread, so that two requests at once do not
   * produce two drafts.
   */
  readonly #runs = new SingleFlight<EngineeringSpec | undefined>();
  /** Threads whose user stopped the run. */
  readonly #stopped = new Set<string>();

  constructor(
    host: ChatEngine,
    services: SpecServices,
    authoring: ChatEngineSpecAuthoring,
    delivery: SpecDelivery,
    rejections: SpecRejections,
  ) {
    super(host);
    this.#services = services;
    this.#authoring = authoring;
    this.#delivery = delivery;
    this.#rejections = rejections;
    // Ties writing to the thread's own stop, since the session that writes is not the one the user
    // is talking to.
    host.threadStopped.add((projectId, threadId) => this.stop(projectId, threadId));
  }

  readPendingInitialSpec(projectId: string, threadId: string): Promise<PendingSpec | undefined> {
    return this.#authoring.readPendingInitialSpec(projectId, threadId);
  }

  clearPendingInitialSpec(projectId: string, threadId: string): Promise<void> {
    return this.#authoring.clearPendingInitialSpec(projectId, threadId);
  }

  clearPendingSpecRevision(projectId: string, threadId: string): Promise<void> {
    return this.#authoring.clearPendingSpecRevision(projectId, threadId);
  }

  async queuePendingInitialSpec(request: SpecRequest): Promise<void> {
    const createdAt = Date.now();
    // The order of the spread matters. A request asked again still carries its old state, attempts
    // and times, and the fields after the spread reset them: a failed one with 3 attempts becomes
    // pending with 0. The fresh creation time also tells a draft made for this request from an
    // older one.
    await this.#authoring.writePendingInitialSpec({
      schemaVersion: 1,
      generationVersion: 1,
      ...request,
      state: 'pending',
      attempts: 0,
      createdAt,
      updatedAt: createdAt,
    });
  }

  /** Writes what the thread waits for, or joins whoever does. Undefined when nothing was asked for, or it failed. */
  runPendingInitialSpec(projectId: string, threadId: string): Promise<EngineeringSpec | undefined> {
    // The request is read inside the run, so a joining caller does not act on a state of its own.
    // A failed request stays untouched until it is queued anew.
    return this.#runs.run(keyOf(projectId, threadId), async () => {
      const pending = await this.readPendingInitialSpec(projectId, threadId);
      return pending && pending.state !== 'failed' ? this.#finish(pending) : undefined;
    });
  }

  /** What the thread shows while its specification is written. */
  async initialSpecStatus(projectId: string, threadId: string): Promise<SessionStatus | undefined> {
    // A stored request alone does not count as work: after a restart it may lie there with nobody
    // writing yet.
    if (!this.#runs.has(keyOf(projectId, threadId))) return undefined;
    const pending = await this.readPendingInitialSpec(projectId, threadId);
    return pending && pending.state !== 'failed' ? initialSpecWorkingStatus(pending) : undefined;
  }

  /** The content of a specification, written in a session of its own. */
  async write(writing: Writing): Promise<EngineeringSpecContent> {
    const { projectId, threadId, settings, source, rejected } = writing;
    const key = keyOf(projectId, threadId);
    const thread = await this.host.threadManager.getThread(projectId, threadId);
    const prompt = await this.#prompt(projectId, threadId, settings, source);
    const session = await GenerationSession.open(this.host, {
      projectId,
      threadId,
      settings,
      title: 'Specification generation',
    });
    const active: ActiveSpecSession = {
      sessionId: session.sessionId,
      threadSessionId: thread?.sessionId ?? '',
      startedAt: session.startedAt,
      attempt: 1,
      session,
    };
    // Registering comes before the check for a stop, with no await in between. A stop that arrived
    // earlier found no session to abort and left only its mark, which the check sees; one that
    // arrives later finds the session here.
    this.activeInitialSpecSessions.set(key, active);
    try {
      if (this.#stopped.has(key)) throw new Error(STOPPED);
      // Each answer goes through the read callback. One that it refuses goes to the repair
      // callback, whose instruction asks for a corrected answer, within the limit on attempts.
      return await generateDocument(session, {
        prompt: {
          text: rejected ? `${prompt}\n\n${specRepairInstruction(rejected)}` : prompt,
          systemPrompt: composeBrainstormSystemPrompt({
            engineeringSpecPrompt: SPEC_GENERATION_PROMPT,
            assignmentMode: settings.assignmentMode === true,
          }),
          schema: SPEC_GENERATION_SCHEMA,
        },
        attempts: MAX_ATTEMPTS,
        // Assignment mode decides here whether the answer needs an assignment graph, so it has to
        // agree with the mode given to the system prompt.
        read: (output) => readGeneratedSpec(output, settings.assignmentMode === true),
        repair: async (error, { attempt, format }) =>
          specRepairInstruction(
            await this.#rejections.prepareRejectedSpecRepair({
              projectId,
              threadId,
              attempt,
              format,
              settings,
              error: asSpecError(error),
            }),
          ),
        onAttempt: async (attempt) => {
          // This changes the very object in the map, so the activity shown for the thread picks up
          // the new attempt number without another registration.
          active.attempt = attempt;
          await writing.onAttempt?.(attempt);
        },
      });
    } finally {
      // The entry goes first, so events that arrive during disposal are no longer forwarded to the
      // thread. Both steps also run after a failure or a stop.
      this.activeInitialSpecSessions.delete(key);
      await session.dispose();
    }
  }

  /** The user stopped the thread: what is written for it stops too. */
  async stop(projectId: string, threadId: string): Promise<void> {
    const key = keyOf(projectId, threadId);
    // The mark is set only while a run is under way, because the end of that run is what clears
    // it. It covers the stretch before a session exists and later tells the failure handling that
    // the user stopped it.
    if (this.#runs.has(key)) this.#stopped.add(key);
    await this.activeInitialSpecSessions.get(key)?.session.abort(STOPPED);
  }

  /**
   * Carries one request through to delivery. Errors on the way are handed to the failure handling
   * and end in undefined, so a caller has to read the stored request for the reason.
   */
  async #finish(pending: PendingSpec): Promise<EngineeringSpec | undefined> {
    const { projectId, threadId, settings, brainstorm } = pending;
    const { specs } = this.#services;
    const key = keyOf(projectId, threadId);
    this.#stopped.delete(key);
    const thread = await this.host.threadManager.getThread(projectId, threadId);
    // From here the thread's own session is marked as planning, and the finally block below has to
    // undo that on every way out.
    const work = new ThreadWork(this.host, pending, thread?.sessionId);
    try {
      await work.show(pending);
      // Written before the app ended, but not announced.
      const written = specs.getActive(projectId, threadId);
      // A draft at least as new as the request must belong to it. With a request from 1000, a
      // draft from 1200 is delivered without writing again, while one from 900 belongs to
      // something earlier and does not stop the writing.
      if (written && written.createdAt >= pending.createdAt)
        return await this.#delivery.finalizeInitialSpec(written, pending);

      // Three outcomes follow: valid content is used as it is, a refused submission becomes a
      // repair instruction in the first prompt, and undefined leads to a plain generation.
      // Requests built from agreed documents skip the read.
      const submitted = pending.skipSubmittedRead
        ? undefined
        : await readSubmittedSpecContent(this.host, this.#rejections, pending);
      const rejected = submitted instanceof GeneratedSpecOutputError ? submitted : undefined;
      const content =
        submitted && !(submitted instanceof GeneratedSpecOutputError)
          ? submitted
          : await this.write({
              projectId,
              threadId,
              settings,
              source: pending.source,
              rejected,
              // Saved before it is shown, so a restart finds the request as generating and takes
              // it up again. The second attempt, for example, is stored with attempts 2, while the
              // creation time stays that of the request.
              onAttempt: async (attempt) => {
                const current: PendingSpec = {
                  ...pending,
                  state: 'generating',
                  attempts: attempt,
                  updatedAt: Date.now(),
                };
                await this.#authoring.writePendingInitialSpec(current);
                await work.show(current);
              },
            });
      // The draft is stored before delivery. If the app ends between the two, the next run finds
      // it through the time check above and only delivers it.
      const spec = await specs.createDraft(projectId, threadId, content, {
        ...agentAuthor(settings),
        ...brainstorm,
      });
      return await this.#delivery.finalizeInitialSpec(spec, pending);
    } catch (error) {
      await this.fail(pending, error);
      return undefined;
    } finally {
      // Cleared only after the failure handling is through, since that reads the mark to tell a
      // stop from a real failure.
      this.#stopped.delete(key);
      work.end();
    }
  }

  /** Its user is told, and can have it written anew. */
  async fail(pending: PendingSpec, error: unknown): Promise<void> {
    // The end of the app is no failure: the stored request keeps its state, and recovery at the
    // next start goes on with it.
    if (error instanceof AppClosingError) return;
    const { projectId, threadId } = pending;
    const message = errorText(error);
    const isStopped = this.#stopped.has(keyOf(projectId, threadId));
    this.host.log.error('Specification generation failed', { projectId, threadId, error: message });
    // A thread deleted in the meantime gets no failed request written for it.
    if (!(await this.host.threadManager.getThread(projectId, threadId))) return;
    const failed: PendingSpec = { ...pending, state: 'failed', error: message, updatedAt: Date.now() };
    // Stored for stopped threads too, because the failed state keeps recovery from starting them
    // again and lets the next request queue anew.
    await this.#authoring.writePendingInitialSpec(failed);
    // A stopped thread has its status already.
    if (isStopped) return;
    const { engineeringLifecycle, threadManager } = this.host;
    // The stage is failed only when engineering is still active for the thread, whereas the
    // thread's status is set either way and left unread so that it gets noticed.
    if (engineeringLifecycle.isActive(projectId, threadId)) engineeringLifecycle.fail(projectId, threadId, message);
    await threadManager.setStatus(projectId, threadId, 'failed', { read: false, error: message });
  }

  async #prompt(projectId: string, threadId: string, settings: ThreadSettings, source: string): Promise<string> {
    // The prompt is built from the messages as they are when writing starts, not as they were when
    // the request was queued.
    const messages = await this.host.threadManager.loadMessages(projectId, threadId);
    const transcript = formatConversationTranscript(messages, { maxCharacters: MAX_TRANSCRIPT_CHARACTERS });
    // A thread with a single message has said it all in the request.
    const more = messages.length > 1 ? transcript : '';
    return specGenerationText(
      source,
      decisionsBlock(messages),
      more,
      await this.#rejections.lessons(projectId, settings),
    );
  }
}

const STOPPED = 'The specification was stopped by the user.';

/** Shows a thread, and its own session, at work while another session writes for it. */
class ThreadWork {
  readonly #host: ChatEngine;
  readonly #thread: Pick<PendingSpec, 'projectId' | 'threadId'>;
  readonly #sessionId: string | undefined;

  constructor(host: ChatEngine, thread: Pick<PendingSpec, 'projectId' | 'threadId'>, sessionId: string | undefined) {
    this.#host = host;
    this.#thread = thread;
    this.#sessionId = sessionId;
    // Its harness rests meanwhile, which must not look like a turn that ended unnoticed.
    if (sessionId) host.state.planningSessions.add(sessionId);
  }

  async show(pending: PendingSpec): Promise<void> {
    // A thread without a session of its own still gets its planning status below; only the
    // session's status is skipped.
    if (this.#sessionId) setSessionStatus(this.#host, this.#sessionId, initialSpecWorkingStatus(pending));
    const { projectId, threadId } = this.#thread;
    await this.#host.threadManager.setStatus(projectId, threadId, 'planning', { read: false });
  }

  end(): void {
    // Without a session nothing was added to the planning set, so there is nothing to take back.
    // The status of the thread itself is not touched here.
    if (!this.#sessionId) return;
    this.#host.state.planningSessions.delete(this.#sessionId);
    setSessionStatus(this.#host, this.#sessionId, { state: 'idle' });
  }
}

/**
 * Exported because the engine unit looks up active sessions with the same key. Project p1 and
 * thread t1 give p1:t1.
 */
export function keyOf(projectId: string, threadId: string): string {
  return `${projectId}:${threadId}`;
}

/**
 * Repairs take the specification's own error type. A more general error is wrapped with the same
 * diagnostic and rejected output, so the instruction loses nothing.
 */
function asSpecError(error: GeneratedOutputError): GeneratedSpecOutputError {
  return error instanceof GeneratedSpecOutputError
    ? error
    : new GeneratedSpecOutputError(error.diagnostic, error.rejectedOutput);
}
