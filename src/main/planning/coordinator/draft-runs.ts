import { DEFAULT_AGENT_ID } from '../../../lib/agents.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { SubagentActivity, SubagentPart } from '../../../lib/types/agent-message.ts';
import type { AssignmentPlan } from '../../../lib/types/planning/assignment.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import { isRecord } from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import type { ThreadStatus } from '../../../lib/workspace/thread-status.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { AppClosingError } from '../../chat/chat-engine/turns/completion-waiters.ts';
import { takeTry } from '../../chat/chat-engine/waits/tries.ts';
import type { GenerationSession } from '../generation/generation-session.ts';
import { DRAFTS_FOLDER } from './waiting-folders.ts';
import { setSessionStatus } from '../../chat/chat-engine/sessions/shown-status.ts';

const STOPPED = 'The Assignment draft was stopped by the user.';

export interface DraftThread {
  projectId: string;
  /** Of the coordinator. */
  threadId: string;
}

/** What a draft is written from, kept until it is there: a restart of the app begins it anew. */
export interface DraftRequest extends DraftThread {
  settings: ThreadSettings;
  instructions?: string | undefined;
  /** The coordinator's own session when it was asked for; empty when there was none. */
  sessionId: string;
}

interface DraftRun {
  /** A run that ends under another one than it began with is nobody's any more. */
  revision: number;
  result?: Promise<AssignmentPlan>;
  /** At work for the run. */
  session?: GenerationSession;
  /** Of a run that failed: a retry goes on with what it had read and thought. */
  preserved?: GenerationSession;
  parentSessionId: string;
  startedAt?: number;
}

/** One draft at a time for each coordinator, written in the background and shown as the work of a sub-agent. */
export class AssignmentDraftRuns {
  readonly #host: ChatEngine;
  readonly #runs = new Map<string, DraftRun>();

  constructor(host: ChatEngine) {
    this.#host = host;
  }

  revision(thread: DraftThread): number {
    return this.#of(thread).revision;
  }

  isRunning(thread: DraftThread): boolean {
    return this.#of(thread).result !== undefined;
  }

  /** The session of a failed run, when the harness still is the same. It is the caller's from now on. */
  takePreserved(thread: DraftThread, harnessId: string): GenerationSession | undefined {
    const run = this.#of(thread);
    const session = run.preserved;
    if (session?.driverId !== harnessId) return undefined;
    delete run.preserved;
    return session;
  }

  /** Runs the work, and tells of its end once. A retry says which session it goes on with. */
  begin(request: DraftRequest, work: () => Promise<AssignmentPlan>, continued?: GenerationSession): void {
    const { settings, instructions, sessionId } = request;
    const run = this.#of(request);
    const { revision } = run;
    if (run.preserved) void run.preserved.dispose();
    delete run.preserved;
    run.parentSessionId = sessionId;
    // A retry goes on with the same card.
    if (!continued) run.startedAt = undefined;
    run.startedAt ??= Date.now();
    const card: SubagentActivity = {
      status: 'running',
      ...CARD,
      prompt: continued ? undefined : instructions,
      harnessId: settings.harnessId ?? DEFAULT_AGENT_ID,
      providerId: settings.providerId,
      modelId: settings.modelId,
      childSessionId: continued?.sessionId,
      time: { start: run.startedAt },
    };
    run.result = this.#run(request, revision, work, card, continued);
    // Its failure is told by then.
    run.result.catch(() => {});
  }

  /** The session belongs to the run until the work with it ends: kept for a retry after a failure, or else removed. */
  async withSession<T>(
    thread: DraftThread,
    revision: number,
    session: GenerationSession,
    work: () => Promise<T>,
  ): Promise<T> {
    const run = this.#of(thread);
    run.session = session;
    let keep = false;
    try {
      if (run.revision !== revision) throw new Error(STOPPED);
      return await work();
    } catch (error) {
      keep = run.revision === revision && !(error instanceof AppClosingError);
      throw error;
    } finally {
      if (run.session === session) delete run.session;
      if (keep) {
        run.preserved = session;
        await session.recordUsage();
      } else await session.dispose();
    }
  }

