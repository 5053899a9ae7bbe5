/*
 * Reports for each language server whether its program is missing, managed in the app's tool
 * folder or external, along with the versions known for it. The records are built from the disk
 * and a cache of earlier registry answers; only when updates are wanted are managed packages
 * looked up, the answers saved and laid over the records. Lookups under way are shared by package,
 * and cache writes queue up by file. A failed lookup or an unreadable cache costs a record its
 * details, not the whole list.
 */
import { mkdir, readFile, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { mapInBatches } from '../../lib/async/work-queue.ts';
import { packageOfCommand } from '../../lib/language-servers.ts';
import type { IdeLanguageServer } from '../../lib/types/app-config.ts';
import type { IdeInstallation } from '../../lib/types/ide.ts';
import { isRecord } from '../../lib/validation.ts';
import { npmRegistry } from '../agents/published-versions.ts';
import { fetchBounded } from '../base/fetch-bounded.ts';
import { atomicWrite } from '../base/stored-files.ts';
import { resolveIdeExecutable } from './executables.ts';

const UNAVAILABLE = 'Update check unavailable';
/**
 * A longer file is read as empty, so the next write starts the cache afresh.
 */
const MAX_CACHE_BYTES = 65_536;
const MAX_CACHED = 128;
const MAX_VERSION = 100;
/**
 * Counts lookups under way across all calls of list on one object; one more is refused and shows
 * up as an updateError.
 */
const MAX_CHECKS = 32;
const CHECKED_AT_ONCE = 2;
const CHECK_TIMEOUT_MS = 8_000;
const MAX_ANSWER_BYTES = 4 * 1024 * 1024;

interface Published {
  latestVersion: string;
  /**
   * In milliseconds since the epoch. It decides which entries are dropped when the cache is full,
   * not when one expires.
   */
  checkedAt: number;
}

type FetchPublished = (packageName: string) => Promise<Published>;

/** Tells which servers are there, and whether the npm registry has newer ones. */
export class Installations {
  readonly #latest: FetchPublished;
  /**
   * Holds unsettled lookups only, so a later call asks the registry again.
   */
  readonly #checks = new Map<string, Promise<Published>>();
  readonly #writes = new KeyedQueue();

  constructor(latest: FetchPublished = latestPublished) {
    this.#latest = latest;
  }

  /** One record for each server, in their order. The registry is asked only for `updates`. */
  async list(
    env: NodeJS.ProcessEnv,
    servers: readonly IdeLanguageServer[],
    updates: boolean,
  ): Promise<IdeInstallation[]> {
    const managedFolder = env['RERORUV_IDE_BIN'];
    // IdeService adds this variable once the tool folder exists; without it even external servers
    // go unlisted.
    if (!managedFolder) return [];
    // From /t/node_modules/.bin this goes up two levels to /t.
    const toolRoot = dirname(dirname(managedFolder));
    const cacheFile = join(toolRoot, 'ide-update-cache.json');
    const known = await readUpdates(cacheFile);
    const found = await Promise.all(
      servers.map(({ id, command }) => installationOf(id, command, { env, managedFolder, toolRoot, known })),
    );
    if (!updates) return found;

    // A set, since two servers may come from one package.
    const packages = new Set(
      found.flatMap(({ source, packageName }) => (source === 'managed' && packageName ? [packageName] : [])),
    );
    // A failed lookup keeps its key with the value undefined, which tells it apart from a package
    // that was not looked up.
    const checked = new Map(
      await mapInBatches(
        [...packages],
        CHECKED_AT_ONCE,
        async (name) => [name, await this.#check(name).catch(() => undefined)] as const,
      ),
    );
    await this.#remember(cacheFile, checked);
    return found.map((installation) => {
      const { source, packageName = '' } = installation;
      if (source !== 'managed' || !checked.has(packageName)) return installation;
      const latest = checked.get(packageName);
      // After a failure, a latestVersion from the cache stays in the record beside updateError.
      return { ...installation, ...(latest ? { latestVersion: latest.latestVersion } : { updateError: UNAVAILABLE }) };
    });
  }

  #check(packageName: string): Promise<Published> {
    const pending = this.#checks.get(packageName);
    if (pending) return pending;
    if (this.#checks.size >= MAX_CHECKS) return Promise.reject(new Error('Update checks are busy'));
    // The cleanup runs in a later microtask, so it cannot come before the entry is set below.
    const check = this.#latest(packageName).finally(() => this.#checks.delete(packageName));
    this.#checks.set(packageName, check);
    return check;
  }

  /** What cannot be written is asked for again next time. */
  async #remember(file: string, checked: ReadonlyMap<string, Published | undefined>): Promise<void> {
    // Failures are left out, so they do not overwrite an older answer in the file.
    const changes = Object.fromEntries([...checked].filter(([, latest]) => latest));
    if (Object.keys(changes).length === 0) return;
    const write = async (): Promise<void> => {
      // Read again inside the queue, because another call may have written since list read the
      // file. Fresh answers win over stored ones.
      const all: Record<string, Published | undefined> = { ...(await readUpdates(file)), ...changes };
      // Sorted oldest first, so of 130 entries the two checked longest ago are cut.
      const newest = Object.entries(all)
        .toSorted(([, one], [, other]) => (one?.checkedAt ?? 0) - (other?.checkedAt ?? 0))
        .slice(-MAX_CACHED);
      await mkdir(dirname(file), { recursive: true });
      await atomicWrite(file, JSON.stringify(Object.fromEntries(newest)));
    };
    await this.#writes.run(file, write).catch(() => undefined);
  }
}

interface Surroundings {
  env: NodeJS.ProcessEnv;
  managedFolder: string;
  toolRoot: string;
  known: Readonly<Record<string, Published>>;
}

async function installationOf(
  serverId: string,
  command: string,
  { env, managedFolder, toolRoot, known }: Surroundings,
): Promise<IdeInstallation> {
  const packageName = packageOfCommand(command);
  const executable = await resolveIdeExecutable(command, env);
  // The whole path must match: the same command found in another folder counts as external.
  const isManaged = packageName !== undefined && executable === join(managedFolder, command);
  const version = isManaged ? await installedVersion(join(toolRoot, 'node_modules', packageName)) : undefined;
  // Comes from the cache, so external and missing servers can have one too.
  const latestVersion = packageName && known[packageName]?.latestVersion;
  return {
    serverId,
    source: executable === undefined ? 'missing' : isManaged ? 'managed' : 'external',
    ...(executable !== undefined && { executable }),
    ...(packageName !== undefined && { packageName }),
    ...(version !== undefined && { version }),
    ...(latestVersion && { latestVersion }),
  };
}

async function installedVersion(folder: string): Promise<string | undefined> {
  const manifest = await readJson(join(folder, 'package.json'));
  return isRecord(manifest) && typeof manifest['version'] === 'string' ? manifest['version'] : undefined;
}

/** Empty for a file that is missing, damaged or far too long. */
export async function readUpdates(file: string): Promise<Record<string, Published>> {
  // The size is checked first, so that an oversized file is never loaded.
  const isShort = await stat(file).then(
    ({ size }) => size <= MAX_CACHE_BYTES,
    () => false,
  );
  const cache = isShort ? await readJson(file) : undefined;
  if (!isRecord(cache)) return {};
  // A malformed entry is dropped alone and the others stay.
  const valid = Object.entries(cache).flatMap(([name, entry]): [string, Published][] => {
    if (!isRecord(entry)) return [];
    const { latestVersion, checkedAt } = entry;
    if (typeof latestVersion !== 'string' || latestVersion.length >= MAX_VERSION || typeof checkedAt !== 'number')
      return [];
    return [[name, { latestVersion, checkedAt }]];
  });
  return Object.fromEntries(valid.slice(-MAX_CACHED));
}

/**
 * Undefined for a missing file as well as for broken JSON; callers test the result with isRecord.
 */
async function readJson(file: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(file, 'utf8'));
  } catch {
    return undefined;
  }
}

async function latestPublished(packageName: string): Promise<Published> {
  const { status, body } = await fetchBounded(`${await npmRegistry()}/${encodeURIComponent(packageName)}/latest`, {
    maxBytes: MAX_ANSWER_BYTES,
    timeoutMs: CHECK_TIMEOUT_MS,
  });
  if (status < 200 || status > 299) throw new Error(UNAVAILABLE);
  const manifest: unknown = JSON.parse(body.toString('utf8'));
  const version = isRecord(manifest) ? manifest['version'] : undefined;
  if (typeof version !== 'string' || version.length > MAX_VERSION) throw new Error('Invalid update response');
  return { latestVersion: version, checkedAt: Date.now() };
}
