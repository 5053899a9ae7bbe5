/*
 * Turns Pi's records into transcript changes and decides when a turn is over. A record goes
 * through the turn's fold, and #apply merges the messages and publishes the events that come out.
 * #advance is asked whenever a run settles or a hold is released, and either goes on silently or
 * ends the turn; stop and failTurn end it directly. An ended turn leaves #turns at once, while its
 * saving goes on and is kept in #finishing for those who must wait for it.
 */
import { errorText } from '../../../lib/error-text.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import type { CliParseResult } from '../../../lib/types/driver.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { recordOf, textOf } from '../../../lib/wire-readers.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import { canContinueSilently, compactPageCheckpoint, continueSilently } from './pi-continuations.ts';
import {
  COMPACTION_PROGRESS,
  PI_COMPACTION_KEY,
  PI_STATUS_COMPACTING,
  PI_STATUS_EXTENSION_KEY,
  PI_STATUS_WORKING,
  PI_SUBAGENT_STREAM_KEY,
  PI_USAGE_EXTENSION_KEY,
  type StopReason,
} from './pi-markers.ts';
import { promptTextOf } from './pi-messages.ts';
import { PiTurn } from './pi-turn.ts';
import type { PiUnitHost } from './pi-units.ts';

/** Follows each turn through Pi's runs, and ends it once. Records are applied as they come, without a wait between. */
export class PiTurnLifecycle {
  readonly #host: PiUnitHost;
  /**
   * By session id, so a session has at most one turn here.
   */
  readonly #turns = new Map<string, PiTurn>();
  /** Turns that are over and have not said so yet. */
  readonly #finishing = new Map<string, Promise<void>>();
  /** Sessions whose last turn the user stopped. */
  readonly #stopped = new Set<string>();

  constructor(host: PiUnitHost) {
    this.#host = host;
  }

  activeTurn(sessionId: string): PiTurn | undefined {
    return this.#turns.get(sessionId);
  }

  hasActiveTurn(sessionId: string): boolean {
    return this.#turns.has(sessionId);
  }

  /** Settles once the session's last turn, if it is over, has said so. */
  async finished(sessionId: string): Promise<void> {
    // With no entry there is nothing to wait for, and this returns almost at once.
    await this.#finishing.get(sessionId);
  }

  /** Begins a turn with its first step. When that fails there was no turn, and the caller alone hears why. */
  async begin(session: CliSessionRecord, projectPath: string, step: (turn: PiTurn) => Promise<void>): Promise<void> {
    // Registered before the step runs, so that records which arrive during it find their turn.
    const turn = this.#register(session, projectPath);
    const opening = this.hold(turn, () =>
      step(turn).catch((error: unknown) => {
        // Its end has been told already.
        if (!turn.isWanted) return;
        // Removal marks the turn as over, so the #advance at the end of the hold does nothing and
        // no idle event is sent. If a run has begun in spite of the error, the turn stays and ends
        // when that run settles.
        if (!turn.isRunning) this.#remove(turn);
        throw error;
      }),
    );
    // Those who wait on the opening only learn that it is over; the error goes to the caller
    // through the await below.
    turn.opening = opening.catch(() => undefined);
    await opening;
  }

  /** The turn does not end before the step has. */
  async hold(turn: PiTurn, step: () => Promise<void>): Promise<void> {
    // A count and not a flag, because holds may overlap: with two under way, the first release
    // leaves 1 and #advance returns, and the second leaves 0 and may end the turn.
    turn.holds += 1;
    try {
      await step();
    } finally {
      // Released even when the step throws, or the turn could never end by itself.
      turn.holds -= 1;
      this.#advance(turn);
    }
  }

  /** Nothing takes the turn up again; it ends when the step that stops Pi has. */
  async stop(sessionId: string, reason: StopReason, step: (turn: PiTurn | undefined) => Promise<void>): Promise<void> {
    const turn = this.#turns.get(sessionId);
    // Marked before the step, so that an agent_start that comes after the turn has ended does not
    // register a new one.
    this.#stopped.add(sessionId);
    // From here on the turn is not wanted, so a run that settles during the step cannot make
    // #advance finish or continue it.
    if (turn) turn.stopReason = reason;
    await step(turn);
    if (turn) this.#finishTurn(turn);
    await this.finished(sessionId);
  }

  async failTurn(sessionId: string, error: string): Promise<void> {
    const turn = this.#turns.get(sessionId);
    // A turn that is being stopped is left to its stop, and this call then only waits for a saving
    // already under way.
    if (turn?.isWanted) this.#finishTurn(turn, error);
    await this.finished(sessionId);
  }

