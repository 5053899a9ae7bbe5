/*
 * Keeps a map from session id to running Pi client and decides when a client is started, reused,
 * replaced or ended. `ensureClient` works inside a queue keyed by session, plans the launch, and
 * either answers the live client or disposes it and goes through `#start`. An entry joins the map
 * only after Pi has answered its first exchanges, and leaves it at the very start of
 * `disposeClient`; the event and exit callbacks rely on that to tell a current process from a
 * replaced one. Settings go to a client that already runs, so `ensureClient` has to come before
 * `applySettings`. One shared timer runs while the map has entries and ends the idle ones.
 */
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { UNAVAILABLE_MODEL } from '../../../lib/providers/provider-issue.ts';
import type { TurnSendOptions } from '../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import { PiHostClient } from './hosts/pi-host-client.ts';
import type { PiClient } from './pi-client.ts';
import { launchClient, type LaunchPlan, planLaunch } from './pi-launch.ts';
import { piThinkingLevel } from './pi-thinking.ts';
import { PI_NAME, type PiUnitHost } from './pi-units.ts';
import { SpawnAdmission } from './spawn-admission.ts';

const IDLE_EVICTION_MS = 10 * 60_000;
const SWEEP_MS = 60_000;
/**
 * Anchored at the start, so a message that merely mentions one of these phrases further on is
 * passed on unchanged by `applySettings`.
 */
const UNKNOWN_MODEL = /^(?:Unknown model|Model not found|No API key)/;

interface LiveSession {
  client: PiClient;
  projectPath: string;
  /**
   * A plan with another signature replaces the process at the next turn even while workers run,
   * whereas a changed `hasRead` waits until no child session is live.
   */
  signature: string;
  hasRead: string;
  /**
   * Renewed by each event of the current process, by reuse for a turn and by a move to a new host;
   * the idle sweep measures from here.
   */
  activeAt: number;
  /** What the process was last told; telling it again would cost every turn two exchanges. */
  model?: string;
  thinkingLevel?: string;
}

/** The Pi behind each session: never two at once, and none for a session that has long been idle. */
export class PiRpcSessions {
  readonly #host: PiUnitHost;
  readonly #live = new Map<string, LiveSession>();
  readonly #bootstraps = new KeyedQueue();
  readonly #admission = new SpawnAdmission();
  #sweep: NodeJS.Timeout | undefined;
  #isDisposed = false;

  constructor(host: PiUnitHost) {
    this.#host = host;
  }

  client(sessionId: string): PiClient | undefined {
    return this.#live.get(sessionId)?.client;
  }

  /** The client once a start that is under way has ended. Starts nothing. */
  async settledClient(sessionId: string): Promise<PiClient | undefined> {
    await this.#bootstraps.settled(sessionId);
    return this.client(sessionId);
  }

  sessionsIn(projectPath: string): string[] {
    return [...this.#live].flatMap(([sessionId, live]) => (live.projectPath === projectPath ? [sessionId] : []));
  }

  /** A new turn replaces a process whose providers, files or leave to load those of the project have changed. */
  ensureClient(projectPath: string, session: CliSessionRecord, turn?: TurnSendOptions): Promise<PiClient> {
    return this.#bootstraps.run(session.id, async () => {
      const live = this.#live.get(session.id);
      // Without a turn the live client is answered as it is, with no comparison of signatures, so
      // such a caller can't cause a restart within the same project.
      if (live?.projectPath === projectPath && !turn) return live.client;
      const plan = await planLaunch(this.#host, projectPath, turn);
      // Looked up again because planning was awaited: the process may have exited or been evicted
      // meanwhile, and `live` would still point to it.
      const current = this.#live.get(session.id);
      // New instructions are no reason to end the workers of the turn before.
      const isWorking = this.#host.units.subagentStreams.hasLiveChildSession(session.id);
      if (
        current?.projectPath === projectPath &&
        current.signature === plan.signature &&
        (current.hasRead === plan.hasRead || isWorking)
      ) {
        current.activeAt = Date.now();
        return current.client;
      }
      await this.disposeClient(session.id);
      // The old process is gone before admission is asked for, and `finally` hands the place back
      // after a failed start too.
      const release = await this.#admission.enter(this.#host.isTitleSession(session.id) ? 'background' : 'interactive');
      return this.#start(projectPath, session, plan).finally(release);
    });
  }

