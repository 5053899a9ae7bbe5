import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import type { Page } from 'playwright-core';
import type { PageApi } from '../../src/lib/ipc/page-api.ts';
import type { Thread } from '../../src/lib/types/thread.ts';
import { RunningApp, TestHome, waitFor } from '../running-app.ts';
import { claudeEnvironment, ModelServer } from './model-server.ts';
import { choose } from './person.ts';
import { searchPath } from './programs.ts';
import { SecondMachine } from './second-machine.ts';

declare const api: PageApi;

const programs = join(import.meta.dirname, '../../node_modules/.bin');

/** A second machine with real agents, which ask a model of our own. */
export class AgentsElsewhere {
  readonly model: ModelServer;
  readonly machine: SecondMachine;
  readonly #installed: string;

  private constructor(model: ModelServer, machine: SecondMachine, installed: string) {
    this.model = model;
    this.machine = machine;
    this.#installed = installed;
  }

  /** With Claude Code. */
  static async start(): Promise<AgentsElsewhere> {
    const installed = mkdtempSync(join(tmpdir(), 'programs-'));
    chmodSync(installed, 0o755);
    const [model, machine] = await Promise.all([
      ModelServer.start(),
      SecondMachine.start(mkdtempSync(join(tmpdir(), 'machine-')), { programs: [installed] }),
    ]);
    const started = new AgentsElsewhere(model, machine, installed);
    await machine.trustHost();
    await machine.lend(Number(new URL(model.url).port));
    started.install('claude', claudeEnvironment(model.url));
    return started;
  }

  /** The real program, on the machine's search path. */
  install(name: string, environment: Record<string, string> = {}): void {
    const variables = Object.entries(environment).map(([variable, value]) => `export ${variable}='${value}'`);
    this.write(name, ...variables, `exec ${join(programs, name)} "$@"`);
  }

  /** A script of ours under the name of a program. */
  write(name: string, ...lines: string[]): void {
    writeFileSync(join(this.#installed, name), ['#!/bin/sh', ...lines, ''].join('\n'), { mode: 0o755 });
  }

  /** The app on this machine, which has no agents of its own. With a slot it is a further instance. */
  startApp(home: TestHome, slot?: number): Promise<RunningApp> {
    const path = searchPath(join(home.folder, '.programs'), ['codex']);
    return RunningApp.start(home, {
      ...(slot !== undefined && { slot }),
      dialogAnswers: [[home.makeFolder('ledger')]],
      environment: { PATH: [this.machine.clientFolder, path].join(delimiter) },
    });
  }

  /** Sets the open thread to the machine. */
  async workThere(page: Page, agent: string, harnessId: string): Promise<Thread> {
    // A new thread opens a moment after it was asked for.
    await page.getByText('Say below what you want done').waitFor();
    await choose(page, 'Agent', agent);
    const thread = await waitFor(() =>
      page.evaluate(
        async (id) =>
          (await api.invoke('thread:listRecent')).find(
            ({ status, settings }) => status === 'created' && settings?.harnessId === id,
          ),
        harnessId,
      ),
    );
    const vantleId = await this.introduce(page);
    return page.evaluate((move) => api.invoke('vantle:selectThread', ...move), [
      thread.projectId,
      thread.id,
      vantleId,
    ] as const);
  }

  /** The app knows the machine from then on. */
  introduce(page: Page): Promise<string> {
    const { host, port, user, identityFile } = this.machine;
    return page.evaluate(
      async (connection) => {
        const { vantles } = await api.invoke('vantle:getState');
        const known = vantles.find(({ name }) => name === 'Attic');
        const look = { name: 'Attic', icon: 'server', color: '#336699' };
        return (known ?? (await api.invoke('vantle:save', { ...look, connection }))).id;
      },
      { host, port, user, identityFile, authentication: 'identity' as const },
    );
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.machine.stop();
    await this.model[Symbol.asyncDispose]();
  }
}
