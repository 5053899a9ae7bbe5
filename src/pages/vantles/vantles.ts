import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { VantlePeek, VantleSetupOperation, VantleSetupProgressEvent } from '../../lib/types/vantle-setup.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type {
  PresentedVantle,
  PresentedVantleEntry,
  VantleRegistryState,
  VantleSetupRequest,
} from '../../lib/types/vantle.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import { sentenceOf } from '../state/notices.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';

const FOLLOW_MS = 700;
const PACKAGES_MS = 1_000;
/** A slow machine has three minutes for them. */
const PACKAGE_LOOKS = 200;

const SSH_PORT = 22;

/** Two machines may be behind one host. */
export const addressOf = ({ connection: { host, port } }: Pick<PresentedVantleEntry, 'connection'>): string =>
  port === SSH_PORT ? host : `${host}:${port}`;

const noticeOf = (vantleId: string): string => `vantle ${vantleId}`;

const setupNoticeOf = (vantleId: string): string => `setup of ${vantleId}`;

export interface FollowedSetup {
  operation: VantleSetupOperation | null;
  /** Of this operation, the oldest first. */
  events: readonly VantleSetupProgressEvent[];
}

/** The user's machines as the window shows them. */
export class Vantles {
  readonly registry = new Store<VantleRegistryState | null>(null);
  readonly failure = new Store<string | null>(null);
  /** What the last check of each found. */
  readonly peeks = new Store<ReadonlyMap<string, VantlePeek>>(new Map());
  readonly checking = new Store<ReadonlySet<string>>(new Set());
  readonly setups = new Store<ReadonlyMap<string, FollowedSetup>>(new Map());
  readonly #workspace: Workspace;
  readonly api: PageApi;
  readonly #followed = new Set<string>();
  /** Machines whose set-up was just asked for something. */
  readonly asked = new Store<ReadonlySet<string>>(new Set());

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    this.api = workspace.api;
  }

  async load(): Promise<void> {
    try {
      this.registry.set(await this.api.invoke('vantle:getState'));
      this.failure.set(null);
    } catch (error) {
      this.failure.set(sentenceOf(error));
    }
  }

  named(vantleId: string): PresentedVantle | undefined {
    return this.registry.get()?.vantles.find(({ id }) => id === vantleId);
  }

  /** Tells the reader why something failed. */
  attempt<T>(work: () => Promise<T>): Promise<T | undefined> {
    return this.#workspace.notices.attempt(work);
  }

  /** Does something that changes the registry; answers nothing when it failed, which the reader was told. */
  async change<T>(work: (api: PageApi) => Promise<T>): Promise<T | undefined> {
    const answer = await this.attempt(() => work(this.api));
    await this.load();
    return answer;
  }

  /**
   * Lets the thread go on elsewhere; answers nothing when it doesn't. The reader is asked first when nobody can say whether
   * its agent still works where it was.
   */
  async moveThread(thread: Thread, vantleId: string, workspacePath?: string): Promise<Thread | undefined> {
    const move = (untold: boolean): Promise<Thread> =>
      this.api.invoke('vantle:selectThread', thread.projectId, thread.id, vantleId, workspacePath, untold);
    return this.#workspace.unlessUntold(thread, 'Work elsewhere all the same?', 'Work elsewhere', move);
  }

  /** What is known stands there at once, and is looked at anew when it is old. */
  async look(vantleId: string, refresh = false): Promise<void> {
    if (!isRemoteVantleId(vantleId) || this.checking.get().has(vantleId)) return;
    this.checking.update((checking) => new Set(checking).add(vantleId));
    try {
      const known = await this.api.invoke('vantle:peek', vantleId, refresh);
      this.#keep(known);
      if (known.stale) this.#keep(await this.api.invoke('vantle:peek', vantleId, true));
    } catch (error) {
      this.#fail(vantleId, error);
    } finally {
      this.checking.update((checking) => new Set([...checking].filter((id) => id !== vantleId)));
    }
    // The health on the list comes from the check.
    await this.load();
    void this.#awaitPackages(vantleId);
  }

  /** Checks every machine anew. */
  async lookAtAll(): Promise<void> {
    const ids = (this.registry.get()?.vantles ?? []).map(({ id }) => id).filter(isRemoteVantleId);
    this.checking.update((checking) => new Set([...checking, ...ids]));
    const found = await this.attempt(() => this.api.invoke('vantle:peekAll', ids, true));
    this.checking.update((checking) => new Set([...checking].filter((id) => !ids.includes(id))));
    for (const peek of found ?? []) this.#keep(peek);
    await this.load();
  }

  /** The look at the machine's packages ends after the check that began it, which tells of those known before. */
  async #awaitPackages(vantleId: string): Promise<void> {
    const { checkedAt = 0, durationMs = 0 } = this.peeks.get().get(vantleId) ?? {};
    const isCurrent = (): boolean => {
      const { preflight, preflightError } = this.peeks.get().get(vantleId) ?? {};
      return preflightError !== undefined || (preflight?.report.checkedAt ?? -1) >= checkedAt - durationMs;
    };
    for (let asked = 0; asked < PACKAGE_LOOKS && !isCurrent(); asked += 1) {
      await pause(PACKAGES_MS);
      const known = await this.api.invoke('vantle:cached', vantleId).catch(() => null);
      if (known?.preflight ?? known?.preflightError) this.#keep(known);
    }
  }

  /** Until the machine is heard again. */
  #fail(vantleId: string, error: unknown): void {
    const { name = 'A Vantle' } = this.named(vantleId) ?? {};
    this.#workspace.notices.fail(`${name}: ${sentenceOf(error)}`, noticeOf(vantleId));
  }

  #keep(peek: VantlePeek): void {
    this.#workspace.notices.dismiss(noticeOf(peek.vantleId));
    this.peeks.update((peeks) => new Map(peeks).set(peek.vantleId, peek));
  }

  /** Learns of a Vantle's set-up, and stays with it while it runs. */
  async follow(vantleId: string): Promise<void> {
    if (!isRemoteVantleId(vantleId) || this.#followed.has(vantleId)) return;
    this.#followed.add(vantleId);
    let isUnderWay = false;
    try {
      for (;;) {
        const operation = await this.api.invoke('vantle:setup:get', vantleId);
        const { events } = await this.api.invoke('vantle:setup:progress', vantleId);
        const own = events.filter(({ operationId }) => operationId === operation?.id);
        this.setups.update((setups) => new Map(setups).set(vantleId, { operation, events: own }));
        if (!operation || !isActive(operation)) {
          if (operation && isUnderWay) this.#tellTheEnd(operation);
          return;
        }
        isUnderWay = true;
        await pause(FOLLOW_MS);
      }
    } catch (error) {
      this.#fail(vantleId, error);
    } finally {
      this.#followed.delete(vantleId);
    }
  }

  /** A set-up goes on while the reader is elsewhere. */
  #tellTheEnd({ vantleId, status }: VantleSetupOperation): void {
    const { navigation, notices } = this.#workspace;
    const { sheet } = navigation.place.get();
    const name = this.named(vantleId)?.name;
    if (!name || status === 'cancelled' || (sheet?.kind === 'settings' && sheet.page === 'vantles')) return;
    notices.add({
      id: setupNoticeOf(vantleId),
      ...(status === 'succeeded'
        ? { kind: 'info', message: `${name} is set up.` }
        : { kind: 'error', message: `The setup of ${name} did not finish.` }),
      action: { label: 'Show it', run: () => navigation.openSettings('vantles', vantleId) },
    });
  }

  /** Answers whether it has begun. */
  async setUp(vantleId: string, request: VantleSetupRequest): Promise<boolean> {
    return this.#run(vantleId, () => this.api.invoke('vantle:setup:start', vantleId, request));
  }

  retry(vantleId: string): Promise<boolean> {
    return this.#run(vantleId, () => this.api.invoke('vantle:setup:retry', vantleId));
  }

  cancel(vantleId: string): Promise<boolean> {
    return this.#run(vantleId, () => this.api.invoke('vantle:setup:cancel', vantleId));
  }

  async #run(vantleId: string, work: () => Promise<VantleSetupOperation>): Promise<boolean> {
    // The second half of a double click asks for nothing new.
    if (this.asked.get().has(vantleId)) return false;
    this.asked.update((asked) => new Set(asked).add(vantleId));
    const operation = await this.attempt(work);
    this.asked.update((asked) => new Set([...asked].filter((id) => id !== vantleId)));
    if (!operation) return false;
    // How the one before ended matters no more.
    this.#workspace.notices.dismiss(setupNoticeOf(vantleId));
    const { operation: known, events = [] } = this.setups.get().get(vantleId) ?? {};
    const followed = { operation, events: known?.id === operation.id ? events : [] };
    this.setups.update((setups) => new Map(setups).set(vantleId, followed));
    void this.follow(vantleId).then(() => this.look(vantleId, true));
    return true;
  }
}

export const vantlesOf = perWorkspace((workspace) => new Vantles(workspace));

export function isActive({ status }: Pick<VantleSetupOperation, 'status'>): boolean {
  return status === 'running' || status === 'preparing';
}

const pause = (ms: number): Promise<void> =>
  new Promise((resolve) => {
    setTimeout(resolve, ms);
  });
