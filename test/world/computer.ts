// The computer on which apps live and end, one after the other or side by side: a process that `day.ts` starts, and that plays
// one day after another. An app is the same code called anew, so it knows nothing of those before it and finds the code warm.
import childProcess from 'node:child_process';
import { EventEmitter } from 'node:events';
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import http from 'node:http';
import { createRequire } from 'node:module';
import net, { type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import promises from 'node:timers/promises';
import { TestRepository } from '../support/git-repository.ts';
import { playWhenAsked } from '../support/players.ts';
import type { Fault } from '../support/plays.ts';
import { Journal } from './journal.ts';
import type { Step } from './people.ts';
import { PlayedDisk } from './played-disk.ts';
import { PlayedMachine } from './played-machine.ts';
import { runProgram, type ThreadData, threadsOf } from './played-programs.ts';
import { PlayedServers } from './played-servers.ts';
import { awaitDisk, beginDay, leap, mathematics, play, settle, timersOf } from './played-time.ts';
import { browserOf } from './played-window.ts';

declare global {
  /** Where an app of a played day runs. */
  var computer: App;
}

const load = createRequire(import.meta.url);
/** Also of the app's code. */
const FOLDER = tmpdir();
/** What the person works on, as each day finds it. */
const PROJECT = mkdtempSync(join(FOLDER, 'project-'));
TestRepository.create(PROJECT).commit('Begin', { '.gitignore': '.env.local\n', 'README.md': 'main' });

/** All of the day. */
let apps: App[] = [];

/** These outlive them, as their files do. */
let journal = new Journal();
let servers = new PlayedServers();

/** The person's other one. */
let machine: PlayedMachine;

/** What became of an app, or that the person turned to another one. Nothing once the day is over. */
export type News = Fault | 'ended' | 'turns away' | undefined;

class App {
  readonly pid = 1_000 + apps.push(this);
  readonly startedAt = Date.now();
  /** Of the browser: the first that no living app uses. */
  readonly profile = apps.findIndex((_, profile) => apps.every((app) => app.hasEnded || app.profile !== profile));
  readonly disk = new PlayedDisk(this);
  readonly awaitDisk = awaitDisk;
  /** The step that the person is at. */
  at = -1;
  hasEnded = false;
  readonly #ended = Promise.withResolvers<'ended'>();
  readonly #open: { close(): void }[] = [];
  readonly #own: object;
  readonly #builtins: Record<string, unknown>;
  readonly #live: (steps: readonly Step[], from: number) => Promise<News>;

  constructor() {
    const timers = timersOf(this);
    const files = this.disk.files();
    this.#builtins = {
      'node:fs': files,
      'node:fs/promises': files.promises,
      'node:child_process': { ...childProcess, spawn: servers.spawnIn(this.pid) },
      'node:sqlite': this.disk.databases(),
      'node:timers/promises': { ...promises, setTimeout: timers.pause },
      'node:http': { ...http, createServer: (...args: never[]) => this.holds(http.createServer(...args)) },
      'node:net': this.#network(),
    };
    this.#own = { ...timers, ...browserOf(this, timers), Math: mathematics, process: this.#process(), computer: this };
    this.#live = this.#run('life.js').live;
  }

  get journal(): Journal {
    this.mustLive();
    return journal;
  }

  get servers(): PlayedServers {
    return servers;
  }

  get machine(): PlayedMachine {
    this.mustLive();
    return machine;
  }

  play(ms: number): Promise<void> {
    return play(ms, this);
  }

  /** The computer is off, or asleep. */
  leap(ms: number): void {
    leap(ms);
  }

  runProgram: typeof runProgram = async (...command) => {
    this.mustLive();
    const ended = await runProgram(...command);
    if (command[0] !== 'ps') return ended;
    return { ...ended, stdout: Buffer.from(servers.list(apps.filter(({ hasEnded }) => !hasEnded))) };
  };

  /** Answers how that came to an end. */
  async live(steps: readonly Step[], from: number): Promise<News> {
    try {
      return await Promise.race([this.#live(steps, from), this.#ended.promise]);
    } catch (error) {
      if (this.hasEnded) return 'ended';
      return { broken: 'the day goes on', what: String(error instanceof Error ? error.stack : error), at: this.at };
    }
  }

  /** At once, whatever it is at. */
  end(): never {
    this.close();
    throw new Error('The app has ended.');
  }

  close(): void {
    if (!this.hasEnded) journal.noteLeft(this.profile);
    // On a full disk, a stop ends the agent, and nobody can note it for the next start.
    if (!this.hasEnded && this.disk.isFull) journal.noteStop(undefined, ({ stop }) => stop === 'done');
    this.hasEnded = true;
    this.#ended.resolve('ended');
    for (const thing of this.#open.splice(0)) thing.close();
  }

  /** The code of an app that has ended still runs to where it waits for something, and changes nothing any more. */
  mustLive(): void {
    if (this.hasEnded) this.end();
  }

  /** Until its end. */
  holds<T extends { close(): void }>(thing: T): T {
    this.#open.push(thing);
    return thing;
  }

  /** The other apps notice the end of this one by that of their links with it. */
  #network(): object {
    const link = (socket: Socket): Socket => {
      this.holds({ close: () => socket.destroy() });
      return socket;
    };
    return {
      ...net,
      connect: (...args: Parameters<typeof net.connect>) => link(net.connect(...args)),
      createServer: (...args: never[]) => this.holds(net.createServer(...args)).on('connection', link),
    };
  }

  #run(program: string, thread: ThreadData = {}) {
    const Worker = threadsOf((script, data) => this.#run(basename(script.pathname), data));
    const threads = { ...thread, Worker };
    const require = (name: string): unknown =>
      name === 'node:worker_threads' ? threads : (this.#builtins[name] ?? load(name));
    return load(join(FOLDER, program))({ ...this.#own, require });
  }

  #process(): object {
    const kill = (pid: number, signal?: string | number): true => {
      if (servers.has(pid)) {
        if (signal !== 0) servers.end(pid);
        return true;
      }
      if (apps.some((app) => app.pid === pid && !app.hasEnded)) return true;
      throw Object.assign(new Error('kill ESRCH'), { code: 'ESRCH' });
    };
    const output = { on() {}, writableLength: 0, write: (line: string) => process.stdout.write(line) };
    const own = Object.create(process, {
      pid: { value: this.pid },
      env: { value: { ...process.env } },
      kill: { value: kill },
      stdout: { value: output },
      stderr: { value: output },
    });
    // With listeners of its own.
    Reflect.apply(EventEmitter, own, []);
    return own;
  }
}

/** On the other machine, which has a disk and a time of its own. */
function startService(builtins: Record<string, object>, process: object) {
  const timers = timersOf({ hasEnded: false });
  const files = new PlayedDisk({ mustLive() {} } as App).files();
  const own: Record<string, object> = {
    'node:fs': files,
    'node:fs/promises': files.promises,
    'node:timers/promises': { ...promises, setTimeout: timers.pause },
    ...builtins,
  };
  const require = (name: string): unknown => own[name] ?? load(name);
  return load(join(FOLDER, 'machine.js'))({ ...timers, Math: mathematics, process, computer: {}, require });
}

/** Answers the first truth that does not hold. */
async function playDay(steps: readonly Step[]): Promise<Fault | undefined> {
  const folder = mkdtempSync(join(FOLDER, 'day-'));
  cpSync(PROJECT, join(folder, 'project'), { recursive: true });
  Object.assign(process.env, {
    HOME: folder,
    TMPDIR: folder,
    RERORUV_CONFIG_ROOT: join(folder, 'config'),
    RERORUV_TEST_OFFLINE_MARK: join(folder, 'offline'),
  });
  [apps, journal, servers] = [[], new Journal(), new PlayedServers()];
  beginDay();
  machine = new PlayedMachine(startService);
  try {
    let [app, other]: [App, App?] = [new App()];
    for (let from = 0; ;) {
      const isNew = app.at < 0;
      const news = await app.live(steps, from);
      if (typeof news !== 'string') return news;
      await settle();
      // One that the person turns back to may have been about to end.
      if (isNew && app.at < from) return { broken: 'the app starts', what: 'It ended.', at: from - 1 };
      from = app.at + 1;
      // The person turns to the other app, or starts one.
      [app, other] = [other && !other.hasEnded ? other : new App(), app.hasEnded ? undefined : app];
    }
  } finally {
    for (const app of apps) app.close();
    await settle();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

playWhenAsked(playDay);
