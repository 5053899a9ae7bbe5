import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { ClaudeBackground } from './claude-background.ts';
import type { ClaudeTurn } from './claude-stream.ts';

/** A sub-agent may run a long test without a word. */
const CLAUDE_ASYNC_AGENT_CLOSE_GRACE_MS = 15 * 60_000;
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
  /** Sub-agents that run on after the turn's result. */
  readonly #liveBackgroundAgents = new Set<string>();
  /** Messages written into the turn that the program has not taken up. */
  readonly #waitingMessages = new Set<string>();
  /** The program tells when it takes a message up. */
  #reportsMessages = false;
  readonly #background = new ClaudeBackground();
  /** Closes the input once nothing was heard for long. */
  #closeTimer: NodeJS.Timeout | undefined;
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
    this.#trackBackgroundAgents(events);
    this.#background.follow(record);
    if (!this.#background.hasAnswered || !this.#background.runsOnlyCommands) clearTimeout(this.#leaveTimer);
    if (record['type'] !== 'result') {
      if (this.#closeTimer) this.#hold();
      if (!this.#dropsMessage(record)) return false;
    }
    this.#closeUnlessNeeded();
    return true;
  }

  stopTimers(): void {
    clearTimeout(this.#closeTimer);
    clearTimeout(this.#leaveTimer);
  }

  #closeUnlessNeeded(): void {
    if (this.#liveBackgroundAgents.size > 0 || this.#background.runsOthers) this.#hold();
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
    clearTimeout(this.#closeTimer);
    this.#closeTimer = setTimeout(
      () => (this.#owner.hasOpenCards() ? this.#hold() : this.#owner.closeInput()),
      CLAUDE_ASYNC_AGENT_CLOSE_GRACE_MS,
    ).unref();
  }

  #trackBackgroundAgents(events: readonly AgentEvent[]): void {
    for (const event of events) {
      if (event.type !== 'message.part.updated' || event.part.type !== 'subagent') continue;
      const { activity, callID, id } = event.part;
      const isLive = activity.background === true && (activity.status === 'pending' || activity.status === 'running');
      if (isLive) this.#liveBackgroundAgents.add(callID ?? id);
      else this.#liveBackgroundAgents.delete(callID ?? id);
    }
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
