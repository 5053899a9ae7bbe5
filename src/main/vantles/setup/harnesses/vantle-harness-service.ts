/*
 * Keeps the list of harnesses per Vantle and carries out installs, updates and removals over SSH.
 * A read is answered from memory while the entry is fresh, otherwise by a probe, and by the stored
 * table when an unforced probe fails. Each probe result is enriched with published versions, put
 * in memory and then written to the store. All three changes run through one queued routine: a
 * plan picks the command, the gate holds off new runs until the harness is idle, the command runs,
 * and a forced probe supplies the row by which success is judged.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import { mapInBatches } from '../../../../lib/async/work-queue.ts';
import { errorText } from '../../../../lib/error-text.ts';
import type { HarnessDescriptor } from '../../../../lib/types/harness.ts';
import type { VantleHarnessInventoryItem } from '../../../../lib/types/vantle-setup.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { vantleCommandForHarness, vantleHarnessIdForCommand } from '../../../../lib/vantles/harness-commands.ts';
import type { VantleProbe } from '../../../../lib/vantles/service-protocol.ts';
import { compareVersions } from '../../../../lib/version-compare.ts';
import { findHarness } from '../../../agents/harness-catalog.ts';
import { harnessSelfUpdateArgs } from '../../../agents/harness-update-service.ts';
import { harnessUninstallCommand, preferredHarnessInstallChannel } from '../../../agents/install-channels.ts';
import { extractHarnessVersion, latestHarnessVersion } from '../../../agents/published-versions.ts';
import { Logger } from '../../../base/logger.ts';
import { JsonStore, type JsonStoreStorage } from '../../../storage/json-store.ts';
import type { VantleService } from '../../client/vantle-service.ts';
import type { VantleSsh } from '../../ssh/vantle-ssh.ts';
import { harnessCommandLine, methodForPath } from './harness-operations.ts';

const INVENTORY_STORE_PATH = 'vantles/harnesses.json';
/**
 * The comparison is strict: an entry checked 29.9 seconds ago is still served from memory, one of
 * exactly 30 seconds causes a probe.
 */
const INVENTORY_TTL_MS = 30_000;
const LOOKUPS_AT_ONCE = 3;
const IDLE_POLL_MS = 1_000;
/** Published versions change by the day. */
const UPDATE_METADATA_TTL_MS = 30 * 60_000;
/**
 * Applies to installs and removals as well. It is handed to the SSH command alone, so time spent
 * in the queue or waiting for an idle harness does not count towards it.
 */
const UPDATE_TIMEOUT_MS = 15 * 60_000;
const UNREPORTED = 'The Vantle did not report that harness.';

/**
 * The platform is kept beside the rows so that an update or a removal can build its command line
 * without another probe.
 */
interface InventoryEntry {
  items: VantleHarnessInventoryItem[];
  /**
   * Milliseconds, taken once the version look-ups are done. An entry that comes back from the
   * store keeps its old time and therefore soon counts as stale.
   */
  checkedAt: number;
  platform: string;
}

interface InventoryTable {
  version: 1;
  vantles: Record<string, InventoryEntry>;
}

type Latest = Awaited<ReturnType<typeof latestHarnessVersion>>;
type Action = 'install' | 'update' | 'uninstall';

const TASKS: Readonly<Record<Action, string>> = { install: 'Install', update: 'Update', uninstall: 'Remove' };

/** What an operation does on the Vantle; without words there is nothing to do. */
interface Operation {
  argv: readonly string[] | undefined;
  platform: string;
  distribution?: string | undefined;
  isManaged?: boolean;
}

export interface VantleHarnessServiceParts {
  service: Pick<VantleService, 'probe' | 'runs' | 'gates'>;
  ssh: Pick<VantleSsh, 'execute'>;
  storage: JsonStoreStorage;
  /** Sessions that wait for their user's next message keep a run of their harness alive. */
  releaseIdleSessions?: ((vantleId: string, command: string) => Promise<void>) | undefined;
  /**
   * Takes the place of `latestHarnessVersion` when given; its answers are cached in the same way.
   */
  latestVersion?: (harnessId: string) => Promise<Latest>;
}

