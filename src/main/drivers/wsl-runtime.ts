/*
 * Reaches harnesses inside Linux distributions by running the Windows launcher with small shell
 * scripts. WslHost lists the distributions, searches them for commands and builds launches whose
 * folder, arguments and variables have their Windows paths translated; it also reads and writes
 * files in the distribution's home folder. User values reach the scripts as positional parameters
 * or standard input and are never pasted into script text. The distribution list and translated
 * paths are remembered for a minute, and translations go through one queue.
 */
import { parseJson } from '../../lib/formats/parse-json.ts';
import { isRecord } from '../../lib/validation.ts';
import { runProgram } from '../base/run-program.ts';
import { resolveExecutablePathAsync } from '../base/executable-path.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';

/** A harness that is installed inside a Linux distribution of Windows. */
export interface WslRuntime {
  command: string;
  /** The launcher on Windows. */
  executable: string;
  /** The harness inside the distribution. */
  resolvedPath: string;
  target: { kind: 'wsl'; distribution: string };
}

export interface WslLaunch {
  command: string;
  args: string[];
  env: Record<string, string>;
}

/**
 * What WslHost needs from the machine, passed in so that a test can put its own launcher and
 * environment in place.
 */
export interface WslPrograms {
  findLauncher(): Promise<string | undefined>;
  environment(): Promise<Record<string, string>>;
  run: typeof runProgram;
}

const RUN_TIMEOUT_MS = 12_000;
const TRANSLATION_TIMEOUT_MS = 5_000;
/**
 * The default for a run; readHomeFile raises it to the size allowed for a home file.
 */
const MAX_OUTPUT_BYTES = 256 * 1024;
const MAX_HOME_FILE_BYTES = 4 * 1024 * 1024;
const MAX_JSON_CHARACTERS = 4 * 1024 * 1024;
/**
 * Values nested deeper than this are passed on untranslated.
 */
const MAX_JSON_DEPTH = 12;
const MAX_ERROR_CHARACTERS = 65_536;
const CACHE_LIFETIME_MS = 60_000;
const MAX_CACHED_PATHS = 512;
/**
 * Takes the folder's place when a launch has none. $HOME can only be expanded inside the
 * distribution, so the script does it on seeing this word.
 */
const HOME_MARKER = '__TDL_HOME__';

/** Programs of Windows that its search path brings into a distribution don't count as installed there. */
const DISCOVERY_SCRIPT =
  'for name do path=$(command -v "$name") && case $path in /mnt/?/*) ;; /*) printf "%s\\t%s\\n" "$name" "$path" ;; esac; done; exit 0';
/**
 * $1 is the folder; after the shift, "$@" is the harness with its arguments, each still a separate
 * word. The && chain keeps the harness from starting in the wrong folder when cd fails.
 */
const START_SCRIPT = `if [ "$1" = ${HOME_MARKER} ]; then cd "$HOME"; else cd "$1"; fi && shift && exec "$@"`;
const READ_SCRIPT = 'exec cat "$HOME/$1"';
/**
 * Writes to a part file beside the target and then renames it, so a reader finds the old content
 * or the new, not half of it. The umask makes the part file private from its first byte. The trap
 * removes it when a step fails or a signal comes, and is lifted only after success.
 */
const WRITE_SCRIPT = [
  'target="$HOME/$1"; part="$target.tdl.$$"',
  'trap \'rm -f "$part"\' EXIT HUP INT TERM',
  'mkdir -p "$(dirname "$target")" && (umask 077; cat > "$part") && chmod 600 "$part" && mv "$part" "$target"',
  'status=$?; [ $status = 0 ] && trap - EXIT HUP INT TERM; exit $status',
].join('\n');

/**
 * Keep these in lower case, as names are lowered before the lookup.
 */
