import type { TerminalSource } from '../../lib/types/terminal.ts';
import { processExists } from '../base/process-exists.ts';
import { PtyOutputBuffer, PtyOutputCoalescer, TerminalText, type SendOutput } from './pty-output.ts';

/** A program in a pseudo-terminal. */
export interface PtyProcess {
  readonly pid: number;
  onData(listener: (data: string) => void): unknown;
  onExit(listener: (exit: { exitCode: number }) => void): unknown;
  write(data: string): void;
  resize(cols: number, rows: number): void;
  pause(): void;
  resume(): void;
}

interface PtySpawnOptions {
  name: string;
  cols: number;
  rows: number;
  cwd: string;
  env: Record<string, string>;
}

export type SpawnPty = (file: string, args: string[], options: PtySpawnOptions) => PtyProcess;

export interface SessionFacts {
  id: string;
  source: TerminalSource;
  /** Empty for commands and for the plain shell of another machine. */
  projectId: string;
  threadId?: string;
  cwd: string;
  shell: string;
  /** Of a command that the app prepared: the program, then its arguments. */
  argv?: string[];
  /** A command of the project, which runs in place of a shell. */
  script?: string;
  idleTimeoutMs?: number;
  vantleId?: string;
  vantleName?: string;
}

/**
 * Who hears a terminal: the document that asked for it, one that asked but is still loading, or nobody, since the document
 * that asked is gone.
 */
type Audience = 'here' | 'loading' | 'gone';

const PAUSE_WATCH_MS = 50;

/** One terminal, from its start until a page knows how it ended. */
export class TerminalSession {
  readonly facts: SessionFacts;
  readonly process: PtyProcess;
  readonly createdAt = Date.now();
  /** While the computer was awake. */
  silentMs = 0;
  /** When somebody first sent a line to it. */
  firstLineAt: number | undefined;
  /** Somebody has typed into it, if only half a line. */
  isUsed = false;
  idleTimeoutMs: number | undefined;
  /** Reported in place of the process's own. */
  exitCodeOverride: number | undefined;
  audience: Audience;
  /** Present once the process has ended. */
  exitCode: number | undefined;
  output: PtyOutputBuffer | PtyOutputCoalescer;
  readonly #text = new TerminalText();
  readonly #send: SendOutput;
  #pauseWatch: NodeJS.Timeout | undefined;

  constructor(facts: SessionFacts, process: PtyProcess, audience: Audience, send: SendOutput) {
    this.facts = facts;
    this.process = process;
    this.audience = audience;
    this.idleTimeoutMs = facts.idleTimeoutMs;
    this.#send = send;
    const flow = { pause: () => this.#pause(), resume: () => this.#resume() };
    this.output =
      facts.source === 'provider_login'
        ? new PtyOutputBuffer(flow, send, this.#text)
        : new PtyOutputCoalescer(flow, send, this.#text);
  }

  get isRunning(): boolean {
    return this.exitCode === undefined;
  }

  /** Everything that is kept of an ended terminal, for a document that was not there. */
  retell(told: () => void): void {
    const output = new PtyOutputCoalescer({ pause() {}, resume() {} }, this.#send, this.#text);
    this.output = output;
    output.replay();
    // Behind the answer to the page that asked.
    setImmediate(() => {
      output.flush();
      told();
    });
  }

  dispose(): void {
    this.output.dispose();
    clearInterval(this.#pauseWatch);
  }

  #pause(): void {
    this.process.pause();
    // The last output of a process that has ended can only be read in the first moment after its end.
    this.#pauseWatch = setInterval(() => {
      if (!processExists(this.process.pid)) this.#resume();
    }, PAUSE_WATCH_MS).unref();
  }

  #resume(): void {
    clearInterval(this.#pauseWatch);
    this.process.resume();
  }
}
