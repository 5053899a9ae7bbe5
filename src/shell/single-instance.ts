import { once } from 'node:events';
import { chmodSync, closeSync, mkdirSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createConnection, createServer, type Server, type Socket } from 'node:net';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { text } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import type { Launch } from './app.ts';
import { areApart, type Screens, screensOf } from './display.ts';
import { Signal } from './signal.ts';

const BUSY = 5;
/** The first process may hold the lock and not listen yet. */
const ANSWER_TIME = 5_000;
/** An orderly end stops agents and writes the browser's storage. One that takes longer is cut off. */
const END_TIME = 30_000;
const MAX_LAUNCH = 1024 * 1024;
/** The system's limit for the address of a socket, less its final zero. */
const MAX_SOCKET_PATH = 107;

/** The first process shows this one's user no window, and goes on. */
export class RunsUnseen extends Error {}

const inOtherSession = (pid: string): string =>
  `It already runs in another session of yours, and its window is there. Quit it there, or with "kill ${pid}", to have it here.`;
const withoutDisplay = (pid: string): string =>
  `It already runs without a display, where nobody sees it, and is at work. End it with "kill ${pid}" first.`;
const endsTooLong = (pid: string): string =>
  `The one that ran before is still ending. End it with "kill -9 ${pid}" first.`;
const onOtherMachine = (machine: string): string =>
  `It already runs on ${machine}, another machine with the same home folder, and its window is there. Quit it there to have it here. If ${machine} was switched off meanwhile, try again in two minutes.`;

/**
 * Lets one process at a time run on a folder, and tells it of later launches. Who is first is decided by a lock that
 * the system drops with its process; a socket file alone would outlive a crash.
 */
export class SingleInstance {
  readonly #folder: string;
  readonly #screens: Screens;
  readonly #siblings: readonly string[];
  readonly #launched = new Signal<Launch>();
  readonly onLaunch = this.#launched.subscribe;
  #lock: DatabaseSync | undefined;
  #server: Server | undefined;
  #isUnseen = false;
  /** Whether this process ends for another launch, whose user may not see it. */
  makeWay: (isUnseen: boolean) => boolean = () => false;

  /** The siblings are folders whose processes work on the same data, and may do so beside this one on one machine alone. */
  constructor(parent: string, screens = screensOf(), siblings: readonly string[] = []) {
    this.#folder = join(parent, 'instance');
    this.#screens = screens;
    this.#siblings = siblings.map((sibling) => join(sibling, 'instance'));
  }

