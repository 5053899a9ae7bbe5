import { spawn, spawnSync, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  statfsSync,
  writeFileSync,
} from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import type { Duplex } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import { errorCode } from '../../lib/error-code.ts';
import { DevToolsConnection } from './devtools-connection.ts';

const ENOUGH_SHARED_MEMORY = 4e9;
const NEW_PROFILE_BYTES = 16e6;
const USED_PROFILE_BYTES = 64 * 1024;
/** One that hangs is gone after half a second. */
const PAGES_LIMIT_MS = 1_000;
/** So long after a page has gone the browser is still writing what the page had stored. */
const WRITING_MS = 100;
const LAST_WORDS_MS = 200;
const COMPLAINT_LENGTH = 20_000;

interface BrowserProcessOptions {
  readonly program: string;
  readonly profile: string;
  readonly flags: readonly string[];
  /** For a profile that has none yet. */
  readonly preferences?: object;
  readonly environment?: NodeJS.ProcessEnv;
}

/** One run of the browser program, with the line to it. */
export class BrowserProcess {
  readonly connection: DevToolsConnection;
  /** Settles with a sentence when the process has ended, for whatever reason. */
  readonly ended: Promise<string>;
  readonly #child: ChildProcess;
  /** By target: pages that were told to close and are still there. */
  readonly #closing = new Map<string, PromiseWithResolvers<void>>();
  #complaint = '';

  constructor({ program, profile, flags, preferences, environment }: BrowserProcessOptions) {
    writePreferences(profile, preferences);
    const folder = realpathSync(profile);
    removeForeignLock(folder);
    this.#child = spawn(program, [...commonFlags(folder), ...flags], {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // On a desktop without a session bus the browser would start one of its own.
      env: {
        DBUS_SESSION_BUS_ADDRESS: 'disabled:',
        // Memory of pages is not left in a folder that nobody would remove with the profile.
        BREAKPAD_DUMP_LOCATION: join(profile, 'Crash Reports'),
        ...process.env,
        ...localeForPaths(),
        ...environment,
      },
      // Ctrl+C in a terminal reaches the whole group; the pages must stay until the program has saved.
      detached: true,
    });
    this.connection = new DevToolsConnection(this.#child.stdio[3] as Duplex, this.#child.stdio[4] as Duplex);
    this.connection.root.on('Target.detachedFromTarget', ({ targetId }) => this.#pageGone(targetId));
    this.#child.stderr?.on('data', (data: Buffer) => {
      this.#complaint = (this.#complaint + data.toString()).slice(-COMPLAINT_LENGTH);
    });
    this.ended = new Promise<string>((resolve) => {
      const end = (reason: string): void => {
        this.connection.close(`${reason} ${lastWords(this.#complaint)}`.trim());
        resolve(reason);
      };
      this.#child.on('error', (error) => end(`The browser could not be started: ${error.message}.`));
      this.#child.on('exit', (code, signal) => {
        const reason = signal ? `The browser was ended by ${signal}.` : `The browser ended with code ${code}.`;
        // What it said last is read after its end.
        const isSilent = code === 0 ? undefined : Promise.race([once(this.#child, 'close'), pause(LAST_WORDS_MS)]);
        void Promise.resolve(isSilent).then(() => end(reason));
      });
    });
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  /** The signal that ended it, if one did. */
  get signal(): NodeJS.Signals | null {
    return this.#child.signalCode;
  }

  /** Fails when the process has ended, with the last thing it said. */
  async failure(): Promise<never> {
    const reason = await this.ended;
    throw new Error(`${reason} ${lastWords(this.#complaint)}`.trim());
  }

  closePage(targetId: string): void {
    this.#closing.getOrInsertComputed(targetId, () => Promise.withResolvers());
    this.connection.root.send('Target.closeTarget', { targetId }).catch(() => this.#pageGone(targetId));
  }

  /** What pages have stored in the last minute is written when they close. A browser that ends at the same time may not get to it. */
  async close(): Promise<void> {
    const pages = Promise.all(this.#closing.values().map(({ promise }) => promise));
    await Promise.race([pages.then(() => pause(WRITING_MS)), pause(PAGES_LIMIT_MS), this.ended]);
    this.connection.root.tell('Browser.close', {});
    await this.ended;
  }

  kill(): void {
    this.#child.kill('SIGKILL');
  }

  #pageGone(targetId: string): void {
    this.#closing.get(targetId)?.resolve();
    this.#closing.delete(targetId);
  }
}

/** A crash is followed by where it happened, line by line. */
function lastWords(complaint: string): string {
  const lines = complaint.trim().split('\n');
  return (lines.find((line) => line.includes(':FATAL:')) ?? lines.at(-1) ?? '').replace(/^\[[^\]]*\] /, '');
}

