import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { HarnessUpdateStatus } from '../../lib/types/providers/harness-install.ts';
import type {
  HarnessAccount,
  HarnessBehaviors,
  HarnessDetectionRow,
  TerminalHandoff,
} from '../../lib/types/harness.ts';
import type { LoginOptions } from '../../lib/types/providers/provider-account.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { AddedAgents } from './added-agents.ts';
import { HarnessAccounts, type RunInTerminal } from './harness-accounts.ts';
import { agentName, signsInHere } from './harness-facts.ts';
import type { Notices } from '../state/notices.ts';
import { saysTheSame } from '../state/says-the-same.ts';
import { Store } from '../state/store.ts';
import type { UnseenRun } from '../feature.ts';

export interface Connection {
  harnessId: string;
  /** The account that signs in again. */
  account?: HarnessAccount | undefined;
  /** Chosen already. */
  providerId?: string | undefined;
  /** Goes on with what is connected. */
  thread?: Thread;
}

/** What became of the last attempt to install, update or remove it. The next one says so itself. */
const noticeOf = (id: string): string => `program ${id}`;

/** The coding agents of this machine. */
export class Harnesses {
  readonly rows = new Store<readonly HarnessDetectionRow[] | null>(null);
  readonly lookedAt = new Store<number | null>(null);
  readonly updates = new Store<readonly HarnessUpdateStatus[]>([]);
  /** By agent: what shows its update, while that runs unseen. */
  readonly updating = new Store<Readonly<Record<string, () => void>>>({});
  /** The agents that are brought up to date unasked whenever the app starts. */
  readonly keptCurrent = new Store<Readonly<Record<string, boolean>>>({});
  readonly behaviors = new Store<Readonly<Record<string, HarnessBehaviors>>>({});
  /** The sign-in that runs in a dialog. */
  readonly connecting = new Store<Connection | null>(null);
  readonly accounts: HarnessAccounts;
  readonly added: AddedAgents;
  readonly #api: PageApi;
  readonly #notices: Notices;
  #loading: Promise<void> | undefined;
  /** Nobody has asked for the look that is under way. */
  #isQuiet = false;

  constructor(api: PageApi, notices: Notices, onSignIn?: (harnessId: string) => void) {
    this.#api = api;
    this.#notices = notices;
    this.accounts = new HarnessAccounts(api, notices, onSignIn);
    this.added = new AddedAgents(api, notices);
    api.on('providers:status', (rows) => {
      const known = this.#isQuiet ? this.rows.get() : null;
      this.rows.set(rows.map((row) => (row.status === 'checking' && known?.find(({ id }) => id === row.id)) || row));
    });
  }

  /** Done once every agent has been looked for. */
  load(): Promise<void> {
    return (this.#loading ??= this.#read());
  }

  async #read(): Promise<void> {
    const rows = await this.#notices.attempt(() => this.#api.invoke('providers:getStatus'));
    if (rows) this.rows.set(rows);
    if (!rows || rows.some((row) => row.status === 'idle')) await this.lookAgain(false);
  }

  async lookAgain(force = true): Promise<void> {
    const rows = await this.#notices.attempt(() => this.#api.invoke('providers:checkAll', force));
    if (!rows) return;
    this.rows.set(rows);
    this.lookedAt.set(Date.now());
  }

  /** For whoever may come from a terminal, where agents are installed and signed in to as well. What is known stands meanwhile. */
  readonly lookQuietly = async (): Promise<void> => {
    const before = this.rows.get();
    this.#isQuiet = true;
    await this.lookAgain();
    this.#isQuiet = false;
    for (const row of this.rows.get() ?? [])
      if (
        !saysTheSame(
          row,
          before?.find(({ id }) => id === row.id),
        )
      )
        this.#refreshAccounts(row);
  };