/** Which harnesses each Vantle has, and the ways to install, update and remove them there. */
export class VantleHarnessService {
  readonly #parts: VantleHarnessServiceParts;
  /**
   * Filled by probes and by the fallback to the store, emptied by `invalidate`. Age is judged only
   * in `getInventory`, so other readers may see old rows.
   */
  readonly #entries = new Map<string, InventoryEntry>();
  readonly #stored: JsonStore<InventoryTable>;
  /**
   * Keyed by harness id alone, so that Vantles with the same harness share one look-up.
   */
  readonly #latest = new Map<string, { answer: Latest; checkedAt: number }>();
  /**
   * Keyed by Vantle and harness together, so a second change to the same harness on the same
   * Vantle queues behind the first.
   */
  readonly #operations = new KeyedQueue();
  /** Why the last update failed, by Vantle and harness: nobody waits for one that runs by itself. */
  readonly #updateFailures = new Map<string, string>();

  constructor(parts: VantleHarnessServiceParts) {
    this.#parts = parts;
    this.#stored = new JsonStore(parts.storage, {
      path: INVENTORY_STORE_PATH,
      parse: readTable,
      empty: () => ({ version: 1, vantles: {} }),
      damaged: 'aside',
    });
  }

  /** Of a Vantle out of reach the last known one; `refresh` asks the Vantle in any case, or fails. */
  async getInventory(vantleId: string, refresh = false): Promise<VantleHarnessInventoryItem[]> {
    const known = this.#entries.get(vantleId);
    if (!refresh && known && Date.now() - known.checkedAt < INVENTORY_TTL_MS) return known.items;
    let probe: VantleProbe;
    try {
      probe = await this.#parts.service.probe(vantleId, { refresh });
    } catch (error) {
      // A forced refresh must not fall back: after a change, the stored rows would describe the
      // state before it and could pass for the outcome.
      const stored = refresh ? undefined : (await this.#readStored()).vantles[vantleId];
      if (!stored) throw error;
      // Makes the rows visible to `cachedInventory` too. As `checkedAt` stays old, the next read
      // tries the Vantle again once 30 seconds have passed since that time.
      this.#entries.set(vantleId, stored);
      Logger.dev('Using the last known Vantle harness inventory', { vantleId, checkedAt: stored.checkedAt });
      return stored.items;
    }
    return this.inventoryFromProbe(vantleId, probe);
  }

  /** Spares another probe. */
  async inventoryFromProbe(vantleId: string, probe: VantleProbe): Promise<VantleHarnessInventoryItem[]> {
    const items = await mapInBatches(probeItems(probe), LOOKUPS_AT_ONCE, async (item) => {
      const row = await this.#withLatest(item);
      const updateFailure = this.#updateFailures.get(`${vantleId}:${item.harnessId}`);
      // A remembered failure shows only while the row is still behind. If the harness was brought
      // up to date in some other way, the old reason stays out of the list.
      return row.updateAvailable && updateFailure !== undefined ? { ...row, updateFailure } : row;
    });
    const entry: InventoryEntry = { items, checkedAt: Date.now(), platform: probe.platform };
    // Memory is set before the write, so a store that fails costs only the copy for later: the
    // error is logged and the caller still gets the rows.
    this.#entries.set(vantleId, entry);
    await this.#stored
      .update((table) => ({ ...table, vantles: { ...table.vantles, [vantleId]: entry } }))
      .catch((error: unknown) =>
        Logger.dev('Vantle harness inventory could not be persisted', { vantleId, error: errorText(error) }),
      );
    return items;
  }

  /**
   * Never probes and ignores age. An empty list can mean that nothing has been read yet or that
   * the entry was dropped, not just that the Vantle has no harnesses.
   */
  cachedInventory(vantleId: string): VantleHarnessInventoryItem[] {
    return this.#entries.get(vantleId)?.items ?? [];
  }

  /**
   * Drops the copy in memory only. The stored one remains as the fallback for a Vantle that cannot
   * be reached.
   */
  invalidate(vantleId: string): void {
    this.#entries.delete(vantleId);
  }

  updateHarness(vantleId: string, harnessId: string): Promise<VantleHarnessInventoryItem> {
    // The harness updates itself: its own command is the first word, followed by the arguments for
    // an unattended update.
    return this.#change(vantleId, harnessId, 'update', async ({ name }, command) => {
      const args = harnessSelfUpdateArgs(harnessId);
      if (!args)
        throw new Error(`${name} does not document an unattended update command. Update it on the Vantle itself.`);
      // The row is needed only for its WSL distribution, so that the update runs where the harness
      // lives. Without a row the update goes to the host.
      const row = await this.#row(vantleId, harnessId);
      const platform = this.#entries.get(vantleId)?.platform ?? (await this.#parts.service.probe(vantleId)).platform;
      const distribution = row?.wslDistribution;
      Logger.info('Updating a harness on a vantle', { vantleId, harnessId, environment: environmentOf(distribution) });
      return { argv: [command, ...args], platform, distribution };
    });
  }

  installHarness(vantleId: string, harnessId: string): Promise<VantleHarnessInventoryItem> {
    return this.#change(vantleId, harnessId, 'install', async ({ name }) => {
      // The cached entry would not do here, since it does not hold the list of WSL distributions.
      const { platform, wslDistributions } = await this.#parts.service.probe(vantleId);
      // On Windows the first reported distribution takes precedence over the host. With `['a',
      // 'b']` the install goes into `a` through a Linux channel; with an empty list it uses a
      // `win32` channel on the host. The returned platform stays `win32` in both cases.
      const distribution = platform === 'win32' ? wslDistributions[0] : undefined;
      const channel = preferredHarnessInstallChannel(harnessId, distribution === undefined ? platform : 'linux');
      if (!channel)
        throw new Error(`${name} documents no one-command install on this platform. Install it on the Vantle itself.`);
      Logger.info('Installing a harness on a vantle', {
        vantleId,
        harnessId,
        method: channel.method,
        environment: environmentOf(distribution),
      });
      return { argv: [channel.command, ...channel.args], platform, distribution };
    });
  }

  /** May take the harness's own folder with it: the user has agreed. */
  uninstallHarness(vantleId: string, harnessId: string): Promise<VantleHarnessInventoryItem> {
    return this.#change(vantleId, harnessId, 'uninstall', async ({ name }) => {
      const row = (await this.getInventory(vantleId)).find((item) => item.harnessId === harnessId);
      if (!row) throw new Error(UNREPORTED);
      // `getInventory` has just set the entry, so the default matters only if the entry was
      // dropped in between or carries no platform.
      const platform = this.#entries.get(vantleId)?.platform ?? 'linux';
      // Without words the gate and the SSH command are skipped, and the final check finds the
      // harness missing as wanted. Removing something already gone therefore succeeds.
      if (row.health === 'missing') return { argv: undefined, platform };
      // The removal has to match the way this copy was installed, which is read off its path.
      const method = methodForPath(row.executablePath);
      const removal = harnessUninstallCommand(harnessId, method);
      if (!removal)
        throw new Error(
          `${name} documents no unattended uninstall for ${method} installs. Remove it on the Vantle itself.`,
        );
      Logger.info('Uninstalling a harness on a vantle', {
        vantleId,
        harnessId,
        method,
        environment: environmentOf(row.wslDistribution),
      });
      // `isManaged` depends on the path containing `/harnesses/npm/`; a row without a path yields
      // false, because undefined is not true.
      return {
        argv: [removal.command, ...removal.args],
        platform,
        distribution: row.wslDistribution,
        isManaged: row.executablePath?.includes('/harnesses/npm/') === true,
      };
    });
  }

  /** No new run of the harness can start while a caller of `gates.withMutation` waits for this. */
  async waitForHarnessIdle(vantleId: string, command: string, isCancelled = () => false): Promise<void> {
    // This comes before the polling: a session that merely waits for its user would otherwise keep
    // its run going and the loop waiting.
    await this.#parts.releaseIdleSessions?.(vantleId, command);
    // Cancellation is asked first in each round, before the runs are fetched. The method returns
    // the same way whether the harness is idle or the wait was cancelled, so a caller that cancels
    // must check for itself. The loop has no time limit of its own.
    while (!isCancelled() && (await this.isBusy(vantleId, command))) await sleep(IDLE_POLL_MS);
  }

  /**
   * Matches on the command, not the harness id, and counts only runs with the status `running`.
   */
  async isBusy(vantleId: string, command: string): Promise<boolean> {
    const runs = await this.#parts.service.runs(vantleId);
    return runs.some((run) => run.command === command && run.status === 'running');
  }

  /**
   * The shared course of all three changes. `plan` decides what to run and may throw to refuse;
   * the rest is the same for each action. It resolves with the row found after the change, and any
   * error inside the queued part is logged and passed on.
   */
  async #change(
    vantleId: string,
    harnessId: string,
    action: Action,
    plan: (harness: HarnessDescriptor, command: string) => Promise<Operation>,
  ): Promise<VantleHarnessInventoryItem> {
    const about = { action, vantleId, harnessId };
    Logger.info('Vantle harness operation queued', about);
    const key = `${vantleId}:${harnessId}`;
    return this.#operations.run(key, async () => {
      const startedAt = Date.now();
      // Cleared at the start, so that the refresh further down cannot attach the reason of an
      // earlier attempt to the new row.
      this.#updateFailures.delete(key);
      try {
        const harness = findHarness(harnessId);
        const command = vantleCommandForHarness(harnessId);
        if (!harness || !command) throw new Error('That harness is not in the app registry.');
        // Planning happens inside the queue and so sees the state that an earlier change to this
        // harness left behind.
        const { argv, platform, ...where } = await plan(harness, command);
        // A function rather than a value, because the refresh replaces the cached rows and the
        // same search is needed before and after.
        const find = () => this.cachedInventory(vantleId).find((item) => item.harnessId === harnessId);
        const former = find();
        if (argv) {
          // The order matters: the gate closes first, then the running work drains, then the
          // command runs. Waiting outside the gate would let a new run start between the last poll
          // and the command.
          await this.#parts.service.gates.withMutation(vantleId, command, async () => {
            await this.waitForHarnessIdle(vantleId, command);
            await this.#parts.ssh.execute(vantleId, harnessCommandLine(platform, argv, where), '', {
              timeoutMs: UPDATE_TIMEOUT_MS,
              task: `${TASKS[action]} ${harness.name}`,
            });
          });
          // If the forced probe then fails, the rows from before the change are no longer served
          // from memory.
          this.invalidate(vantleId);
          await this.getInventory(vantleId, true);
        }
        const row = find();
        if (!row) throw new Error(UNREPORTED);
        const fault = faultAfter(action, harness.name, row, former);
        if (fault !== undefined) throw new Error(fault);
        const { installedVersion: version, health } = row;
        Logger.info('Vantle harness operation finished', {
          ...about,
          durationMs: Date.now() - startedAt,
          version,
          health,
        });
        return row;
      } catch (error) {
        // An error without any text still needs a reason that can be logged and shown.
        const reason = errorText(error) || 'Unknown operation failure';
        // Only updates leave a reason behind; it reaches the rows with the next
        // `inventoryFromProbe`.
        if (action === 'update') this.#updateFailures.set(key, reason);
        Logger.error('Vantle harness operation failed', {
          ...about,
          durationMs: Date.now() - startedAt,
          error: reason,
        });
        throw error;
      }
    });
  }

  /**
   * Takes cached rows of any age and asks the Vantle only when there are none.
   */
  async #row(vantleId: string, harnessId: string): Promise<VantleHarnessInventoryItem | undefined> {
    const cached = this.cachedInventory(vantleId);
    const items = cached.length > 0 ? cached : await this.getInventory(vantleId);
    return items.find((item) => item.harnessId === harnessId);
  }

  /**
   * An unreadable store counts as an empty one, so the caller of `getInventory` gets the error of
   * the probe and not that of the store.
   */
  #readStored(): Promise<InventoryTable> {
    return this.#stored.read().catch(() => ({ version: 1, vantles: {} }));
  }

  /** A look-up that failed says neither that the harness is current nor that it is behind. */
  async #withLatest(item: VantleHarnessInventoryItem): Promise<VantleHarnessInventoryItem> {
    const { health, installedVersion, harnessId } = item;
    // Without a healthy harness and a known version there is nothing to compare, so the row passes
    // through as it came.
    if (health !== 'healthy' || installedVersion === null) return item;
    // The version that came with the row is removed first, so that a failed look-up does not leave
    // an old one standing.
    const { latestVersion: _former, ...row } = item;
    const latest = await this.#latestVersion(harnessId);
    if (!latest.ok) return { ...row, updateAvailable: false };
    // Falls back to the raw text when no version can be extracted from it. Installed 2.0.3 against
    // published 2.1.0 compares above zero and marks an update.
    const installed = extractHarnessVersion(installedVersion) ?? installedVersion;
    return {
      ...row,
      latestVersion: latest.version,
      updateAvailable: compareVersions(latest.version, installed) > 0,
    };
  }

  async #latestVersion(harnessId: string): Promise<Latest> {
    const known = this.#latest.get(harnessId);
    if (known && Date.now() - known.checkedAt < UPDATE_METADATA_TTL_MS) return known.answer;
    const answer = await (this.#parts.latestVersion ?? latestHarnessVersion)(harnessId);
    // An answer with `ok` false is kept for the same 30 minutes, which spares repeated look-ups;
    // one that throws is not kept.
    this.#latest.set(harnessId, { answer, checkedAt: Date.now() });
    return answer;
  }
}