  /** One after the other: Pi chooses a level of its own with every model. */
  async applySettings(sessionId: string, { providerId, modelId, thinkingLevel }: ThreadSettings): Promise<void> {
    const live = this.#live.get(sessionId);
    if (!live) throw new Error('Pi process is not running');
    const [model, level] = [`${providerId}/${modelId}`, piThinkingLevel(thinkingLevel)];
    const unavailable = (cause?: unknown) => new Error(UNAVAILABLE_MODEL + model, { cause });
    if (!providerId || !modelId) throw unavailable();
    // Compared with what was last accepted: a turn with the same model and level sends nothing at
    // all.
    if (live.model !== model) {
      await live.client.setModel(providerId, modelId).catch((error: unknown) => {
        throw error instanceof Error && UNKNOWN_MODEL.test(error.message) ? unavailable(error) : error;
      });
      // Forgetting the level makes the next comparison fail. Going from `a/x` at `high` to `a/y`
      // at `high` would otherwise skip `setThinkingLevel` and leave the level that Pi chose for
      // `a/y`.
      Object.assign(live, { model, thinkingLevel: undefined });
    }
    if (live.thinkingLevel === level) return;
    await live.client.setThinkingLevel(level);
    // Noted only after Pi has accepted it, so a rejected call is sent again next time.
    live.thinkingLevel = level;
  }

  /** Lets the process read its transcript again; one that cannot is replaced by the next turn. */
  async reload(sessionId: string, transcriptPath: string): Promise<void> {
    const live = this.#live.get(sessionId);
    if (!live) return;
    // Cleared before the switch, so the next `applySettings` sends model and level again instead
    // of trusting values from before the reload.
    Object.assign(live, { model: undefined, thinkingLevel: undefined });
    await live.client.switchSession(transcriptPath).catch((error: unknown) => {
      this.#host.log.dev('Pi session reload after a native history trim failed:', error);
      return this.disposeClient(sessionId);
    });
  }

