import { setTimeout as sleep } from 'node:timers/promises';
import { failureOf, type ProviderIssue } from '../../../lib/providers/provider-issue.ts';
import type { AgentEvent, ToolReference } from '../../../lib/types/agent-event.ts';
import type { TurnSendOptions } from '../../../lib/types/driver.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { OpenCodeServer } from './server/server.ts';

/** A call of a tool may be asked about a moment before its input is told. */
const CALL_INPUT_WAIT_MS = 1_000;
/** Of its own attempts: as many as other agents make. */
const MAX_ATTEMPTS = 3;
const LONGEST_WAIT_MS = 60_000;
/** OpenCode begins at once for new words, unless the machine is busy. */
const NEXT_RUN_MS = 5_000;

export interface ToolCall {
  tool: string;
  input: UnknownRecord;
}

/** A request for permission as OpenCode words it. */
export interface AskedPermission {
  id: string;
  permission: string;
  patterns: string[];
  metadata: UnknownRecord;
  tool?: ToolReference | undefined;
}

/** One stretch of a session's work: begun by a prompt, or by OpenCode itself as for a sub-agent. */
export class Turn {
  readonly sessionId: string;
  readonly projectPath: string;
  /** Unknown while it starts. */
  server: OpenCodeServer | undefined;
  /** What OpenCode's relative paths start from. */
  root: string;
  agent: string | undefined;
  /** What the app began it with. */
  options: TurnSendOptions | undefined;
  /** Settles once nothing of earlier turns is pending. */
  cleared: Promise<void> | undefined;
  /** OpenCode has been given the prompt. */
  isSent = false;
  /** OpenCode works on it; an end that is reported earlier is that of the turn before. */
  hasBegun = false;
  hasOutput = false;
  isStopping = false;
  /** Why it is stopped though nobody asked for that. */
  givenUp: ProviderIssue | undefined;
  /** The user has said something since it began. */
  isSteered = false;
  /** Ids of messages that joined it, and that OpenCode has yet to read. */
  readonly unread = new Set<string>();
  /** How often OpenCode said that it works on it. */
  starts = 0;
  /** The permissions and questions that wait for an answer. */
  readonly requests = new Set<string>();
  readonly begun = Promise.withResolvers<void>();
  readonly ended = Promise.withResolvers<void>();
  readonly #calls = new Map<string, PromiseWithResolvers<ToolCall>>();

  constructor(sessionId: string, projectPath: string) {
    this.sessionId = sessionId;
    this.projectPath = projectPath;
    this.root = projectPath;
  }

  /** Who answers its requests. */
  get providerId(): string | undefined {
    return this.options?.settings.providerId;
  }

  noteCall(callId: string, call: ToolCall): void {
    this.#callOf(callId).resolve(call);
  }

  forgetCall(callId: string): void {
    this.#calls.delete(callId);
  }

  call(callId: string): Promise<ToolCall | undefined> {
    return Promise.race([this.#callOf(callId).promise, sleep(CALL_INPUT_WAIT_MS, undefined, { ref: false })]);
  }

  #callOf(callId: string): PromiseWithResolvers<ToolCall> {
    const call = this.#calls.get(callId) ?? Promise.withResolvers<ToolCall>();
    this.#calls.set(callId, call);
    return call;
  }
}

/** The turns that a driver's servers run. Each ends once, with `session.idle`, whatever OpenCode repeats or leaves out. */
export class Turns {
  readonly emit: (event: AgentEvent) => void;
  readonly #stop: (turn: Turn) => void;
  readonly #running = new Map<string, Turn>();

  constructor(emit: (event: AgentEvent) => void, stop: (turn: Turn) => void) {
    this.emit = emit;
    this.#stop = stop;
  }

  get(sessionId: string): Turn | undefined {
    return this.#running.get(sessionId);
  }

  all(): Turn[] {
    return [...this.#running.values()];
  }

  isRunning(turn: Turn): boolean {
    return this.#running.get(turn.sessionId) === turn;
  }

  open(sessionId: string, projectPath: string): Turn {
    const turn = this.#running.get(sessionId) ?? new Turn(sessionId, projectPath);
    this.#running.set(sessionId, turn);
    return turn;
  }

  /** A server says that the session works. */
  begin(sessionId: string, server: OpenCodeServer, projectPath: string): Turn {
    const turn = this.open(sessionId, projectPath);
    Object.assign(turn, { server, isSent: true, hasBegun: true, starts: turn.starts + 1 });
    turn.begun.resolve();
    return turn;
  }

  /**
   * OpenCode would try a refused request again for ever. After some attempts, before a long wait, and where no wait helps, the
   * app takes over, as it does for every agent.
   */
  retry(turn: Turn, issue: ProviderIssue): void {
    // Whoever was stopped has not failed.
    if (turn.isStopping) return;
    const { retryAt = 0, attempt = 0, ...failure } = issue;
    const isLong = retryAt - Date.now() > LONGEST_WAIT_MS;
    // A sub-agent's attempts are its agent's affair, unless one follows the other without a pause.
    const isOurs = turn.options !== undefined || retryAt === 0;
    if (isOurs && (isLong || attempt > MAX_ATTEMPTS || !issue.retryable)) {
      turn.givenUp = { ...failure, ...(isLong && { retryAt }) };
      return this.#stop(turn);
    }
    this.emit({ type: 'session.status', sessionId: turn.sessionId, status: { state: 'waiting', issue } });
  }

  end(turn: Turn, failure?: ProviderIssue): void {
    if (!this.isRunning(turn)) return;
    if (!failure && this.#goesOn(turn)) return;
    const { sessionId } = turn;
    this.drop(turn);
    const told = turn.givenUp ?? (turn.isStopping ? undefined : failure);
    if (told) this.emit({ type: 'session.error', sessionId, ...failureOf(told) });
    this.emit({ type: 'session.idle', sessionId });
  }

  /** What was said as OpenCode came to its end has it begin once more. */
  #goesOn(turn: Turn): boolean {
    const { unread, starts, isStopping, givenUp, server } = turn;
    if (unread.size === 0 || isStopping || givenUp || !server?.isAvailable) return false;
    unread.clear();
    setTimeout(() => turn.starts === starts && this.end(turn), NEXT_RUN_MS).unref();
    return true;
  }

  /** Without a word: for a turn that never started, whose caller hears why. */
  drop(turn: Turn): void {
    if (this.isRunning(turn)) this.#running.delete(turn.sessionId);
    turn.requests.clear();
    turn.begun.resolve();
    turn.ended.resolve();
  }
}

/** What the reader of a server's events works with. */
export interface EventHost {
  readonly turns: Turns;
  readonly server: OpenCodeServer;
  /** Where the server was started. */
  readonly projectPath: string;
  askPermission(turn: Turn, asked: AskedPermission): void;
}
