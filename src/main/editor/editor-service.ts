/*
 * Finds out which editors and terminals are installed and opens folders and files in them. detect
 * looks up each row of the table, harvests the icons and puts the system's own entry first.
 * openInEditor sends files meant for a terminal to vim inside it and everything else to the
 * editor's program, then to macOS's `open`, then to the system's choice. The two share
 * EditorIcons: the folder handler found by detect decides what "system" means when opening, so
 * before the first detection that choice goes straight to openDefault.
 */
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { succeeds } from '../../lib/async/succeeds.ts';
import { APP_SLUG } from '../../lib/brand.ts';
import { posixWord } from '../../lib/commands/shell-words.ts';
import { SingleFlight } from '../../lib/async/single-flight.ts';
import { errorText } from '../../lib/error-text.ts';
import type { DetectedEditor } from '../../lib/types/editor.ts';
import { mapInBatches } from '../../lib/async/work-queue.ts';
import { executableFinder } from '../base/executable-path.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';
import { type Log, Logger } from '../base/logger.ts';
import { pathIsAccessible } from '../base/stored-files.ts';
import {
  appleScriptArguments,
  cliArguments,
  macAppName,
  macFolderArguments,
  macTerminalArguments,
  terminalFileArguments,
  vimCommand,
} from './editor-commands.ts';
import { EditorIcons } from './editor-icons.ts';
import {
  EDITOR_DEFINITIONS,
  type EditorDefinition,
  SYSTEM_TERMINAL_CANDIDATES,
  TERMINAL_EDITOR_IDS,
} from './editor-table.ts';

export type TargetKind = 'directory' | 'file';

export interface LaunchOptions {
  cwd?: string;
  env: Record<string, string | undefined>;
}

/** Starts a program that belongs to the user from then on. Fails when it can't be started. */
export type Launch = (program: string, args: readonly string[], options: LaunchOptions) => Promise<void>;

/**
 * Gives the full path of a program, or undefined when it isn't installed.
 */
type FindProgram = (name: string) => Promise<string | undefined>;

export interface EditorServiceOptions {
  /** Opens a file or folder with the program that the system has for it. */
  openDefault(target: string): Promise<void>;
  /** The folder of the program's own files. */
  resources: string;
  /**
   * What is left out from here on comes from the running process, launchDetached, the search path,
   * the disk and the app's log. The tests put their own in place.
   */
  platform?: NodeJS.Platform;
  launch?: Launch;
  findProgram?: FindProgram;
  exists?(path: string): Promise<boolean>;
  log?: Log;
}

/**
 * The script must stay long enough for Warp to open it, since starting `open` doesn't mean that it
 * has been read.
 */
const WARP_SCRIPT_LIFE_MS = 60_000;
const LOOKED_UP_AT_ONCE = 2;
const MAC_TERMINAL = '/System/Applications/Utilities/Terminal.app';

/** Opens projects and files in the editors, IDEs and terminals that the user has. */
export class EditorService {
  readonly #with: EditorServiceOptions;
  readonly #platform: NodeJS.Platform;
  readonly #launch: Launch;
  readonly #exists: (path: string) => Promise<boolean>;
  readonly #log: Log;
  readonly #icons: EditorIcons;
  readonly #detections = new SingleFlight<DetectedEditor[]>();

