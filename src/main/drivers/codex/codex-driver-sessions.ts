/*
 * Ends Codex sessions, hands them over to another instance of the app and compacts their history.
 * All three paths work on maps that the driver holds: turns by session id, compactions and context
 * readings by native thread id. A hand-over is probed first, then carried out either by stopping
 * the server process or, while that server has other work, by writing a transfer record. A
 * compaction parks a waiter in the driver's map, and whoever settles that waiter lets the waiting
 * run go on to store the result and report the session idle.
 */
import { rm } from 'node:fs/promises';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import type { AgentMessage, CompactionPart } from '../../../lib/types/agent-message.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { textOf } from '../../../lib/wire-readers.ts';
import { AwakeTimer } from '../../base/awake-timer.ts';
import { type CliSessionRecord, subagentSessions } from '../cli-session.ts';
import { namespacedMessage } from './codex-stream-fold.ts';
import type { AppServerHost, CompactionWaiter } from './codex-app-server.ts';
import type { CodexBaseHost } from './codex-base-host.ts';
import { projectTrust } from './codex-project-trust.ts';
import type { CodexDriver } from './codex-driver.ts';
import { inputsFolder } from './codex-driver-driver.ts';
import { messageOf } from './codex-driver-runtime.ts';

/** The model reads the whole conversation first. */
const CODEX_COMPACTION_TIMEOUT_MS = 5 * 60_000;
/** How long a server waits for further conversations to delete. */
const DELETION_REST_MS = 5_000;

/**
 * Relative to the app's storage. Session "abc" gives "drivers/codex/transfers/abc.json". The
 * record is written when a thread is given up while its server runs on, and removed with the
 * session.
 */
export function transferPath(sessionId: string): string {
  return `drivers/codex/transfers/${sessionId}.json`;
}

/** A session as a whole: its end, its way to another instance of the app, its compaction. */
export class CodexDriverSessions {
  readonly #driver: CodexDriver;
  readonly #base: CodexBaseHost;
  /**
   * Keyed by session id. stopCompaction uses the same key to wait for a run in progress, so the
   * two must not drift apart.
   */
  readonly #compactions = new SingleFlight<void>();

  constructor(driver: CodexDriver, base: CodexBaseHost) {
    this.#driver = driver;
    this.#base = base;
  }

  /** The server lives for every session of the project and tells nothing about one. */
  async isSessionBusy(_projectPath: string, sessionId: string): Promise<boolean> {
    return this.#driver.hasActiveTurn(sessionId);
  }