const CONTAINER_DISTRIBUTIONS = new Set([
  'docker-desktop',
  'docker-desktop-data',
  'rancher-desktop',
  'rancher-desktop-data',
  'podman-machine-default',
]);
/** They describe Windows itself; Linux has its own. */
const WINDOWS_VARIABLES = new Set([
  'ALLUSERSPROFILE',
  'APPDATA',
  'COMMONPROGRAMFILES',
  'COMMONPROGRAMFILES(X86)',
  'COMMONPROGRAMW6432',
  'COMPUTERNAME',
  'COMSPEC',
  'DRIVERDATA',
  'HOME',
  'HOMEDRIVE',
  'HOMEPATH',
  'LOCALAPPDATA',
  'LOGONSERVER',
  'NUMBER_OF_PROCESSORS',
  'OS',
  'PATH',
  'PATHEXT',
  'PROCESSOR_ARCHITECTURE',
  'PROCESSOR_IDENTIFIER',
  'PROCESSOR_LEVEL',
  'PROCESSOR_REVISION',
  'PROGRAMDATA',
  'PROGRAMFILES',
  'PROGRAMFILES(X86)',
  'PROGRAMW6432',
  'PSMODULEPATH',
  'PUBLIC',
  'SESSIONNAME',
  'SHELL',
  'SYSTEMDRIVE',
  'SYSTEMROOT',
  'TEMP',
  'TMP',
  'USERDOMAIN',
  'USERNAME',
  'USERPROFILE',
  'WINDIR',
  'WSLENV',
]);

/** Finds harnesses inside the distributions, and turns what Windows says into what they understand. */
export class WslHost {
  readonly #programs: WslPrograms;
  /**
   * Undefined until the launcher was first asked.
   */
  #distributions: { names: string[]; readAt: number } | undefined;
  /**
   * Keyed by distribution and path. The map's insertion order serves as the order of age when old
   * entries are dropped.
   */
  readonly #paths = new Map<string, { path: string; translatedAt: number }>();
  /** Asking many times at once is slower than asking one after the other. */
  #translations: Promise<unknown> = Promise.resolve();

  constructor(programs: WslPrograms = WSL_PROGRAMS) {
    this.#programs = programs;
  }

  /** In the launcher's order, without those that only serve container engines. */
  async wslDistributions(force = false): Promise<string[]> {
    const known = this.#distributions;
    if (!force && known && Date.now() - known.readAt < CACHE_LIFETIME_MS) return known.names;
    const launcher = await this.#programs.findLauncher();
    if (launcher === undefined) return [];
    const { end, code, stdout } = await this.#run(launcher, ['--list', '--quiet']);
    // A failed exit is not remembered, so the next call asks again. A run that ends in another way
    // gives an empty list, which is kept like any other.
    if (end === 'exit' && code !== 0) return [];
    const lines =
      end === 'exit'
        ? decodeWslOutput(stdout)
            .split(/\r?\n/)
            .map((line) => line.replaceAll('\0', '').trim())
        : [];
    // A Set keeps first occurrences in order, so the launcher's order survives.
    const names = [...new Set(lines)].filter((name) => name !== '' && !CONTAINER_DISTRIBUTIONS.has(name.toLowerCase()));
    this.#distributions = { names, readAt: Date.now() };
    return names;
  }

  /** The commands that some distribution has; a project inside one is served by that one alone. */
  async discover(
    commands: readonly string[],
    projectPath: string | undefined,
    force = false,
  ): Promise<Map<string, WslRuntime>> {
    const found = new Map<string, WslRuntime>();
    const launcher = await this.#programs.findLauncher();
    if (launcher === undefined || commands.length === 0) return found;
    for (const distribution of orderedDistributions(await this.wslDistributions(force), projectPath)) {
      // Later distributions are asked only for what earlier ones lacked, so the first one that has
      // a command serves it.
      const missing = commands.filter((command) => !found.has(command));
      if (missing.length === 0) break;
      for (const [command, resolvedPath] of await this.discoverInDistribution(launcher, distribution, missing)) {
        found.set(command, { command, executable: launcher, resolvedPath, target: { kind: 'wsl', distribution } });
      }
    }
    return found;
  }

