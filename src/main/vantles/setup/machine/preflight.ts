/*
 * Turns one look at a remote machine into a typed report. A single command runs there, its text is
 * parsed into a map of plain facts and a map of harnesses, and these are matched against the names
 * known here. Past the command nothing talks to the machine, so the parsing and building steps can
 * be fed plain text. A missing or unknown fact becomes a fallback such as 'none' or 'unknown', or
 * its key is left out; judging the result is left to others.
 */
import type {
  HarnessObservation,
  PreflightReport,
  TimezoneMethod,
  ToolStatus,
  VantlePrivilege,
} from '../../../../lib/types/vantle-setup.ts';
import { VANTLE_HARNESS_COMMANDS, vantleHarnessIdForCommand } from '../../../../lib/vantles/harness-commands.ts';
import { findHarness } from '../../../agents/harness-catalog.ts';
import {
  isWindowsShell,
  type RemoteCommandRunner,
  type RemoteShell,
  remoteShell,
} from '../../ssh/vantle-remote-shell.ts';
import { harnessChannels, resolvePackageManager } from './capabilities.ts';
import { preflightCommand } from './preflight-scripts.ts';

/** Every harness is asked for its version, on machines of any speed. */
const PREFLIGHT_TIMEOUT_MS = 180_000;
/**
 * Only these words are accepted from the machine; anything else counts as 'none', the least
 * privilege.
 */
const PRIVILEGES: readonly VantlePrivilege[] = ['root', 'passwordless-sudo', 'sudo', 'none'];
const TIMEZONE_METHODS: readonly TimezoneMethod[] = ['timedatectl', 'systemsetup', 'zoneinfo', 'powershell'];
/**
 * Keys are spelled as uname -s prints them; Windows_NT is what the PowerShell script sends.
 */
const PLATFORMS: Readonly<Record<string, string>> = { Linux: 'linux', Darwin: 'darwin', Windows_NT: 'win32' };
const OS_NAMES: Readonly<Record<string, string>> = { linux: 'Linux', darwin: 'macOS', win32: 'Windows' };

/**
 * Both parts may be empty: the path when the harness was not found, the version when it told none.
 */
interface FoundHarness {
  path: string;
  version: string;
}

interface PreflightFacts {
  fields: Map<string, string>;
  /** By command. */
  harnesses: Map<string, FoundHarness>;
}

/** Looks at a Vantle and changes nothing there. */
export async function collectPreflight(ssh: RemoteCommandRunner, vantleId: string): Promise<PreflightReport> {
  const shell = await remoteShell(ssh, vantleId);
  // Started after the shell is known, so durationMs covers the preflight command alone.
  const startedAt = Date.now();
  const output = await ssh.execute(vantleId, preflightCommand(shell), '', { timeoutMs: PREFLIGHT_TIMEOUT_MS });
  return buildPreflightReport(vantleId, shell, output, Date.now() - startedAt);
}

/** Whatever is no fact is passed over; of two for one key the later counts. */
export function parsePreflightOutput(output: string): PreflightFacts {
  const facts: PreflightFacts = { fields: new Map(), harnesses: new Map() };
  for (const line of output.split('\n')) {
    const tab = line.indexOf('\t');
    // Without a tab the index is -1, and slice(0, -1) would take nearly the whole line for a key.
    // Clamped to 0 the key is empty, and the line is skipped.
    const key = line.slice(0, Math.max(0, tab)).trim();
    if (key === '') continue;
    // Only the first tab separates. Trimming also takes off the \r of a Windows line end.
    const value = line.slice(tab + 1).trim();
    if (key !== 'harness') {
      facts.fields.set(key, value);
      continue;
    }
    // 'claude|/bin/claude|2.1' fills all three parts; 'cline|' leaves path and version empty but
    // still records the command.
    const [command = '', path = '', version = ''] = value.split('|').map((part) => part.trim());
    if (command !== '') facts.harnesses.set(command, { path, version });
  }
  return facts;
}

