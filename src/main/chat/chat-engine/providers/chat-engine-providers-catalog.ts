import { SingleFlight } from '../../../../lib/async/single-flight.ts';
import { errorText } from '../../../../lib/error-text.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { AcpAgent } from '../../../../lib/types/harness.ts';
import type { ProviderCatalog } from '../../../../lib/types/provider-catalog.ts';
import { validateEntityId } from '../../../../lib/validation.ts';
import { OPENCODE_HARNESS_ID } from '../../../../lib/opencode-version.ts';
import { filterInstalledProviderCatalogs } from '../../../agents/harness-availability.ts';
import { EngineUnit } from '../engine-unit.ts';
import { isFresh, loadPersistedProviders, readProviderCatalogFingerprints } from './provider-catalog-snapshot.ts';
import { catalogDrivers, discoverProviders } from './provider-discovery.ts';

/** The models that can be chosen. */
export class ChatEngineProvidersCatalog extends EngineUnit {
  /** Agent id to what its driver was made from, so that an unchanged agent keeps its driver. */
  readonly #acpDriverSignatures = new Map<string, string>();
  readonly #invalidations = new SingleFlight<void>();

  async listProviders(projectId: string, force = false): Promise<ProviderCatalog[]> {
    const { state } = this.host;
    validateEntityId(projectId, 'Project ID');
    if (force || (await this.#providerCatalogInputsChanged())) return this.#discover(projectId);
    return (await this.#lastKnown(projectId)) ?? (await state.providerDiscovery) ?? this.#discover(projectId);
  }

  /** Contacts no harness. */
  async listProviderSnapshot(projectId: string): Promise<ProviderCatalog[]> {
    validateEntityId(projectId, 'Project ID');
    return (await this.#lastKnown(projectId)) ?? [];
  }

  async refreshProviderCatalog(
    projectId: string,
    { force = true, refreshModelCatalogs = false }: { force?: boolean; refreshModelCatalogs?: boolean } = {},
  ): Promise<ProviderCatalog[]> {
    const failures = force && refreshModelCatalogs ? await this.#refreshHarnessModelCatalogs() : [];
    const catalogs = await this.listProviders(projectId, force);
    if (failures.length === 0) return catalogs;
    // What the others have told is there all the same.
    this.host.broadcast({ type: 'providerCatalog.updated', projectId, catalogs });
    throw new Error(failures.join(' '));
  }

  /** A request to every provider: only for a user who asks for it. Answers whose list did not come, a sentence each. */
  async #refreshHarnessModelCatalogs(): Promise<string[]> {
    const failures: string[] = [];
    await this.host.state.baseUrlProviders?.refreshModels().catch((error: unknown) => {
      failures.push(errorText(error));
      this.host.log.info('Custom provider model refresh skipped', error);
    });
    try {
      const drivers = await catalogDrivers(this.host);
      await Promise.all(
        drivers.map(async (driver) => {
          try {
            await driver.refreshModelCatalog?.();
          } catch (error) {
            failures.push(`No list of models came from ${driver.name}.`);
            this.host.log.info('Harness model catalog refresh failed', { driverId: driver.id }, error);
          }
        }),
      );
    } catch (error) {
      this.host.log.info('Harness model catalog refresh skipped', error);
    }
    return failures;
  }

  /** What a driver was first seen with is where its changes are counted from. */
  async #providerCatalogInputsChanged(): Promise<boolean> {
    const known = this.host.state.catalogFingerprints;
    let changed = false;
    for (const [driverId, fingerprint] of Object.entries((await readProviderCatalogFingerprints(this.host)) ?? {})) {
      if (known.has(driverId) && known.get(driverId) !== fingerprint) changed = true;
      known.set(driverId, fingerprint);
    }
    return changed;
  }

  /** Harnesses offer something else now, which a pass that runs may have missed. */
  invalidateProviderCatalogs(): Promise<void> {
    return this.#invalidations.runAnew('', () => this.#rebroadcastUpdatedCatalogs());
  }

  /** Never rejects. */
  async #rebroadcastUpdatedCatalogs(): Promise<void> {
    const { state } = this.host;
    // A pass that began before the change does not know of it.
    await state.providerDiscovery?.catch(() => undefined);
    state.sharedProviderCatalog = null;
    const [first] = state.providerCache.keys();
    if (first === undefined) return;
    try {
      const catalogs = await this.listProviders(first, true);
      for (const projectId of state.providerCache.keys()) {
        state.providerCache.set(projectId, catalogs);
        this.host.broadcast({ type: 'providerCatalog.updated', projectId, catalogs });
      }
    } catch (error) {
      this.host.log.info('Provider catalog refresh after harness update skipped', error);
    }
  }

  /** One driver for each agent the user added. A busy one takes up what was changed once it rests, and ends its turns first if it has to go. */
  async refreshAcpHarnesses(): Promise<void> {
    const { drivers, state } = this.host;
    const { acpAgents } = state;
    await acpAgents.ensureAcpAgentsLoaded();
    const wanted = acpAgents.currentAcpAgents().filter(({ enabled }) => enabled);
    const isLeftToRest = (id: string): boolean => {
      const isBusy = this.host.units['providers-harness'].harnessHasActiveTurn(id);
      if (isBusy) state.deferredHarnessRestarts.add(id);
      return isBusy;
    };
    for (const [id, driver] of drivers) {
      if (!acpAgents.isAcpAgentId(id) || wanted.some((agent) => agent.id === id) || isLeftToRest(id)) continue;
      driver.dispose();
      drivers.delete(id);
      this.#acpDriverSignatures.delete(id);
    }
    for (const agent of wanted) {
      if (drivers.has(agent.id) && this.#acpDriverSignatures.get(agent.id) === signatureOf(agent)) continue;
      if (!isLeftToRest(agent.id)) this.startAcpDriver(agent);
    }
    await this.invalidateProviderCatalogs();
  }

  /** In place of the one that the agent may have had. */
  startAcpDriver(agent: AcpAgent): AgentDriver {
    const { drivers, state } = this.host;
    drivers.get(agent.id)?.dispose();
    const driver = state.acpDriverFactory(agent);
    this.host.attachDriver(driver);
    drivers.set(agent.id, driver);
    this.#acpDriverSignatures.set(agent.id, signatureOf(agent));
    return driver;
  }

  /** Changes to OpenCode's other protocol when that is due and no session works. */
  refreshOpenCodeHarness(): void {
    const { drivers, state } = this.host;
    if (!drivers.has(OPENCODE_HARNESS_ID)) return;
    const isV2 = state.openCode.isV2Installed();
    state.openCodeHarnessSwapPending =
      isV2 !== state.openCodeDriverIsV2 &&
      this.host.units['providers-harness'].harnessHasActiveTurn(OPENCODE_HARNESS_ID);
    if (isV2 === state.openCodeDriverIsV2 || state.openCodeHarnessSwapPending) return;
    const driver = state.openCode.createDriver();
    if (!driver) return;
    this.host.attachDriver(driver);
    const replaced = this.host.units['providers-harness'].harnessDrivers(OPENCODE_HARNESS_ID);
    drivers.set(OPENCODE_HARNESS_ID, driver);
    for (const [accountId, { id }] of state.accountDrivers)
      if (id === OPENCODE_HARNESS_ID) state.accountDrivers.delete(accountId);
    state.openCodeDriverIsV2 = isV2;
    for (const old of replaced) old.dispose();
  }

  async #lastKnown(projectId: string): Promise<ProviderCatalog[] | undefined> {
    const { sharedProviderCatalog: shared, acpAgents, providerCache } = this.host.state;
    const catalogs =
      shared && isFresh(shared)
        ? await filterInstalledProviderCatalogs(shared.catalogs, acpAgents)
        : await loadPersistedProviders(this.host);
    if (catalogs) providerCache.set(projectId, catalogs);
    return catalogs;
  }

  /** The models are the same for every project, so all callers share one pass. */
  async #discover(projectId: string): Promise<ProviderCatalog[]> {
    const { state } = this.host;
    if (state.providerDiscovery) return state.providerDiscovery;
    const pass = discoverProviders(this.host, projectId).finally(() => {
      if (state.providerDiscovery === pass) state.providerDiscovery = null;
    });
    return (state.providerDiscovery = pass);
  }
}

function signatureOf({ name, command, args }: AcpAgent): string {
  return JSON.stringify([name, command, args]);
}