  /**
   * Uses a login shell, because harnesses are often on a search path that only the user's profile
   * sets. A failed run counts as nothing found.
   */
  async discoverInDistribution(
    launcher: string,
    distribution: string,
    commands: readonly string[],
  ): Promise<Map<string, string>> {
    const found = new Map<string, string>();
    const { end, code, stdout } = await this.#run(
      launcher,
      inside(distribution, 'sh', '-lc', DISCOVERY_SCRIPT, 'tdl', ...commands),
    );
    if (end !== 'exit' || code !== 0) return found;
    for (const line of decodeWslOutput(stdout).split(/\r?\n/)) {
      const [command = '', path = ''] = line.split('\t', 2).map((text) => text.trim());
      // A profile may print text of its own, so a line counts only if it names a command that was
      // asked for and an absolute path.
      if (commands.includes(command) && path.startsWith('/')) found.set(command, path);
    }
    return found;
  }

  /** The harness replaces the script that enters its folder. */
  async prepareLaunch(
    runtime: WslRuntime,
    args: readonly string[],
    cwd: string | undefined,
    env: Record<string, string>,
  ): Promise<WslLaunch> {
    // All three start together, but paths that need wslpath still wait for each other in the
    // queue. One failed translation rejects the whole launch.
    const [folder, translated, environment] = await Promise.all([
      cwd === undefined ? HOME_MARKER : this.#translatePath(runtime, cwd),
      Promise.all(args.map((argument) => this.#translateArgument(runtime, argument))),
      this.#translateEnvironment(runtime, env),
    ]);
    // The environment is translated before its names are listed, so paths that are already in
    // Linux form get no conversion mark.
    return {
      command: runtime.executable,
      env: buildWslProcessEnvironment(environment),
      args: inside(
        runtime.target.distribution,
        'sh',
        '-c',
        START_SCRIPT,
        'tdl',
        folder,
        runtime.resolvedPath,
        ...translated,
      ),
    };
  }

  /**
   * Tries the cheapest way first: paths in the distribution's own files are rewritten as text,
   * then the cache is asked, and only then the launcher.
   */
  async #translatePath({ executable, target: { distribution } }: WslRuntime, path: string): Promise<string> {
    const direct = directWslPath(distribution, path);
    if (direct !== undefined) return direct;
    // The NUL keeps the two parts apart, as neither a name nor a path can contain one.
    const key = `${distribution}\0${path}`;
    const known = () => {
      const entry = this.#paths.get(key);
      return entry && Date.now() - entry.translatedAt < CACHE_LIFETIME_MS ? entry.path : undefined;
    };
    const cached = known();
    if (cached !== undefined) return cached;
    // Looks in the cache again when its turn comes. If three callers want the same new path at
    // once, all miss above and queue up; the first asks the launcher and the other two find its
    // answer here.
    const translation = this.#translations.then(
      async () => known() ?? this.#askForPath(executable, distribution, path, key),
    );
    // The queue goes on after a failure, while the caller still gets the rejection through
    // `translation`.
    this.#translations = translation.catch(() => undefined);
    return translation;
  }

  async #translateArgument(runtime: WslRuntime, argument: string): Promise<string> {
    if (isWindowsPath(argument)) return this.#translatePath(runtime, argument);
    // For `--config=C:\x` the equals sign is at 8, so start is 9 and the value begins there.
    // Without an equals sign start is 0, and with a leading one it is 1; both leave the argument
    // as it is.
    const start = argument.indexOf('=') + 1;
    const value = argument.slice(start);
    return start > 1 && isWindowsPath(value)
      ? argument.slice(0, start) + (await this.#translatePath(runtime, value))
      : argument;
  }

  /**
   * Translates strings at any place in arrays and objects down to the depth limit, but never the
   * keys of objects.
   */
  async #translateJsonPaths(runtime: WslRuntime, value: unknown, depth = 0): Promise<unknown> {
    if (depth > MAX_JSON_DEPTH) return value;
    if (typeof value === 'string') return isWindowsPath(value) ? this.#translatePath(runtime, value) : value;
    if (Array.isArray(value))
      return Promise.all(value.map((each) => this.#translateJsonPaths(runtime, each, depth + 1)));
    if (!isRecord(value)) return value;
    return Object.fromEntries(
      await Promise.all(
        Object.entries(value).map(
          async ([key, each]) => [key, await this.#translateJsonPaths(runtime, each, depth + 1)] as const,
        ),
      ),
    );
  }

  async #translateEnvironment(
    runtime: WslRuntime,
    environment: Record<string, string>,
  ): Promise<Record<string, string>> {
    const translate = async (name: string, value: string): Promise<string> => {
      // These are not forwarded to Linux, and the launcher on Windows needs their Windows values.
      if (WINDOWS_VARIABLES.has(name.toUpperCase())) return value;
      if (isWindowsPath(value)) return this.#translatePath(runtime, value);
      // Only text that opens like a JSON array or object is worth parsing. What doesn't parse,
      // such as `{C:`, is kept as it is; what does is serialized anew, so its spacing may change.
      if (value.length > MAX_JSON_CHARACTERS || !/^\s*[[{]/.test(value)) return value;
      const parsed = parseJson(value);
      return parsed === undefined ? value : JSON.stringify(await this.#translateJsonPaths(runtime, parsed));
    };
    return Object.fromEntries(
      await Promise.all(
        Object.entries(environment).map(async ([name, value]) => [name, await translate(name, value)] as const),
      ),
    );
  }

  /** Null when the file is missing or cannot be read. */
  async readHomeFile(
    { executable, target: { distribution } }: WslRuntime,
    relativePath: string,
  ): Promise<string | null> {
    validateHarnessHomePath(relativePath);
    const { end, code, stdout } = await this.#run(
      executable,
      inside(distribution, 'sh', '-c', READ_SCRIPT, 'tdl', relativePath),
      { maxBytes: MAX_HOME_FILE_BYTES },
    );
    return end === 'exit' && code === 0 ? decodeWslOutput(stdout) : null;
  }

  async writeHomeFile(
    { executable, target: { distribution } }: WslRuntime,
    relativePath: string,
    content: string,
  ): Promise<void> {
    validateHarnessHomePath(relativePath);
    // Counts bytes, not characters: an "ü" takes two.
    if (Buffer.byteLength(content) > MAX_HOME_FILE_BYTES) throw new Error('WSL harness config content is invalid');
    // The content goes through standard input, which keeps it out of the command line.
    const { end, code, stderr, error } = await this.#run(
      executable,
      inside(distribution, 'sh', '-c', WRITE_SCRIPT, 'tdl', relativePath),
      { input: content },
    );
    if (end === 'timeout') throw new Error('WSL harness config write timed out');
    if (end === 'failed' && error) throw error;
    // Prefers what the shell said, cut to a bounded length, and names the exit code only when it
    // said nothing.
    if (end !== 'exit' || code !== 0) {
      throw new Error(
        decodeWslOutput(stderr).slice(0, MAX_ERROR_CHARACTERS).trim() ||
          `WSL harness config write exited with code ${code}`,
      );
    }
  }

  /** For the app's terminal. */
  async prepareWslTerminalHandoff(
    distribution: string,
    command: string,
    args: readonly string[],
  ): Promise<{ command: string; args: string[] }> {
    // Arguments are passed on as given; unlike prepareLaunch, this neither translates paths nor
    // enters a folder.
    const launcher = await this.#programs.findLauncher();
    if (launcher === undefined) throw new Error('Windows Subsystem for Linux is unavailable');
    return { command: launcher, args: inside(distribution, command, ...args) };
  }

  async #askForPath(launcher: string, distribution: string, path: string, key: string): Promise<string> {
    const { code, stdout, stderr } = await this.#run(launcher, inside(distribution, 'wslpath', '-a', '-u', path), {
      timeoutMs: TRANSLATION_TIMEOUT_MS,
    });
    if (code !== 0) throw new Error(decodeWslOutput(stderr).trim() || `WSL could not translate ${path}`);
    const translated = decodeWslOutput(stdout).split(/\r?\n/, 1)[0]?.trim() ?? '';
    if (translated === '') throw new Error(`WSL returned an empty path for ${path}`);
    // Setting an existing key would leave it at its old place. Deleting it first moves a renewed
    // path to the end, among the newest.
    this.#paths.delete(key);
    this.#paths.set(key, { path: translated, translatedAt: Date.now() });
    // Drops the oldest entries above the limit: with 513 paths, slice(0, 1) names just the first.
    for (const old of [...this.#paths.keys()].slice(0, Math.max(0, this.#paths.size - MAX_CACHED_PATHS)))
      this.#paths.delete(old);
    return translated;
  }

  async #run(
    launcher: string,
    args: readonly string[],
    options: { timeoutMs?: number; maxBytes?: number; input?: string } = {},
  ): ReturnType<typeof runProgram> {
    // The caller's options come last so that they override the default limits.
    return this.#programs.run(launcher, args, {
      env: await this.#programs.environment(),
      timeoutMs: RUN_TIMEOUT_MS,
      maxBytes: MAX_OUTPUT_BYTES,
      ...options,
    });
  }
}

