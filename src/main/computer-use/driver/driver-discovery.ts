import { constants } from 'node:fs';
import { access, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';
import type { CuaDriverInstallation, CuaInstallationSource } from '../../../lib/types/computer-use.ts';
import { compareVersions } from '../../../lib/version-compare.ts';
import type { Environment } from '../../base/process-environment.ts';
import { binaryVersion } from './driver-program.ts';
import { isCompatibleVersion } from './driver-versions.ts';

interface Candidate {
  path: string;
  source: CuaInstallationSource;
}

/** Which machine is looked at. */
export interface DriverHost {
  platform: NodeJS.Platform;
  /** As a terminal has it, since the driver's installer writes into the shell's search path. */
  environment: () => Promise<Environment>;
  home?: string;
}

const PREFERENCE: readonly CuaInstallationSource[] = ['environment', 'application', 'canonical', 'homebrew', 'path'];

export const appBundleRoot = (path: string): string | undefined => /^.*?\.app(?=\/)/.exec(path)?.[0];

const installationSource = (path: string): CuaInstallationSource =>
  /\/(?:homebrew|Cellar|linuxbrew)\//.test(path) ? 'homebrew' : 'path';

/** Every copy of the driver on this machine, the one that is used first. Never fails. */
export async function discoverCuaInstallations(host: DriverHost): Promise<CuaDriverInstallation[]> {
  const environment = await host.environment();
  const preferred = environment['CUA_DRIVER_PATH'];
  const found = await Promise.all(candidatesOn(host, environment).map(resolveCandidate));
  const groups = Map.groupBy(
    found.filter((each) => each !== undefined),
    ({ realPath }) => realPath,
  );
  const installations = await Promise.all([...groups].map(([realPath, group]) => describe(realPath, group)));
  const selected =
    installations.find(({ aliases }) => preferred !== undefined && aliases.includes(preferred)) ??
    installations.toSorted(compareInstallations)[0];
  if (!selected) return [];
  return [{ ...selected, selected: true }, ...installations.filter((each) => each !== selected)];
}

function candidatesOn({ platform, home = homedir() }: DriverHost, environment: Environment): Candidate[] {
  const isWindows = platform === 'win32';
  const { join } = isWindows ? win32 : posix;
  const name = isWindows ? 'cua-driver.exe' : 'cua-driver';
  const candidates: Candidate[] = [];
  if (environment['CUA_DRIVER_PATH']) candidates.push({ path: environment['CUA_DRIVER_PATH'], source: 'environment' });
  candidates.push({ path: join(home, '.local', 'bin', name), source: 'canonical' });
  if (platform === 'darwin')
    candidates.push(
      { path: '/Applications/CuaDriver.app/Contents/MacOS/cua-driver', source: 'application' },
      { path: '/opt/homebrew/bin/cua-driver', source: 'homebrew' },
      { path: '/usr/local/bin/cua-driver', source: 'path' },
    );
  const folders = (environment['PATH'] ?? '').split(isWindows ? ';' : ':').filter(Boolean);
  candidates.push(
    ...folders.map((folder) => join(folder, name)).map((path) => ({ path, source: installationSource(path) })),
  );
  return candidates.filter(({ path }, index) => candidates.findIndex((each) => each.path === path) === index);
}

async function resolveCandidate(candidate: Candidate): Promise<(Candidate & { realPath: string }) | undefined> {
  try {
    await access(candidate.path, constants.X_OK);
    return { ...candidate, realPath: await realpath(candidate.path) };
  } catch {
    return undefined;
  }
}

async function describe(realPath: string, group: readonly Candidate[]): Promise<CuaDriverInstallation> {
  const version = await binaryVersion(realPath);
  const source = groupSource(group, realPath);
  const aliases = group.map(({ path }) => path);
  return {
    path: group.find((each) => each.source === source)?.path ?? aliases[0] ?? realPath,
    realPath,
    aliases,
    source,
    ...(version !== undefined && { version }),
    compatible: version !== undefined && isCompatibleVersion(version),
    appBundle: appBundleRoot(realPath) !== undefined,
    selected: false,
  };
}

function groupSource(group: readonly Candidate[], realPath: string): CuaInstallationSource {
  const has = (source: CuaInstallationSource): boolean => group.some((each) => each.source === source);
  if (has('environment')) return 'environment';
  if (appBundleRoot(realPath) !== undefined) return 'application';
  if (installationSource(realPath) === 'homebrew') return 'homebrew';
  return has('canonical') ? 'canonical' : 'path';
}

/** One that works comes first, then the newer one, then the one from the better place. */
function compareInstallations(left: CuaDriverInstallation, right: CuaDriverInstallation): number {
  return (
    Number(right.compatible) - Number(left.compatible) ||
    Number(right.appBundle) - Number(left.appBundle) ||
    compareVersions(right.version ?? '0', left.version ?? '0') ||
    PREFERENCE.indexOf(left.source) - PREFERENCE.indexOf(right.source)
  );
}