export function buildPreflightReport(
  vantleId: string,
  shell: RemoteShell,
  output: string,
  durationMs: number,
): PreflightReport {
  const { fields, harnesses } = parsePreflightOutput(output);
  const field = (key: string): string => fields.get(key) ?? '';
  const system = field('os.uname');
  // A known system name comes first, then the kind of shell, then the name in lower case: FreeBSD
  // gives 'freebsd', and no name under a POSIX shell gives 'unknown'.
  const platform = PLATFORMS[system] ?? (isWindowsShell(shell) ? 'win32' : system.toLowerCase() || 'unknown');
  // A missing or unreadable count becomes NaN, and since NaN > 0 is false, no update is reported
  // then.
  const updates = Number.parseInt(field('os.updates'), 10);
  // Only 'true' and 'false' set sshStartsAtBoot. For 'absent' or no answer the key is left out, so
  // not knowing differs from a plain no.
  const startsAtBoot = field('sshd.startAtBoot');
  const zone = field('timezone.current');
  return {
    vantleId,
    checkedAt: Date.now(),
    platform,
    architecture: normalizeArchitecture(field('os.arch')),
    // Windows tells its edition of PowerShell.
    osName: (platform === 'win32' ? '' : field('os.name')) || (OS_NAMES[platform] ?? (system || 'an unknown system')),
    ...optionalText('osVersion', field('os.version')),
    packageManager: resolvePackageManager(fields.get('packageManager')),
    privilege: PRIVILEGES.find((known) => known === field('privilege')) ?? 'none',
    git: toolStatus(fields, 'git'),
    curl: toolStatus(fields, 'curl'),
    node: toolStatus(fields, 'node'),
    npm: toolStatus(fields, 'npm'),
    timezone: {
      ...optionalText('current', zone),
      method: TIMEZONE_METHODS.find((known) => known === field('timezone.method')) ?? 'unsupported',
    },
    harnesses: VANTLE_HARNESS_COMMANDS.map((command) =>
      harnessObservation({ command, platform, found: harnesses.get(command) }),
    ),
    osUpdateRequired: updates > 0,
    ...(updates > 0 && {
      osUpdateDetail: `The Vantle reports ${updates} pending package upgrade${updates === 1 ? '' : 's'}. Reroruv upgrades packages only after you start setup, and never the operating-system release.`,
    }),
    rebootRequired: field('reboot.required') === 'true',
    ...((startsAtBoot === 'true' || startsAtBoot === 'false') && { sshStartsAtBoot: startsAtBoot === 'true' }),
    durationMs,
  };
}

/**
 * Brings the spellings of different systems to one name, so 'AMD64' and 'x86_64' both give 'x64'.
 * Others come back trimmed and in lower case.
 */
export function normalizeArchitecture(raw: string): string {
  const name = raw.trim().toLowerCase();
  if (['x86_64', 'amd64', 'x64'].includes(name)) return 'x64';
  if (['aarch64', 'arm64'].includes(name)) return 'arm64';
  if (['armv7l', 'armv6l'].includes(name)) return 'arm32';
  if (/^i.*86$/.test(name)) return 'ia32';
  return name || 'unknown';
}

/**
 * Also serves a harness that was not found: path and version are then left out, but the entry
 * stays, so the report lists every known command. Health remains 'unknown' until assessPreflight
 * judges it.
 */
export function harnessObservation({
  command,
  platform,
  found,
}: {
  command: string;
  platform: string;
  found: FoundHarness | undefined;
}): HarnessObservation {
  // A command without a known harness id serves as its own id, and as its name if the catalog has
  // none.
  const harnessId = vantleHarnessIdForCommand(command) ?? command;
  return {
    harnessId,
    command,
    name: findHarness(harnessId)?.name ?? command,
    ...harnessChannels(command, platform),
    ...optionalText('executablePath', found?.path),
    ...optionalText('installedVersion', found?.version),
    health: 'unknown',
  };
}

/**
 * Only the word 'present' counts as installed; a tool may be installed and still have no version
 * here.
 */
function toolStatus(fields: ReadonlyMap<string, string>, tool: string): ToolStatus {
  return { installed: fields.get(tool) === 'present', ...optionalText('version', fields.get(`${tool}.version`)) };
}

/**
 * Leaves the key out for empty or undefined text, so spreading the result adds nothing, and an
 * empty answer looks the same as none.
 */
function optionalText<Name extends string>(name: Name, text: string | undefined): { [N in Name]?: string } {
  const entry: { [N in Name]?: string } = {};
  if (text !== undefined && text !== '') entry[name] = text;
  return entry;
}
