import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { chromium, type Browser, type Page } from 'playwright-core';
import { TRUSTS_SYSTEM } from '../src/main/base/proxy-settings.ts';
import { LEAN_START } from '../src/main/bootstrap/allocator.ts';
import { searchPath, withoutDialogPrograms } from './support/programs.ts';
import { notePage, noteProcess, recordingFlags, recordPage } from './support/ran-code.ts';
import { findSeenText } from './support/seen-text.ts';

const projectRoot = join(import.meta.dirname, '..');
const WORKSPACE = 'https://app.reroruv.invalid/index.html';

/** OpenCode then calls nobody, and offers none of its own models. With all that it knows, each start takes twice the work. */
export const OPENCODE_OFFLINE = {
  OPENCODE_MODELS_PATH: join(import.meta.dirname, 'support/opencode-catalog.json'),
  OPENCODE_DISABLE_MODELS_FETCH: '1',
  OPENCODE_DISABLE_FREE_MODELS: '1',
  OPENCODE_DISABLE_AUTOUPDATE: '1',
  // Each of its processes lives for seconds. To compile its code once more, for speed, takes more work than it saves.
  BUN_JSC_useDFGJIT: '0',
};

/** The homes that are being removed. */
export const removals: Promise<void>[] = [];

/** A home folder of its own, which outlives restarts of the app in it. */
export class TestHome {
  readonly folder = mkdtempSync(join(tmpdir(), 'reroruv-home-'));
  readonly configRoot = join(this.folder, '.config/hollowmere/reroruv');
  readonly profile = join(this.configRoot, 'dev-browser-profile');
  /** While this file exists the app takes its device for offline. */
  readonly offlineMark = join(this.folder, 'offline');

  /** The browser profile of the ordinary instance, or of the extra one in a slot. */
  profileOf(slot?: number): string {
    return slot === undefined ? this.profile : join(this.configRoot, `electron-instances/slot-${slot}`);
  }

  /** A folder that a person could open as a project. */
  makeFolder(name: string): string {
    const path = join(this.folder, name);
    mkdirSync(path, { recursive: true });
    return path;
  }

  /** Every process that was started for this home and still runs. */
  processes(): number[] {
    return processesWith('environ', `HOME=${this.folder}\0`);
  }

  /** A browser writes over its environment, but its command line names its profile. */
  browsers(): number[] {
    return processesWith('cmdline', `--user-data-dir=${this.folder}/`);
  }

  /** Ends all of them at once, as a power failure does. */
  endProcesses(): void {
    for (const pid of [...this.processes(), ...this.browsers()]) endProcess(pid);
  }

  [Symbol.dispose](): void {
    this.endProcesses();
    // One file after the other, those of an installed app would take half a minute where each waits for the disk.
    removals.push(rm(this.folder, { recursive: true, force: true, maxRetries: 5 }));
  }
}

export interface StartOptions {
  /** What dialogs answer, one after the other, instead of appearing. */
  dialogAnswers?: unknown[];
  environment?: Record<string, string>;
  /** The programs of agents that are installed beside Claude Code; Codex, if it is set up in this home. */
  agents?: string[];
  /** An X display to draw real windows on. */
  display?: string;
  /** Starts an extra instance beside the ordinary one. */
  slot?: number;
  /** Paths on the command line. */
  paths?: string[];
  /** The app's program, where it is not the one that was built. */
  program?: string;
  /** The way that an installed build starts, which saves one start of Node.js. */
  byLauncher?: boolean;
}

/** What the apps that ended since a test began showed and logged last. */
export const lastSeen: string[] = [];

/** The app in a process of its own, with a hand on its window. */
export class RunningApp {
  readonly process: ChildProcess;
  readonly page: Page;
  readonly #browser: Browser;
  readonly #output: string[];

  private constructor(process: ChildProcess, { browser, page }: AppWindow, output: string[]) {
    this.process = process;
    this.#browser = browser;
    this.page = page;
    this.#output = output;
  }

  static async start(home: TestHome, options: StartOptions = {}): Promise<RunningApp> {
    rmSync(portFile(home, options.slot), { force: true });
    const { child, output } = launch(home, options);
    try {
      const window = await openWindow(
        home,
        () => {
          if (child.exitCode !== null) throw new Error(`The app ended with code ${child.exitCode}`);
        },
        options.slot,
      );
      return new RunningApp(child, window, output);
    } catch (error) {
      child.kill('SIGKILL');
      throw new Error(`${error instanceof Error ? error.message : String(error)}\n${output.join('')}`, {
        cause: error,
      });
    }
  }

  get output(): string {
    return this.#output.join('');
  }

  /** Ends the app as the system does at log-out, and answers its exit code. */
  async stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<number | null> {
    await Promise.all([notePage(this.page), noteProcess(this.process)]);
    this.process.kill(signal);
    if (this.process.exitCode === null && this.process.signalCode === null) await once(this.process, 'exit');
    await this.#browser.close().catch(() => undefined);
    return this.process.exitCode;
  }

  async screenshot(name: string): Promise<void> {
    const folder = join(projectRoot, 'test-results');
    mkdirSync(folder, { recursive: true });
    await this.page.screenshot({ path: join(folder, `${name}.png`) });
  }

  async [Symbol.asyncDispose](): Promise<void> {
    const text = await this.page.innerText('body', { timeout: 1000 }).catch(String);
    // What stands beside a long conversation, and asks about it, comes last.
    const shown = text.length > 6000 ? `${text.slice(0, 3000)}\n…\n${text.slice(-3000)}` : text;
    lastSeen.push(`${shown}\n--- log ---\n${this.output.slice(-5000)}`);
    await this.stop('SIGKILL');
  }
}

