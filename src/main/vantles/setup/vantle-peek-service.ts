import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { createWorkQueue } from '../../../lib/async/work-queue.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { PreflightReport, VantlePeek } from '../../../lib/types/vantle-setup.ts';
import type { SshProtection, VantleConnectionStatus } from '../../../lib/types/vantle.ts';
import { isRecord } from '../../../lib/validation.ts';
import { Logger } from '../../base/logger.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';
import type { VantleService } from '../client/vantle-service.ts';
import type { VantleSsh } from '../ssh/vantle-ssh.ts';
import type { VantleHarnessService } from './harnesses/vantle-harness-service.ts';
import { assessPreflight } from './machine/assessment.ts';

const PEEK_STORE_PATH = 'vantles/checks.json';
const CONCURRENCY = 5;
const PEEK_DEADLINE_MS = 150_000;
const PEEK_TTL_MS = 60_000;
const REFRESH_FLOOR_MS = 5_000;
/** Long enough to read what a check found and to choose what set-up shall do. */
const SETUP_REUSE_MS = 5 * 60_000;

type Packages = Pick<VantlePeek, 'preflight' | 'preflightError'>;

interface PeekStore {
  version: 1;
  vantles: Record<string, VantlePeek>;
}

export interface VantlePeekServiceParts {
  service: Pick<VantleService, 'probe'>;
  ssh: Pick<VantleSsh, 'inspectProtection'>;
  harnesses: Pick<VantleHarnessService, 'cachedInventory' | 'inventoryFromProbe'>;
  storage: JsonStoreStorage;
  preflight(vantleId: string): Promise<PreflightReport>;
  /** After every check that came to its end. */
  checked(vantleId: string, status: VantleConnectionStatus): void;
}

/** One check answers every page that shows a Vantle: whether it is there, its harnesses and its packages. */
export class VantlePeekService {
  readonly #parts: VantlePeekServiceParts;
  readonly #cache = new Map<string, VantlePeek>();
  readonly #lookups = new SingleFlight<VantlePeek>();
  /** How often the connection of each has changed. */
  readonly #changes = new Map<string, number>();
  readonly #slots = createWorkQueue(CONCURRENCY);
  readonly #store: JsonStore<PeekStore>;
  #stored: Promise<void> | undefined;