  /** What runs is nobody's any more. Whether something ran, or was kept. */
  async cancel(thread: DraftThread, reason: 'superseded' | 'stopped' = 'superseded'): Promise<boolean> {
    const run = this.#of(thread);
    const { session, preserved, result, startedAt: start = Date.now() } = run;
    run.revision += 1;
    delete run.result;
    delete run.preserved;
    if (!session && !preserved && !result) return false;
    this.#rest(thread);
    await Promise.all([session?.abort(STOPPED), preserved?.dispose(), this.#forget(thread)]);
    // Whoever takes its place ends the card otherwise.
    if (reason === 'stopped' && (session || result)) {
      delete run.startedAt;
      await this.#publish(thread, { status: 'error', ...CARD, error: STOPPED, time: { start, end: Date.now() } });
    }
    return true;
  }

  /** After the next start nobody goes on with the sessions of failed runs. */
  async close(): Promise<void> {
    await Promise.all([...this.#runs.values()].flatMap(({ preserved }) => preserved?.dispose() ?? []));
  }

  /** Shows the activity on the run's one card. Never rejects. */
  async #publish(thread: DraftThread, activity: SubagentActivity): Promise<void> {
    const { projectId, threadId } = thread;
    const { threadManager, sessionRegistry, log } = this.#host;
    const id = `assignment-draft-${threadId}`;
    const part: SubagentPart = { type: 'subagent', id, messageID: id, callID: id, activity: withoutAbsent(activity) };
    const { start: createdAt = Date.now(), end } = activity.time ?? {};
    await threadManager
      .upsertMessages(projectId, threadId, [
        {
          id,
          role: 'assistant',
          origin: 'subagent',
          visibility: 'working_trace',
          parts: [part],
          createdAt,
          ...(end !== undefined && { completedAt: end }),
        },
      ])
      .catch((error: unknown) =>
        log.info('Assignment draft card could not be persisted', { threadId, error: errorText(error) }),
      );
    const { parentSessionId: sessionId } = this.#of(thread);
    if (sessionId && sessionRegistry.has(sessionId))
      this.#host.broadcast({ type: 'message.part.updated', sessionId, part });
  }

  async showCompleted(thread: DraftThread, output: string, start = Date.now()): Promise<void> {
    await this.#publish(thread, { status: 'completed', ...CARD, output, time: { start, end: Date.now() } });
  }

  announceReady({ projectId, coordinatorThreadId: threadId, id, version }: AssignmentPlan, sessionId: string): void {
    this.#host.broadcast({ type: 'assignment.ready', sessionId, projectId, threadId, assignmentId: id, version });
    const thread = this.#host.threadManager.findThread(threadId);
    if (thread) void this.#host.units['turns-steer'].settleWaiting(thread);
  }

  /** The session that writes the thread's draft right now. */
  sessionOf(thread: DraftThread): string | undefined {
    return this.#of(thread).session?.sessionId;
  }

  /** Never rejects. */
  async setStatus({ projectId, threadId }: DraftThread, status: ThreadStatus, error?: string): Promise<void> {
    await this.#host.threadManager
      .setStatus(projectId, threadId, status, { read: false, ...(error !== undefined && { error }) })
      .catch((cause: unknown) => this.#host.log.dev('The status of a draft was not shown', { threadId }, cause));
  }

  /** Goes on with the drafts that the end of the app cut short, or ends their cards. */
  async recover(resume: ((request: DraftRequest) => Promise<unknown>) | undefined): Promise<void> {
    const { storage, log } = this.#host;
    for (const projectId of await storage.listDirectories(DRAFTS_FOLDER)) {
      for (const file of await storage.list(`${DRAFTS_FOLDER}/${projectId}`)) {
        // One that is damaged costs no other.
        const request = await storage.read(`${DRAFTS_FOLDER}/${projectId}/${file}`).catch((error: unknown) => {
          log.error('An interrupted Assignment draft could not be read', error);
        });
        // One that the user asked for since the start is at work.
        if (!isRequest(request) || this.isRunning(request)) continue;
        const { threadId } = request;
        await this.#forget(request);
        const thread = await this.#host.threadManager.getThread(projectId, threadId);
        if (!thread) continue;
        const fail = async (error: string): Promise<void> => {
          const now = Date.now();
          await this.#publish(request, { status: 'error', ...CARD, error, time: { start: now, end: now } });
        };
        if (!resume || !(await takeTry(this.#host, thread)))
          await fail('The app was closed before the Assignment draft was finished.');
        else
          await resume(request).catch(async (error: unknown) => {
            log.error('An interrupted Assignment draft could not be taken up again', { threadId }, error);
            await fail(errorText(error));
          });
      }
    }
  }

  async #run(
    request: DraftRequest,
    revision: number,
    work: () => Promise<AssignmentPlan>,
    card: SubagentActivity,
    continued: GenerationSession | undefined,
  ): Promise<AssignmentPlan> {
    try {
      await this.#host.storage.write(pathOf(request), request);
      if (this.revision(request) !== revision) {
        await continued?.dispose();
        if (!this.isRunning(request)) await this.#forget(request);
        throw new Error(STOPPED);
      }
      await this.#publish(request, card);
      this.#showWorking(request);
      const assignment = await work();
      await this.#settle(request, revision, async (start) => {
        await this.setStatus(request, 'spec');
        await this.showCompleted(request, `Assignment draft v${assignment.version} is ready for review.`, start);
        this.announceReady(assignment, request.sessionId);
      });
      return assignment;
    } catch (error) {
      // The next start goes on with it.
      if (error instanceof AppClosingError) throw error;
      const message = errorText(error) || 'Assignment generation failed.';
      await this.#settle(request, revision, async (start) => {
        const { projectId, threadId, sessionId } = request;
        this.#host.log.error('Assignment generation failed', { projectId, threadId, error: message });
        await this.setStatus(request, 'failed', message);
        await this.#publish(request, { status: 'error', ...CARD, error: message, time: { start, end: Date.now() } });
        this.#host.broadcast({ type: 'assignment.failed', sessionId, projectId, threadId, error: message });
      });
      throw error;
    }
  }

  /** Silent for a run that was cancelled. */
  async #settle(thread: DraftThread, revision: number, tell: (startedAt: number) => Promise<void>): Promise<void> {
    const run = this.#of(thread);
    if (run.revision !== revision) return;
    const start = run.startedAt ?? Date.now();
    delete run.result;
    this.#rest(thread);
    await this.#forget(thread);
    await tell(start);
  }

  /** The coordinator's own harness rests meanwhile, which must not look like a turn that ended unnoticed. */
  #showWorking({ threadId }: DraftThread): void {
    const { threadManager, sessionRegistry, state } = this.#host;
    const sessionId = threadManager.findThread(threadId)?.sessionId;
    if (!sessionId || sessionRegistry.get(sessionId)?.activeTurnId) return;
    state.planningSessions.add(sessionId);
    setSessionStatus(this.#host, sessionId, { state: 'working', startedAt: Date.now() });
  }

  #rest({ threadId }: DraftThread): void {
    const { threadManager, sessionRegistry, state } = this.#host;
    const sessionId = threadManager.findThread(threadId)?.sessionId;
    if (!sessionId || !state.planningSessions.delete(sessionId)) return;
    if (!sessionRegistry.get(sessionId)?.activeTurnId) setSessionStatus(this.#host, sessionId, { state: 'idle' });
  }

  #forget(thread: DraftThread): Promise<void> {
    return this.#host.storage.remove(pathOf(thread));
  }

  #of({ projectId, threadId }: DraftThread): DraftRun {
    const key = `${projectId}:${threadId}`;
    const run = this.#runs.get(key) ?? { revision: 0, parentSessionId: '' };
    this.#runs.set(key, run);
    return run;
  }
}

const CARD = {
  agent: 'Sr. Engineer',
  description: 'Assignment draft',
  assignmentDraft: true,
  background: true,
} as const;

const pathOf = ({ projectId, threadId }: DraftThread): string => `${DRAFTS_FOLDER}/${projectId}/${threadId}.json`;

function isRequest(value: unknown): value is DraftRequest {
  return (
    isRecord(value) &&
    typeof value['projectId'] === 'string' &&
    typeof value['threadId'] === 'string' &&
    isRecord(value['settings'])
  );
}
