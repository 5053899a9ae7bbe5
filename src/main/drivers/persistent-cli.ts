import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import type { AgentEvent } from '../../lib/types/agent-event.ts';
import type { CliParseResult, CliTurnCommand, TurnSendOptions } from '../../lib/types/driver.ts';
import type { PreparedUtilityRuntime } from '../../lib/types/utility.ts';
import { OWNED_SESSION_MARKER } from '../base/process-ownership.ts';
import { normalizeCliInteractionEvents } from './cli-interactions.ts';
import { type CliParseContext, PersistentCliLineReader } from './cli-line-reader.ts';
import type { CliSessionRecord } from './cli-session.ts';
import { type HarnessProcess, startHarnessProcess } from './harness-process.ts';
import { type HarnessInvocation, isWslRuntime, prepareHarnessInvocation } from './harness-runtime.ts';
import { CliTurnProcess, type TurnProcessExit, waitForProcessExit } from './persistent-cli-process.ts';
import { describeTurnFailure, type OutboundMessage, restartedPrompt } from './persistent-cli-text.ts';
import { SessionDriver } from './session-driver.ts';
import { resolveRuntimePlaceholders } from './utility-runtimes.ts';
import { type StartAhead, WaitingProcess } from './waiting-process.ts';

/** A harness stops its running tools first. */
const ABORT_TERM_GRACE_MS = 3_000;
const ABORT_KILL_GRACE_MS = 2_000;
const SETTLE_TIMEOUT_MS = 10_000;

/** All that a turn decides of how its process is started. */
export type TurnProcessStart = Pick<CliTurnCommand, 'command' | 'args' | 'env' | 'readsAtStart'>;

/** A turn on its way to a process of its own. */
export interface TurnStart {
  /** The user stopped it before there was one. */
  stopped: boolean;
}

/**
 * A harness that runs one process per turn and reports its work as JSON lines. A subclass says how its harness is
 * started and what its records mean.
 *
 * A turn is prepared (`startTurn`), runs as a `CliTurnProcess` whose lines become events (`applyParseResult`), and ends with
 * its process, when the session is told to be idle.
 */
export abstract class PersistentCliDriver extends SessionDriver {
  /** Turns whose process is still being prepared, by session, as all of these. */
  readonly #startingTurns = new Map<string, TurnStart>();
  readonly #activeProcesses = new Map<string, CliTurnProcess>();
  /** What the running turn was asked, for a steer that starts it anew. */
  readonly #activeTurnOptions = new Map<string, TurnSendOptions>();
  /** By session: each steer joins the turn as the one before has left it. */
  readonly #steers = new KeyedQueue();
  /** Their process is stopped only to go on with another text. */
  readonly #steeringSessions = new Set<string>();
  /** By user message: what it shows when the harness is sent another text. */
  readonly #outboundMessageOverrides = new Map<string, OutboundMessage>();
  readonly #seenInteractions = new Set<string>();
  readonly #waiting = new WaitingProcess();
  #isDisposed = false;

  // What a subclass supplies

  protected abstract buildTurnCommand(
    projectPath: string,
    session: CliSessionRecord,
    options: TurnSendOptions,
  ): Promise<CliTurnCommand>;

  protected abstract parseJsonLine(value: unknown, context: CliParseContext): CliParseResult | undefined;