  /** True when this process is the first, or has taken its place; otherwise the first has received `launch`. */
  async request(launch: Launch): Promise<boolean> {
    if (this.#lock) return true;
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
    chmodSync(this.#folder, 0o700);
    const lock = join(this.#folder, 'lock');
    this.#lock = takeLock(lock);
    if (!this.#lock) {
      const [answer, pid = ''] = (await this.#tell(launch)).split(' ');
      if (answer === 'ok') return false;
      if (answer === 'leaves') this.#lock = await lockOnceFree(lock);
      const why = answer === 'elsewhere' ? inOtherSession : answer === 'leaves' ? endsTooLong : withoutDisplay;
      if (!this.#lock) throw new RunsUnseen(why(pid));
    }
    this.#isUnseen = !launch.hasDisplay;
    this.#noteMachine();
    await this.#refuseBesideOtherMachine();
    await this.#listen();
    return true;
  }

  release(): void {
    this.#server?.close();
    this.#lock?.close();
    this.#lock = undefined;
  }

  async #listen(): Promise<void> {
    const path = join(this.#folder, 'socket');
    rmSync(path, { force: true });
    const server = createServer({ allowHalfOpen: true }, (socket) => void this.#receive(socket));
    await withShortPath(
      this.#folder,
      (short) => new Promise<void>((resolve, reject) => server.once('error', reject).listen(short, resolve)),
    );
    chmodSync(path, 0o600);
    server.unref();
    this.#server = server;
  }

  /** A home folder on the network is that of several machines, whose sockets don't reach each other. */
  #noteMachine(): void {
    try {
      writeFileSync(join(this.#folder, 'machine'), hostname());
    } catch {
      // The disk is full. Whoever starts it on another machine is told that it does not answer.
    }
  }

  async #refuseBesideOtherMachine(): Promise<void> {
    for (const folder of this.#siblings) {
      const machine = otherMachine(folder);
      // This one may have got another name meanwhile.
      if (!machine || (await listensHere(folder))) continue;
      const lock = takeLock(join(folder, 'lock'));
      lock?.close();
      if (lock) continue;
      this.release();
      throw new RunsUnseen(onOtherMachine(machine));
    }
  }

  async #receive(socket: Socket): Promise<void> {
    // A launch that gave up waiting is no longer there for its answer.
    socket.on('error', () => {});
    try {
      const chunks: Buffer[] = [];
      for await (const chunk of socket.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
        chunks.push(chunk);
        if (socket.bytesRead > MAX_LAUNCH) throw new RangeError('Too long for a launch');
      }
      const launch: unknown = JSON.parse(Buffer.concat(chunks).toString());
      if (!isLaunch(launch)) throw new TypeError('Not a launch');
      const wantsToSee = this.#isUnseen && launch.hasDisplay === true;
      const shown = areApart(this.#screens, launch.screens ?? []) ? 'elsewhere' : 'ok';
      const leaves = this.makeWay(wantsToSee);
      socket.end(`${leaves ? 'leaves' : wantsToSee ? 'stays' : shown} ${process.pid}`);
      if (!leaves && !wantsToSee) this.#launched.emit(launch);
    } catch {
      socket.destroy();
    }
  }

  async #tell(launch: Launch): Promise<string> {
    for (const deadline = performance.now() + ANSWER_TIME; performance.now() < deadline; await delay(50)) {
      const answer = await withShortPath(this.#folder, (path) => ask(path, JSON.stringify(launch))).catch(() => '');
      if (answer !== '') return answer;
      const machine = otherMachine(this.#folder);
      if (machine) throw new RunsUnseen(onOtherMachine(machine));
    }
    throw new Error('The program is already running, but it does not answer. End it and try again.');
  }
}

/** Where the process of the folder runs, or ran last, if that is not here. */
function otherMachine(folder: string): string {
  try {
    const machine = readFileSync(join(folder, 'machine'), 'utf8');
    return machine === hostname() ? '' : machine;
  } catch {
    return '';
  }
}

function takeLock(path: string): DatabaseSync | undefined {
  const lock = new DatabaseSync(path, { timeout: 0 });
  try {
    lock.exec('BEGIN EXCLUSIVE');
    return lock;
  } catch (error) {
    lock.close();
    if ((error as { errcode?: number }).errcode === BUSY) return undefined;
    throw error;
  }
}

async function lockOnceFree(path: string): Promise<DatabaseSync | undefined> {
  let lock: DatabaseSync | undefined;
  for (const deadline = performance.now() + END_TIME; !lock && performance.now() < deadline; await delay(50))
    lock = takeLock(path);
  return lock;
}

/** Names the socket through an open folder where its full path would be too long. */
async function withShortPath<T>(folder: string, use: (path: string) => Promise<T>): Promise<T> {
  const path = join(folder, 'socket');
  if (Buffer.byteLength(path) <= MAX_SOCKET_PATH || process.platform !== 'linux') return await use(path);
  const handle = openSync(folder, 'r');
  try {
    return await use(`/proc/self/fd/${handle}/socket`);
  } finally {
    closeSync(handle);
  }
}

const listensHere = (folder: string): Promise<boolean> =>
  withShortPath(folder, async (path) => {
    const socket = createConnection(path);
    try {
      await once(socket, 'connect');
      return true;
    } catch {
      return false;
    } finally {
      socket.destroy();
    }
  });

async function ask(path: string, question: string): Promise<string> {
  const socket = createConnection(path);
  socket.setTimeout(ANSWER_TIME, () => socket.destroy());
  socket.end(question);
  return await text(socket);
}

function isLaunch(value: unknown): value is Launch {
  return (
    typeof value === 'object' &&
    value !== null &&
    'argv' in value &&
    'cwd' in value &&
    Array.isArray(value.argv) &&
    value.argv.every((each) => typeof each === 'string') &&
    typeof value.cwd === 'string'
  );
}
