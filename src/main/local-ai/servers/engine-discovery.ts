/*
 * Finds out what a machine has of the two engines: where the server program is, its version, and
 * whether Homebrew is there and lists a newer release. Both engines are looked up side by side;
 * for each, the search for its program and for `brew` comes first, since the version and the
 * update are asked of the paths found. An empty string stands for "not found" all the way through,
 * and a step that gets one starts no program. Nothing is kept between calls.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { parseRecord } from '../../../lib/formats/parse-json.ts';
import type { LlamaRuntimeStatus, LocalAiEngine, LocalAiRuntimeInfo } from '../../../lib/types/local-ai.ts';
import { isRecord } from '../../../lib/validation.ts';
import { isExecutableFile } from '../../base/executable-path.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { runProgram } from '../../base/run-program.ts';
import { readMlxPackage } from './mlx-package.ts';

const VERSION_TIMEOUT_MS = 5_000;
const UPDATE_TIMEOUT_MS = 20_000;
const MAX_OUTPUT_BYTES = 1024 * 1024;
const MAX_VERSION = 64;

export const ENGINE_PROGRAMS: Readonly<Record<LocalAiEngine, string>> = {
  'llama.cpp': 'llama-server',
  mlx: 'mlx_lm.server',
};
/**
 * Homebrew's names for the engines, passed to `brew outdated`; they differ from the program names
 * above.
 */
const FORMULAS: Readonly<Record<LocalAiEngine, string>> = { 'llama.cpp': 'llama.cpp', mlx: 'mlx-lm' };

/** The server that it has found, and the size of the release that it can install. */
type AppLlama = Pick<LlamaRuntimeStatus, 'selectedPath' | 'downloadByteSize'>;

/**
 * What the search depends on, as one value, so that a caller can describe a machine other than its
 * own. The platform decides the file suffix, the separator of the search path and whether Homebrew
 * is looked for.
 */
interface Machine {
  platform: NodeJS.Platform;
  home: string;
  environment: Readonly<Record<string, string | undefined>>;
}

/** What this machine has of both engines; `llama` is what the app knows of llama.cpp. Never fails. */
export async function detectLocalAiRuntimes(llama: AppLlama = {}, machine?: Machine): Promise<LocalAiRuntimeInfo[]> {
  const here = machine ?? (await thisMachine());
  // Only llama.cpp is given what the app knows; the path of mlx can come from the search alone.
  // Callers can rely on the order.
  return Promise.all([detectRuntime('llama.cpp', here, llama), detectRuntime('mlx', here)]);
}

/** A program in the folders where engines are installed; empty when there is none. */
export async function findExecutable(name: string, machine?: Machine): Promise<string> {
  const { platform, home, environment } = machine ?? (await thisMachine());
  const file = platform === 'win32' ? `${name}.exe` : name;
  // The search path comes first, so a program there wins over one in the fixed folders. Empty
  // parts, as in `/a::/b`, must go: `join` would turn them into a bare file name, looked up in the
  // working directory.
  const folders = [
    ...(environment['PATH'] ?? '').split(platform === 'win32' ? ';' : ':').map((folder) => folder.trim()),
    '/opt/homebrew/bin',
    '/opt/homebrew/opt/llama.cpp/bin',
    '/usr/local/bin',
    '/usr/local/opt/llama.cpp/bin',
    join(home, '.local/bin'),
    join(home, 'bin'),
  ].filter(Boolean);
  // A set keeps the order of first sight, so a folder named twice is looked at once, at its
  // earlier place.
  for (const folder of new Set(folders)) {
    const path = join(folder, file);
    if (await isExecutableFile(path, platform)) return path;
  }
  return '';
}

async function thisMachine(): Promise<Machine> {
  return { platform: process.platform, home: homedir(), environment: await buildProcessEnvironmentAsync() };
}