  /** The run has gone with its process. */
  forgetProcess(sessionId: string): void {
    const turn = this.#turns.get(sessionId);
    // No agent_settled can come from a process that is gone, so the flag is cleared by hand. This
    // alone does not end the turn.
    if (turn) turn.isRunning = false;
    this.#stopped.delete(sessionId);
  }

  handleRpcEvent(record: UnknownRecord, session: CliSessionRecord, projectPath: string): void {
    // One record that cannot be handled is logged and dropped, and the next is still taken.
    try {
      this.#take(record, session, projectPath);
    } catch (error) {
      this.#host.log.dev('Pi event handler dropped', error);
    }
  }

  handleExtensionStatus(record: UnknownRecord, sessionId: string): void {
    const { units, log } = this.#host;
    const text = textOf(record, 'statusText') ?? '';
    const parsed = parseJson(text);
    // Text that holds no object gives an empty payload, so the cases below can read fields without
    // a check. The compaction and status cases also compare the raw text.
    const payload = isRecord(parsed) ? parsed : {};
    const turn = this.#turns.get(sessionId);
    switch (record['statusKey']) {
      case PI_USAGE_EXTENSION_KEY:
        return units.usage.handleUsageStatus(payload, sessionId);
      case PI_SUBAGENT_STREAM_KEY:
        return units.subagentStreams.handleSubagentStreamStatus(payload, sessionId);
      case PI_COMPACTION_KEY:
        if (text === COMPACTION_PROGRESS) log.dev('Pi checkpoint is summarizing transcript pages', { sessionId });
        // Only one compaction at a time: a threshold notice is passed over while the turn already
        // has one, or once it is stopped.
        if (payload['type'] === 'threshold' && turn?.isWanted && !turn.compaction)
          this.#goOn(turn, () => compactPageCheckpoint(this.#host, turn, payload['resume'] === true));
        return;
      case PI_STATUS_EXTENSION_KEY:
        // That a run is idle does not mean that its turn is: only the turn's end says so.
        if (turn?.isWanted && (text === PI_STATUS_WORKING || text === PI_STATUS_COMPACTING))
          this.#host.emitEvent({ type: 'session.status', sessionId, status: { state: 'working' } });
        return;
      default:
    }
  }

