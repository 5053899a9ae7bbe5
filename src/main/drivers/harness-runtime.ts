import { readFile } from 'node:fs/promises';
import { findPackageJSON } from 'node:module';
import { homedir } from 'node:os';
import { dirname, join, win32 } from 'node:path';
import { succeeds } from '../../lib/async/succeeds.ts';
import { errorText } from '../../lib/error-text.ts';
import { isRecord } from '../../lib/validation.ts';
import type { HarnessExecutionTarget } from '../../lib/types/harness.ts';
import { runProgram } from '../base/run-program.ts';
import { commandRequiresShell, executableFinder, resolveExecutablePathAsync } from '../base/executable-path.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';
import { isFile } from '../base/stored-files.ts';
import { windowsGit } from '../base/windows-git-runtime.ts';
import {
  buildWslProcessEnvironment,
  decodeWslOutput,
  distributionFromUncPath,
  inside,
  validateHarnessHomePath,
  windowsLinux,
} from './wsl-runtime.ts';
import type { WslHost, WslRuntime } from './wsl-runtime.ts';
import { TRUSTS_SYSTEM } from '../base/proxy-settings.ts';
import { makeScratchFolder } from '../base/scratch-folder.ts';

/** Where one command runs. */
export interface HarnessRuntime {
  command: string;
  /** The file that is started. */
  executable: string;
  /** The harness itself: the entry script when the app runs it with its own runtime. */
  resolvedPath: string;
  target: HarnessExecutionTarget;
  /** Known without asking the program only for the one that ships with the app. */
  version?: string;
}

/** What a caller starts. */
export interface HarnessInvocation {
  command: string;
  args: string[];
  cwd?: string;
  env: Record<string, string>;
  shell: boolean;
  runtime: HarnessRuntime;
}

export interface HarnessLaunchOptions {
  cwd?: string;
  env?: Record<string, string>;
  /** How the shipped Pi is entered: to be driven, or as a plain command line. */
  bundledEntry?: 'rpc' | 'cli';
  /** Whether Windows looks for the shell that agents use there. */
  prepareWindowsTools?: boolean;
}

export interface BoundedRunOptions {
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  timeoutMs?: number;
  maxOutputBytes?: number;
}

export type HarnessProbe =
  | { ok: true; stdout: string; stderr: string }
  /** One that was cut off says nothing of the harness. */
  | { ok: false; reason: string; wasCutOff?: true };

class ProbeTimeoutError extends Error {}

export class HarnessCommandError extends Error {
  override readonly name = 'HarnessCommandError';
  readonly exitCode?: number;
  readonly stdout: string;
  readonly stderr: string;

  constructor(message: string, result: { code: number | null; stdout: string; stderr: string }) {
    super(message);
    if (result.code !== null) this.exitCode = result.code;
    this.stdout = result.stdout;
    this.stderr = result.stderr;
  }
}

/** A program that reports home before it answers needs most of this without a network. */
const PROBE_TIMEOUT_MS = 12_000;
const MAX_OUTPUT_BYTES = 256 * 1024;
const RUNTIME_LIFETIME_MS = 60_000;
const MAX_CACHED = 64;
const PI_PACKAGE = '@earendil-works/pi-coding-agent';

const runtimes = new Map<string, { runtime: HarnessRuntime | null; checkedAt: number }>();

/**
 * Where each command runs on this machine, or null when it is not installed. A project inside a Linux distribution of
 * Windows prefers what is installed there.
 */
export async function discoverHarnessRuntimes(
  commands: readonly string[],
  { force = false, projectPath }: { force?: boolean; projectPath?: string } = {},
  wsl: Pick<WslHost, 'discover'> = windowsLinux,
): Promise<Map<string, HarnessRuntime | null>> {
  const environment = await buildProcessEnvironmentAsync({ force });
  const distribution = projectPath === undefined ? undefined : distributionFromUncPath(projectPath);
  const keyOf = (command: string) => `${command}\0${distribution?.toLowerCase() ?? ''}`;
  const found = new Map<string, HarnessRuntime | null>();
  const settle = (command: string, runtime: HarnessRuntime | null) => {
    found.set(command, runtime);
    runtimes.delete(keyOf(command));
    runtimes.set(keyOf(command), { runtime, checkedAt: Date.now() });
  };
  const findProgram = executableFinder(environment);
  const missing: string[] = [];
  for (const command of new Set(commands)) {
    const cached = runtimes.get(keyOf(command));
    if (cached && !force && Date.now() - cached.checkedAt < RUNTIME_LIFETIME_MS) {
      // Its age goes on: whoever asks again and again must learn of an installation some time.
      found.set(command, cached.runtime);
      continue;
    }
    const runtime =
      (await bundledPiRuntime(command)) ??
      (distribution === undefined ? await nativeRuntime(command, findProgram) : null);
    if (runtime) settle(command, runtime);
    else missing.push(command);
  }
  const inLinux = await wsl.discover(missing, projectPath, force);
  for (const command of missing) {
    settle(
      command,
      inLinux.get(command) ?? (distribution === undefined ? null : await nativeRuntime(command, findProgram)),
    );
  }
  for (const command of [...runtimes.keys()].slice(0, Math.max(0, runtimes.size - MAX_CACHED)))
    runtimes.delete(command);
  return found;
}

