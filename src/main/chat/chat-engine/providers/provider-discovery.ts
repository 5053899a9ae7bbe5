/*
 * Asks the drivers of the available harnesses for their models and publishes the merged answer to
 * the shared state, the project's cache and the disk. discoverProviders waits for each driver only
 * as long as its budget allows and fills gaps with earlier models. Late answers are collected by
 * enrichProviders, published in the same way and then broadcast. A driver that fails is logged and
 * does not stop the others.
 */
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { ProviderCatalog } from '../../../../lib/types/provider-catalog.ts';
import { mapInBatches } from '../../../../lib/async/work-queue.ts';
import { availableHarnesses } from '../../../agents/harness-availability.ts';
import { agentRecord } from '../../../drivers/agent-records.ts';
import { mergeProviderCatalogs } from '../messages/chat-engine-message-merge.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { CATALOG_DRIVER_BUDGET_MS, CATALOG_PROBES } from '../engine-limits.ts';
import { persistProviders, readProviderCatalogFingerprints, snapshotOf } from './provider-catalog-snapshot.ts';

const DISCOVERY_FOLDER = 'chats-cwd';
const ACCOUNT_DRIVERS_AT_A_TIME = 2;

export interface DriverDiscovery {
  /** Absent when the driver was too slow. */
  catalogs?: ProviderCatalog[];
  /** Goes on, so that nothing is started twice. */
  probe: Promise<ProviderCatalog[]>;
}

/**
 * An empty list of catalogs is an answer too and clears what the harness offered before. Only late
 * and failed listings fall back on earlier models.
 */
type Listing = { driver: AgentDriver } & (
  | { catalogs: ProviderCatalog[] }
  | { late: Promise<ProviderCatalog[]> }
  | { failed: true }
);

/**
 * Asks every harness that can run here for its models. A slow one is stood in for by what it offered before, and its answer
 * follows as an event.
 */
export async function discoverProviders(host: ChatEngine, projectId: string): Promise<ProviderCatalog[]> {
  const { state } = host;
  const projectPath = await discoveryWorkingDirectory(host);
  const drivers = await catalogDrivers(host);
  // Read before anything is published, since publish replaces both places.
  const previous = state.sharedProviderCatalog?.catalogs ?? state.providerCache.get(projectId) ?? [];
  const listings = await mapInBatches(drivers, CATALOG_PROBES, (driver) => listModels(host, driver, projectPath));
  const catalogs = mergeProviderCatalogs(
    listings.flatMap((listing) =>
      'catalogs' in listing ? listing.catalogs : previous.filter(({ harnessId }) => harnessId === listing.driver.id),
    ),
  );
  // Only harnesses that answered are noted. One that was late or failed and has no earlier models
  // is thus missing from the snapshot, and a later load asks again instead of taking it for a
  // harness without models.
  publish(host, projectId, catalogs, answeredIn(listings));
  if (listings.some((listing) => 'late' in listing)) {
    void enrichProviders(host, projectId, listings).catch((error: unknown) =>
      host.log.error('Late models could not be added:', error),
    );
  }
  return catalogs;
}

/** A folder of the app's own: harnesses leave files where they start, and read what they find there. */
export async function discoveryWorkingDirectory(host: ChatEngine): Promise<string> {
  await host.storage.ensureDirectory(DISCOVERY_FOLDER);
  return host.storage.resolve(DISCOVERY_FOLDER);
}

async function listModels(host: ChatEngine, driver: AgentDriver, projectPath: string): Promise<Listing> {
  try {
    const { catalogs, probe } = await discoverDriverProviders(host, driver, projectPath);
    return catalogs ? { driver, catalogs } : { driver, late: probe };
  } catch (error) {
    host.log.info('Harness provider discovery skipped', { driverId: driver.id }, error);
    return { driver, failed: true };
  }
}

export async function discoverDriverProviders(
  host: ChatEngine,
  driver: AgentDriver,
  projectPath: string,
): Promise<DriverDiscovery> {
  // The budget starts as soon as the probe is handed to the queue, so any wait there counts
  // against it.
  const probe = host.state.catalogProbeQueue(async () => {
    const listed = await driver.listProviders(projectPath);
    const catalogs = listed.map((catalog) => ({
      ...catalog,
      supportsAttachments: driver.capabilities.attachments === true,
    }));
    return await host.state.modelPricing.enrichMissingContext(catalogs);
  });
  let timer: ReturnType<typeof setTimeout> | undefined;
  const budget = new Promise<undefined>((resolve) => {
    timer = setTimeout(() => resolve(undefined), CATALOG_DRIVER_BUDGET_MS);
  });
  try {
    // If the budget ends first, catalogs is undefined and the probe carries on. A probe that
    // rejects in time makes this call reject.
    return { catalogs: await Promise.race([probe, budget]), probe };
  } finally {
    clearTimeout(timer);
  }
}