export function processesWith(file: 'environ' | 'cmdline', mark: string): number[] {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .filter((pid) => {
      try {
        return readFileSync(`/proc/${pid}/${file}`, 'latin1').includes(mark);
      } catch {
        return false;
      }
    })
    .map(Number);
}

/** A process may end by itself at any moment. */
export function endProcess(pid: number, signal: NodeJS.Signals = 'SIGKILL'): void {
  try {
    process.kill(pid, signal);
  } catch {}
}

export interface AppWindow {
  browser: Browser;
  page: Page;
}

const portFile = (home: TestHome, slot?: number): string => join(home.profileOf(slot), 'DevToolsActivePort');

/** An installed build unpacks itself first. */
const START_MS = 120_000;
/** What takes a second on a calm machine takes long beside other tests. */
const STEP_MS = 60_000;
const NEXT_BROWSER_MS = 250;
const JOIN_MS = 10_000;

/** Joins the window of the app that runs in this home, as soon as there is one. */
export async function openWindow(home: TestHome, check: () => void = () => {}, slot?: number): Promise<AppWindow> {
  const { browser, page } = await waitFor(async () => {
    check();
    if (!existsSync(portFile(home, slot))) return undefined;
    const [port, path] = readFileSync(portFile(home, slot), 'utf8').split('\n');
    if (!port || !path) return undefined;
    // The file may still tell of a browser that has ended.
    const joined = await chromium
      .connectOverCDP(`ws://127.0.0.1:${port}${path}`, { noDefaults: true })
      .catch(() => pause(NEXT_BROWSER_MS, undefined));
    if (!joined) return undefined;
    const isWindow = (each: Page): boolean => each.url().startsWith(WORKSPACE);
    const found = await waitFor(() => joined.contexts()[0]?.pages().find(isWindow), JOIN_MS).catch(() => undefined);
    if (found) return { browser: joined, page: found };
    // Whoever joined while a page was crashed never hears that it is back.
    return joined.close().then(() => undefined);
  }, START_MS);
  page.setDefaultTimeout(STEP_MS);
  // Without a listener the test client would answer the page's close question beside the app.
  page.on('dialog', () => {});
  findSeenText(page);
  await recordPage(page);
  return { browser, page };
}

/** Starts the app without waiting for its window. */
export function launch(
  home: TestHome,
  {
    dialogAnswers = [],
    environment = {},
    agents = existsSync(join(home.folder, '.codex')) ? ['codex'] : [],
    display,
    slot,
    paths = [],
    program = join(projectRoot, 'out/main/entry.js'),
    byLauncher = false,
  }: StartOptions = {},
): { child: ChildProcess; output: string[] } {
  const answers = join(home.folder, `dialog-answers-${slot ?? 0}.json`);
  writeFileSync(answers, JSON.stringify(dialogAnswers));
  const { DISPLAY: _display, WAYLAND_DISPLAY: _wayland, DBUS_SESSION_BUS_ADDRESS: _bus, ...inherited } = process.env;
  const temporary = join(home.folder, 'tmp');
  mkdirSync(temporary, { recursive: true });
  const path = searchPath(join(home.folder, '.programs'), agents);
  const start = [process.execPath, ...recordingFlags, program, ...paths];
  const [file = '', ...rest] = byLauncher
    ? ['/bin/sh', '-c', `${LEAN_START}\nexec "$0" ${TRUSTS_SYSTEM} "$@"`, ...start]
    : start;
  const child = spawn(file, rest, {
    cwd: home.folder,
    env: {
      ...inherited,
      HOME: home.folder,
      TMPDIR: temporary,
      XDG_CONFIG_HOME: join(home.folder, '.config'),
      XDG_CACHE_HOME: join(home.folder, '.cache'),
      XDG_DATA_HOME: join(home.folder, '.local/share'),
      PATH: display ? withoutDialogPrograms(path, join(home.folder, '.desktop')) : path,
      // Where no graphics card draws, a mark that turns takes a fifth of a core for as long as an agent works.
      RERORUV_BROWSER_FLAGS: '--remote-debugging-port=0 --force-prefers-reduced-motion',
      RERORUV_DEV_LOG: '1',
      RERORUV_TEST_DIALOG_ANSWERS: answers,
      // Cline is installed, and its models would be looked up outside.
      RERORUV_CLINE_API_URL: 'http://127.0.0.1:2',
      RERORUV_TEST_OFFLINE_MARK: home.offlineMark,
      // Tests don't depend on how busy the machine is.
      TDL_FORCE_ADMISSION: 'proceed',
      ...OPENCODE_OFFLINE,
      ...(display && { DISPLAY: display }),
      ...(slot !== undefined && { RERORUV_INSTANCE_SLOT: String(slot) }),
      ...environment,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  const output: string[] = [];
  child.stdout?.on('data', (data: Buffer) => output.push(data.toString()));
  child.stderr?.on('data', (data: Buffer) => output.push(data.toString()));
  return { child, output };
}

export async function waitFor<T>(look: () => T | undefined | Promise<T | undefined>, limitMs = STEP_MS): Promise<T> {
  const began = Date.now();
  for (;;) {
    const found = await look();
    if (found !== undefined) return found;
    const waited = Date.now() - began;
    if (waited > limitMs) throw new Error(`Waited ${limitMs} ms for nothing`);
    // What takes long is looked for less often, as each look takes work, too.
    await pause(Math.min(20 + waited / 20, 200));
  }
}
