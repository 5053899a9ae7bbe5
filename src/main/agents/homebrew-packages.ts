/*
 * Finds which Homebrew package a program's path lies in, builds the arguments that upgrade it, and
 * reads its installed and latest versions from `brew info`. The kind taken from the path, cask or
 * formula, later decides the flags and which JSON fields are read. HomebrewVersionReader stands
 * before the brew call: it answers from a ten-minute cache and otherwise reads through
 * SingleFlight under the same key.
 */
import { realpath } from 'node:fs/promises';
import { SingleFlight } from '../../lib/async/single-flight.ts';
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { runHarnessCommand } from '../drivers/harness-runtime.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';

const CACHE_LIFETIME_MS = 10 * 60_000;
const INFO_TIMEOUT_MS = 20_000;
const INFO_MAX_BYTES = 1_048_576;

export interface HomebrewPackage {
  kind: 'cask' | 'formula';
  name: string;
}

export interface HomebrewVersions {
  installed?: string;
  latest?: string;
}

/** The package a program belongs to. Something npm put below Homebrew's folder is none. */
export async function homebrewPackageFor(
  path: string | undefined,
  platform = process.platform,
): Promise<HomebrewPackage | undefined> {
  if (path === undefined || platform === 'win32') return undefined;
  // Homebrew's `bin` entries are links, so only the resolved path shows the Cellar or Caskroom
  // folder. A path that cannot be resolved is tested as given.
  const real = await realpath(path).catch(() => path);
  // `/opt/homebrew/Cellar/gh/2.40.0/bin/gh` yields `Cellar` and `gh`, hence a formula.
  const [, folder, name] = /\/(Caskroom|Cellar)\/([^/]+)\//.exec(real) ?? [];
  // Global packages may lie inside the folder of Homebrew's Node.js.
  if (name === undefined || /^node(@\d+)?$/.test(name)) return undefined;
  return { kind: folder === 'Caskroom' ? 'cask' : 'formula', name };
}

export function homebrewUpgradeArgs({ kind, name }: HomebrewPackage): string[] {
  return ['upgrade', ...(kind === 'cask' ? ['--cask'] : []), name];
}

/** What Homebrew itself has and offers. */
export class HomebrewVersionReader {
  readonly #known = new Map<string, { versions: HomebrewVersions; readAt: number }>();
  readonly #reads = new SingleFlight<HomebrewVersions | undefined>();

  /** Nothing when Homebrew does not answer. What it said before an upgrade says nothing of the program that is in use now. */
  read(wanted: HomebrewPackage, inUse = ''): Promise<HomebrewVersions | undefined> {
    // The kind is in the key because a cask and a formula may share a name. A changed `inUse`
    // misses the cache.
    const key = `${wanted.kind}:${wanted.name}:${inUse}`;
    const known = this.#known.get(key);
    if (known && Date.now() - known.readAt < CACHE_LIFETIME_MS) return Promise.resolve(known.versions);
    return this.#reads.run(key, async () => {
      // A failed read is not stored, so the next call asks brew again.
      const versions = await readVersions(wanted).catch(() => undefined);
      if (versions) this.#known.set(key, { versions, readAt: Date.now() });
      return versions;
    });
  }
}

async function readVersions({ kind, name }: HomebrewPackage): Promise<HomebrewVersions | undefined> {
  const env = { ...(await buildProcessEnvironmentAsync()), HOMEBREW_NO_AUTO_UPDATE: '1', HOMEBREW_NO_ENV_HINTS: '1' };
  const args = ['info', '--json=v2', ...(kind === 'cask' ? ['--cask'] : []), name];
  const { stdout } = await runHarnessCommand('brew', args, {
    env,
    timeoutMs: INFO_TIMEOUT_MS,
    maxOutputBytes: INFO_MAX_BYTES,
  });
  const answer: unknown = JSON.parse(stdout);
  const found = isRecord(answer) ? firstRecord(answer[kind === 'cask' ? 'casks' : 'formulae']) : undefined;
  if (!found) return undefined;
  // A cask gives its installed version as a string, a formula as a list of records, of which the
  // first counts.
  const installed = kind === 'cask' ? found['installed'] : firstRecord(found['installed'])?.['version'];
  const latest =
    kind === 'cask' ? found['version'] : isRecord(found['versions']) ? found['versions']['stable'] : undefined;
  return { ...(typeof installed === 'string' && { installed }), ...(typeof latest === 'string' && { latest }) };
}

function firstRecord(value: unknown): UnknownRecord | undefined {
  return Array.isArray(value) ? value.find(isRecord) : undefined;
}