export async function resolveHarnessRuntime(command: string, projectPath?: string): Promise<HarnessRuntime | null> {
  return (
    (await discoverHarnessRuntimes([command], { ...(projectPath !== undefined && { projectPath }) })).get(command) ??
    null
  );
}

export function isWslRuntime(runtime: HarnessRuntime): runtime is HarnessRuntime & WslRuntime {
  return runtime.target.kind === 'wsl';
}

/** The Pi that ships with the app, run by the app's own runtime; null for other commands and where none ships. */
export async function bundledPiRuntime(command: string): Promise<HarnessRuntime | null> {
  if (command !== 'pi') return null;
  try {
    const manifestPath = findPackageJSON(PI_PACKAGE, import.meta.url);
    if (!manifestPath) return null;
    const manifest: unknown = JSON.parse(await readFile(manifestPath, 'utf8'));
    const script = isRecord(manifest) && isRecord(manifest.bin) ? manifest.bin.pi : undefined;
    if (!isRecord(manifest) || typeof script !== 'string') return null;
    return {
      command,
      executable: process.execPath,
      resolvedPath: join(dirname(manifestPath), script),
      target: { kind: 'bundled' },
      ...(typeof manifest.version === 'string' && { version: manifest.version }),
    };
  } catch {
    return null;
  }
}

/** Everything needed to start a harness. Its temporary files stay inside the project it works in. */
export async function prepareHarnessInvocation(
  command: string,
  args: readonly string[],
  { cwd, env, bundledEntry = 'rpc', prepareWindowsTools = true }: HarnessLaunchOptions = {},
  platform: NodeJS.Platform = process.platform,
): Promise<HarnessInvocation> {
  let environment = { ...(env ?? (await buildProcessEnvironmentAsync({ platform }))) };
  const temporary = cwd && cwd !== homedir() && join(cwd, '.tdl', 'tmp');
  if (temporary && (await succeeds(makeScratchFolder(temporary)))) {
    Object.assign(environment, { TMPDIR: temporary, TEMP: temporary, TMP: temporary });
  }
  const runtime =
    (await bundledPiRuntime(command)) ??
    (platform === 'win32' ? await resolveHarnessRuntime(command, cwd) : searchedRuntime(command));
  if (!runtime) throw new Error(`${command} was not found on Windows or in any WSL distribution`);
  if (isWslRuntime(runtime))
    return { ...(await windowsLinux.prepareLaunch(runtime, args, cwd, environment)), shell: false, runtime };
  const git = prepareWindowsTools && (await windowsGit.prepareWindowsGitRuntime(environment));
  if (git) {
    environment = await buildProcessEnvironmentAsync({ base: environment, platform });
    environment['CLAUDE_CODE_GIT_BASH_PATH'] = git.bash;
  }
  const place = { ...(cwd && { cwd }), env: environment };
  if (runtime.target.kind === 'bundled') {
    const entry = bundledEntry === 'rpc' ? ['--mode', 'rpc'] : [];
    return {
      ...place,
      command: runtime.executable,
      args: [TRUSTS_SYSTEM, runtime.resolvedPath, ...entry, ...args],
      shell: false,
      runtime,
    };
  }
  return { ...place, ...(await prepareNativeInvocation(runtime, args, environment, platform)), runtime };
}

/** A batch file would read its arguments as script text, so its PowerShell companion is started instead. */
export async function prepareNativeInvocation(
  runtime: Pick<HarnessRuntime, 'command' | 'executable'>,
  args: readonly string[],
  environment: Record<string, string>,
  platform: NodeJS.Platform = process.platform,
): Promise<Pick<HarnessInvocation, 'command' | 'args' | 'shell'>> {
  if (!commandRequiresShell(runtime.executable, platform))
    return { command: runtime.command, args: [...args], shell: false };
  const script = runtime.executable.replace(/\.(cmd|bat)$/i, '.ps1');
  const builtIn = win32.join(
    environment.SystemRoot ?? 'C:\\Windows',
    'System32\\WindowsPowerShell\\v1.0\\powershell.exe',
  );
  const powershell = (await isFile(builtIn))
    ? builtIn
    : await resolveExecutablePathAsync('powershell.exe', environment, platform);
  if (!powershell || !(await isFile(script)))
    throw new Error(`${runtime.command} uses a Windows command shim without a safe PowerShell companion`);
  return {
    command: powershell,
    args: ['-NoLogo', '-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-File', script, ...args],
    shell: false,
  };
}

