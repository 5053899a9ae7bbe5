import { errorText } from '../../../../lib/error-text.ts';
import { Logger } from '../../../base/logger.ts';
import type { StorageEngine } from '../../../storage/storage-engine.ts';
import { VANTLE_REGISTRY_PATH } from '../../registry/registry-path.ts';
import type { VantleRegistry } from '../../registry/vantle-registry.ts';
import { VantleConnectionError } from '../../ssh/connection-failure.ts';
import { chosenHarnesses, PREFERENCES_PATH, wantsAutoUpdates } from './update-preferences.ts';
import type { VantleHarnessService } from './vantle-harness-service.ts';

const FIRST_DELAY_MS = 10_000;
const PERIOD_MS = 15 * 60_000;
/** Each try keeps new turns out. One that changed nothing, as without the right to, hardly does so minutes later. */
const AGAIN_MS = 24 * 60 * 60_000;

export type UpdatePreferences = Pick<StorageEngine, 'read' | 'onWrite'>;

interface AutoUpdatesParts {
  storage: UpdatePreferences;
  registry: Pick<VantleRegistry, 'state'>;
  harnesses: Pick<VantleHarnessService, 'getInventory' | 'updateHarness' | 'invalidate' | 'isBusy'>;
  /** One of several instances looks after what happens by itself. */
  isOwner(): boolean;
}

/** Keeps the harnesses of Vantles up to date that the user wants updated by themselves. */
export class HarnessAutoUpdates {
  readonly #parts: AutoUpdatesParts;
  #subscriptions: (() => void)[] = [];
  #timer: NodeJS.Timeout | undefined;
  /** Rises with each plan, so that an older one that still reads gives way. */
  #revision = 0;
  #isRunning = false;
  /** When an update to a version was last tried. */
  readonly #tried = new Map<string, number>();

  constructor(parts: AutoUpdatesParts) {
    this.#parts = parts;
  }

  startAutoUpdates(): void {
    if (this.#subscriptions.length > 0) return;
    const { storage } = this.#parts;
    this.#subscriptions = [PREFERENCES_PATH, VANTLE_REGISTRY_PATH].map((path) =>
      storage.onWrite(path, () => void this.#refresh()),
    );
    void this.#refresh();
  }

  stopAutoUpdates(): void {
    for (const stop of this.#subscriptions) stop();
    this.#subscriptions = [];
    this.#revision += 1;
    clearTimeout(this.#timer);
  }

  async #refresh(delay = FIRST_DELAY_MS): Promise<void> {
    const revision = (this.#revision += 1);
    clearTimeout(this.#timer);
    try {
      const isWanted = await wantsAutoUpdates(this.#parts.storage);
      if (!isWanted || revision !== this.#revision || this.#subscriptions.length === 0) return;
    } catch (error) {
      Logger.dev('Remote update scheduling failed', { error: errorText(error) });
      return;
    }
    this.#timer = setTimeout(() => void this.runAutoUpdates().finally(() => this.#refresh(PERIOD_MS)), delay);
    this.#timer.unref();
  }

  /** Never fails: whatever cannot be updated now is tried again next time. */
  async runAutoUpdates(): Promise<void> {
    if (this.#isRunning || !this.#parts.isOwner()) return;
    this.#isRunning = true;
    try {
      const harnessIds = await chosenHarnesses(this.#parts.storage);
      if (harnessIds.length === 0) return;
      const { vantles } = await this.#parts.registry.state();
      for (const { id, kind } of vantles) if (kind === 'ssh') await this.#update(id, harnessIds);
    } catch (error) {
      Logger.info('Remote harness auto-update check failed', { reason: errorText(error) });
    } finally {
      this.#isRunning = false;
    }
  }

  async #update(vantleId: string, harnessIds: readonly string[]): Promise<void> {
    const { harnesses } = this.#parts;
    let rows;
    try {
      rows = await harnesses.getInventory(vantleId);
    } catch (error) {
      Logger.info('Remote vantle auto-updates were skipped', { vantleId, reason: errorText(error) });
      return;
    }
    for (const harnessId of harnessIds) {
      try {
        const row = rows.find((item) => item.harnessId === harnessId);
        if (!row) throw new Error('The Vantle did not report that harness.');
        const update = `${vantleId} ${harnessId} ${row.latestVersion}`;
        const isTried = Date.now() - (this.#tried.get(update) ?? 0) < AGAIN_MS;
        if (row.health !== 'healthy' || !row.updateAvailable || isTried) continue;
        // Waiting for it would keep new turns out, which nobody asked for.
        if (await harnesses.isBusy(vantleId, row.command)) throw new Error('The harness is at work there.');
        this.#tried.set(update, Date.now());
        await harnesses.updateHarness(vantleId, harnessId);
      } catch (error) {
        Logger.info('Remote harness auto-update was skipped', { vantleId, harnessId, reason: errorText(error) });
        if (!(error instanceof VantleConnectionError)) continue;
        harnesses.invalidate(vantleId);
        Logger.info('Remaining auto-updates were skipped because the Vantle is unavailable', { vantleId });
        return;
      }
    }
  }
}