  constructor(options: EditorServiceOptions) {
    const {
      platform = process.platform,
      launch = launchDetached,
      exists = pathIsAccessible,
      log = Logger,
      resources,
    } = options;
    this.#with = options;
    this.#platform = platform;
    this.#launch = launch;
    this.#exists = exists;
    this.#log = log;
    this.#icons = new EditorIcons({
      platform,
      environment: editorEnvironment,
      harvester: join(resources, 'editor-icons.swift'),
      log,
    });
  }

  /** Everything that could open a project, the installed programs with their icons. */
  detect(): Promise<DetectedEditor[]> {
    return this.#detections.run('detect', async () => {
      const rows = EDITOR_DEFINITIONS.filter(({ id }) => id !== 'system');
      // One finder serves all rows, so the environment is built once per detection rather than
      // once per editor.
      const find = await this.#programFinder();
      const paths = await mapInBatches(rows, LOOKED_UP_AT_ONCE, (row) => this.#applicationPath(row, find));
      // Several rows may lead to the same path, which then needs only one lookup. This must be
      // done before #systemEntry, which reads the folder handler found here.
      await this.#icons.harvest([...new Set(paths.filter((path) => path !== undefined))]);
      const editors = rows.map(({ id, name }, index): DetectedEditor => {
        // Paths and rows are matched by position, so neither list may be filtered or sorted before
        // this point.
        const path = paths[index];
        const icon = path && this.#icons.iconOf(path);
        return { id, name, available: path !== undefined, ...(icon && { iconDataUrl: icon }) };
      });
      return [await this.#systemEntry(), ...editors];
    });
  }

  /** The first look at the programs takes a moment; this one nobody waits for. */
  warmUp(): void {
    this.detect().catch((error: unknown) => this.#log.dev('The installed editors could not be looked up:', error));
  }

  /** Settles when the program was asked to start; an editor that can't be started gives way to the system's own choice. */
  async openInEditor(editorId: string | undefined, target: string, given: TargetKind = 'directory'): Promise<void> {
    // The disk decides what the target is. The caller's word counts only when the target can't be
    // read, for example because it doesn't exist.
    const kind = await stat(target).then(
      (entry) => (entry.isDirectory() ? 'directory' : 'file'),
      () => given,
    );
    const editor = EDITOR_DEFINITIONS.find(({ id }) => id === editorId);
    // For "system" this is the terminal that handles folders, if there is one. For other ids it is
    // the editor itself, if it is a terminal.
    const terminal =
      editor?.id === 'system'
        ? this.#defaultTerminal()
        : editor && TERMINAL_EDITOR_IDS.has(editor.id)
          ? editor
          : undefined;
    if (kind === 'file' && terminal) return this.#openFileInTerminal(terminal, target);
    if (!editor || editor.id === 'system') return this.#openSystemDefault(target, kind);
    // Ghostty on macOS goes through `open` even if its command is installed.
    const program = this.#platform === 'darwin' && editor.id === 'ghostty' ? undefined : await this.#program(editor);
    if (program === undefined) return this.#openViaMacApp(editor, target);
    try {
      // The system terminal gets no argument for the folder, as cliArguments returns an empty list
      // for it, so the working folder is the only thing that takes it there.
      await this.#launch(program, cliArguments(editor.id, target), {
        env: await editorEnvironment(),
        ...(editor.id === 'terminal' && { cwd: target }),
      });
    } catch (error) {
      this.#log.dev(`${editor.name} could not be started:`, error);
      // Outside macOS this goes directly to the system's own program.
      await this.#openViaMacApp(editor, target);
    }
  }

  // Finding programs

  async #programFinder(): Promise<FindProgram> {
    return this.#with.findProgram ?? executableFinder(await buildProcessEnvironmentAsync());
  }

  async #applicationPath(row: EditorDefinition, find: FindProgram): Promise<string | undefined> {
    // On macOS an application bundle wins over a command on the search path.
    const app = await this.#macAppPath(row);
    if (app) return app;
    const program = await this.#program(row, find);
    // A program inside a bundle is traded for the bundle:
    // /Applications/Some.app/Contents/MacOS/some becomes /Applications/Some.app. The shortest
    // match picks the outermost bundle, and a path without one stays as it is.
    return (program && /^.+?\.app(?=\/)/.exec(program)?.[0]) || program;
  }

  async #macAppPath({ macApps = [] }: EditorDefinition): Promise<string | undefined> {
    if (this.#platform !== 'darwin') return undefined;
    const folders = [
      '/Applications',
      join(process.env['HOME'] ?? '', 'Applications'),
      '/System/Applications/Utilities',
    ];
    // Names come before folders: the first name found in any of the three folders wins over the
    // second name in /Applications.
    for (const name of macApps) {
      for (const folder of folders) {
        const path = join(folder, `${name}.app`);
        if (await this.#exists(path)) return path;
      }
    }
    return undefined;
  }

  async #program(row: EditorDefinition, finder?: FindProgram): Promise<string | undefined> {
    const find = finder ?? (await this.#programFinder());
    // The row's own command comes first. After it, cmux may be found inside its application
    // bundle, and the system terminal through its list of candidates, where the first one
    // installed wins. Other rows end with undefined.
    const own = row.cli === undefined ? undefined : await find(row.cli);
    if (own) return own;
    if (row.id === 'cmux') {
      const app = await this.#macAppPath(row);
      const bundled = app && join(app, 'Contents/Resources/bin/cmux');
      return bundled && (await this.#exists(bundled)) ? bundled : undefined;
    }
    for (const name of row.id === 'terminal' ? (SYSTEM_TERMINAL_CANDIDATES[this.#platform] ?? []) : []) {
      const found = await find(name);
      if (found) return found;
    }
    return undefined;
  }

  async #systemEntry(): Promise<DetectedEditor> {
    const handler = this.#icons.defaultHandler;
    // Three outcomes: the handler that was found; on macOS without one, Terminal if it is there;
    // elsewhere a plain entry. All are marked available, because openDefault needs no installed
    // editor.
    if (handler) {
      return {
        id: 'system',
        name: handler.name ?? applicationName(handler.path),
        available: true,
        ...(handler.iconDataUrl && { iconDataUrl: handler.iconDataUrl }),
      };
    }
    if (this.#platform !== 'darwin' || !(await this.#exists(MAC_TERMINAL)))
      return { id: 'system', name: 'System Default', available: true };
    // Found only if a row of the table led to this same path during the harvest.
    const icon = this.#icons.iconOf(MAC_TERMINAL);
    return { id: 'system', name: 'Terminal', available: true, ...(icon && { iconDataUrl: icon }) };
  }

  /** Some people let a terminal open their folders. */
  #defaultTerminal(): EditorDefinition | undefined {
    const handler = this.#icons.defaultHandler;
    // Undefined means that nobody has looked yet, and then no terminal is assumed. Null means that
    // macOS named no handler, and then Terminal is taken, as in #openSystemDefault.
    if (this.#platform !== 'darwin' || handler === undefined) return undefined;
    const name = handler ? applicationName(handler.path) : 'Terminal';
    // The application's name is compared with the row's name and with its bundle names. A handler
    // that is no terminal gives undefined, and the file goes to the system's choice.
    return EDITOR_DEFINITIONS.find(
      (row) => TERMINAL_EDITOR_IDS.has(row.id) && (row.name === name || row.macApps?.includes(name)),
    );
  }

  // Opening

  async #openSystemDefault(target: string, kind: TargetKind): Promise<void> {
    // Only a completed lookup without a handler leads here. Terminal is given a folder, so for a
    // file it gets the one that contains it.
    if (this.#platform === 'darwin' && this.#icons.defaultHandler === null && (await this.#exists(MAC_TERMINAL))) {
      // A failure to start becomes false instead of an error, and the system's choice follows
      // below.
      const started = await succeeds(
        this.#launch('open', ['-a', 'Terminal', kind === 'file' ? dirname(target) : target], {
          env: process.env,
        }),
      );
      if (started) return;
    }
    await this.#with.openDefault(target);
  }

  async #openViaMacApp(editor: EditorDefinition, target: string): Promise<void> {
    // Rows without a bundle name can't be passed to `open -a`.
    if (this.#platform !== 'darwin' || !editor.macApps) return this.#with.openDefault(target);
    try {
      await this.#launch('open', macFolderArguments(editor.id, macAppName(editor), target), { env: process.env });
    } catch (error) {
      this.#log.error(`${editor.name} could not be opened; the system's own program is used instead:`, error);
      await this.#with.openDefault(target);
    }
  }

  async #openFileInTerminal(terminal: EditorDefinition, file: string): Promise<void> {
    const folder = dirname(file);
    if (this.#platform !== 'darwin') {
      // Elsewhere than on macOS the terminal's own program is started in the file's folder, with
      // vim as its command. Without such a program the system opens the file.
      const program = await this.#program(terminal);
      if (program === undefined) return this.#with.openDefault(file);
      return this.#startTerminal(program, terminalFileArguments(terminal.id, program, file, this.#platform), folder);
    }
    const { id } = terminal;
    // Both are driven by AppleScript. The paths are arguments of the script, so no quoting is
    // needed here.
    if (id === 'terminal' || id === 'iterm2')
      return this.#startTerminal('osascript', appleScriptArguments(id, folder, file));
    if (id === 'warp') return this.#openFileViaWarp(macAppName(terminal), folder, file);
    const cmux = id === 'cmux' ? await this.#program(terminal) : undefined;
    // cmux takes the command as one text, so the file has to be quoted as a shell word. If its
    // program isn't found, the row is treated like the terminals below.
    if (cmux)
      return this.#startTerminal(cmux, [
        'new-workspace',
        '--cwd',
        folder,
        '--command',
        `vim ${posixWord(file)}`,
        '--focus',
        'true',
      ]);
    if (!terminal.macApps) return this.#with.openDefault(file);
    return this.#startTerminal('open', macTerminalArguments(id, macAppName(terminal), folder, file));
  }

  /** Warp takes no command, but opens a script. */
  async #openFileViaWarp(app: string, folder: string, file: string): Promise<void> {
    // Derived from the file's path, so the same file leads to the same script name and its old
    // script is replaced.
    const name = createHash('sha256').update(file).digest('hex').slice(0, 16);
    const script = join(tmpdir(), `${APP_SLUG}-vim-${name}.command`);
    // One that another user has laid there would be run as well.
    await rm(script, { force: true });
    // The flag "wx" makes the write fail if anything lies at this path again after the removal.
    // The mode lets the owner alone read and run the script. `exec` puts vim in the place of the
    // shell, so leaving vim also ends the script.
    await writeFile(script, `#!/bin/sh\ncd ${posixWord(folder)}\nexec ${vimCommand(file)}\n`, {
      mode: 0o700,
      flag: 'wx',
    });
    // The timer is detached from the event loop, so it doesn't hold the app open while it waits.
    setTimeout(() => {
      rm(script, { force: true }).catch((error: unknown) =>
        this.#log.error('failed to remove temporary Warp Vim launcher:', error),
      );
    }, WARP_SCRIPT_LIFE_MS).unref();
    await this.#startTerminal('open', ['-a', app, script]);
  }

  /**
   * Unlike opening a folder, this has no fallback: the error goes to the caller with the program's
   * short name, such as "xterm could not be started: ENOENT".
   */
  async #startTerminal(program: string, args: readonly string[], cwd?: string): Promise<void> {
    try {
      await this.#launch(program, args, { env: await editorEnvironment(), ...(cwd !== undefined && { cwd }) });
    } catch (error) {
      this.#log.error('failed to launch terminal command:', error);
      throw new Error(`${basename(program)} could not be started: ${errorText(error)}`, { cause: error });
    }
  }
}

/** What the user opens is theirs: it outlives the app, which never takes it for a leftover of its own. */
function editorEnvironment(): Promise<Record<string, string>> {
  return buildProcessEnvironmentAsync({ markOwned: false });
}

export const launchDetached: Launch = (program, args, options) =>
  new Promise((resolve, reject) => {
    // A process group of its own and no shared streams let the program run on when the app ends.
    const child = spawn(program, args, { ...options, detached: true, stdio: 'ignore' });
    // Comes instead of "spawn" when the program is missing or may not be run. Once "spawn" has
    // settled the promise, the exit code plays no part.
    child.once('error', reject);
    child.once('spawn', () => {
      // Without this the running program would keep the app's event loop alive.
      child.unref();
      resolve();
    });
  });

function applicationName(path: string): string {
  // /System/Applications/Utilities/Terminal.app becomes "Terminal", the form that the names in the
  // table are compared with.
  return basename(path).replace(/\.app$/, '');
}
