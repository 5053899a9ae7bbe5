import { realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { mapInBatches } from '../../../lib/async/work-queue.ts';
import { isOpenCodeV2Version, OPENCODE_COMMAND, OPENCODE_COMMAND_CANDIDATES } from '../../../lib/opencode-version.ts';
import { isWithinDirectory } from '../../../lib/path-text.ts';
import { compareVersions, parseMajorVersion, selectNewestCandidate } from '../../../lib/version-compare.ts';
import { resolveExecutablePathsAsync } from '../../base/executable-path.ts';
import { Logger } from '../../base/logger.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { discoverHarnessRuntimes, firstLine, type HarnessRuntime, probeHarnessRuntime } from '../harness-runtime.ts';

// A machine may hold several copies of OpenCode, of both generations. Everything in the app drives the same one, so
// what was found is kept for the whole process.

/** The copy that the app drives. */
export interface OpenCodeInstallation {
  /** A path, or a name for a copy that this process cannot reach as a file. */
  command: string;
  version: string;
  major: number;
}

export interface DetectedInstall extends OpenCodeInstallation {
  executable: string;
  /** With links resolved. */
  identity: string;
  runtime: HarnessRuntime;
}

const INSTALL_CACHE_TTL_MS = 30_000;
const PROBES_AT_A_TIME = 2;

let remembered: OpenCodeInstallation | undefined;
let assessed: { install: DetectedInstall; at: number } | undefined;
/** By copy, for the next time it is too busy to say. Another generation would know none of its sessions. */
const versions = new Map<string, string>();
const assessments = new SingleFlight<DetectedInstall | undefined>();

/** Every copy on the search path that answers, best first. */
export async function detectOpenCodeInstallations(given?: Record<string, string>): Promise<DetectedInstall[]> {
  const environment = given ?? (await buildProcessEnvironmentAsync());
  const found = new Map<string, HarnessRuntime>();
  for (const command of OPENCODE_COMMAND_CANDIDATES) {
    for (const executable of await resolveExecutablePathsAsync(command, environment)) {
      const identity = await realpath(executable).catch(() => executable);
      if (!found.has(identity))
        found.set(identity, { command, executable, resolvedPath: executable, target: { kind: 'native' } });
    }
  }
  const probed = await mapInBatches([...found], PROBES_AT_A_TIME, async ([identity, runtime]) => {
    const file = await stat(identity).catch(() => undefined);
    const copy = JSON.stringify([identity, file?.ino, file?.size, file?.mtimeMs]);
    const answer = await probeHarnessRuntime(runtime, ['--version'], environment);
    const version = answer.ok ? firstLine(answer.stdout, answer.stderr) : answer.wasCutOff ? versions.get(copy) : '';
    if (version) versions.set(copy, version);
    const { command, executable } = runtime;
    return version ? [{ ...installationOf(command, version), executable, identity, runtime }] : [];
  });
  // OpenCode's own installer keeps this copy up to date.
  const managed = join(environment['HOME'] ?? environment['USERPROFILE'] ?? homedir(), '.opencode');
  const rank = ({ executable }: DetectedInstall) => (isWithinDirectory(managed, executable) ? 0 : 1);
  return probed.flat().sort((a, b) => compareVersions(b.version, a.version) || rank(a) - rank(b));
}

/** The best copy on the search path. Never fails. */
export async function resolveOpenCodeInstall({ force = false } = {}): Promise<DetectedInstall | undefined> {
  if (!force && assessed && Date.now() - assessed.at < INSTALL_CACHE_TTL_MS) return assessed.install;
  return assessments.run('path', async () => {
    const installs = await detectOpenCodeInstallations().catch((error: unknown) => {
      Logger.dev('opencode install probe failed (non-fatal):', error);
      return [];
    });
    const [install] = installs;
    if (install) reportInstalls(install, installs);
    assessed = install && { install, at: Date.now() };
    rememberOpenCodeInstallation(install && installationOf(install.executable, install.version));
    return install;
  });
}

/** For a copy that has no path here: on Windows, one inside a Linux distribution. */
export async function detectOpenCodeInstallationByName({ force = false } = {}): Promise<
  OpenCodeInstallation | undefined
> {
  const runtimes = await discoverHarnessRuntimes(OPENCODE_COMMAND_CANDIDATES, { force }).catch((error: unknown) =>
    Logger.dev('opencode install discovery failed (non-fatal):', error),
  );
  if (!runtimes) return remembered;
  const attempts = await mapInBatches(OPENCODE_COMMAND_CANDIDATES, PROBES_AT_A_TIME, async (command) => {
    const runtime = runtimes.get(command);
    if (!runtime) return { command, executable: null, reason: 'not found on the app PATH' };
    const answer = await probeHarnessRuntime(runtime, ['--version']);
    const version = answer.ok ? firstLine(answer.stdout, answer.stderr) : '';
    const reason = answer.ok ? 'answered an empty --version line' : answer.reason;
    return version ? installationOf(command, version) : { command, executable: runtime.executable, reason };
  });
  const best = selectNewestCandidate(attempts.filter((attempt) => 'version' in attempt));
  if (!best) {
    Logger.dev('opencode version detection could not resolve an installed harness', {
      candidates: OPENCODE_COMMAND_CANDIDATES,
      platform: process.platform,
      attempts,
    });
  }
  rememberOpenCodeInstallation(best);
  return best;
}

/** What is remembered; only when nothing is, or when forced, the machine is searched. Never fails. */
export async function detectOpenCodeInstallation({ force = false } = {}): Promise<OpenCodeInstallation | undefined> {
  if (remembered && !force) return remembered;
  return (await resolveOpenCodeInstall({ force })) ? remembered : detectOpenCodeInstallationByName({ force });
}

/** Looks anew. Answers the best copy on the search path; one that has only a name is remembered all the same. */
export async function refreshOpenCodeInstallation(): Promise<DetectedInstall | undefined> {
  await detectOpenCodeInstallation({ force: true });
  return assessed?.install;
}

export function rememberOpenCodeInstallation(installation?: OpenCodeInstallation): void {
  remembered = installation;
}

export function resolvedOpenCodeCommand(): string {
  return remembered?.command ?? OPENCODE_COMMAND;
}

/** As last found; waits for no probe. */
export function isOpenCodeV2Installed(): boolean {
  return isOpenCodeV2Version(remembered?.version ?? '');
}

function installationOf(command: string, version: string): OpenCodeInstallation {
  return { command, version, major: parseMajorVersion(version) };
}

function reportInstalls(canonical: DetectedInstall, installs: readonly DetectedInstall[]): void {
  const label = ({ executable, version }: DetectedInstall) => `${executable} (${version})`;
  const others = installs.filter(({ version }) => version !== canonical.version);
  if (others.length === 0) return Logger.dev(`[opencode] one install: ${label(canonical)}`);
  Logger.info(
    `[opencode] ${installs.length} installs; driving ${label(canonical)}; other versions: ${others.map(label).join(', ')}`,
  );
}
