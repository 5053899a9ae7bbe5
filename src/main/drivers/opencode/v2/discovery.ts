/*
 * Starts a short-lived server, reads its catalog until there is something in it, and stops the
 * server again. Two paths lead through `withServer`: one gives the provider catalogs for a launch,
 * the other the whole catalog, which the service class keeps for a while. A shared queue puts the
 * server runs of both paths in a row. Concurrent requests for the same thing go through a
 * `SingleFlight` under one key.
 */
import { createHash } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { SingleFlight } from '../../../../lib/async/single-flight.ts';
import { createWorkQueue } from '../../../../lib/async/work-queue.ts';
import { errorText } from '../../../../lib/error-text.ts';
import type { OpenCodeDiscovery } from '../../../../lib/types/providers/opencode-catalog.ts';
import type { ProviderCatalog } from '../../../../lib/types/provider-catalog.ts';
import { numberOf, textOf, textsIn } from '../../../../lib/wire-readers.ts';
import { Logger } from '../../../base/logger.ts';
import { buildProcessEnvironmentAsync } from '../../../base/process-environment.ts';
import { detectOpenCodeInstallation, isOpenCodeV2Installed, resolvedOpenCodeCommand } from '../installations.ts';
import type { Launch } from '../protocol.ts';
import { hasStatus, type OpenCodeClient } from '../server/client.ts';
import { OpenCodeServer, type ServerOptions } from '../server/server.ts';
import { fieldsOf } from '../wire.ts';
import {
  locationQuery,
  mapOpenCodeV2Agents,
  mapOpenCodeV2Catalogs,
  mapOpenCodeV2Models,
  mapOpenCodeV2Providers,
} from './catalog.ts';

/** How long a server that has just started may list nothing. */
export const CATALOG_SETTLE_TIMEOUT_MS = 3_000;
/**
 * Applies to a single request, so a slow one may end well after the settle time is over.
 */
export const CATALOG_REQUEST_TIMEOUT_MS = 30_000;
const CATALOG_POLL_INTERVAL_MS = 100;
/**
 * Counted from the end of a discovery, not from its start.
 */
const CATALOG_CACHE_TTL_MS = 120_000;

/** Each run has a server, so they take turns in the whole app. */
const runs = createWorkQueue(1);
/**
 * Apart from the queue: this one is keyed by launch, while the queue holds back runs of any kind.
 */
const probes = new SingleFlight<ProviderCatalog[]>();

/** Reads until the answer will do or the time is over, and gives the last answer either way. */
export async function readSettled<T>(
  deadline: number,
  read: () => Promise<T>,
  isSettled: (value: T) => boolean,
  intervalMs = CATALOG_POLL_INTERVAL_MS,
): Promise<T> {
  for (; ; await sleep(intervalMs)) {
    // Taken before the read, so the last read starts at or after the deadline. With 3000 as the
    // deadline, a read at 2950 that finds nothing is followed by another at about 3050, whose
    // answer is final. A deadline already past still allows one read. The pause comes between
    // reads, not before the first.
    const isLast = Date.now() >= deadline;
    try {
      const value = await read();
      if (isLast || isSettled(value)) return value;
    } catch (error) {
      // The project is still being set up.
      if (isLast || !hasStatus(error, 503)) throw error;
    }
  }
}

/** Asks a new server, since a running one may not know of a provider or a sign-in that came later. */
export function discoverOpenCodeV2ProviderCatalogs(launch: Launch): Promise<ProviderCatalog[]> {
  // The whole launch goes into the key, so a change in any serialised field makes a separate
  // probe. The digest keeps the key short and its content unreadable.
  const key = createHash('sha256').update(JSON.stringify(launch)).digest('hex');
  const read = async (client: OpenCodeClient) => {
    const list = (path: string) =>
      client.json(`${path}?${locationQuery(launch.projectPath)}`, { timeoutMs: CATALOG_REQUEST_TIMEOUT_MS });
    // The models are required, and a failure there reaches the retry loop. The providers add only
    // names and switches, so their failure is swallowed and the ids are shown instead.
    return mapOpenCodeV2Catalogs(await list('/api/model'), await list('/api/provider').catch(() => undefined));
  };
  // An empty list counts as not settled and is asked for again, but it is returned once the time
  // is over.
  return probes.run(key, () => withServer(launch, read, (catalogs) => catalogs.length > 0));
}