/** Several drivers serve one harness when it has accounts of its own, so what the quick ones said stays. */
async function enrichProviders(host: ChatEngine, projectId: string, listings: readonly Listing[]): Promise<void> {
  const answers = new Map<string, ProviderCatalog[]>();
  // Late answers are awaited one by one and lead to a single event. One that fails is skipped.
  for (const listing of listings) {
    if (!('late' in listing)) continue;
    const { driver, late } = listing;
    try {
      const catalogs = await late;
      // Say the shared codex driver quickly offered A and an account's driver later offers B. The
      // answer for codex then becomes A and B; with B alone, A would vanish, because answers
      // replace what is known. A further late driver adds to that result.
      const quick = listings.flatMap((other) =>
        'catalogs' in other && other.driver.id === driver.id ? other.catalogs : [],
      );
      answers.set(driver.id, [...(answers.get(driver.id) ?? quick), ...catalogs]);
    } catch (error) {
      host.log.info('Harness provider enrichment skipped', error);
    }
  }
  // Read after the waiting, so that a catalog published in the meantime is built upon and not
  // undone.
  const known = host.state.providerCache.get(projectId) ?? [];
  const harnessIds = new Set([...listings.map(({ driver }) => driver.id), ...known.map(({ harnessId }) => harnessId)]);
  const catalogs = mergeProviderCatalogs(
    [...harnessIds].flatMap((id) => answers.get(id) ?? known.filter(({ harnessId }) => harnessId === id)),
  );
  publish(host, projectId, catalogs, [...answeredIn(listings), ...answers.keys()]);
  host.broadcast({ type: 'providerCatalog.updated', projectId, catalogs });
}

const answeredIn = (listings: readonly Listing[]): string[] =>
  listings.flatMap((listing) => ('catalogs' in listing ? [listing.driver.id] : []));

function publish(host: ChatEngine, projectId: string, catalogs: ProviderCatalog[], harnessIds: string[]): void {
  host.state.sharedProviderCatalog = snapshotOf(catalogs, harnessIds);
  host.state.providerCache.set(projectId, catalogs);
  // The fingerprints come first because persistProviders takes them from the state. Memory is
  // already up to date by then, and callers do not wait for the disk.
  void recordCatalogFingerprints(host).then(() => persistProviders(host, projectId, catalogs));
}

async function recordCatalogFingerprints(host: ChatEngine): Promise<void> {
  for (const entry of Object.entries((await readProviderCatalogFingerprints(host)) ?? {}))
    host.state.catalogFingerprints.set(...entry);
}

/** The shared driver of every harness that can run here, and those of the accounts with credentials of their own. */
export async function catalogDrivers(host: ChatEngine): Promise<AgentDriver[]> {
  const { accountRegistry, acpAgents } = host.state;
  const available = await availableHarnesses(host.harnessIds(), acpAgents);
  const shared = (await Promise.all([...available].map((id) => host.sharedDriver(id)))).filter((driver) => !!driver);
  // An account gets a driver of its own here only if it is managed, its harness is available, and
  // the agent's record lets such a driver serve models.
  const accounts = (await accountRegistry.list()).filter(
    ({ containerKind, harnessId }) =>
      containerKind === 'managed' &&
      available.has(harnessId) &&
      agentRecord(harnessId)?.accounts?.driver === 'turns and models',
  );
  // An account whose driver cannot be made is left out, so the remaining ones are still asked.
  const own = await mapInBatches(accounts, ACCOUNT_DRIVERS_AT_A_TIME, async ({ harnessId, id }) => {
    try {
      return [await host.units['providers-accounts'].driverForAccount(harnessId, id)];
    } catch (error) {
      host.log.info('Harness provider discovery skipped', { driverId: harnessId, accountId: id }, error);
      return [];
    }
  });
  // An account may be served by a driver that is already in the list. The set keeps it from being
  // asked twice.
  return [...new Set([...shared, ...own.flat()])];
}
