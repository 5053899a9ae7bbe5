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
  readonly onMessage = this.#message.subscribe;
  readonly onExit = this.#exit.subscribe;

  constructor(script: string, args: readonly string[], { serviceName, env }: UtilityProcessOptions) {
    this.#child = fork(script, args, {
      env: { ...(env ?? process.env) },
      execArgv: [`--title=${serviceName}`],
      serialization: 'advanced',
    });
    this.#child.on('message', (message) => this.#message.emit(message));
    // Without a listener a message to a process that has just ended would end this one.
    this.#child.on('error', () => {
      if (this.#child.pid === undefined) this.#exit.emit(1);
    });
    this.#child.on('exit', (code, signal) => this.#exit.emit(code ?? (signal ? 1 : 0)));
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  postMessage(message: unknown): void {
    if (this.#child.connected) this.#child.send(message as Serializable);
  }

  kill(): boolean {
    return this.#child.exitCode === null && this.#child.signalCode === null && this.#child.kill();
  }
}