const profileFlag = (profile: string): string => `--user-data-dir=${profile}`;

/**
 * The browser refuses a profile whose lock names another machine, or a browser at work. A home that was copied, or whose
 * machine got another name, brings such a lock along.
 */
function removeForeignLock(profile: string): void {
  const lock = join(profile, 'SingletonLock');
  let owner: string;
  try {
    owner = readlinkSync(lock);
  } catch {
    return;
  }
  const [, host, pid] = /^(.*)-(\d+)$/.exec(owner) ?? [];
  if (host !== hostname() || !mayHold(`/proc/${pid}/cmdline`, profile)) rmSync(lock, { force: true });
}

/** Where the system doesn't tell, the browser decides. */
function mayHold(commandLine: string, profile: string): boolean {
  try {
    return readFileSync(commandLine, 'utf8').includes(profileFlag(profile));
  } catch {
    return true;
  }
}

function commonFlags(profile: string): string[] {
  return [
    '--remote-debugging-pipe',
    profileFlag(profile),
    // Not in the user's cache folder, where nobody would count it or remove it with the profile.
    `--disk-cache-dir=${profile}`,
    '--enable-unsafe-extension-debugging',
    '--no-startup-window',
    '--no-first-run',
    '--no-default-browser-check',
    // Little is fetched for the browser itself.
    '--disable-background-networking',
    '--disable-component-update',
    ...(hasLittleSharedMemory() ? ['--disable-dev-shm-usage'] : []),
    // Light text on dark surfaces is drawn, and pages scroll, as on the other systems.
    ...(process.platform === 'win32' ? ['--disable-lcd-text', '--enable-smooth-scrolling'] : []),
    // The browser's sandbox does not work for root.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  ];
}

/** In a locale that is not installed, or not of Unicode, the browser finds no file whose path goes beyond ASCII. */
function localeForPaths({ LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = process.env): NodeJS.ProcessEnv {
  if (process.platform !== 'linux') return {};
  const { stdout, stderr } = spawnSync('locale', ['charmap'], { encoding: 'utf8' });
  if (!stdout || (stdout.trim() === 'UTF-8' && stderr === '')) return {};
  const language = LANGUAGE || LC_ALL || LC_MESSAGES || LANG;
  return { LC_ALL: 'C.UTF-8', ...(language && { LANGUAGE: language }) };
}

/** Containers often have so little that pages crash. */
function hasLittleSharedMemory(): boolean {
  if (process.platform !== 'linux' || !existsSync('/dev/shm')) return false;
  return freeBytes('/dev/shm') < ENOUGH_SHARED_MEMORY;
}

function freeBytes(folder: string): number {
  const { blocks, bavail, bsize } = statfsSync(folder);
  // Some file systems don't say.
  return blocks === 0 ? Infinity : bavail * bsize;
}

/** Keeps the browser from offering translations and password storage. */
function writePreferences(profile: string, preferences: object | undefined): void {
  const folder = join(profile, 'Default');
  mkdirSync(folder, { recursive: true });
  const file = join(folder, 'Preferences');
  // The browser would ask in words of its own or say nothing, and never show a page.
  if (freeBytes(folder) < (existsSync(file) ? USED_PROFILE_BYTES : NEW_PROFILE_BYTES))
    throw Object.assign(new Error(`ENOSPC: no space left on device, write '${file}'`), { code: 'ENOSPC' });
  try {
    writeFileSync(
      file,
      JSON.stringify({ translate: { enabled: false }, credentials_enable_service: false, ...preferences }),
      { flag: 'wx' },
    );
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
  }
}