  constructor(parts: VantlePeekServiceParts) {
    this.#parts = parts;
    this.#store = new JsonStore(parts.storage, {
      path: PEEK_STORE_PATH,
      parse: readStore,
      empty: () => ({ version: 1, vantles: {} }),
      damaged: 'aside',
    });
  }

  peek(vantleId: string, refresh = false): Promise<VantlePeek> {
    return this.#lookups.run(vantleId, async () => {
      await this.#ensureStored();
      const known = this.#cache.get(vantleId);
      const age = known ? Date.now() - known.checkedAt : Infinity;
      if (known && !refresh) return { ...known, stale: age > PEEK_TTL_MS };
      if (known && age < REFRESH_FLOOR_MS) return { ...known, stale: false };
      for (;;) {
        const changes = this.#changes.get(vantleId);
        const found = await this.#check(vantleId, refresh);
        // What was found by way of the settings before says nothing about these.
        if (this.#changes.get(vantleId) === changes) return found;
      }
    });
  }

  peekAll(vantleIds: readonly string[], refresh = false): Promise<VantlePeek[]> {
    return Promise.all(vantleIds.map((id) => this.peek(id, refresh)));
  }

  cached(vantleId: string): VantlePeek | null {
    return this.#cache.get(vantleId) ?? null;
  }

  /** What a set-up may start from without another look at the machine. */
  recentPreflight(vantleId: string, maxAgeMs = SETUP_REUSE_MS): PreflightReport | null {
    const known = this.#cache.get(vantleId);
    const report = known?.preflight?.report;
    if (!known || !report) return null;
    // A check brings the packages of the one before it along until it has read its own.
    const oldest = Math.min(known.checkedAt, report.checkedAt);
    return Date.now() - oldest <= maxAgeMs ? report : null;
  }

  /** Something has changed there: whoever asks for a fresh answer gets one. */
  outdate(vantleId: string): void {
    const known = this.#cache.get(vantleId);
    if (known) this.#cache.set(vantleId, { ...known, checkedAt: 0 });
  }

  /** Its connection has changed: nothing that was found before counts. */
  invalidate(vantleId: string): void {
    this.#changes.set(vantleId, (this.#changes.get(vantleId) ?? 0) + 1);
    this.#cache.delete(vantleId);
  }

  #check(vantleId: string, refresh: boolean): Promise<VantlePeek> {
    return this.#slots(async () => {
      const startedAt = Date.now();
      let timer: NodeJS.Timeout | undefined;
      const late = new Promise<VantlePeek>((resolve) => {
        timer = setTimeout(() => resolve(this.#unfinished(vantleId, startedAt)), PEEK_DEADLINE_MS);
      });
      try {
        return await Promise.race([this.#inspect(vantleId, refresh, startedAt), late]);
      } finally {
        clearTimeout(timer);
      }
    });
  }

  #unfinished(vantleId: string, startedAt: number): VantlePeek {
    const durationMs = Date.now() - startedAt;
    Logger.dev('Vantle check did not finish in time', { vantleId, durationMs });
    return {
      vantleId,
      checkedAt: Date.now(),
      durationMs,
      probe: null,
      inventory: this.#knownInventory(vantleId),
      preflight: this.#cache.get(vantleId)?.preflight ?? null,
      error: 'The check did not finish. Press Check Vantle to try again.',
      stale: false,
    };
  }

  /** A Vantle may not have been heard since the app started. */
  #knownInventory(vantleId: string): VantlePeek['inventory'] {
    const heard = this.#parts.harnesses.cachedInventory(vantleId);
    return heard.length > 0 ? heard : (this.#cache.get(vantleId)?.inventory ?? []);
  }

  /** The packages take longest; they come after the answer. */
  async #inspect(vantleId: string, refresh: boolean, startedAt: number): Promise<VantlePeek> {
    const { service, ssh, harnesses, checked } = this.#parts;
    const former = this.#cache.get(vantleId)?.preflight;
    let packages: Packages = {
      preflight: former ? { report: former.report, assessment: assessPreflight(former.report) } : null,
    };
    const probing = service.probe(vantleId, { refresh }).then(
      (probe) => ({ probe, error: undefined }),
      (error: unknown) => ({ probe: null, error: errorText(error) }),
    );
    void this.#readPackages(vantleId, (fresh) => (packages = fresh));
    const { probe, error } = await probing;
    const unverified: SshProtection = { state: 'unverified' };
    const protecting = probe ? ssh.inspectProtection(vantleId).catch(() => unverified) : unverified;
    let inventory = this.#knownInventory(vantleId);
    if (probe)
      try {
        inventory = await harnesses.inventoryFromProbe(vantleId, probe);
      } catch (failure) {
        Logger.dev('Vantle check could not resolve harness versions', { vantleId, error: errorText(failure) });
      }
    const sshProtection = await protecting;
    const checkedAt = Date.now();
    const answer: VantlePeek = {
      vantleId,
      checkedAt,
      durationMs: checkedAt - startedAt,
      sshProtection,
      probe,
      inventory,
      ...packages,
      ...(error !== undefined && { error }),
      stale: false,
    };
    this.#cache.set(vantleId, answer);
    if (probe) {
      checked(vantleId, { state: 'connected', checkedAt, specs: probe.specs, sshProtection });
      this.#persist(answer);
    } else checked(vantleId, { state: 'disconnected', checkedAt, error });
    Logger.dev('Vantle check finished', {
      vantleId,
      durationMs: answer.durationMs,
      device: probe !== null,
      packages: packages.preflight !== null,
    });
    return answer;
  }

  async #readPackages(vantleId: string, keep: (fresh: Packages) => void): Promise<void> {
    const packages = await this.#parts.preflight(vantleId).then(
      (report): Packages => ({ preflight: { report, assessment: assessPreflight(report) } }),
      (error: unknown): Packages => ({
        preflight: this.#cache.get(vantleId)?.preflight ?? null,
        preflightError: errorText(error),
      }),
    );
    keep(packages);
    const known = this.#cache.get(vantleId);
    if (!known) return;
    const next = { ...known, ...packages };
    this.#cache.set(vantleId, next);
    if (next.probe) this.#persist(next);
  }

  #ensureStored(): Promise<void> {
    this.#stored ??= this.#store.read().then(
      ({ vantles }) => {
        for (const [id, peek] of Object.entries(vantles))
          if (!this.#cache.has(id)) this.#cache.set(id, { ...peek, stale: true });
      },
      () => undefined,
    );
    return this.#stored;
  }

  #persist(answer: VantlePeek): void {
    this.#store
      .update((store) => ({ ...store, vantles: { ...store.vantles, [answer.vantleId]: { ...answer, stale: true } } }))
      .catch((error: unknown) => Logger.dev('Vantle check could not be persisted', { error: errorText(error) }));
  }
}

function readStore(value: unknown): PeekStore {
  if (!isRecord(value) || value['version'] !== 1 || !isRecord(value['vantles']))
    throw new Error('The checks of Vantles have a form this version does not know');
  const checks = Object.entries(value['vantles']).filter(
    (entry): entry is [string, VantlePeek] => isRecord(entry[1]) && typeof entry[1]['checkedAt'] === 'number',
  );
  return { version: 1, vantles: Object.fromEntries(checks) };
}
