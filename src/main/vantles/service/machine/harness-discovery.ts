import { resolveExecutablePathAsync } from '../../../base/executable-path.ts';
import { runProgram } from '../../../base/run-program.ts';
import {
  buildWslProcessEnvironment,
  decodeWslOutput,
  distributionFromUncPath,
  inside,
  WslHost,
} from '../../../drivers/wsl-runtime.ts';
import { harnessLaunchSpec, launchSpec, type Launch } from './windows-launch.ts';

/** A harness on the machine, or inside a Linux distribution of its Windows. */
export interface FoundHarness {
  /** What is started: the harness itself, or the launcher of the distributions. */
  program: string;
  path: string;
  distribution?: string;
}

const VERSION_TIMEOUT_MS = 10_000;
const MAX_VERSION_BYTES = 4_096;
const START_SCRIPT = 'cd "$1" && shift && exec "$@"';

/** Finds harness programs and says how each is started. */
export class HarnessDiscovery {
  readonly #platform: NodeJS.Platform;
  readonly #wsl = new WslHost({
    findLauncher: () => this.#launcher(),
    environment: () => Promise.resolve(definedEnvironment()),
    run: runProgram,
  });

  constructor(platform: NodeJS.Platform = process.platform) {
    this.#platform = platform;
  }

  executable(command: string): Promise<string | undefined> {
    return resolveExecutablePathAsync(command, process.env, this.#platform);
  }

  async wslDistributions(): Promise<string[]> {
    return this.#platform === 'win32' ? this.#wsl.wslDistributions() : [];
  }

  /** The machine's own programs win over those of its distributions. */
  async findAll(commands: readonly string[]): Promise<Map<string, FoundHarness>> {
    const found = new Map<string, FoundHarness>();
    for (const command of commands) {
      const path = await this.executable(command);
      if (path !== undefined) found.set(command, { program: path, path });
    }
    const missing = commands.filter((command) => !found.has(command));
    if (this.#platform !== 'win32' || missing.length === 0) return found;
    for (const [command, { executable, resolvedPath, target }] of await this.#wsl.discover(missing, undefined))
      found.set(command, { program: executable, path: resolvedPath, distribution: target.distribution });
    return found;
  }

  /** A folder inside a distribution is served by that one first, whether it is listed or not. */
  async resolveForRun(command: string, cwd: string): Promise<FoundHarness | undefined> {
    const path = await this.executable(command);
    if (path !== undefined) return { program: path, path };
    const launcher = await this.#launcher();
    if (launcher === undefined) return undefined;
    const own = distributionFromUncPath(cwd);
    const others = (await this.#wsl.wslDistributions()).filter((name) => name.toLowerCase() !== own?.toLowerCase());
    for (const distribution of own === undefined ? others : [own, ...others]) {
      const inner = (await this.#wsl.discoverInDistribution(launcher, distribution, [command])).get(command);
      if (inner !== undefined) return { program: launcher, path: inner, distribution };
    }
    return undefined;
  }

  launch({ program, path, distribution }: FoundHarness, args: readonly string[], cwd: string): Promise<Launch> {
    if (distribution === undefined) return harnessLaunchSpec(path, args, this.#platform);
    const folder = wslPathFromWindows(cwd, distribution);
    return Promise.resolve({
      command: program,
      args: inside(distribution, 'sh', '-lc', START_SCRIPT, 'tdl', folder, path, ...args),
      verbatimArguments: false,
    });
  }

  /** What `--version` and the like print; undefined when the program doesn't answer. */
  async version(harness: FoundHarness, args: readonly string[]): Promise<string | undefined> {
    const { program, path, distribution } = harness;
    const env = runEnvironment(harness, { DO_NOT_TRACK: '1' });
    const limits = { env, timeoutMs: VERSION_TIMEOUT_MS, maxBytes: MAX_VERSION_BYTES };
    if (distribution !== undefined) {
      const command = inside(distribution, 'sh', '-lc', 'exec "$0" "$@"', path, ...args);
      const { end, code, stdout } = await runProgram(program, command, limits);
      return end === 'exit' && code === 0 ? firstVersionLine(decodeWslOutput(stdout)) : undefined;
    }
    const launch = launchSpec(path, args, this.#platform);
    const { end, code, stdout, stderr } = await runProgram(launch.command, launch.args, limits);
    if (end !== 'exit' && end !== 'limit') return undefined;
    // One that can't start complains there, and may name the version of its Node.js.
    const said = code === 0 ? [stdout, stderr] : [stdout];
    return firstVersionLine(said.map((bytes) => bytes.toString('utf8')).join('\n'));
  }

  #launcher(): Promise<string | undefined> {
    return this.#platform === 'win32' ? this.executable('wsl.exe') : Promise.resolve(undefined);
  }
}

/** What a program inside a distribution must be told of the environment that it is started with. */
export function runEnvironment(
  { distribution }: FoundHarness,
  overrides: Readonly<Record<string, string>>,
): NodeJS.ProcessEnv {
  if (distribution === undefined) return { ...process.env, ...overrides };
  const { WSLENV } = buildWslProcessEnvironment({ WSLENV: process.env['WSLENV'] ?? '', ...overrides });
  return { ...process.env, ...overrides, WSLENV };
}

export function wslPathFromWindows(path: string, distribution: string): string {
  const segments = (text: string): string => text.split(/[\\/]/).filter(Boolean).join('/');
  const [, owner, rest = ''] = /^\\\\wsl(?:\$|\.localhost)\\([^\\]+)(.*)$/is.exec(path) ?? [];
  if (owner?.toLowerCase() === distribution.toLowerCase()) return `/${segments(rest)}`;
  const [, drive, below = ''] = /^([a-z]):[\\/](.*)$/is.exec(path) ?? [];
  return drive === undefined ? `/${segments(path)}` : `/mnt/${drive.toLowerCase()}/${segments(below)}`;
}

/** Some programs greet or warn before they name their version. */
export function firstVersionLine(text: string): string | undefined {
  const lines = text
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean);
  return lines.find((line) => /\d+\.\d+/.test(line)) ?? lines[0];
}

function definedEnvironment(): Record<string, string> {
  return Object.fromEntries(Object.entries(process.env).flatMap(([name, value]) => (value ? [[name, value]] : [])));
}
