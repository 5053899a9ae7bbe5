/*
 * Reads the icons of installed programs, and which program opens folders, from the system and
 * keeps both in memory. A call of harvest fills the cache through one of two ways, the Swift
 * program on macOS or the desktop entries on Linux; iconOf and defaultHandler only read what it
 * left there. Until the first harvest has ended, they may have nothing to tell.
 */
import { basename } from 'node:path';
import { runProgram } from '../base/run-program.ts';
import { type Log, Logger } from '../base/logger.ts';
import {
  desktopEntryFolders,
  findLinuxDesktopEntryForExecutable,
  type LinuxDesktopEntry,
  loadLinuxDesktopEntries,
  readLinuxIcon,
  readProgramIcon,
} from './linux-desktop-entries.ts';

/** What the system opens folders with. */
export interface DefaultFolderHandler {
  /**
   * On Linux this is the path of the desktop entry, not of a program.
   */
  path: string;
  name?: string;
  iconDataUrl?: string;
}

export interface EditorIconOptions {
  platform: NodeJS.Platform;
  environment(): Promise<Record<string, string>>;
  /** The program for macOS's `swift` that prints the icons of applications. */
  harvester: string;
  log?: Log;
}

const XDG_MIME_TIMEOUT_MS = 5_000;
const HARVEST_TIMEOUT_MS = 30_000;
const HARVEST_MAX_BUFFER = 64 * 1024 * 1024;

/** The icons of programs, and the system's own handler of folders; each is looked up once. */
export class EditorIcons {
  readonly #with: EditorIconOptions;
  readonly #log: Log;
  /** An empty text for a program without an icon. */
  readonly #cache = new Map<string, string>();
  /** Null when there is none, absent while nobody has looked. */
  #defaultHandler: DefaultFolderHandler | null | undefined;

  constructor(options: EditorIconOptions) {
    this.#with = options;
    this.#log = options.log ?? Logger;
  }

  get defaultHandler(): DefaultFolderHandler | null | undefined {
    return this.#defaultHandler;
  }

  iconOf(path: string): string | undefined {
    // The empty text of a program without an icon becomes undefined here, so callers can't tell it
    // from one not yet looked up.
    return this.#cache.get(path) || undefined;
  }

  async harvest(paths: readonly string[]): Promise<void> {
    const missing = paths.filter((path) => !this.#cache.has(path));
    // Even without new paths the first call goes on, since the folder handler is still unknown.
    if (missing.length === 0 && this.#defaultHandler !== undefined) return;
    if (this.#with.platform === 'darwin') await this.#harvestMac(missing);
    else if (this.#with.platform === 'linux') await this.#harvestLinux(missing);
    // Whatever the lookup left open is now settled as "none": null for the handler and an empty
    // text for each path. Otherwise every later call would search again.
    this.#defaultHandler ??= null;
    for (const path of missing) if (!this.#cache.has(path)) this.#cache.set(path, '');
  }

  async #harvestLinux(paths: readonly string[]): Promise<void> {
    const env = await this.#with.environment();
    const home = env['HOME'] ?? '';
    const entries = await loadLinuxDesktopEntries(desktopEntryFolders(env));
    // An entry without a readable icon, or no entry at all, gets the generic program icon.
    const iconOf = async (entry: LinuxDesktopEntry | undefined): Promise<string | undefined> =>
      (entry && (await readLinuxIcon(entry.icon, home))) ?? readProgramIcon();
    if (this.#defaultHandler === undefined) {
      const { stdout } = await runProgram('xdg-mime', ['query', 'default', 'inode/directory'], {
        env,
        timeoutMs: XDG_MIME_TIMEOUT_MS,
        maxBytes: 65_536,
      });
      const id = stdout.toString('utf8').trim();
      // The answer is a bare file name such as "files.desktop", so it is compared with the last
      // part of each entry's path.
      const entry = id === '' ? undefined : entries.find(({ path }) => basename(path) === id);
      const icon = entry && (await iconOf(entry));
      this.#defaultHandler = entry ? { path: entry.path, name: entry.name, ...(icon && { iconDataUrl: icon }) } : null;
    }
    for (const path of paths)
      this.#cache.set(path, (await iconOf(findLinuxDesktopEntryForExecutable(entries, path))) ?? '');
  }

  /** One run for all: starting the interpreter takes longer than the icons. */
  async #harvestMac(paths: readonly string[]): Promise<void> {
    const flags = this.#defaultHandler === undefined ? ['--default-folder-app'] : [];
    const { end, code, stdout, stderr } = await runProgram('swift', [this.#with.harvester, ...flags, ...paths], {
      timeoutMs: HARVEST_TIMEOUT_MS,
      maxBytes: HARVEST_MAX_BUFFER,
    });
    // A failed run is only logged. The lines it printed before are still used below.
    if (end !== 'exit' || code !== 0)
      this.#log.error('The icons of editors could not be read:', stderr.toString('utf8').trim() || end);
    for (const line of stdout.toString('utf8').split('\n')) {
      // Each line holds a kind, a path and a base64 PNG, separated by tabs. Missing fields become
      // empty texts, so an ICON line without a picture is stored as "no icon".
      const [kind, path = '', png = ''] = line.split('\t');
      const icon = png && `data:image/png;base64,${png}`;
      if (kind === 'ICON') this.#cache.set(path, icon);
      if (kind === 'DEFAULT') this.#defaultHandler = path ? { path, ...(icon && { iconDataUrl: icon }) } : null;
    }
  }
}