  protected normalizeInteractionEvents(sessionId: string, events: readonly AgentEvent[]): AgentEvent[] {
    return normalizeCliInteractionEvents(this.id, this.#seenInteractions, sessionId, events);
  }

  // Turns

  async sendPrompt(projectPath: string, options: TurnSendOptions): Promise<void> {
    const { sessionId } = options;
    // Work that was under way may want to go on, and nobody would end its process.
    if (this.#isDisposed) throw new Error(`${this.name} is shutting down`);
    await this.requireSession(projectPath, sessionId);
    // Left over when the engine gave a silent turn up.
    if (this.#activeProcesses.has(sessionId)) await this.settleActiveProcess(sessionId);
    const start = { stopped: false };
    this.#startingTurns.set(sessionId, start);
    try {
      await this.startTurn(projectPath, options, start);
    } finally {
      if (this.#startingTurns.get(sessionId) === start) this.#startingTurns.delete(sessionId);
    }
  }

  /** Starts the turn's process; a subclass whose harness must wait for something first does that around it. */
  protected async startTurn(projectPath: string, options: TurnSendOptions, start: TurnStart): Promise<void> {
    const { sessionId, settings } = options;
    const session = await this.requireSession(projectPath, sessionId);
    this.#activeTurnOptions.set(sessionId, options);
    this.setTurnProvenance(sessionId, settings.providerId, settings.modelId, settings.thinkingLevel);
    this.appendUserMessage(session, options);
    let command: CliTurnCommand | undefined;
    let child: HarnessProcess | undefined;
    try {
      if (!start.stopped) command = await this.buildTurnCommand(projectPath, session, options);
      if (command?.provenanceModelId)
        this.setTurnProvenance(sessionId, settings.providerId, command.provenanceModelId, settings.thinkingLevel);
      if (command && !start.stopped) child = await this.#launch(projectPath, sessionId, command);
    } catch (error) {
      command?.onProcessExit?.();
      this.#activeTurnOptions.delete(sessionId);
      throw error;
    }
    if (command && child && !start.stopped) {
      this.#run(projectPath, session, command, child);
      return;
    }
    child?.kill();
    command?.onProcessExit?.();
    this.#activeTurnOptions.delete(sessionId);
    this.emit({ type: 'session.idle', sessionId });
  }

  steerPrompt(projectPath: string, options: TurnSendOptions): Promise<void> {
    return this.#steers.run(options.sessionId, () => this.steer(projectPath, options));
  }

  /** For a harness that takes no input once started: its turn is stopped and resumed with the new text. */
  protected async steer(projectPath: string, options: TurnSendOptions): Promise<void> {
    const { sessionId } = options;
    const session = await this.requireSession(projectPath, sessionId);
    const previous = this.#activeTurnOptions.get(sessionId);
    const turn = this.#activeProcesses.get(sessionId);
    const isStateless = this.capabilities.nativeResume === false;
    if (!previous || this.#startingTurns.has(sessionId) || (!isStateless && !(turn?.running && !turn.stopRequested))) {
      // Before its idle the engine takes the turn for a running one, and the words would open no other.
      await turn?.settled;
      throw new Error(`No active ${this.name} turn is available to steer for session ${sessionId}`);
    }
    const shown = { text: options.text, attachments: options.attachments };
    this.#steeringSessions.add(sessionId);
    try {
      await this.settleActiveProcess(sessionId, ABORT_TERM_GRACE_MS);
      // The user stopped the turn after all.
      if (!this.#steeringSessions.has(sessionId)) return;
      const wasHeard = turn?.isUnderstood === true;
      const sent = isStateless ? restartedPrompt(previous, shown) : wasHeard ? shown : joined(previous, shown);
      if (sent !== shown && options.userMessageId) this.#outboundMessageOverrides.set(options.userMessageId, shown);
      const { userMessageId: _, historyRecap, ...turnOptions } = previous;
      const wasTold = !isStateless && session.nativeSessionId !== undefined;
      await this.sendPrompt(projectPath, {
        ...turnOptions,
        ...(historyRecap && !wasTold && { historyRecap }),
        ...sent,
        ...(options.userMessageId && { userMessageId: options.userMessageId }),
      });
    } catch (error) {
      // The stopped turn's idle was held back for this one.
      this.emit({ type: 'session.idle', sessionId });
      throw error;
    } finally {
      if (options.userMessageId) this.#outboundMessageOverrides.delete(options.userMessageId);
      this.#steeringSessions.delete(sessionId);
    }
  }

  async abort(projectPath: string, sessionId: string): Promise<void> {
    await this.requireSession(projectPath, sessionId);
    const start = this.#startingTurns.get(sessionId);
    if (start) start.stopped = true;
    this.#steeringSessions.delete(sessionId);
    const turn = this.#activeProcesses.get(sessionId);
    if (!turn) return;
    turn.stop();
    if (!(await waitForProcessExit(turn.child, ABORT_TERM_GRACE_MS))) {
      turn.killGroup('SIGKILL');
      await waitForProcessExit(turn.child, ABORT_KILL_GRACE_MS);
    }
    await turn.settlesWithin(ABORT_KILL_GRACE_MS);
  }

  async isSessionBusy(_projectPath: string, sessionId: string): Promise<boolean> {
    return this.#startingTurns.has(sessionId) || this.#activeProcesses.has(sessionId);
  }

  /** Every turn has a process of its own, so the next one runs the updated harness. */
  async restartRuntime(): Promise<void> {
    await this.#waiting.end();
  }

  /** A process that waits for its turn can do nothing without what it was started with. */
  override async applyPreparedUtilityRuntime(
    projectPath: string,
    runtime: PreparedUtilityRuntime | null,
    sessionId: string,
  ): Promise<void> {
    if (!runtime) await this.#waiting.end(sessionId);
    await super.applyPreparedUtilityRuntime(projectPath, runtime, sessionId);
  }

  override releaseProjectResources(projectPath: string): void {
    this.releaseSessions(
      projectPath,
      (sessionId) => !this.#activeProcesses.has(sessionId) && !this.#startingTurns.has(sessionId),
    );
  }

  override dispose(): void {
    this.#isDisposed = true;
    void this.#waiting.end();
    for (const start of this.#startingTurns.values()) start.stopped = true;
    const turns = [...this.#activeProcesses.values()];
    this.#activeProcesses.clear();
    this.#activeTurnOptions.clear();
    for (const turn of turns) {
      turn.killGroup('SIGTERM');
      turn.settle();
    }
    this.#steeringSessions.clear();
    this.#outboundMessageOverrides.clear();
    this.#seenInteractions.clear();
    super.dispose();
  }

  // What subclasses use

  protected override appendUserMessage(session: CliSessionRecord, options: TurnSendOptions): void {
    const shown = this.#outboundMessageOverrides.get(options.userMessageId ?? '');
    this.#outboundMessageOverrides.delete(options.userMessageId ?? '');
    super.appendUserMessage(session, { ...options, ...shown });
  }

  /** Takes in what a record means: into the transcript first, then out to the engine. */
  protected applyParseResult(result: CliParseResult, session: CliSessionRecord, turn?: CliTurnProcess): void {
    if (result.nativeSessionId) session.nativeSessionId = result.nativeSessionId;
    if (result.messages) this.mergeMessages(session, result.messages);
    for (const event of this.normalizeInteractionEvents(session.id, result.events ?? [])) {
      if (turn) noteIssue(turn, event);
      this.applyEventToSession(session, event);
      this.emit('sessionId' in event ? { ...event, sessionId: session.id } : event);
    }
    session.updatedAt = Date.now();
  }

  protected activeSessionIds(): string[] {
    return [...this.#activeProcesses.keys()];
  }

  protected activeInputOpen(sessionId: string): boolean {
    return this.#activeProcesses.get(sessionId)?.inputOpen ?? false;
  }

  protected async writeActiveInput(sessionId: string, text: string): Promise<void> {
    const turn = this.#activeProcesses.get(sessionId);
    if (!turn?.inputOpen) throw new Error(`${this.name} takes no more input for session ${sessionId}`);
    await new Promise<void>((resolve, reject) => {
      turn.child.stdin.write(text, (error) => (error ? reject(error) : resolve()));
    });
  }

  /** Whether no turn of the session is left after this time at most. */
  protected async turnEndsWithin(sessionId: string, timeoutMs: number): Promise<boolean> {
    return (await this.#activeProcesses.get(sessionId)?.settlesWithin(timeoutMs)) ?? true;
  }

  protected closeActiveInput(sessionId: string): void {
    this.#activeProcesses.get(sessionId)?.closeInput();
  }

  protected stopActiveProcess(sessionId: string): void {
    this.#activeProcesses.get(sessionId)?.stop();
  }

  /** Gives the harness no chance to stop what it started in groups of their own. */
  protected killActiveProcess(sessionId: string): void {
    this.#activeProcesses.get(sessionId)?.killGroup('SIGKILL');
  }

  /** Ends the session's process, so that another can go on with the conversation. */
  protected async settleActiveProcess(sessionId: string, timeoutMs = SETTLE_TIMEOUT_MS): Promise<void> {
    const turn = this.#activeProcesses.get(sessionId);
    if (!turn) return;
    turn.stop();
    if (await turn.settlesWithin(timeoutMs)) return;
    turn.killGroup('SIGKILL');
    await turn.settlesWithin(timeoutMs);
  }

  // The life of a turn's process

  /** Starts the process that a turn would get now, for the turn to come, unless nobody waits for it any more by then. */
  protected async startAhead(
    projectPath: string,
    sessionId: string,
    command: TurnProcessStart,
    program: Pick<StartAhead, 'isReady' | 'cleanUp'> & { isWanted(): boolean },
  ): Promise<void> {
    const invocation = await this.#invocationOf(projectPath, sessionId, command);
    // What it reads in its own system can't be seen from here.
    if (isWslRuntime(invocation.runtime)) return;
    if (this.#isDisposed || this.#startingTurns.has(sessionId) || this.#activeProcesses.has(sessionId)) return;
    if (!program.isWanted()) return;
    await this.#waiting.begin({ ...program, sessionId, invocation, readsAtStart: command.readsAtStart });
  }

  async #launch(projectPath: string, sessionId: string, command: CliTurnCommand): Promise<HarnessProcess> {
    const invocation = await this.#invocationOf(projectPath, sessionId, command);
    const waiting = await this.#waiting.take({ sessionId, invocation, readsAtStart: command.readsAtStart });
    const child = waiting ?? (await startHarnessProcess(invocation, this.name));
    this.observeHarnessProcess(sessionId, child, command.command, projectPath);
    return child;
  }

  async #invocationOf(projectPath: string, sessionId: string, command: TurnProcessStart): Promise<HarnessInvocation> {
    const runtime = this.utilityRuntime(sessionId);
    const resolve = (value: string) => (runtime ? resolveRuntimePlaceholders(value, runtime) : value);
    const env = { ...command.env, ...runtime?.env };
    for (const [name, value] of Object.entries(env)) env[name] = resolve(value);
    env[OWNED_SESSION_MARKER] = sessionId;
    const args = [...command.args, ...(runtime?.args ?? [])].map(resolve);
    return prepareHarnessInvocation(command.command, args, { cwd: projectPath, env });
  }

  #run(projectPath: string, session: CliSessionRecord, command: CliTurnCommand, child: HarnessProcess): void {
    const reader = new PersistentCliLineReader({
      driverId: this.id,
      parse: (value, context) => this.parseJsonLine(value, context),
      apply: (result) => {
        turn.isUnderstood = true;
        this.applyParseResult(result, session, turn);
      },
      log: this.log,
    });
    // One record that cannot be taken in must not end the turn, or the app.
    const guarded =
      (read: (line: string) => void) =>
      (line: string): void => {
        try {
          read(line);
        } catch (error) {
          this.log.error(`${this.name} record could not be applied:`, error);
        }
      };
    const turn = new CliTurnProcess(child, command, {
      onLine: guarded((line) => reader.consumeLine(line, session, projectPath, command)),
      ...(command.parseStderrJson && {
        onErrorLine: guarded((line) => reader.consumeLineIfPresent(line, session, projectPath, command)),
      }),
    });
    this.#activeProcesses.set(session.id, turn);
    void turn.exited.then((exit) => this.#finish(session, turn, exit));
  }

  async #finish(session: CliSessionRecord, turn: CliTurnProcess, exit: TurnProcessExit): Promise<void> {
    const { command } = turn;
    const sessionId = session.id;
    try {
      command.onProcessExit?.();
      const isWanted = turn.stopRequested || command.isExpectedExit?.() === true;
      const error = isWanted || turn.hasReportedIssue ? undefined : describeTurnFailure(this.name, exit, turn);
      if (error !== undefined) this.emit({ type: 'session.error', sessionId, error });
      await this.persistSession(session);
    } catch (error) {
      this.log.error(`${this.name} turn could not be closed cleanly:`, error);
    }
    // Gone already when the driver was disposed of.
    if (this.#activeProcesses.get(sessionId) === turn) {
      this.#activeProcesses.delete(sessionId);
      const isContinued = this.#steeringSessions.has(sessionId) || command.suppressIdle?.() === true;
      if (!isContinued) {
        this.#activeTurnOptions.delete(sessionId);
        this.emit({ type: 'session.idle', sessionId });
      }
    }
    turn.settle();
  }
}

/** Stopped before its first sign of life, a harness may have kept nothing of what it was asked. */
const joined = (asked: OutboundMessage, added: OutboundMessage): OutboundMessage => ({
  text: `${asked.text}\n\n${added.text}`,
  attachments: [...asked.attachments, ...added.attachments],
});

/** A turn that has told of its failure, or that it waits, is not reported once more when its process ends. */
function noteIssue(turn: CliTurnProcess, event: AgentEvent): void {
  if (event.type === 'session.error' || (event.type === 'message.completed' && event.issue))
    turn.hasReportedIssue = true;
  if (event.type === 'session.status')
    turn.hasReportedIssue = event.status.state === 'waiting' || event.status.state === 'error';
}
