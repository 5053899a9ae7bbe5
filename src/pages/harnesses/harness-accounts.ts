import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { HarnessAccount, TerminalHandoff } from '../../lib/types/harness.ts';
import type { LoginOptions } from '../../lib/types/providers/provider-account.ts';
import type { Thread, ThreadSettings } from '../../lib/types/thread.ts';
import { accountForNewThreads, accountOfThread, namedAccount } from '../../lib/workspace/thread-account.ts';
import type { Notices } from '../state/notices.ts';
import { Store } from '../state/store.ts';

/** Lets the person follow a command; answers its exit code. */
export type RunInTerminal = (handoff: TerminalHandoff) => Promise<number>;

/** Who is signed in to which agent. */
export class HarnessAccounts {
  readonly list = new Store<readonly HarnessAccount[]>([]);
  readonly #api: PageApi;
  readonly #notices: Notices;
  /** Another person may be signed in to the agent now. */
  readonly #onSignIn: (harnessId: string) => void;

  constructor(api: PageApi, notices: Notices, onSignIn: (harnessId: string) => void = () => undefined) {
    this.#api = api;
    this.#notices = notices;
    this.#onSignIn = onSignIn;
  }

  /** What is written down; the agents themselves are not asked. */
  async load(): Promise<void> {
    const all = await this.#notices.attempt(() => this.#api.invoke('providerAccounts:list'));
    if (all) this.list.set(all);
  }

  /** Asks the agent who is signed in, after a change with `force`. */
  async refresh(harnessId: string, force = false): Promise<void> {
    if (force) this.#onSignIn(harnessId);
    const own = await this.#notices.attempt(() => this.#api.invoke('providerAccounts:list', harnessId, force));
    if (own) this.list.update((list) => [...list.filter((account) => account.harnessId !== harnessId), ...own]);
  }

  /** Whose turn it would be: the chosen account, else the one that the thread began with, else the one for new threads. */
  takenBy(settings: ThreadSettings, thread: Thread | undefined): HarnessAccount | undefined {
    const takenId = accountOfThread(thread, settings);
    const own = this.of(settings.harnessId, settings.providerId, takenId);
    return namedAccount(own, takenId) ?? accountForNewThreads(own);
  }

  /** Those that can be chosen, and the one that was chosen before it was hidden. */
  of(harnessId: string | undefined, providerId: string | undefined, chosenId?: string): HarnessAccount[] {
    const all = this.list
      .get()
      .filter((account) => account.harnessId === harnessId && account.providerId === providerId);
    const chosen = namedAccount(all, chosenId);
    return all.filter((account) => !account.hidden || account === chosen);
  }

  isForNewThreads({ id, harnessId, providerId }: HarnessAccount): boolean {
    return accountForNewThreads(this.of(harnessId, providerId))?.id === id;
  }

  async signIn(harnessId: string, run: RunInTerminal, options: LoginOptions = {}): Promise<void> {
    await this.#notices.attempt(async () => {
      const handoff = await this.#api.invoke('providerAccounts:beginLogin', harnessId, options);
      const hasEndedWell = (await run(handoff)) === 0;
      const isNew = handoff.accountId !== undefined && handoff.accountId !== options.accountId;
      if (isNew && handoff.accountId) await this.#keepSignIn(harnessId, handoff.accountId, hasEndedWell);
      // What runs already keeps the credential it began with.
      await this.#api.invoke('agent:restartHarnessRuntime', harnessId);
    });
    await this.refresh(harnessId, true);
  }

  /** The agent may have asked which provider to connect, so only it knows. */
  async #keepSignIn(harnessId: string, pendingId: string, hasEndedWell: boolean): Promise<void> {
    const status = await this.#api
      .invoke('providerAccounts:getAuthStatus', harnessId, undefined, pendingId)
      .catch(() => null);
    const provider = status?.accounts.find(({ active }) => active !== false)?.providerId;
    // Where the agent cannot tell now, its sign-in command does.
    const cannotTell = !status || status.state === 'error' || status.state === 'unknown';
    if (provider === undefined && !(cannotTell && hasEndedWell))
      return this.#api.invoke('providerAccounts:discardPending', pendingId);
    await this.#api.invoke('providerAccounts:finalizePending', pendingId, provider);
  }

  async signOut({ id, harnessId, providerId, containerKind }: HarnessAccount): Promise<void> {
    await this.#notices.attempt(async () => {
      const isOwn = containerKind === 'managed';
      // Its credentials go with its folder, also where the agent cannot sign out: it may be uninstalled.
      await this.#api.invoke('providerAccounts:logout', harnessId, providerId, id).catch((error: unknown) => {
        if (!isOwn) throw error;
      });
      if (isOwn) await this.#api.invoke('providerAccounts:remove', id);
      await this.#api.invoke('agent:restartHarnessRuntime', harnessId);
    });
    await this.refresh(harnessId, true);
  }

  /** Of several accounts in an agent's own store, only one is in use. False when the agent did not switch. */
  async activate(accountId: string): Promise<boolean> {
    const kept = this.list.get().filter(({ containerKind }) => containerKind === 'legacy-default');
    const account = kept.find(({ id }) => id === accountId);
    const siblings = kept.filter(
      (each) => each.harnessId === account?.harnessId && each.providerId === account.providerId,
    );
    if (!account || siblings.length < 2) return true;
    const isSwitched = await this.#notices.succeeds(async () => {
      await this.#api.invoke('providerAccounts:activate', accountId);
      await this.#api.invoke('agent:restartHarnessRuntime', account.harnessId);
    });
    await this.refresh(account.harnessId, true);
    return isSwitched;
  }

  async makeDefault({ id, harnessId }: HarnessAccount): Promise<void> {
    if (!(await this.activate(id))) return;
    await this.#notices.attempt(() => this.#api.invoke('providerAccounts:setDefault', id));
    await this.refresh(harnessId);
  }

  /** A hidden account is offered for no turn, and stays signed in. */
  async setHidden({ id, harnessId }: HarnessAccount, hidden: boolean): Promise<void> {
    await this.#notices.attempt(() => this.#api.invoke('providerAccounts:setHidden', id, hidden));
    await this.refresh(harnessId);
  }

  /** Fails with the reason. */
  async rename({ id, harnessId }: HarnessAccount, label: string): Promise<void> {
    await this.#api.invoke('providerAccounts:rename', id, label);
    await this.refresh(harnessId);
  }
}