async function detectRuntime(
  runtime: LocalAiEngine,
  machine: Machine,
  known: AppLlama = {},
): Promise<LocalAiRuntimeInfo> {
  const [found, brew] = await Promise.all([findExecutable(ENGINE_PROGRAMS[runtime], machine), findHomebrew(machine)]);
  // The app's own path counts only when the search found nothing.
  const path = found || (known.selectedPath ?? '');
  const [version, update] = await Promise.all([
    path === '' ? '' : readVersion(runtime, path, machine),
    readAvailableUpdate(brew, FORMULAS[runtime], machine),
  ]);
  return {
    runtime,
    platform: machine.platform,
    installed: path !== '',
    path,
    version,
    installer: brew === '' ? null : 'homebrew',
    installerPath: brew,
    ...update,
    detail: runtimeDetail(runtime, machine.platform, path, brew, known.downloadByteSize !== undefined),
  };
}

async function findHomebrew(machine: Machine): Promise<string> {
  if (machine.platform === 'win32') return '';
  // These two places go before the search path, so a `brew` elsewhere counts only when neither has
  // one.
  for (const path of ['/opt/homebrew/bin/brew', '/usr/local/bin/brew'])
    if (await isExecutableFile(path, machine.platform)) return path;
  return findExecutable('brew', machine);
}

function runtimeDetail(
  runtime: LocalAiEngine,
  platform: NodeJS.Platform,
  path: string,
  brew: string,
  isOffered: boolean,
): string {
  const program = ENGINE_PROGRAMS[runtime];
  // The first case that fits decides: mlx without a path on Linux gets the sentence about Macs
  // even when Homebrew is there.
  if (path !== '') return `${program} is installed at ${path}.`;
  if (runtime === 'mlx' && platform !== 'darwin') return 'MLX runs on Macs with Apple silicon only.';
  if (brew !== '') return `${program} was not found. Homebrew can install it.`;
  if (isOffered) return `${program} was not found.`;
  return `${program} was not found. Install it and make sure that it is on the search path.`;
}

async function readVersion(runtime: LocalAiEngine, path: string, { environment }: Machine): Promise<string> {
  // The MLX server has no option for it.
  if (runtime === 'mlx') return (await readMlxPackage(path)).version;
  // The version may be printed on either stream, so both are searched as one text.
  const { stdout, stderr } = await runProgram(path, ['--version'], {
    env: environment,
    timeoutMs: VERSION_TIMEOUT_MS,
    maxBytes: MAX_OUTPUT_BYTES,
  });
  return parseVersion(`${stdout.toString()}\n${stderr.toString()}`);
}

/** `0.5.0 (build 11146)`, or as much of it as llama.cpp tells. */
export function parseVersion(output: string): string {
  // `version: 0.5.0 (build 11146, commit abc)` gives `0.5.0` and `11146`, as the pattern ends
  // after the digits of the build. Without a build in brackets the version stands alone.
  const [, version, build] = /version:\s*(\d[^\s(]*)(?:\s*\(build\s+(\d+))?/.exec(output) ?? [];
  if (version !== undefined) return build === undefined ? version : `${version} (build ${build})`;
  const alone = /\bbuild\s+(\d+)/.exec(output)?.[1];
  return alone === undefined ? '' : `build ${alone}`;
}

type Update = Pick<LocalAiRuntimeInfo, 'updateAvailable' | 'latestVersion'>;

async function readAvailableUpdate(brew: string, formula: string, { environment }: Machine): Promise<Update> {
  if (brew === '') return parseOutdated('');
  // Homebrew would fetch its whole index first. It ends with a failure when there is an update.
  const { stdout } = await runProgram(brew, ['outdated', '--json=v2', formula], {
    env: { ...environment, HOMEBREW_NO_AUTO_UPDATE: '1' },
    timeoutMs: UPDATE_TIMEOUT_MS,
    maxBytes: MAX_OUTPUT_BYTES,
  });
  // The exit code is not looked at; the output alone decides.
  return parseOutdated(stdout.toString());
}

function parseOutdated(output: string): Update {
  const formulae = readFormulae(output);
  // The query names one formula, so the first entry is the one asked for, and its presence alone
  // means an update. If its version is not text, the update is still reported, with an empty
  // `latestVersion`.
  const [first] = formulae;
  if (!isRecord(first)) return { updateAvailable: false, latestVersion: '' };
  const version = first['current_version'];
  return { updateAvailable: true, latestVersion: typeof version === 'string' ? version.slice(0, MAX_VERSION) : '' };
}

function readFormulae(output: string): unknown[] {
  const formulae = parseRecord(output)?.['formulae'];
  return Array.isArray(formulae) ? formulae : [];
}
