import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { AwakeTimer } from '../../base/awake-timer.ts';
import { ClaudeBackground, LONGEST_SILENCE_MS } from './claude-background.ts';
import type { ClaudeTurn } from './claude-stream.ts';

/** Time for the program to write its transcript, or to take up a notice that was waiting. */
const LEAVE_COMMANDS_MS = 750;

/** The process whose input it is. */
export interface ClaudeInputOwner {
  closeInput(): void;
  kill(): void;
  /** The user has yet to decide something. */
  hasOpenCards(): boolean;
}

/** Decides when a turn's process gets no more input, which lets it end: not while something may still come of it. */
export class ClaudeTurnInput {
  readonly #turn: ClaudeTurn;
  readonly #owner: ClaudeInputOwner;
  /** Messages written into the turn that the program has not taken up. */
  readonly #waitingMessages = new Set<string>();
  /** The program tells when it takes a message up. */
  #reportsMessages = false;
  readonly #background = new ClaudeBackground();
  /** Closes the input once nothing was heard for long. */
  #closeTimer: AwakeTimer | undefined;
  /** Ends a process that has answered and only waits for such commands. */
  #leaveTimer: NodeJS.Timeout | undefined;

  constructor(turn: ClaudeTurn, owner: ClaudeInputOwner) {
    this.#turn = turn;
    this.#owner = owner;
  }

  /** To be called before the message is written. */
  expectMessage(uuid: string): void {
    this.#waitingMessages.add(uuid);
  }

  forgetMessage(uuid: string): void {
    this.#waitingMessages.delete(uuid);
  }

  /** Takes in a record and what it meant. Answers whether the program has now answered all that it will. */
  follow(record: UnknownRecord, events: readonly AgentEvent[]): boolean {
    this.#background.follow(record, events);
    if (!this.#background.hasAnswered || !this.#background.runsOnlyCommands) clearTimeout(this.#leaveTimer);
    if (record['type'] !== 'result') {
      if (this.#closeTimer) this.#hold();
      if (!this.#dropsMessage(record)) return false;
    }
    this.#closeUnlessNeeded();
    return true;
  }

  stopTimers(): void {
    this.#closeTimer?.stop();
    clearTimeout(this.#leaveTimer);
  }

  #closeUnlessNeeded(): void {
    if (this.#background.isAwaited) this.#hold();
    else if (!this.#owner.hasOpenCards() && !(this.#reportsMessages && this.#waitingMessages.size > 0)) this.#close();
  }

  /**
   * The program does not end while a command runs in its background, and asked to end it stops the command.
   * Killed, it leaves the command running, to be found again by the marks in its environment.
   */
  #close(): void {
    this.#owner.closeInput();
    clearTimeout(this.#leaveTimer);
    if (this.#background.runsOnlyCommands)
      this.#leaveTimer = setTimeout(() => this.#owner.kill(), LEAVE_COMMANDS_MS).unref();
  }

  /** Sub-agents report to their process, so it lives on until they fall silent. What one has asked, it waits for itself. */
  #hold(): void {
    this.#closeTimer?.stop();
    this.#closeTimer = new AwakeTimer(
      () => (this.#owner.hasOpenCards() ? this.#hold() : this.#owner.closeInput()),
      LONGEST_SILENCE_MS,
    );
  }

  /**
   * A message that joined the turn in time needs the input open until its own result. For one that the program drops after
   * its last result none will follow.
   */
  #dropsMessage({ type, command_uuid: uuid, state }: UnknownRecord): boolean {
    if (type !== 'command_lifecycle') return false;
    this.#reportsMessages = true;
    if (state === 'queued' || typeof uuid !== 'string' || !this.#waitingMessages.delete(uuid)) return false;
    return state === 'cancelled' && this.#turn.latestAssistant === undefined;
  }
}