  /**
   * The running turn is ended first, then the base deletes the session, then its input files and
   * transfer record go, and the server is released last.
   */
  async deleteSession(projectPath: string, sessionId: string): Promise<void> {
    const { activeTurns, units } = this.#driver;
    const active = activeTurns.get(sessionId);
    if (active) {
      // Codex would go on changing files for nobody, and stops no turn that has not begun.
      await active.begun.promise;
      // A failed abort is only logged, so the turn is still finished on the app's side and the
      // deletion goes on.
      await units.turns
        .abort(projectPath, sessionId)
        .catch((error: unknown) => this.#base.log.dev('Codex turn of a deleted session could not be stopped:', error));
      await units.runtime.finishAppServerTurn(active);
    }
    // The session of a small job was never there, and the next turn wants the server.
    const native = this.#base.sessionCache.get(sessionId)?.nativeSessionId;
    // Looked up before the base deletes the session, so the answer does not depend on what that
    // deletion leaves behind.
    const host = units.runtime.writerHostFor(projectPath, sessionId, native);
    await this.#base.superDeleteSession(projectPath, sessionId);
    // With force, a session that never had an inputs folder passes without an error.
    await rm(this.#base.storage.resolve(inputsFolder(sessionId)), { recursive: true, force: true });
    await this.#base.storage.remove(transferPath(sessionId));
    // Without a writer for this session there is nothing to give back, and the project's server is
    // left alone.
    if (host) await units.runtime.releaseResidentHost(projectPath);
  }

  /** Copies go first, for Codex keeps what one goes back to. Older versions of it delete none. */
  async deleteNativeTranscript(
    projectPath: string,
    session: CliSessionRecord,
    staying: ReadonlySet<string>,
  ): Promise<void> {
    const { id, nativeSessionId, copiedFrom = [] } = session;
    // Codex never had a conversation for such a session, so no server is started just to delete
    // nothing.
    if (nativeSessionId === undefined) return;
    const { runtime } = this.#driver.units;
    // The project's folder may be gone, and many conversations may go at once.
    const { root } = this.#base.storage;
    // No failure in here reaches the caller: each one is logged, and the release below is
    // scheduled all the same.
    try {
      const writer = runtime.writerHostFor(projectPath, id, nativeSessionId);
      // Only its own programs end with a conversation.
      if (writer)
        await runtime
          .stopCommands(writer, nativeSessionId)
          .catch((error: unknown) => this.#base.log.dev('A program of a deleted session could not be ended:', error));
      const host = writer ?? (await runtime.ensureAppServerHost(root));
      // Subagents go first, then the conversation itself, then its origins from the last to the
      // first. With subagent s, conversation c and copiedFrom [a, b] the order is s, c, b, a.
      for (const threadId of [...subagentSessions(session), nativeSessionId, ...copiedFrom.toReversed()]) {
        // Codex also lets go of the agents that stay, as their conversation has started them.
        host.threads.delete(threadId);
        if (staying.has(threadId)) continue;
        // Awaited one at a time to keep that order. Each refusal is caught by itself, so one kept
        // conversation does not stop the rest.
        await runtime
          .appServerRequest(host, 'thread/delete', { threadId })
          .catch((error: unknown) => this.#base.log.dev('Codex keeps a deleted conversation:', { threadId }, error));
      }
    } catch (error) {
      this.#base.log.dev('Codex could not be told of a deleted conversation:', error);
    }
    // Runs after success and failure alike, and concerns the server of the storage root, not that
    // of the project. The unref keeps this timer from holding the process open.
    setTimeout(() => void runtime.releaseResidentHost(root), DELETION_REST_MS).unref();
  }

  /** Asked before the thread's own turn is stopped, so that turn is no obstacle. */
  async canHandOffIdleSession(projectPath: string, sessionId: string): Promise<{ blocked: boolean; reason?: string }> {
    let nativeThreadId: string | undefined;
    try {
      ({ nativeSessionId: nativeThreadId } = await this.#base.requireSession(projectPath, sessionId));
    } catch (error) {
      this.#base.log.dev('Codex hand-off probe could not read the session:', error);
      return { blocked: true, reason: 'This Codex session is no longer available to hand over.' };
    }
    // Nothing is held here when there is no thread or no server writes to it, so nothing can stand
    // in the way.
    if (!nativeThreadId || !this.#driver.units.runtime.writerHostFor(projectPath, sessionId, nativeThreadId))
      return { blocked: false };
    // Only the session's own turn is overlooked. A running compaction or context reading still
    // blocks.
    const reason = this.#sessionTransferBlocker(sessionId, nativeThreadId, true);
    return reason === null ? { blocked: false } : { blocked: true, reason };
  }

  /**
   * The result has three shapes: no owner when this instance holds no writer, an owner with a
   * reason when the thread must stay, and an owner that released. Unlike the probe, it counts the
   * session's own turn as an obstacle.
   */
  async releaseIdleSessionForTransfer(
    projectPath: string,
    sessionId: string,
  ): Promise<{ owner: boolean; released: boolean; reason?: string }> {
    const {
      units: { runtime },
      threadSessionsByNativeId,
      hostsByProjectPath,
    } = this.#driver;
    let nativeThreadId: string | undefined;
    try {
      ({ nativeSessionId: nativeThreadId } = await this.#base.requireSession(projectPath, sessionId));
    } catch (error) {
      this.#base.log.dev('Codex idle writer release could not read the session:', error);
      return { owner: false, released: false };
    }
    const host = runtime.writerHostFor(projectPath, sessionId, nativeThreadId);
    if (!nativeThreadId || !host) return { owner: false, released: false };
    const reason = this.#sessionTransferBlocker(sessionId, nativeThreadId);
    if (reason !== null) return { owner: true, released: false, reason };
    // Any further need of the server, or commands still running in the thread, rules out stopping
    // the process. Which need it was does not matter here, only that there is one. The commands
    // are asked about only when nothing else has decided it.
    if (this.#handOffBlockerFor(host, sessionId) !== null || (await runtime.hasCommands(host, nativeThreadId))) {
      await this.#releaseByRecord(host, projectPath, sessionId, nativeThreadId);
      return { owner: true, released: true };
    }
    // Compared by identity, for the project may already have a different server. The entry goes
    // before the wait below, so nobody picks the stopping server from this map meanwhile.
    if (hostsByProjectPath.get(projectPath) === host) hostsByProjectPath.delete(projectPath);
    if (!(await runtime.stopAppServerHostAndWait(host, 'Codex app-server handed an idle thread to another instance'))) {
      return {
        owner: true,
        released: false,
        reason: 'The Codex app-server did not exit, so its thread writer is still held.',
      };
    }
    // The process served the whole project, so the bindings of all its threads go, not just this
    // one. Deleting from a Map while iterating over it is allowed.
    for (const [threadId, binding] of threadSessionsByNativeId)
      if (binding.projectPath === projectPath) threadSessionsByNativeId.delete(threadId);
    return { owner: true, released: true };
  }

  /** Why the thread cannot leave now; null when it can. */
  #sessionTransferBlocker(sessionId: string, nativeThreadId: string, ignoreOwnTurn = false): string | null {
    // Both ids are needed: turns are found by session id, the other two maps by native thread id.
    const { activeTurns, compactionsByThreadId, contextUsageByThreadId } = this.#driver;
    if (!ignoreOwnTurn && activeTurns.has(sessionId)) return `Codex session ${sessionId} still has an active turn.`;
    if (compactionsByThreadId.has(nativeThreadId)) return `Codex session ${sessionId} is still compacting its history.`;
    if (contextUsageByThreadId.has(nativeThreadId))
      return `Codex session ${sessionId} is still refreshing context usage.`;
    return null;
  }

  /** What else the server is needed for; null when nothing. */
  #handOffBlockerFor(host: AppServerHost, sessionId: string): string | null {
    // Turns and requests of the session itself are left out, while compactions and context
    // readings count whichever thread they belong to.
    const { activeTurns, compactionsByThreadId, contextUsageByThreadId, serverRequests } = this.#driver;
    const isOn = (each: { host: AppServerHost }) => each.host === host;
    if ([...activeTurns.values()].some((turn) => isOn(turn) && turn.session.id !== sessionId))
      return "another session's turn";
    if ([...compactionsByThreadId.values()].some(isOn)) return 'a compaction';
    if ([...contextUsageByThreadId.values()].some(isOn)) return 'a context reading';
    if ([...serverRequests.values()].some((request) => isOn(request) && request.sessionId !== sessionId))
      return 'an open request of another session';
    // Requests without an answer and turns about to start appear in none of the maps above, so
    // they are counted on the host.
    return host.peer.pendingCount > 0 || host.startingTurns > 0 ? 'an unanswered request' : null;
  }

  /**
   * Runs are keyed by session, so different sessions can compact side by side. The settings have
   * no influence.
   */
  compactSession(projectPath: string, sessionId: string, _settings: ThreadSettings): Promise<void> {
    return this.#compactions.run(sessionId, () => this.#compact(projectPath, sessionId));
  }

  /**
   * The checks come before the first event, so a refused compaction leaves neither a message nor a
   * working status behind.
   */
  async #compact(projectPath: string, sessionId: string): Promise<void> {
    const session = await this.#base.requireSession(projectPath, sessionId);
    const threadId = session.nativeSessionId;
    if (!threadId) throw new Error('No Codex session is available to compact yet');
    // Codex would break the turn off.
    if (this.#driver.activeTurns.has(sessionId))
      throw new Error('Codex is still at work in this conversation. Compact it when the turn has ended.');
    // The time makes the ids distinct: session "s1" at 1700 gives message "s1:compaction:1700" and
    // part "s1:compaction:1700:compaction".
    const createdAt = Date.now();
    const messageId = `${sessionId}:compaction:${createdAt}`;
    const basePart: CompactionPart = {
      type: 'compaction',
      id: `${messageId}:compaction`,
      messageID: messageId,
      auto: false,
    };
    this.#base.emit({ type: 'session.status', sessionId, status: { state: 'working' } });
    this.#driver.units.driver.applyToSession(session, {
      messages: [{ id: messageId, role: 'assistant', parts: [basePart], createdAt, harnessId: this.#base.id }],
      events: [{ type: 'message.part.updated', sessionId, part: basePart }],
    });
    // The failure is kept as a value, so the message is completed, stored and the session reported
    // idle in either case. It is thrown again at the very end.
    const failure = await this.#runCompaction(projectPath, threadId, { session, basePart }).then(
      () => undefined,
      (error: unknown) => (error instanceof Error ? error : new Error(String(error))),
    );
    const event = {
      type: 'message.completed',
      sessionId,
      messageId,
      compaction: true,
      ...(failure && { error: failure.message || 'Codex compaction failed' }),
    } as const;
    this.#driver.units.driver.applyToSession(session, { events: [event] });
    // A storage failure is logged and goes no further, otherwise the session would stay marked as
    // working.
    await this.#base
      .persistSession(session)
      .catch((error: unknown) => this.#base.log.error('Codex compaction could not be stored:', error));
    this.#base.emit({ type: 'session.idle', sessionId });
    if (failure) throw failure;
  }

  /** Codex may say what is left of the conversation. */
  takeCompactionSummary({ session, basePart }: CompactionWaiter, item: UnknownRecord): void {
    // The part keeps its id, so the summary updates the part already shown. An item without a
    // summary changes nothing.
    const summary = textOf(item, 'summary', 'text');
    if (summary)
      this.#driver.units.driver.applyToSession(session, {
        events: [{ type: 'message.part.updated', sessionId: session.id, part: { ...basePart, summary } }],
      });
  }

  /** Settles when it has ended, for Codex takes no message before. */
  async stopCompaction(sessionId: string, threadId = ''): Promise<void> {
    const waiter = this.#driver.compactionsByThreadId.get(threadId);
    if (!waiter) return;
    // Interrupting needs the turn id, which may not be known yet. The wait cannot hang, as
    // #runCompaction also resolves this promise when the compaction ends early.
    const turnId = await waiter.begun.promise;
    if (turnId) await this.#driver.units.runtime.appServerRequest(waiter.host, 'turn/interrupt', { threadId, turnId });
    // Joins the run in progress and waits for its end, including storing. Its failure belongs to
    // whoever asked for the compaction and is dropped here.
    await this.#compactions.run(sessionId, async () => undefined).catch(() => undefined);
  }

  /** Whoever comes first settles it. */
  settleCompaction(threadId: string, waiter: CompactionWaiter, error?: string): void {
    const { compactionsByThreadId } = this.#driver;
    // The timeout, a failed request and an outside caller may all get here. The identity check
    // lets the first one through, and keeps a late call for an old waiter from ending a newer
    // compaction of the same thread.
    if (compactionsByThreadId.get(threadId) !== waiter) return;
    waiter.timer.stop();
    compactionsByThreadId.delete(threadId);
    // Only a missing error means success. An empty error text still rejects, and #compact then
    // puts its own wording in place.
    if (error === undefined) waiter.resolve();
    else waiter.reject(new Error(error));
  }

  /** Ids name their session, the last message of an id wins, and time orders them. */
  normalizeSessionMessages(messages: readonly AgentMessage[], sessionId: string): AgentMessage[] {
    // Ids are namespaced before they become keys, so duplicates are compared in their final form.
    // Given a at time 5, b at 3 and a again at 1, the result is a at 1, then b at 3.
    const byId = new Map(
      messages.map((message) => namespacedMessage(message, sessionId)).map((message) => [message.id, message]),
    );
    return [...byId.values()].toSorted((left, right) => left.createdAt - right.createdAt);
  }

  /** Others need the server, so the thread is given up in writing: whoever takes it goes on with a copy of its history. */
  async #releaseByRecord(
    host: AppServerHost,
    projectPath: string,
    sessionId: string,
    nativeThreadId: string,
  ): Promise<void> {
    // Written before anything is let go: if writing fails, the error leaves the thread and its
    // bindings as they were.
    await this.#base.storage.write(transferPath(sessionId), { nativeThreadId, projectPath });
    this.#driver.threadSessionsByNativeId.delete(nativeThreadId);
    host.threads.delete(nativeThreadId);
    this.#base.sessionCache.delete(sessionId);
    // Not awaited, as the record already settles the hand-over. A refusal is only logged.
    this.#driver.units.runtime
      .appServerRequest(host, 'thread/unsubscribe', { threadId: nativeThreadId })
      .catch((error: unknown) => this.#base.log.dev('Codex transferred thread unsubscribe unavailable:', error));
  }

  /**
   * Ends when settleCompaction is called for its waiter, not when the start request is answered.
   */
  async #runCompaction(
    projectPath: string,
    threadId: string,
    shown: Pick<CompactionWaiter, 'session' | 'basePart'>,
  ): Promise<void> {
    const {
      units: { runtime },
      compactionsByThreadId,
    } = this.#driver;
    const host = await runtime.ensureAppServerHost(projectPath);
    const config = await projectTrust(projectPath, await this.#driver.mayLoadProject(projectPath));
    await runtime.loadThread(host, threadId, { developerInstructions: null, config });
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const begun = Promise.withResolvers<string>();
    const waiter: CompactionWaiter = {
      ...shown,
      host,
      begun,
      resolve,
      reject,
      timer: new AwakeTimer(
        () => this.settleCompaction(threadId, waiter, 'Codex compaction timed out'),
        CODEX_COMPACTION_TIMEOUT_MS,
      ),
    };
    // Registered before the request goes out, because settleCompaction ignores a waiter that is
    // not in the map. An early failure would otherwise be lost and this promise would stay
    // pending.
    compactionsByThreadId.set(threadId, waiter);
    // Only a failure of the request matters here. Its success just means that the compaction may
    // begin.
    runtime
      .appServerRequest(host, 'thread/compact/start', { threadId })
      .catch((error: unknown) => this.settleCompaction(threadId, waiter, messageOf(error, 'Codex compaction failed')));
    // Frees a stopCompaction that still waits for a turn id. If the turn had begun, the promise is
    // already resolved and this does nothing.
    await promise.finally(() => begun.resolve(''));
  }
}
