/*
 * Finds out whether Codex has a usable computer-use server on this device, and yields the settings
 * that switch it on. A refresh probes the possible Codex homes in order: list the servers of a
 * home, pick the matching one, then check that its helper program can be executed. The first home
 * that passes wins; otherwise the answer carries a reason for the user. Answers are kept per key
 * with the time of reading, and the peek and age functions look at that store without starting a
 * probe.
 */
import { homedir } from 'node:os';
import { isAbsolute, join, resolve } from 'node:path';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { tomlKey, tomlValue } from '../../../lib/formats/toml-value.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { isExecutableFile } from '../../base/executable-path.ts';
import { runHarnessCommand } from '../harness-runtime.ts';

const PROBE_TIMEOUT_MS = 5_000;
/**
 * Matches the whole name in any case, with one separator or none: `computer-use`, `Computer Use`
 * and `computeruse` pass, `my-computer-use` does not.
 */
const SERVER_NAME = /^computer[-_ ]?use$/i;
/** Codex's folder of helpers inside its home. */
const HELPER_FOLDER = 'computer-use';

export interface CodexComputerUse {
  available: boolean;
  reason: string;
  /** `key=value` settings that turn it on. */
  configOverrides: string[];
}

export interface CodexProbeOptions {
  env: Record<string, string>;
  cwd: string;
}

interface CodexHome {
  label: string;
  path: string;
}

interface ComputerUseServer {
  name: string;
  enabled: boolean;
  transport?: UnknownRecord;
}

interface Helper {
  command: string;
  args: string[];
  cwd: string;
}

export const CODEX_COMPUTER_USE_UNAVAILABLE: CodexComputerUse = {
  available: false,
  reason: 'Codex could not be asked for its computer-use server',
  configOverrides: [],
};

/** A fact about the device, so every driver of the process shares it. */
const answers = new Map<string, { answer: CodexComputerUse; readAt: number }>();
/**
 * Uses the same keys as `answers`, so callers that ask for one key at the same moment can share a
 * probe.
 */
const probes = new SingleFlight<CodexComputerUse>();

/**
 * Undefined until a first refresh for the key has finished. The answer may be of any age, so a
 * caller that cares asks `codexComputerUseAgeMs` too.
 */
export function peekCodexComputerUse(key: string): CodexComputerUse | undefined {
  return answers.get(key)?.answer;
}

export function codexComputerUseAgeMs(key: string): number | undefined {
  const known = answers.get(key);
  // An answer read this very millisecond has age 0, so compare the result with undefined and don't
  // test whether it is truthy.
  return known && Date.now() - known.readAt;
}

export function refreshCodexComputerUse(
  key: string,
  { env }: Pick<CodexProbeOptions, 'env'>,
): Promise<CodexComputerUse> {
  return probes.run(key, async () => {
    // A probe that throws becomes the unavailable answer, which is stored with a fresh time like
    // any other. It therefore also replaces an earlier good answer for the key.
    const answer = await probeCodexComputerUse({ env, cwd: homedir() }).catch(() => CODEX_COMPUTER_USE_UNAVAILABLE);
    answers.set(key, { answer, readAt: Date.now() });
    return answer;
  });
}

/** The account's own home first, then what is installed on the device. */
export async function probeCodexComputerUse(options: CodexProbeOptions): Promise<CodexComputerUse> {
  // Each home that fails overwrites this, so the last one tried decides the text. With the server
  // turned off in the account home and missing on the device, the user reads about the device.
  let reason = CODEX_COMPUTER_USE_UNAVAILABLE.reason;
  for (const { label, path } of probeHomes(options.env)) {
    const server = await listComputerUseServer(options, path);
    const helper = server?.enabled ? await resolveHelper(server, path) : undefined;
    if (!server) reason = `Codex has no computer-use server configured in ${label}`;
    else if (!server.enabled) reason = `Codex computer use is turned off in ${label}`;
    else if (!helper) reason = `Codex's computer-use server in ${label} points at a helper that is not installed`;
    else {
      // Each field becomes one override: `enabled`, `command`, `args` and `cwd`. The helper's
      // resolved path is used and not the configured one, since a relative command would depend on
      // the home it came from.
      const settings = { enabled: true, ...helper };
      const configOverrides = Object.entries(settings).map(
        ([field, value]) => `mcp_servers.${tomlKey(server.name)}.${field}=${tomlValue(value)}`,
      );
      return { available: true, reason: `Codex computer use is enabled in ${label}`, configOverrides };
    }
  }
  return { ...CODEX_COMPUTER_USE_UNAVAILABLE, reason };
}

/**
 * The comparison is by text. With HOME `/home/a` and CODEX_HOME `/home/a/.codex` there is one
 * entry, under the account's label; a blank CODEX_HOME leaves just the device entry.
 */
export function probeHomes({ CODEX_HOME, HOME }: Record<string, string>): CodexHome[] {
  const account = CODEX_HOME?.trim();
  const device = join(HOME || homedir(), '.codex');
  return [
    ...(account ? [{ label: 'the Codex account home', path: account }] : []),
    ...(account === device ? [] : [{ label: 'the device Codex install', path: device }]),
  ];
}

export async function listComputerUseServer(
  { env, cwd }: CodexProbeOptions,
  home: string,
): Promise<ComputerUseServer | undefined> {
  // CODEX_HOME is set last so that it overrides the caller's and Codex lists this home. A failed
  // or timed-out listing counts as an empty one, which lets the probe go on to the next home.
  const servers = await listServers({ ...env, CODEX_HOME: home }, cwd).catch(() => []);
  const server = servers.find((each) => SERVER_NAME.test(textOf(each, 'name') ?? ''));
  const transport = server && recordOf(server, 'transport');
  return (
    server && {
      name: textOf(server, 'name') ?? '',
      enabled: server['enabled'] === true,
      ...(transport && { transport }),
    }
  );
}

/** The program the server would start, by an absolute path that holds for every home. */
export async function resolveHelper({ transport = {} }: ComputerUseServer, home: string): Promise<Helper | undefined> {
  const command = textOf(transport, 'command')?.trim();
  if (!command) return undefined;
  const args = (listOf(transport, 'args') ?? []).filter((argument) => typeof argument === 'string');
  // An absolute `cwd` replaces the home, a relative one is taken from it, and a missing one gives
  // the home itself.
  const folder = resolve(home, textOf(transport, 'cwd')?.trim() ?? '');
  if (isAbsolute(command)) return (await isExecutableFile(command)) ? { command, args, cwd: folder } : undefined;
  // A relative command is tried in the helper folder first. For home `/h` and command `bin/x`,
  // that is `/h/computer-use/bin/x`, then `bin/x` under the configured folder. The folder where it
  // was found becomes the helper's working directory.
  for (const cwd of [join(home, HELPER_FOLDER), folder]) {
    const path = resolve(cwd, command);
    if (await isExecutableFile(path)) return { command: path, args, cwd };
  }
  return undefined;
}

async function listServers(env: Record<string, string>, cwd: string): Promise<UnknownRecord[]> {
  const { stdout } = await runHarnessCommand('codex', ['mcp', 'list', '--json'], {
    env,
    cwd,
    timeoutMs: PROBE_TIMEOUT_MS,
  });
  // Output that is not JSON throws here, and `listComputerUseServer` turns that into no servers.
  const servers: unknown = JSON.parse(stdout);
  return Array.isArray(servers) ? servers.filter(isRecord) : [];
}
