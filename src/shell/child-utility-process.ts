/*
 * Runs a script as a Node.js child process behind the interface of a utility process. Messages
 * cross the IPC channel both ways, and subscribers hear them and the end through signals. The end
 * is told once: when the child's streams have closed, or on the error of a child that never
 * started.
 */
import { fork, type ChildProcess, type Serializable } from 'node:child_process';
import { Signal } from './signal.ts';
import type { UtilityProcess, UtilityProcesses, UtilityProcessOptions } from './utility-process.ts';

export const childUtilityProcesses: UtilityProcesses = {
  fork: (script, args, options) => new ChildUtilityProcess(script, args, options),
};

class ChildUtilityProcess implements UtilityProcess {
  readonly #child: ChildProcess;
  readonly #message = new Signal<unknown>();
  readonly #exit = new Signal<number>();
  #hasEnded = false;
  /**
   * Handed out apart from its signal, which must therefore be initialised above it.
   */
  readonly onMessage = this.#message.subscribe;
  readonly onExit = this.#exit.subscribe;

  constructor(script: string, args: readonly string[], { serviceName, env, onErrorText }: UtilityProcessOptions) {
    this.#child = fork(script, args, {
      env: { ...(env ?? process.env) },
      execArgv: [`--title=${serviceName}`],
      serialization: 'advanced',
      stdio: onErrorText ? ['ignore', 'ignore', 'pipe', 'ipc'] : ['inherit', 'inherit', 'inherit', 'ipc'],
    });
    // Decoding in the stream keeps a character whole when its bytes arrive in two chunks.
    if (onErrorText) this.#child.stderr?.setEncoding('utf8').on('data', onErrorText);
    this.#child.on('message', (message) => this.#message.emit(message));
    // Without a listener a message to a process that has just ended would end this one.
    this.#child.on('error', () => {
      // A failed send or kill raises an error as well while the child may live on; only a child
      // without a pid never started.
      if (this.#child.pid === undefined) this.#end(1);
    });
    // At its exit the last messages may still be on their way.
    this.#child.on('close', (code, signal) => this.#end(code ?? (signal ? 1 : 0)));
  }

  /** What could not start may be told twice. */
  #end(code: number): void {
    if (this.#hasEnded) return;
    this.#hasEnded = true;
    this.#exit.emit(code);
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  postMessage(message: unknown): void {
    // Once the channel is closed a message is dropped silently.
    if (this.#child.connected) this.#child.send(message as Serializable);
  }

  kill(): boolean {
    // Both codes are null until the child has ended. True means only that the signal was sent;
    // that the child is gone is told by `onExit`.
    return this.#child.exitCode === null && this.#child.signalCode === null && this.#child.kill();
  }
}