  async moveToNewHost(session: CliSessionRecord): Promise<{ hostPid: number; nativeSessionId: string }> {
    const live = this.#live.get(session.id);
    if (!live) throw new Error('No live session to move');
    if (!(live.client instanceof PiHostClient)) throw new Error('Only a hosted Pi session can move to another host');
    // Checked before anything is touched: a turn, a live child session or an open dialog makes the
    // move fail with the session unchanged.
    if (this.#isNeeded(session.id)) throw new Error('A Pi session can move once its turn has ended');
    const moved = await live.client.moveToNewHost();
    live.activeAt = Date.now();
    this.#host.observeProcess(undefined, moved.hostPid, live.projectPath);
    await this.#host.units.nativeSessions.bind(session, moved.nativeSessionId);
    return moved;
  }

  /** Its cards and workers end with the process. Never fails. */
  async disposeClient(sessionId: string): Promise<void> {
    const live = this.#live.get(sessionId);
    if (!live) return;
    const { uiRequests, subagentStreams, usage, turns } = this.#host.units;
    // Removed before the first await. An exit that the disposal itself causes then finds no
    // current entry and fails no turn, and a second call returns early.
    this.#live.delete(sessionId);
    if (this.#live.size === 0) {
      clearInterval(this.#sweep);
      this.#sweep = undefined;
    }
    // Begun here but awaited last, so that dialogs, child streams and turn state are settled
    // without waiting for the process to end.
    const disposed = live.client.dispose();
    uiRequests.cancelPendingDialogs(sessionId);
    subagentStreams.settleChildStreams(sessionId, 'error');
    usage.forgetSession(sessionId);
    turns.forgetProcess(sessionId);
    await disposed;
  }

  /** A turn that was under way ends at once, with the reason. */
  async #settleDeadClient(sessionId: string, reason: string): Promise<void> {
    const error = `${PI_NAME} stopped in the middle of the turn: ${reason}. Try again to let it go on.`;
    // `disposeClient` runs up to its await before `failTurn` is called, so `turns.forgetProcess`
    // always comes first.
    await Promise.all([this.disposeClient(sessionId), this.#host.units.turns.failTurn(sessionId, error)]);
  }

  async restartAll(): Promise<void> {
    await Promise.all([...this.#live.keys()].map((sessionId) => this.#settleDeadClient(sessionId, 'it was restarted')));
  }

  /** Answers whether no process is left in the project. */
  releaseProject(projectPath: string): boolean {
    for (const sessionId of this.sessionsIn(projectPath)) {
      if (!this.#isNeeded(sessionId)) void this.disposeClient(sessionId);
    }
    // The disposals above aren't awaited, but each has already taken its entry out of the map, so
    // what is counted here are the sessions still needed.
    return this.sessionsIn(projectPath).length === 0;
  }

  /** Answers whether one of them had a process that nobody needs now. */
  async releaseIdle(sessionIds: readonly string[]): Promise<boolean> {
    const idle = sessionIds.filter((sessionId) => this.#live.has(sessionId) && !this.#isNeeded(sessionId));
    await Promise.all(idle.map((sessionId) => this.disposeClient(sessionId)));
    return idle.length > 0;
  }

  dispose(): void {
    // Set for starts that are under way: they aren't in the map yet, so the loop below can't reach
    // them, and `#start` checks this flag before it registers a client.
    this.#isDisposed = true;
    for (const sessionId of this.#live.keys()) void this.disposeClient(sessionId);
  }

  async #start(projectPath: string, session: CliSessionRecord, plan: LaunchPlan): Promise<PiClient> {
    const { turns, uiRequests, nativeSessions } = this.#host.units;
    const sessionId = session.id;
    let live: LiveSession | undefined;
    // Compares the entry itself, not just its presence: a late exit of a replaced process must not
    // bring down its successor under the same session id.
    const isCurrent = () => live !== undefined && this.#live.get(sessionId) === live;
    const transcript = await nativeSessions.transcriptToResume(projectPath, session);
    const client = await launchClient(
      this.#host,
      projectPath,
      sessionId,
      { ...plan, transcript },
      {
        onEvent: (record) => {
          if (!live || !isCurrent()) return;
          live.activeAt = Date.now();
          turns.handleRpcEvent(record, session, projectPath);
        },
        onExtensionStatus: (record) => turns.handleExtensionStatus(record, sessionId),
        onUiRequest: (record, asking) => uiRequests.handleUiRequest(record, sessionId, asking),
        onExit: (reason) => void (isCurrent() && this.#settleDeadClient(sessionId, reason)),
      },
    );
    try {
      await nativeSessions.bind(session, (await client.getState()).sessionId);
      await client.setAutoCompaction(true);
      if (this.#isDisposed) throw new Error(`${PI_NAME} is shutting down`);
      // An exit during the launch is ignored by `onExit`, since `live` isn't set yet, so it has to
      // be noticed here. Nothing is awaited from here to the map entry.
      if (!client.running) throw new Error('Pi process is not running');
    } catch (error) {
      await client.dispose();
      throw withCause(error);
    }
    const { signature, hasRead } = plan;
    live = { client, projectPath, signature, hasRead, activeAt: Date.now() };
    this.#live.set(sessionId, live);
    // One timer serves all sessions, and `unref` keeps it from holding the app's process open.
    this.#sweep ??= setInterval(() => this.#sweepIdleSessions(), SWEEP_MS).unref();
    return client;
  }

  /** The record stays, and the next turn resumes the transcript. */
  #sweepIdleSessions(): void {
    this.#host.units.subagentStreams.publishWatchLists();
    for (const [sessionId, { activeAt }] of this.#live) {
      const idleMs = Date.now() - activeAt;
      // With a sweep each minute, a session idle for 9:59 is passed over and goes at the next
      // sweep, at about 10:59.
      if (idleMs < IDLE_EVICTION_MS || this.#isNeeded(sessionId)) continue;
      this.#host.log.info('Evicting the harness process of an idle session', { sessionId, idleMs });
      void this.disposeClient(sessionId);
    }
  }

  #isNeeded(sessionId: string): boolean {
    const { turns, subagentStreams, uiRequests } = this.#host.units;
    return (
      turns.hasActiveTurn(sessionId) ||
      subagentStreams.hasLiveChildSession(sessionId) ||
      uiRequests.hasPendingUiRequest(sessionId)
    );
  }
}

/** Why Pi did not start is the last thing that it printed. */
function withCause(error: unknown): unknown {
  if (!(error instanceof Error) || typeof error.cause !== 'string') return error;
  const lines = error.cause.split('\n');
  // Takes the last line that mentions an error in any case, or else the last line. From `Error:
  // bad key`, then `at start`, it picks `Error: bad key`.
  return new Error(`${error.message}: ${lines.findLast((line) => /error/i.test(line)) ?? lines.at(-1)}`, {
    cause: error,
  });
}