/** A command may end well and still change nothing, or another copy than the one in use. */
function faultAfter(
  action: Action,
  name: string,
  { health, executablePath, installedVersion, updateAvailable }: VantleHarnessInventoryItem,
  former: VantleHarnessInventoryItem | undefined,
): string | undefined {
  // Being found is enough after an install; a harness with any other health than `missing` passes.
  if (action === 'install')
    return health === 'missing' ? `${name} was installed, but is not found on the Vantle.` : undefined;
  if (action === 'uninstall')
    return health === 'missing' ? undefined : `${name} is still on the Vantle, at ${executablePath}.`;
  // Both conditions must hold. Staying at 1.2.0 with 1.4.0 published is a fault; moving from 1.2.0
  // to 1.3.0 is not, though still behind. After a failed look-up `updateAvailable` is false and no
  // fault is raised.
  return updateAvailable && installedVersion === former?.installedVersion
    ? `The update ended without an error, but changed nothing at ${executablePath}.`
    : undefined;
}

function environmentOf(distribution: string | undefined): 'wsl' | 'host' {
  return distribution === undefined ? 'host' : 'wsl';
}

/** An older service tells only where each harness is. */
function probeItems({ inventory, harnesses }: VantleProbe): VantleHarnessInventoryItem[] {
  if (inventory.length > 0) return inventory;
  const checkedAt = Date.now();
  // A path proves presence but not that the harness works, hence `unknown`, which also keeps these
  // rows out of the version look-up. A command without a registered id serves as its own id.
  return harnesses.map(({ command, path }) => ({
    harnessId: vantleHarnessIdForCommand(command) ?? command,
    command,
    executablePath: path,
    installedVersion: null,
    updateAvailable: false,
    checkedAt,
    ...(path === null ? { health: 'missing', issueCategory: 'not-installed' } : { health: 'unknown' }),
  }));
}

function readTable(value: unknown): InventoryTable {
  if (!isRecord(value) || value['version'] !== 1 || !isRecord(value['vantles']))
    throw new Error('The list of harnesses on Vantles has a form this version does not know');
  // A malformed entry is dropped by itself, so the other Vantles keep their rows; only a wrong
  // outer form rejects the whole table.
  const entries = Object.entries(value['vantles']).filter((entry): entry is [string, InventoryEntry] => {
    const [, stored] = entry;
    return isRecord(stored) && Array.isArray(stored['items']) && typeof stored['checkedAt'] === 'number';
  });
  return { version: 1, vantles: Object.fromEntries(entries) };
}