  #take(record: UnknownRecord, session: CliSessionRecord, projectPath: string): void {
    const { type } = record;
    if (type === 'extension_error') {
      const { extensionPath = '', event = '', error = '' } = record;
      return this.#host.log.error('Pi extension error', { sessionId: session.id, extensionPath, event, error });
    }
    // One of the user's extensions may start a run by itself.
    const isOwnRun = type === 'agent_start' && !this.#stopped.has(session.id);
    // A record without a turn is dropped, unless it starts a run in a session that was not just
    // stopped; that run gets a turn of its own.
    const turn = this.#turns.get(session.id) ?? (isOwnRun ? this.#register(session, projectPath) : undefined);
    if (!turn) return;
    // The count goes up when a run begins, and PiTurn.prompt compares it with the one it noted, so
    // that a run already seen does not set isRunning again.
    if (type === 'agent_start') Object.assign(turn, { isRunning: true, wasAborted: false, runs: turn.runs + 1 });
    const message = recordOf(record, 'message');
    if (type === 'message_start' && message?.['role'] === 'user') turn.noteRead(promptTextOf(message['content']));
    // To Pi every compaction that it is asked for is a manual one.
    const isAsked = type === 'compaction_end' && turn.compaction;
    // The turn's own reason replaces Pi's in a copy: a record that says 'manual' reaches the fold
    // as 'threshold' if that is why the driver asked.
    const result = turn.fold.mapPiRecord(isAsked ? { ...record, reason: turn.compaction } : record);
    this.#apply(turn, result);
    const isAnswered = type === 'message_end' && result?.events?.at(-1)?.type === 'message.completed';
    if (isAnswered) this.#noteAnswer(turn);
    if (type !== 'agent_settled') return;
    Object.assign(turn, { isRunning: false, wasAborted: record['aborted'] === true });
    // Comes after the fold has taken the record and isRunning is cleared, since #advance reads the
    // fold's failure and returns while a run is on.
    this.#advance(turn);
  }

  #noteAnswer(turn: PiTurn): void {
    const { tdlFiles, usage } = this.#host.units;
    if (turn.isRecovering) void tdlFiles.publishOversizedRecovery(turn.session.id, false);
    Object.assign(turn, { silentContinues: 0, checkpoints: 0, isRecovering: false });
    usage.scheduleLiveUsageRefresh(turn.session);
  }

  #advance(turn: PiTurn): void {
    // Whichever condition clears last brings the turn back here: a run that settles under a hold
    // is passed over now and looked at again when the hold is released.
    if (!turn.isWanted || turn.isRunning || turn.holds > 0) return;
    const { failure } = turn.fold;
    // A run without a failure, one that was aborted and a failure that cannot be continued all end
    // the turn.
    if (failure === undefined || turn.wasAborted || !canContinueSilently(turn, failure)) return this.#finishTurn(turn);
    this.#apply(turn, turn.fold.dismissFailure());
    this.#goOn(turn, () => continueSilently(this.#host, turn, failure));
  }

  #goOn(turn: PiTurn, step: () => Promise<void>): void {
    // Nobody awaits this, so the step's rejection is dealt with inside. The hold keeps the turn
    // open between two runs.
    void this.hold(turn, () =>
      step().catch((failure: unknown) => {
        if (!turn.isWanted) return;
        const error = errorText(failure) || 'Pi turn failed';
        this.#host.log.error('Pi silent continue failed; finalizing the turn', { sessionId: turn.session.id, error });
        // Ends the turn before the hold is released, so the #advance that follows finds it over.
        this.#finishTurn(turn, error);
      }),
    );
  }

  #finishTurn(turn: PiTurn, error?: string): void {
    // Several paths can lead here for the same turn; the first one does the work.
    if (turn.isOver) return;
    const sessionId = turn.session.id;
    // The fold's failure is shown only when the turn ended by itself. An error handed in is told
    // by the session.error event below instead, and a stopped or aborted turn reports none.
    const isFailure = error === undefined && turn.stopReason === undefined && !turn.wasAborted;
    // Taken out before the saving starts, so a new turn may begin in the session meanwhile.
    this.#remove(turn);
    this.#dropQueue(turn);
    this.#host.units.uiRequests.cancelPendingDialogs(sessionId);
    this.#apply(turn, isFailure ? turn.fold.reportFailure() : turn.fold.dismissFailure());
    this.#apply(
      turn,
      turn.fold.closeOpenWork({ keepsWorkers: turn.stopReason === 'transfer', goesOnThere: turn.goesOnThere }),
    );
    if (error !== undefined) this.#host.emitEvent({ type: 'session.error', sessionId, error });
    // The callback runs later than the set below, even if the saving is quick, so it finds the
    // entry in place.
    const finishing = this.#save(turn).then(() => {
      // A later turn may have put its own promise here, which must stay.
      if (this.#finishing.get(sessionId) === finishing) this.#finishing.delete(sessionId);
      // A run that has begun since has an end of its own.
      if (!this.#turns.has(sessionId)) this.#host.emitEvent({ type: 'session.idle', sessionId });
    });
    this.#finishing.set(sessionId, finishing);
  }

  /** A run that failed leaves them in Pi, which would put them behind the next prompt. */
  #dropQueue(turn: PiTurn): void {
    if (turn.queue.length === 0) return;
    // The words are settled as unread at once, without waiting for Pi to clear its queue.
    turn.settleQueued(turn.queue, false);
    const client = this.#host.units.rpcSessions.client(turn.session.id);
    client?.clearQueue().catch((error: unknown) => this.#host.log.dev('Pi queue removal failed:', error));
  }

  async #save({ session, projectPath, isRecovering }: PiTurn): Promise<void> {
    const { units, log } = this.#host;
    if (isRecovering) await units.tdlFiles.publishOversizedRecovery(session.id, false);
    // A failure here is only logged, so that the session is still persisted.
    await units.nativeSessions
      .reconcileCompactions(projectPath, session)
      .catch((error: unknown) => log.dev('Pi compaction reconciliation failed:', error));
    await units.usage.refreshSessionUsage(session);
    units.usage.endTurn(session.id);
    // Removed before persisting, so the stored record does not show the session as at work.
    delete session.isAtWork;
    await this.#host
      .persistSession(session)
      .catch((error: unknown) => log.error('Pi session persistence failed:', error));
  }

  #apply({ session }: PiTurn, result: CliParseResult | undefined): void {
    // Without a result the session's time of change stays as it was.
    if (!result) return;
    // Messages are merged first, so the events are published against a list that already has them.
    this.#host.mergeMessages(session, result.messages ?? []);
    for (const event of result.events ?? []) this.#host.publish(session.messages, event);
    session.updatedAt = Date.now();
  }

  #register(session: CliSessionRecord, projectPath: string): PiTurn {
    const turn = new PiTurn(session, projectPath);
    this.#turns.set(session.id, turn);
    // A new turn lifts the mark that an earlier stop left.
    this.#stopped.delete(session.id);
    this.#host.units.rpcSessions.client(session.id)?.setBusy(true);
    return turn;
  }

  #remove(turn: PiTurn): void {
    turn.isOver = true;
    this.#turns.delete(turn.session.id);
    this.#host.units.rpcSessions.client(turn.session.id)?.setBusy(false);
  }
}