/**
 * Must stand above the shared instance below: its constructor reads this constant as a default,
 * which would throw if it were not yet initialized.
 */
const WSL_PROGRAMS: WslPrograms = {
  environment: () => buildProcessEnvironmentAsync(),
  findLauncher: async () =>
    process.platform === 'win32'
      ? resolveExecutablePathAsync('wsl.exe', await buildProcessEnvironmentAsync())
      : undefined,
  run: runProgram,
};

/** One for the app: what it has learnt of the distributions serves everybody. */
export const windowsLinux = new WslHost();

/** Past the distribution's shell, which would read a prompt among the arguments as script text. */
export function inside(distribution: string, ...command: string[]): string[] {
  return ['--distribution', distribution, '--exec', ...command];
}

/**
 * Without a network path into a distribution all may serve the project, and the caller gets a
 * copy, not the remembered list. With one, the list holds that distribution or nothing. Names are
 * compared without case, as Windows paths may spell them either way.
 */
export function orderedDistributions(distributions: readonly string[], projectPath: string | undefined): string[] {
  const own = projectPath === undefined ? undefined : distributionFromUncPath(projectPath);
  return own === undefined
    ? [...distributions]
    : distributions.filter((name) => name.toLowerCase() === own.toLowerCase());
}

/** The distribution whose files a network path of Windows names. */
export function distributionFromUncPath(path: string): string | undefined {
  return UNC_PATH.exec(path)?.[1];
}