/** The whole catalog for the pages. The program is large, so it is started only when they ask, and its answer is used again. */
export class OpenCodeV2Service {
  readonly #discoveries = new SingleFlight<OpenCodeDiscovery>();
  /**
   * Holds failures as well as successes.
   */
  #last: { result: OpenCodeDiscovery; at: number } | undefined;

  async discover(force = false): Promise<OpenCodeDiscovery> {
    // `force` skips the kept result, but still goes through the single flight below. After a
    // failure, a call without `force` gets the same failure until the two minutes are over.
    if (!force && this.#last && Date.now() - this.#last.at < CATALOG_CACHE_TTL_MS) return this.#last.result;
    return this.#discoveries.run('catalog', async () => {
      const result = await discoverCatalog();
      this.#last = { result, at: Date.now() };
      if (!result.ok) Logger.dev(`OpenCode V2 catalog discovery failed (${result.reason}):`, result.detail);
      return result;
    });
  }
}

/**
 * Expected failures come back as a result with a reason and are not thrown. The checks on the
 * installation come first, so no server is started in vain.
 */
async function discoverCatalog(): Promise<OpenCodeDiscovery> {
  const installation = await detectOpenCodeInstallation();
  if (!installation) return { ok: false, reason: 'not-installed', detail: 'OpenCode was not found on this machine.' };
  if (!isOpenCodeV2Installed())
    return {
      ok: false,
      reason: 'unsupported-version',
      detail: `OpenCode ${installation.version} has no such catalog.`,
    };
  try {
    // A result that is not ok ends the polling at once, since waiting would not change an unknown
    // payload. An ok result without providers and models is read again until the deadline.
    return await withServer(
      { command: resolvedOpenCodeCommand(), env: await buildProcessEnvironmentAsync() },
      readCatalog,
      (result) => !result.ok || result.catalog.providers.length + result.catalog.models.length > 0,
    );
  } catch (error) {
    const detail = errorText(error);
    // The reason is told from the wording of the error, so a changed message would turn
    // `not-installed` into `unreachable`.
    return { ok: false, reason: /ENOENT|not found/.test(detail) ? 'not-installed' : 'unreachable', detail };
  }
}

async function readCatalog(client: OpenCodeClient): Promise<OpenCodeDiscovery> {
  const list = (name: string) => client.json(`/api/${name}`, { timeoutMs: CATALOG_REQUEST_TIMEOUT_MS });
  // Only this list waits until the server has read its configuration.
  const models = await list('model');
  // Asked together only after the models have arrived. Put into the same batch, these lists could
  // be read before the configuration and come back incomplete.
  const [info, providers, agents] = await Promise.all(['info', 'provider', 'agent'].map(list));
  const [version, pid] = [textOf(fieldsOf(info), 'version'), numberOf(fieldsOf(info), 'pid')];
  // The pid is compared with undefined, so a 0 would pass. Without a version or pid the rest of
  // the answer is not interpreted.
  if (!version || pid === undefined)
    return { ok: false, reason: 'unsupported-version', detail: 'Unrecognised OpenCode V2 info payload' };
  const catalog = {
    server: { version, pid, urls: textsIn(fieldsOf(info)['urls']) },
    providers: mapOpenCodeV2Providers(providers),
    models: mapOpenCodeV2Models(models),
    agents: mapOpenCodeV2Agents(agents),
    fetchedAt: Date.now(),
  };
  return { ok: true, catalog };
}

function withServer<T>(
  launch: Omit<ServerOptions, 'name'>,
  read: (client: OpenCodeClient) => Promise<T>,
  isSettled: (value: T) => boolean,
): Promise<T> {
  return runs(async () => {
    // Started inside the queued task, so the settle time runs from the server's own start and
    // waiting in the queue costs none of it.
    const server = await OpenCodeServer.start({ ...launch, name: 'OpenCode V2' });
    try {
      return await readSettled(server.startedAt + CATALOG_SETTLE_TIMEOUT_MS, () => read(server.client), isSettled);
    } finally {
      // Runs after a failed read too. It is awaited within the task, so the next run starts its
      // server only when this stop has finished.
      await server.stop();
    }
  });
}
