import type { Unsubscribe } from './event.ts';

export interface UtilityProcessOptions {
  /** Names the process in errors and process lists. */
  readonly serviceName: string;
  readonly env?: Readonly<Record<string, string | undefined>>;
  /** Hears what the process writes as errors, which otherwise goes to this program's own. */
  readonly onErrorText?: (text: string) => void;
}

/** A script in a process of its own, which talks back through `process.send` and `process.on('message')`. */
export interface UtilityProcess {
  /** Undefined when the process could not start. */
  readonly pid: number | undefined;
  /** Messages are cloned and arrive in order; one to a process that has ended is dropped. */
  postMessage(message: unknown): void;
  /** False when it had already ended. */
  kill(): boolean;
  onMessage(listener: (message: unknown) => void): Unsubscribe;
  /** Raised once, behind every message, also when the process could not start. */
  onExit(listener: (code: number) => void): Unsubscribe;
}

export interface UtilityProcesses {
  fork(script: string, args: readonly string[], options: UtilityProcessOptions): UtilityProcess;
}
