/*
 * Decides whether a stored list of models may stand in for asking the harnesses, and writes the
 * current list back to disk. A stored snapshot has to pass checks of shape, age, fingerprints and
 * available harnesses before it fills host.state.sharedProviderCatalog. Saving takes that same
 * state and adds the fingerprints collected in host.state. Failure is not passed on in either
 * direction: a load that fails gives nothing, and a write that fails is logged.
 */
import type { ProviderCatalog } from '../../../../lib/types/provider-catalog.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { availableHarnesses, filterInstalledProviderCatalogs } from '../../../agents/harness-availability.ts';
import type { ChatEngine } from '../chat-engine.ts';

const SNAPSHOT_FILE = 'provider-catalog.json';
const SNAPSHOT_VERSION = 4;
const SNAPSHOT_LIFETIME_MS = 3_600_000;

/** The models of all harnesses. Kept on disk as well, so that the next start can offer them at once. */
export interface ProviderCatalogSnapshot {
  schemaVersion: 4;
  discoveredAt: number;
  catalogs: ProviderCatalog[];
  /** Who has said what it offers, be it nothing. */
  harnessIds?: string[];
  /** By driver id, as they were when the models were listed. */
  catalogFingerprints?: Record<string, string>;
}

export function snapshotOf(catalogs: ProviderCatalog[], harnessIds: string[] = []): ProviderCatalogSnapshot {
  return { schemaVersion: SNAPSHOT_VERSION, discoveredAt: Date.now(), catalogs, harnessIds };
}

/**
 * The limit itself is too old: at an age of 3,599,999 ms a snapshot is fresh, at 3,600,000 ms it
 * is not.
 */
export function isFresh({ discoveredAt }: Pick<ProviderCatalogSnapshot, 'discoveredAt'>): boolean {
  return Date.now() - discoveredAt < SNAPSHOT_LIFETIME_MS;
}

/** Nothing when the file is missing, too old, or no longer fits what the drivers can offer. */
export async function loadPersistedProviders(host: ChatEngine): Promise<ProviderCatalog[] | undefined> {
  const { state } = host;
  try {
    const stored = await host.storage.read(SNAPSHOT_FILE);
    // A bare list carries neither a time nor fingerprints, so those checks do not apply. It is
    // wrapped in a snapshot dated now.
    if (isCatalogList(stored)) {
      const catalogs = await filterInstalledProviderCatalogs(stored, state.acpAgents);
      state.sharedProviderCatalog = snapshotOf(catalogs);
      return catalogs;
    }
    if (!isSnapshot(stored) || !isFresh(stored)) return undefined;
    const fingerprints = stored.catalogFingerprints;
    if (fingerprints) {
      // Only drivers that have a fingerprint now are compared. One with no stored counterpart
      // counts as changed, while a stored one whose driver is gone does not matter.
      const current = Object.entries((await readProviderCatalogFingerprints(host)) ?? {});
      if (current.some(([driverId, fingerprint]) => fingerprints[driverId] !== fingerprint)) return undefined;
    }
    // A harness that was installed since then has models that nobody asked for yet.
    const listed = new Set([...stored.catalogs.map(({ harnessId }) => harnessId), ...(stored.harnessIds ?? [])]);
    if (!(await availableHarnesses(host.harnessIds(), state.acpAgents)).isSubsetOf(listed)) return undefined;
    const catalogs = await filterInstalledProviderCatalogs(stored.catalogs, state.acpAgents);
    // The stored discoveredAt is kept, so loading does not start the hour again.
    state.sharedProviderCatalog = { ...stored, catalogs };
    // Fingerprints noted during this run take precedence over those from disk.
    if (state.catalogFingerprints.size === 0)
      Object.entries(fingerprints ?? {}).forEach((entry) => state.catalogFingerprints.set(...entry));
    return catalogs;
  } catch {
    return undefined;
  }
}

/** Never rejects. */
export async function persistProviders(
  host: ChatEngine,
  projectId: string,
  catalogs: ProviderCatalog[],
): Promise<void> {
  const { sharedProviderCatalog, catalogFingerprints } = host.state;
  // The map in host.state is the source for fingerprints, so the copy that came with a loaded
  // snapshot is left out.
  const { catalogFingerprints: _outdated, ...snapshot } = sharedProviderCatalog ?? snapshotOf(catalogs);
  const document =
    catalogFingerprints.size > 0
      ? { ...snapshot, catalogFingerprints: Object.fromEntries(catalogFingerprints) }
      : snapshot;
  try {
    await host.storage.write(SNAPSHOT_FILE, document);
  } catch (error) {
    host.log.info('Provider catalog persistence skipped', { projectId }, error);
  }
}

/** By driver id. Nothing when no driver has one. */
export async function readProviderCatalogFingerprints(host: ChatEngine): Promise<Record<string, string> | undefined> {
  // Fingerprints come from drivers, so available harnesses without one are given theirs before
  // host.drivers is read.
  const unmade = host.harnessIds().filter((id) => !host.drivers.has(id));
  if (unmade.length > 0)
    for (const id of await availableHarnesses(unmade, host.state.acpAgents)) await host.sharedDriver(id);
  const readings = await Promise.all(
    [...host.drivers].map(async ([driverId, driver]) => {
      // A missing method, a rejection and an empty string all leave the driver out, and the others
      // still count.
      const fingerprint = await Promise.resolve(driver.providerCatalogFingerprint?.()).catch(() => null);
      return fingerprint ? [[driverId, fingerprint] as const] : [];
    }),
  );
  const entries = readings.flat();
  return entries.length > 0 ? Object.fromEntries(entries) : undefined;
}

function isSnapshot(value: unknown): value is ProviderCatalogSnapshot {
  return (
    isRecord(value) &&
    value.schemaVersion === SNAPSHOT_VERSION &&
    typeof value.discoveredAt === 'number' &&
    isCatalogList(value.catalogs) &&
    (value.harnessIds === undefined || Array.isArray(value.harnessIds)) &&
    (value.catalogFingerprints === undefined || isRecord(value.catalogFingerprints))
  );
}

/**
 * An empty list passes. The entries within models are not looked at.
 */
function isCatalogList(value: unknown): value is ProviderCatalog[] {
  return (
    Array.isArray(value) &&
    value.every((entry) => isRecord(entry) && typeof entry.harnessId === 'string' && Array.isArray(entry.models))
  );
}
