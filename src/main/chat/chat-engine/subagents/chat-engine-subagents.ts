/*
 * Tracks the child sessions that a thread's agent starts, in the shared map
 * `host.state.childSessions`, and answers requests to read, retry or stop them. Driver events feed
 * the map: a sub-agent card registers or refreshes a child, and an end event captures its
 * transcript through a queue keyed by session. Requests rule out a pawn first, then resolve the
 * child from the map or, failing that, from the thread's stored cards. A retry puts `retriedAt` on
 * the card, and that mark decides whose word ends the child, how it is stopped and whether its
 * parent's card updates still count.
 */
import { DEFAULT_AGENT_ID } from '../../../../lib/agents.ts';
import { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import { SingleFlight } from '../../../../lib/async/single-flight.ts';
import { withTimeout } from '../../../../lib/async/timing.ts';
import { errorText } from '../../../../lib/error-text.ts';
import { messageId } from '../../../../lib/ids.ts';
import { preserveMirrorReasoningStamps, preserveMirrorToolStamps } from '../../../../lib/conversation/turn-usage.ts';
import type { AgentEvent } from '../../../../lib/types/agent-event.ts';
import type { ActivityStatus, AgentMessage, AgentPart, SubagentActivity } from '../../../../lib/types/agent-message.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { SessionRecord, SessionStatus } from '../../../../lib/types/session.ts';
import type { HandedOffWorker } from '../../../../lib/types/thread-transfer.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { projectRelativePath } from '../../../checkpoints/write-targets.ts';
import { stampAccount, stampHarnessId } from '../../../drivers/message-stamps.ts';
import { validateThreadSettings } from '../../../ipc/validation/thread-input.ts';
import { claimLatePaths, reopenSettledTurnForLateClaim } from '../changes/late-claims.ts';
import type { ChildSession } from '../engine-state.ts';
import { EngineUnit } from '../engine-unit.ts';
import { notAvailable } from '../not-available.ts';
import { isOver } from '../events/driver-event-parts.ts';
import { recordAssistantUsageEvent } from '../events/usage-events.ts';
import { MAX_PAGE_SIZE, loadTurnStreamParts } from '../events/working-trace.ts';
import {
  mergeAgentMessages,
  presentableMessages,
  restoreMirrorAccount,
} from '../messages/chat-engine-message-merge.ts';
import { loadSecretMasks } from '../providers/driver-providers.ts';
import { closeCards } from '../sessions/session-end.ts';
import { rootRecordOf } from '../sessions/root-record.ts';
import { registerStoredSession } from '../sessions/session-registry.ts';
import { resolveThreadPath } from '../threads/thread-paths.ts';
import { applyObservedTimes } from '../turns/turn-rereads.ts';
import { pawnThreadsOf } from './pawn-threads.ts';
import { messagesFromCard, runningWorkers } from './subagent-cards.ts';
import { maskMessages } from '../../../base/secret-masks.ts';
import { setSessionStatus } from '../sessions/shown-status.ts';
import { isStopped, stopSession } from '../turns/stops.ts';
import { turnAccess } from '../turns/turn-access.ts';
import { driverForRuntime } from '../turns/chat-engine-turns-dispatch.ts';
import { touchUserActivity } from '../cards/card-timer.ts';

/**
 * Bounds the wait for the harness's messages. When the load fails, `#capture` answers with what
 * was stored before.
 */
const LOAD_TIMEOUT_MS = 15_000;
const NOT_OF_THREAD = 'Sub-agent session does not belong to this thread';
/**
 * Goes to pawns and to sub-agents alike, and leans on the session still holding the earlier
 * conversation.
 */
const RETRY_PROMPT = 'Retry the interrupted work. Continue from the existing context and finish the delegated task.';

/**
 * The sub-agents of a thread: whose they are, what they said and spent, and how one is stopped or tried again. Most live inside the
 * harness of the thread's turn. A pawn has a thread of its own, and its card names that thread's session.
 */
export class ChatEngineSubagents extends EngineUnit {
  /** One capture of a child at a time, so that the last one always sees its end. */
  readonly #captures = new KeyedQueue();
  /**
   * Keyed by the child's session id. Pawns are continued before this is reached.
   */
  readonly #retries = new SingleFlight<void>();

  /** A child is known from the first card that names it. */
  observeChildSession(event: AgentEvent): void {
    const { childSessions } = this.host.state;
    // End events name the session that ended, which may be no child at all; `#ended` returns at
    // once for an id missing from the map.
    if (event.type === 'session.idle') return this.#ended(event.sessionId);
    if (event.type === 'session.error') return this.#ended(event.sessionId, event.error);
    if (event.type !== 'message.part.updated' || event.part.type !== 'subagent') return;
    const { childSessionId, status } = event.part.activity;
    // A child of a child belongs to the root too.
    const root = rootRecordOf(this.host, event.sessionId);
    // Skips a card that names no child yet, one whose session leads to no root, and a child that
    // is registered as a session in its own right.
    if (!childSessionId || !root || this.host.sessionRegistry.has(childSessionId)) return;
    // Comes before the check for a retried child, so files named by a parent's late card are
    // claimed even when the card itself is then dropped.
    this.#claimFiles(root, event.part.activity.files ?? []);
    const known = childSessions.get(childSessionId)?.card;
    // After a retry the parent may still send the old card under the same part id. Taking it would
    // wipe `retriedAt` and the running state that `#show` put there.
    if (known?.id === event.part.id && known.activity.retriedAt !== undefined) return;
    const { projectId, threadId, projectPath, driverId, accountId, sessionId: parentSessionId } = root;
    // The level is read from the session that sent the card, not from the root. So a child started
    // by a retried child inherits the level that `#retry` stored, and one started by the root gets
    // none here.
    const { permissionLevel } = childSessions.get(event.sessionId) ?? {};
    // `parentSessionId` is the root's session even for a child of a child, so later card updates
    // are broadcast on the session of the thread.
    const at = { sessionId: childSessionId, projectId, threadId, projectPath, driverId, parentSessionId };
    // Each update stores a new object instead of changing the old one. `#ended` compares
    // identities to notice that a child has moved on.
    childSessions.set(childSessionId, {
      ...at,
      ...(accountId && { accountId }),
      ...(permissionLevel && { permissionLevel }),
      card: event.part,
    });
    if (isOver(status)) this.#ended(childSessionId);
  }

  /** From the harness while the child works, else as it was stored; at the least what its card says. */
  async loadSessionMessages(projectId: string, threadId: string, sessionId: string): Promise<AgentMessage[]> {
    const pawn = this.#pawnOf(projectId, threadId, sessionId);
    if (pawn) return this.#pawnMessages(pawn);
    const child = await this.#resolve(projectId, threadId, sessionId);
    // A capture under way may be about to save the child's last words, so the stored read below
    // waits for it.
    await this.#captures.settled(sessionId);
    // Looked up after the waits, because the child may have ended meanwhile and `child` can be an
    // older entry.
    const isWorking = this.atWork(projectId, threadId).some((each) => each.sessionId === sessionId);
    // What is stored of a working child may be a partial capture, so it is passed over and the
    // harness is asked. For one that has ended the stored transcript wins, and the harness is
    // asked if nothing is stored.
    const stored = isWorking ? [] : await this.host.threadManager.loadSubagentMessages(projectId, threadId, sessionId);
    const messages = stored.length > 0 ? stored : await this.#capture(child, isWorking);
    return messages.length > 0 ? messages : messagesFromCard(sessionId, child.card);
  }

  async getChildSessionStatus(projectId: string, threadId: string, sessionId: string): Promise<SessionStatus | null> {
    // Called for its error alone: a session that is not of this thread is refused, instead of
    // having its status told.
    if (!this.#pawnOf(projectId, threadId, sessionId)) await this.#resolve(projectId, threadId, sessionId);
    return this.host.sessionStatuses.get(sessionId) ?? null;
  }

  /** The child goes on in its own session, whether or not its parent still works. */
  async retryChildSession(projectId: string, threadId: string, sessionId: string): Promise<void> {
    const { units } = this.host;
    touchUserActivity(this.host);
    const pawn = this.#pawnOf(projectId, threadId, sessionId);
    if (pawn) {
      const pawns = units['assignment-workers'];
      if (!pawns) throw notAvailable('Continuing a pawn');
      return pawns.continuePawn(pawn, RETRY_PROMPT);
    }
    return this.#retries.run(sessionId, async () => this.#retry(await this.#resolve(projectId, threadId, sessionId)));
  }

  /**
   * The card stays as it was until `#show` marks it running, so an error before that point needs
   * no undoing on the card. After it, a failed prompt has to be written back through `#end`.
   */
  async #retry(child: ChildSession): Promise<void> {
    const { units, threadManager, log } = this.host;
    const { projectId, threadId, sessionId } = child;
    const thread = await threadManager.getThread(projectId, threadId);
    if (!thread?.settings) throw new Error('Thread settings are unavailable');
    // Asked for in another window, too.
    if (isRetried(child) && !isOver(child.card.activity.status)) return;
    const driver = await units['providers-accounts'].driverForAccount(child.driverId, child.accountId);
    // A driver without `holdsSession` counts as holding the session, so adoption is skipped. If it
    // answers false, `adoptSubagent` must exist and succeed, or the retry is refused.
    const isSession = (await driver.holdsSession?.(child.projectPath, sessionId)) ?? true;
    if (!isSession && !(await driver.adoptSubagent?.(child.projectPath, sessionId)))
      throw new Error(`${driver.name} cannot let one sub-agent try again. Ask for its work in a message.`);
    const stored = await threadManager.loadSubagentMessages(projectId, threadId, sessionId);
    // Provider and model are taken from one and the same message, the latest that has both, so a
    // pair is not mixed from two. With nothing stored, the thread's own settings stand.
    const { providerId, modelId } = stored.findLast((message) => message.providerId && message.modelId) ?? {};
    const chosen = validateThreadSettings({ ...thread.settings, ...(modelId && { providerId, modelId }) });
    const { settings } = turnAccess(projectId, chosen);
    // The default goes to the child's entry; the `settings` sent with the prompt stay without it.
    const { permissionLevel = 'auto_review' } = settings;
    // What the child asks is shown on the thread, which nobody may have used since the start.
    if (!this.host.sessionRegistry.has(child.parentSessionId))
      registerStoredSession(this.host, thread, { ...child, sessionId: child.parentSessionId });
    // Read after the registration above, which may just have added it. An idle parent has its
    // settled turn reopened with no paths yet, and an age limit of `Date.now()` milliseconds
    // reaches back to 1970.
    const parent = this.host.sessionRegistry.get(child.parentSessionId);
    // What it changes from now on belongs to a turn that may have ended long ago.
    if (parent && !parent.activeTurnId)
      await reopenSettledTurnForLateClaim(this.host, parent, [], { maxAgeMs: Date.now() });
    units.turns.beginTurn(sessionId, driver);
    // Drops the former failure, so that the running card does not carry it. The rest of the
    // activity, such as the child's session id, is kept.
    const { error: _error, ...activity } = child.card.activity;
    const start = Date.now();
    // `time` is replaced whole, so the end of the earlier run does not linger. The new map entry
    // also makes an `#ended` still waiting on the old one give up.
    this.#show(
      { ...child, permissionLevel },
      { ...activity, status: 'running', background: true, retriedAt: start, time: { start } },
    );
    setSessionStatus(this.host, sessionId, { state: 'working' });
    try {
      const prompt = { sessionId, settings, text: RETRY_PROMPT, attachments: [], userMessageId: messageId() };
      // Some harnesses settle this call only when the turn ends, so an error may arrive long after
      // the card was shown as running.
      await driver.sendPrompt(child.projectPath, prompt);
    } catch (error) {
      // A harness that is stopped while it starts refuses the prompt.
      if (isStopped(this.host, sessionId)) return;
      const message = errorText(error) || 'The sub-agent retry failed to start.';
      const issue = {
        ...units['providers-accounts'].fallbackProviderIssue(child.driverId, message),
        message,
        rawError: message,
        retryable: true,
      };
      log.info('A sub-agent could not be tried again', { threadId, sessionId, error: message });
      // Ends the card before the session's error is announced. If the card is already over, `#end`
      // leaves it alone, while the status and the broadcast still follow.
      this.#end(sessionId, 'error', message);
      this.host.sessionStatuses.set(sessionId, { state: 'error', issue });
      this.host.broadcast({ type: 'session.error', sessionId, error: message, issue });
      throw error;
    }
  }

  /** Those that go on without their parent's turn. */
  retriedAtWork(): ChildSession[] {
    // Covers the children of every thread, not of one.
    return [...this.host.state.childSessions.values()].filter(
      (child) => isRetried(child) && !isOver(child.card.activity.status),
    );
  }

  /** Stored is only how they ended. */
  withRetriedAgents(messages: AgentMessage[]): AgentMessage[] {
    const working = this.retriedAtWork();
    if (working.length === 0) return messages;
    // Matched by part id: a live card takes the place of the stored one, and cards of other
    // threads find no part to replace.
    const cards = new Map<string, AgentPart>(working.map(({ card }) => [card.id, card]));
    return messages.map((message) => ({ ...message, parts: message.parts.map((part) => cards.get(part.id) ?? part) }));
  }

  /** The parent's run goes on. */
  async abortChildSession(projectId: string, threadId: string, sessionId: string): Promise<void> {
    touchUserActivity(this.host);
    const pawn = this.#pawnOf(projectId, threadId, sessionId);
    if (pawn) return this.host.abort(projectId, pawn.id);
    const child = await this.#resolve(projectId, threadId, sessionId);
    const driver = this.#driverOf(child);
    if (!driver) throw new Error(`Harness driver is unavailable: ${child.driverId}`);
    // A retried child runs as a session of its own, which the plain `abort` can stop, so it does
    // not need `abortSubagent`.
    if (!driver.abortSubagent && !isRetried(child))
      throw new Error(`${driver.name} cannot stop one sub-agent. Stop the turn instead.`);
    // The stop is marked before the harness is told, because `#retry` checks the mark when a
    // prompt is refused. If telling the harness fails, `goOn` takes the mark back and the card
    // stays as it is.
    const goOn = stopSession(this.host, sessionId);
    try {
      await tellToStop(child, driver);
    } catch (error) {
      goOn();
      throw error;
    }
    this.#endStopped(child);
  }

  /** A thread that is stopped must not leave its workers changing files. Never fails. */
  async stopThreadChildSessions(projectId: string, threadId: string): Promise<void> {
    await Promise.all(
      this.atWork(projectId, threadId).map(async (child) => {
        // The undo function is left unused here: unlike in `abortChildSession`, the child is shown
        // as aborted even when its harness fails to stop it.
        stopSession(this.host, child.sessionId);
        await tellToStop(child, this.#driverOf(child)).catch((error: unknown) =>
          this.host.log.dev('Sub-agent stop was incomplete:', error),
        );
        this.#endStopped(child);
      }),
    );
  }

  /** Those that work on after the turn that started them, and open the next when they report. */
  async backgroundAgents(projectId: string, threadId: string): Promise<SubagentActivity[]> {
    // Few threads ever had one, and a long conversation takes its time to read.
    const { rows } = await this.host.database.queryViaWorker(
      `SELECT id FROM agent_messages WHERE thread_id = ? AND instr(parts, '"background":true') > 0`,
      [threadId],
      1,
    );
    // The query matches raw text and merely narrows the search. The filter on the parsed cards
    // decides, and it leaves pawns out.
    if (rows.length === 0) return [];
    const messages = await this.host.threadManager.loadMessages(projectId, threadId);
    return messages
      .flatMap(({ parts }) => parts.flatMap((part) => (part.type === 'subagent' ? [part.activity] : [])))
      .filter(({ background, pawn }) => background && !pawn);
  }

  /** Those of the running turn, and those whose cards are stored. Never fails. */
  async runningWorkersOf(projectId: string, threadId: string): Promise<HandedOffWorker[]> {
    // Gathered before the read, so that they can still be answered when it fails.
    const live = this.atWork(projectId, threadId).map(({ card }) => card);
    try {
      const stored = (await this.host.threadManager.loadMessages(projectId, threadId))
        .flatMap(({ parts }) => parts.filter((part) => part.type === 'subagent'))
        .filter(({ activity }) => !this.host.state.childSessions.has(activity.childSessionId ?? ''));
      return runningWorkers([...live, ...stored]);
    } catch (error) {
      this.host.log.dev('Transferred-thread worker roster read failed:', { projectId, threadId }, error);
      return runningWorkers(live);
    }
  }

  /**
   * The child's own open cards are closed first, then its card on the parent is ended, and last
   * its session is shown as idle.
   */
  #endStopped({ sessionId }: ChildSession): void {
    closeCards(this.host, sessionId);
    this.#end(sessionId, 'aborted');
    setSessionStatus(this.host, sessionId, { state: 'idle' });
  }

  /** Changes what is known and shown of a child, until its harness says otherwise. */
  #show(child: ChildSession, activity: SubagentActivity): void {
    const { host } = this;
    const card = { ...child.card, activity };
    // The map is updated before the broadcast, so whoever reacts to the event finds the new card
    // there.
    host.state.childSessions.set(child.sessionId, { ...child, card });
    host.broadcast({ type: 'message.part.updated', sessionId: child.parentSessionId, part: card });
    // One that works is gone with the app, so only its end is stored.
    if (isOver(activity.status)) void host.units.turns.persistSettledSubagentCard(child, card);
  }

  #end(sessionId: string, status: ActivityStatus, error?: string): void {
    const child = this.host.state.childSessions.get(sessionId);
    // The first end wins: when an abort is followed by the session going idle, the card stays
    // `aborted`.
    if (!child || isOver(child.card.activity.status)) return;
    const { activity } = child.card;
    const end = Date.now();
    // A card without a start time gets the end as its start, which makes a duration of zero.
    const time = { start: activity.time?.start ?? end, end };
    this.#show(child, { ...activity, status, time, ...(error && { error }) });
  }

  /** What a sub-agent says it changed is its parent's turn's doing. */
  #claimFiles(record: SessionRecord, files: readonly string[]): void {
    // A file for which `projectRelativePath` gives no path is dropped.
    const paths = files.flatMap((file) => projectRelativePath(record.projectPath, file) ?? []);
    if (paths.length === 0) return;
    if (!record.activeTurnId) return claimLatePaths(this.host, record, paths);
    const claimedAt = Date.now();
    for (const path of paths) {
      (record.changedPaths ??= new Set()).add(path);
      (record.namedPaths ??= new Set()).add(path);
      // A path named again stays single in the two sets, while its time here moves to the latest
      // claim.
      (record.preciseChangedPaths ??= new Map()).set(path, claimedAt);
    }
  }

  #pawnOf(projectId: string, threadId: string, sessionId: string): Thread | undefined {
    return pawnThreadsOf(this.host, projectId, threadId).find((pawn) => pawn.sessionId === sessionId);
  }

  /** Its thread has them already, and while it works its stream. */
  async #pawnMessages({ projectId, id }: Thread): Promise<AgentMessage[]> {
    const { threadManager } = this.host;
    const stored = presentableMessages(await threadManager.loadMessages(projectId, id));
    const trace = await loadTurnStreamParts(this.host, projectId, id, { limit: MAX_PAGE_SIZE });
    // Without a readable window of the stream, the stored messages are the whole answer.
    if (trace.kind !== 'window' || !('cursor' in trace)) return stored;
    const known = new Set(stored.map((message) => message.id));
    const live = Map.groupBy(trace.parts, ({ messageID }) => messageID);
    // Stored messages win over the stream. With m1 stored and parts of m1, m2 and m2 in the
    // stream, the answer is the stored m1 and then one m2 built from two parts.
    return [
      ...stored,
      ...[...live]
        .filter(([messageID]) => !known.has(messageID))
        .map(([messageID, parts]): AgentMessage => ({
          id: messageID,
          role: 'assistant',
          parts,
          createdAt: trace.turnStartTs ?? Date.now(),
        })),
    ];
  }

  /** The parent tells how a child ended that works for it; of another only its own session does. */
  #ended(sessionId: string, error?: string): void {
    const child = this.host.state.childSessions.get(sessionId);
    if (!child) return;
    void this.#capture(child, false).then((messages) => {
      // The entry is compared by identity after the capture. Another object means a new retry or a
      // newer card, so this end belongs to an earlier state and must not close the present one.
      if (!isRetried(child) || this.host.state.childSessions.get(sessionId) !== child) return;
      // The event's own error comes first, then that of the last assistant message. With neither,
      // the child counts as completed.
      const failure = error ?? messages.findLast(({ role }) => role === 'assistant')?.error;
      this.#end(sessionId, failure ? 'error' : 'completed', failure);
    });
  }

  /** Stores what the harness holds of the child, and what that cost. Never fails: what is stored stays. */
  #capture(child: ChildSession, waitForFlush: boolean): Promise<AgentMessage[]> {
    const { threadManager, log } = this.host;
    const { projectId, threadId, sessionId } = child;
    // Reading, merging and saving share one queued step, so each capture merges into what the one
    // before it saved.
    return this.#captures.run(sessionId, async () => {
      let stored: AgentMessage[] = [];
      try {
        stored = await threadManager.loadSubagentMessages(projectId, threadId, sessionId);
        const loaded = await this.#load(child, waitForFlush);
        // An empty answer from the harness must not replace a transcript that was stored earlier.
        if (loaded.length === 0) return stored;
        // Both calls work on `loaded` in place, so they have to run before the merge takes it up.
        preserveMirrorReasoningStamps(stored, loaded);
        preserveMirrorToolStamps(stored, loaded);
        const merged = restoreMirrorAccount(mergeAgentMessages(stored, loaded), stored);
        await threadManager.saveSubagentMessages(projectId, threadId, sessionId, merged);
        // Comes after the save, so a transcript that could not be saved records no usage.
        this.#recordUsage(child, merged);
        return merged;
      } catch (error) {
        log.dev('Sub-agent transcript capture unavailable:', error);
        return stored;
      }
    });
  }

  async #load(child: ChildSession, waitForFlush: boolean): Promise<AgentMessage[]> {
    const { sessionId, projectPath, driverId, accountId } = child;
    const driver = await this.host.units['providers-accounts'].driverForAccount(driverId, accountId);
    // The masks must be there before `maskMessages` runs below, since its result is what gets
    // stored and shown.
    await loadSecretMasks(this.host.state, child, driverId);
    // A driver without a reader for sub-agents is asked for the child as for an ordinary session,
    // and `waitForFlush` then has no effect.
    const loading =
      driver.loadSubagentMessages?.(projectPath, sessionId, { waitForFlush }) ??
      driver.loadMessages(projectPath, sessionId);
    const slow = 'The provider took too long to load the sub-agent transcript';
    const messages = stampHarnessId(
      maskMessages(child.threadId, await withTimeout(loading, LOAD_TIMEOUT_MS, slow)),
      driverId,
    );
    const account = await this.host.state.accountRegistry.resolve(driverId, accountId);
    const stamped = stampAccount(messages, account.id, account.label);
    applyObservedTimes(this.host, sessionId, stamped);
    return stamped;
  }

  /** The ledger passes over what it knows already, so an answer is recorded only once it is whole. */
  #recordUsage({ projectId, threadId, sessionId, parentSessionId }: ChildSession, messages: AgentMessage[]): void {
    // With the parent unregistered or between turns, the spending is filed under the child's own
    // session id.
    const parentTurnId = this.host.sessionRegistry.get(parentSessionId)?.activeTurnUserMessageId ?? sessionId;
    for (const message of messages) {
      if (message.role !== 'assistant' || !message.normalizedUsage || message.completedAt === undefined) continue;
      // The message id serves as the call id, so capturing the same answer again names the same
      // call.
      const spent = { projectId, threadId, parentTurnId, featureCallId: message.id, message };
      recordAssistantUsageEvent(this.host, { ...spent, idPrefix: 'subagent', feature: 'subagent' });
    }
  }

  /** A child of an earlier launch is known by the stored card alone. */
  async #resolve(projectId: string, threadId: string, sessionId: string): Promise<ChildSession> {
    const tracked = this.host.state.childSessions.get(sessionId);
    // A tracked child of another thread or project does not count, and the search goes on in this
    // thread's stored cards, where a foreign session id ends in an error.
    if (tracked?.projectId === projectId && tracked.threadId === threadId) return tracked;
    const thread = await this.host.threadManager.getThread(projectId, threadId);
    if (!thread) throw new Error(`Thread not found: ${threadId}`);
    const card = (await this.host.threadManager.loadMessageRecords(projectId, threadId))
      .flatMap(({ parts, transportParts = [] }) => [...parts, ...transportParts])
      .filter((part) => part.type === 'subagent')
      .find(({ activity }) => activity.childSessionId === sessionId);
    if (!card) throw new Error(NOT_OF_THREAD);
    const { sessionHarnessId, settings, sessionAccountId, sessionId: parentSessionId = '' } = thread;
    const driverId = card.activity.harnessId ?? sessionHarnessId ?? settings?.harnessId ?? DEFAULT_AGENT_ID;
    // The account belongs to the harness of the thread's session. If that is harness A and the
    // card names harness B, the child gets no account instead of A's.
    const accountId = driverId === sessionHarnessId ? sessionAccountId : undefined;
    const projectPath = await resolveThreadPath(this.host, projectId, threadId);
    const at = { sessionId, projectId, threadId, projectPath, driverId, parentSessionId };
    // The child is answered without being tracked; a retry puts it into the map through `#show`.
    return { ...at, ...(accountId && { accountId }), card };
  }

  /**
   * Knows the tracked children alone, so a card that is merely stored as running does not appear.
   */
  atWork(projectId: string, threadId: string): ChildSession[] {
    return [...this.host.state.childSessions.values()].filter(
      (child) => child.projectId === projectId && child.threadId === threadId && !isOver(child.card.activity.status),
    );
  }

  #driverOf({ driverId, accountId }: ChildSession): AgentDriver | undefined {
    return driverForRuntime(this.host, driverId, accountId);
  }
}

/**
 * The mark outlives the run, because `#end` copies the activity. Whoever wants retried children
 * still at work must check the status as well.
 */
function isRetried({ card }: ChildSession): boolean {
  return card.activity.retriedAt !== undefined;
}

async function tellToStop(child: ChildSession, driver: AgentDriver | undefined): Promise<void> {
  const { sessionId, parentSessionId, projectPath } = child;
  // A retried child is aborted by its own session id, any other through its parent's session.
  // Without a driver, or without `abortSubagent` for the latter, nothing is told and no error is
  // thrown.
  if (isRetried(child)) await driver?.abort(projectPath, sessionId);
  else await driver?.abortSubagent?.(projectPath, parentSessionId, sessionId);
}