/**
 * Group 1 is the distribution and group 2 the rest with its leading slash. Both spellings of the
 * host and both kinds of slash match, and the s flag lets the rest contain line breaks.
 */
const UNC_PATH = /^[\\/]{2}wsl(?:\$|\.localhost)[\\/]([^\\/]+)(.*)$/is;

/** Only a distribution's own files: where it shows the drives of Windows is its own affair. */
function directWslPath(distribution: string, path: string): string | undefined {
  // For Ubuntu, `\\wsl$\Ubuntu\home\me` gives `/home/me`, and the bare share gives `/`. A path of
  // another distribution gives undefined and is left to wslpath.
  const [, owner, rest = ''] = UNC_PATH.exec(path) ?? [];
  return owner?.toLowerCase() === distribution.toLowerCase() ? rest.replaceAll('\\', '/') || '/' : undefined;
}

/** Names what crosses into the distribution; the launcher itself converts paths that are marked. */
export function buildWslProcessEnvironment(environment: Record<string, string>): Record<string, string> {
  const forwarded = Object.entries(environment).flatMap(([name, value]) => {
    // WSLENV separates names by colons and flags by slashes, so only plain identifiers are listed.
    // The others stay in the environment but don't cross over.
    if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(name) || WINDOWS_VARIABLES.has(name.toUpperCase())) return [];
    return [isWindowsPath(value) ? `${name}/p` : name];
  });
  // Entries that were already there come first, and exact repeats are dropped.
  const known = (environment['WSLENV'] ?? '').split(':').filter(Boolean);
  return { ...environment, WSLENV: [...new Set([...known, ...forwarded])].join(':') };
}

/** A prompt may begin with a letter and a colon, or quote a path in its first line. */
function isWindowsPath(text: string): boolean {
  // Needs a slash after the drive's colon, or two backslashes followed by something else, and no
  // line break up to the end.
  return /^(?:[a-z]:[\\/]|\\\\[^\\])[^\r\n]*$/i.test(text);
}

/** The launcher answers in UTF-16 even through a pipe, and programs behind it in UTF-8. */
export function decodeWslOutput(bytes: Buffer): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return bytes.toString('utf16le', 2);
  let zeros = 0;
  // In UTF-16LE the second byte of each ASCII character is zero. "Ubuntu" has 12 bytes with 6 such
  // zeros, well above 12 / 8 = 1.5, while UTF-8 text normally has none.
  for (let offset = 1; offset < bytes.length; offset += 2) if (bytes[offset] === 0) zeros += 1;
  return bytes.toString(zeros > bytes.length / 8 ? 'utf16le' : 'utf8');
}

/**
 * Each part between slashes must be a real name. That refuses `..`, doubled slashes and absolute
 * paths, since `/etc/passwd` splits into an empty first part.
 */
export function validateHarnessHomePath(path: string): void {
  const isSafe =
    path !== '' &&
    !/[\\\0]/.test(path) &&
    path.split('/').every((name) => name !== '' && name !== '.' && name !== '..');
  if (!isSafe) throw new Error(`Not a path inside the home folder: ${path}`);
}