/** Asks an installed harness something short. Never throws. */
export async function probeHarnessRuntime(
  runtime: HarnessRuntime,
  args: readonly string[],
  env?: Record<string, string>,
): Promise<HarnessProbe> {
  try {
    // It is only looked at, which its maker needn't hear of.
    const environment = { ...(env ?? (await buildProcessEnvironmentAsync())), DO_NOT_TRACK: '1' };
    const start = await probeOf(runtime, args, environment);
    const { code, signal, stdout, stderr } = decoded(
      await capture(start.command, start.args, {
        env: isWslRuntime(runtime) ? buildWslProcessEnvironment(environment) : environment,
      }),
    );
    if (code === 0) return { ok: true, stdout, stderr };
    const reason = firstLine(stderr, stdout) || describeHarnessExit('Harness probe', code, signal);
    return { ok: false, reason, ...(signal && { wasCutOff: true }) };
  } catch (error) {
    return { ok: false, reason: errorText(error), ...(error instanceof ProbeTimeoutError && { wasCutOff: true }) };
  }
}

async function probeOf(
  runtime: HarnessRuntime,
  args: readonly string[],
  environment: Record<string, string>,
): Promise<{ command: string; args: readonly string[] }> {
  const { executable, resolvedPath } = runtime;
  if (isWslRuntime(runtime))
    return { command: executable, args: inside(runtime.target.distribution, resolvedPath, ...args) };
  if (runtime.target.kind === 'bundled') return { command: executable, args: [resolvedPath, ...args] };
  return commandRequiresShell(executable)
    ? prepareNativeInvocation(runtime, args, environment)
    : { command: executable, args };
}

/** Runs a harness command to its end and answers what it printed; fails with its first line unless it exits with 0. */
export async function runHarnessCommand(
  command: string,
  args: readonly string[],
  options: HarnessLaunchOptions & Pick<BoundedRunOptions, 'timeoutMs' | 'maxOutputBytes'> = {},
): Promise<{ stdout: string; stderr: string }> {
  const { timeoutMs, maxOutputBytes, ...launch } = options;
  const invocation = await prepareHarnessInvocation(command, args, { prepareWindowsTools: false, ...launch });
  const result = decoded(
    await capture(invocation.command, invocation.args, {
      env: invocation.env,
      ...(invocation.cwd && { cwd: invocation.cwd }),
      ...(timeoutMs && { timeoutMs }),
      ...(maxOutputBytes && { maxOutputBytes }),
    }),
  );
  if (result.code === 0) return { stdout: result.stdout, stderr: result.stderr };
  throw new HarnessCommandError(
    firstLine(result.stderr, result.stdout) || describeHarnessExit(command, result.code, result.signal),
    result,
  );
}

/** A harness's own file in the home folder of the Linux it runs in; null when it can't be read there, nothing when it runs on this system itself. */
export async function readHarnessHomeFile(
  command: string,
  relativePath: string,
  projectPath?: string,
): Promise<string | null | undefined> {
  validateHarnessHomePath(relativePath);
  const runtime = await resolveHarnessRuntime(command, projectPath);
  return runtime && isWslRuntime(runtime) ? windowsLinux.readHomeFile(runtime, relativePath) : undefined;
}

/** False when the harness runs on this system itself. */
export async function writeHarnessHomeFile(command: string, relativePath: string, content: string): Promise<boolean> {
  const runtime = await resolveHarnessRuntime(command);
  if (!runtime || !isWslRuntime(runtime)) return false;
  await windowsLinux.writeHomeFile(runtime, relativePath, content);
  return true;
}

export async function capture(
  command: string,
  args: readonly string[],
  { timeoutMs = PROBE_TIMEOUT_MS, maxOutputBytes = MAX_OUTPUT_BYTES, ...place }: BoundedRunOptions = {},
): Promise<{ code: number | null; signal: NodeJS.Signals | null; stdout: Buffer; stderr: Buffer }> {
  const { end, error, ...result } = await runProgram(command, args, { ...place, timeoutMs, maxBytes: maxOutputBytes });
  if (end === 'limit' || result.stdout.length + result.stderr.length > maxOutputBytes)
    throw new Error('Harness probe produced too much output');
  if (end === 'timeout') throw new ProbeTimeoutError('Harness probe timed out');
  if (end !== 'exit') throw error ?? new Error(`${command} could not be started`);
  return result;
}

export function describeHarnessExit(label: string, code: number | null, signal: NodeJS.Signals | null): string {
  if (code !== null) return `${label} exited with code ${code}`;
  return signal ? `${label} was ended by ${signal}` : `${label} ended without an exit code`;
}

/** The first line of the first text that has one. */
export function firstLine(...texts: string[]): string {
  return (
    texts
      .map((text) => text.trim())
      .find(Boolean)
      ?.split(/\r?\n/, 1)[0]
      ?.trim() ?? ''
  );
}

/** Found on the search path when it starts. */
function searchedRuntime(command: string): HarnessRuntime {
  return { command, executable: command, resolvedPath: command, target: { kind: 'native' } };
}

async function nativeRuntime(
  command: string,
  findProgram: (name: string) => Promise<string | undefined>,
): Promise<HarnessRuntime | null> {
  const path = await findProgram(command);
  return path === undefined ? null : { command, executable: path, resolvedPath: path, target: { kind: 'native' } };
}

function decoded<T extends { stdout: Buffer; stderr: Buffer }>(
  result: T,
): Omit<T, 'stdout' | 'stderr'> & { stdout: string; stderr: string } {
  return { ...result, stdout: decodeWslOutput(result.stdout), stderr: decodeWslOutput(result.stderr) };
}