  #refreshAccounts({ id, status, transport }: HarnessDetectionRow): void {
    if (status === 'available' && transport === 'native') void this.accounts.refresh(id);
  }

  async check(id: string): Promise<void> {
    const row = await this.#notices.attempt(() => this.#api.invoke('providers:check', id));
    if (row) this.rows.update((rows) => rows?.map((each) => (each.id === id ? row : each)) ?? null);
  }

  /** After an agent was added or removed. */
  async reload(): Promise<void> {
    const rows = await this.#notices.attempt(() => this.#api.invoke('providers:getStatus'));
    if (rows) this.rows.set(rows);
  }

  /** What only the page about agents shows: accounts, newer releases, and what the person added. */
  async loadDetails(): Promise<void> {
    void this.added.load();
    void this.lookForUpdates(false);
    void this.#api.invoke('harnessAutoUpdate:list').then(
      (kept) => this.keptCurrent.set(kept),
      () => undefined,
    );
    void this.#api.invoke('providers:getManifest').then(
      (behaviors) => this.behaviors.set(behaviors),
      () => undefined,
    );
    await Promise.all([this.load(), this.accounts.load()]);
    for (const row of this.rows.get() ?? []) this.#refreshAccounts(row);
    await this.lookQuietly();
  }

  async lookForUpdates(force: boolean): Promise<void> {
    // Offline nobody knows, and the page says nothing.
    const updates = await this.#api.invoke('harnessUpdates:checkAll', force).catch(() => undefined);
    if (updates) this.updates.set(updates);
  }

  async keepCurrent(id: string, value: boolean): Promise<void> {
    await this.#notices.attempt(async () => {
      await this.#api.invoke('harnessAutoUpdate:set', { harnessId: id, value });
      this.keptCurrent.update((kept) => ({ ...kept, [id]: value }));
    });
  }

  /** Offline, or with nobody to update, the person hears nothing of it. */
  async updateUnasked(run: (handoff: TerminalHandoff) => UnseenRun): Promise<void> {
    const kept: Readonly<Record<string, boolean>> = await this.#api.invoke('harnessAutoUpdate:list').catch(() => ({}));
    this.keptCurrent.set(kept);
    if (!Object.values(kept).includes(true)) return;
    await this.lookForUpdates(false);
    for (const { harnessId, state, latestVersion = 'the newest version' } of this.updates.get()) {
      if (state !== 'update_available' || !kept[harnessId]) continue;
      const name = agentName(this.rows.get(), harnessId);
      const notice = { id: noticeOf(harnessId) };
      const isUpdated = await this.#notices.succeeds(async () => {
        const { ended, show } = run(await this.#api.invoke('harnessUpdates:handoff', harnessId));
        this.updating.update((all) => ({ ...all, [harnessId]: show }));
        this.#notices.add({
          ...notice,
          kind: 'runs',
          message: `${name} is being updated to ${latestVersion}.`,
          action: { label: 'Watch', run: show },
        });
        const exitCode = await ended;
        this.updating.update(({ [harnessId]: _ended, ...others }) => others);
        await this.check(harnessId);
        // Some updaters are content when they may not write where the program is, or have changed another copy of it.
        const isLeft = (await this.#updated(harnessId))?.state === 'update_available';
        if (exitCode !== 0 || isLeft)
          throw new Error(`${name} could not be updated. Try it yourself under Settings, Harnesses.`);
      }, notice.id);
      if (isUpdated) this.#notices.add({ ...notice, kind: 'info', message: `${name} is updated to ${latestVersion}.` });
    }
  }

  async install(id: string, run: RunInTerminal): Promise<void> {
    const exitCode = await this.#change(id, () => this.#api.invoke('harnessInstall:handoff', id), run);
    const row = this.rows.get()?.find((each) => each.id === id);
    // An installer that could not even be fetched leaves its shell with nothing to fail at.
    if (exitCode === 0 && row?.status === 'not_found')
      this.#notices.add({
        id: noticeOf(id),
        kind: 'error',
        message: `${row.name} was not installed: its installer ended, but the program is not there.`,
      });
  }

  async uninstall(id: string, run: RunInTerminal): Promise<void> {
    const exitCode = await this.#change(id, () => this.#api.invoke('harnessUninstall:handoff', id), run);
    const row = this.rows.get()?.find((each) => each.id === id);
    // npm is content when it finds nothing to remove.
    if (exitCode === 0 && row?.resolvedPath)
      this.#notices.add({
        id: noticeOf(id),
        kind: 'error',
        message: `${row.name} is still there: ${row.resolvedPath} was installed in another way.`,
      });
  }

  async update(id: string, run: RunInTerminal): Promise<void> {
    await this.#change(id, () => this.#api.invoke('harnessUpdates:handoff', id), run);
    await this.#updated(id);
  }

  /** Answers what is known of its releases now. */
  #updated(id: string): Promise<HarnessUpdateStatus | undefined> {
    return this.#notices.attempt(async () => {
      const status = await this.#api.invoke('harnessUpdates:check', id);
      this.updates.update((updates) => [...updates.filter((each) => each.harnessId !== id), status]);
      // What runs already runs the former release.
      await this.#api.invoke('agent:restartHarnessRuntime', id);
      return status;
    });
  }

  /** Also when threads are waiting for it. */
  async restart({ id, name }: HarnessDetectionRow): Promise<void> {
    const outcome = await this.#notices.attempt(() =>
      this.#api.invoke('agent:restartHarnessRuntime', id, { force: true }),
    );
    if (outcome) this.#notices.add({ kind: 'info', message: outcome.detail ?? `${name} was restarted.` });
  }

  /** A thread that needs it goes on with what is connected. */
  async signIn(id: string, run: RunInTerminal, options?: LoginOptions, thread?: Thread): Promise<void> {
    if (!signsInHere(id)) return this.signInByTerminal(id, run, options);
    const account = this.accounts.list.get().find((each) => each.id === options?.accountId);
    this.connecting.set({ harnessId: id, account, providerId: options?.providerId, ...(thread && { thread }) });
  }

  /** After a dialog has changed its providers. What runs already keeps those it began with. */
  async connected(id: string): Promise<void> {
    await this.accounts.refresh(id, true);
    await this.#notices.attempt(() => this.#api.invoke('agent:restartHarnessRuntime', id));
    await this.check(id);
  }

  async signInByTerminal(id: string, run: RunInTerminal, options?: LoginOptions): Promise<void> {
    await this.accounts.signIn(id, run, options);
    await this.check(id);
  }

  async signOut(account: HarnessAccount): Promise<void> {
    await this.accounts.signOut(account);
    await this.check(account.harnessId);
  }

  async #change(id: string, prepare: () => Promise<TerminalHandoff>, run: RunInTerminal): Promise<number | undefined> {
    const handoff = await this.#notices.attempt(prepare, noticeOf(id));
    if (!handoff) return undefined;
    const exitCode = await run(handoff);
    await this.check(id);
    return exitCode;
  }
}
