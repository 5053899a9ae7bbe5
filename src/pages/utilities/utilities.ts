/*
 * Holds the window's copy of the utility registry and carries out the changes to it. A change is
 * queued by utility id, sent over the page API and followed by a reload, so `list` is always
 * filled from an answer and not edited in place. Reloads also come from change events and from the
 * window gaining focus. The authorization states in `grants` are fetched separately, for each
 * server that uses OAuth, and signing in first waits for the queue of its utility.
 */
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type {
  McpOAuthAuthorizeRequest,
  McpOAuthStatus,
  Utility,
  UtilityCredentialInput,
  UtilityInput,
  UtilityPatch,
} from '../../lib/types/utility.ts';
import { setSecretsApart, type VariableSecret } from '../../lib/utilities/utility-secrets.ts';
import { sentenceOf } from '../state/notices.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Answer } from '../ui/use-answer.ts';
import { signInThroughBrowser } from './sign-in.ts';
import { utilityName } from './utility-names.ts';

/**
 * Credentials are left out because they are changed one at a time, through `setCredential` and
 * `removeCredential`.
 */
export type EditablePatch = Omit<UtilityPatch, 'credentials'>;

/**
 * Makes an entry for a variable that has none yet, with a fresh id. The label equals the variable,
 * which the credentials list recognises and shows as plain 'Credential'.
 */
export function credentialFor({ variable, value }: VariableSecret): UtilityCredentialInput {
  return { id: crypto.randomUUID(), label: variable, environmentVariable: variable, value, required: true };
}

/** The registry, which agents change too. What changes it rejects with the refusal. */
export class Utilities {
  /**
   * Null until the first answer. A failed load puts its failure in the place of the earlier value.
   */
  readonly list = new Store<Answer<readonly Utility[]> | null>(null);
  /** Of the remote servers that were asked about, by id. */
  readonly grants = new Store<ReadonlyMap<string, McpOAuthStatus>>(new Map());
  readonly #api: PageApi;
  /**
   * Keyed by utility id: changes to one utility wait for each other, and those to different
   * utilities do not.
   */
  readonly #changes = new KeyedQueue();
  #loads = 0;

  constructor(api: PageApi) {
    this.#api = api;
    api.on('utilities:changed', () => void this.load());
    // Another instance of the app may have changed them.
    addEventListener('focus', () => void this.load());
    // Brings the grant up to date for a sign-in begun in another window too.
    api.on('utilities:oauthEvent', ({ utilityId }) => void this.loadGrant(utilityId));
    void this.load();
  }

  async load(): Promise<void> {
    // Numbers the loads so that the latest one wins. If load 1 answers after load 2 has started, 1
    // differs from 2 and its older list is dropped.
    const load = ++this.#loads;
    const answer: Answer<readonly Utility[]> = await this.#api.invoke('utilities:list').then(
      (value) => ({ value: value.map((each) => ({ ...each, name: utilityName(each.id, each.name) })) }),
      (error: unknown) => ({ failure: sentenceOf(error) }),
    );
    if (load !== this.#loads) return;
    this.list.set(answer);
    // Not waited for, so `load` settles before the grants are in. After a failure there is no
    // value and the loop does nothing.
    for (const { id, kind, config } of answer.value ?? []) if (kind === 'mcp' && config.oauth) void this.loadGrant(id);
  }

  /**
   * A failed query is ignored and the last known status stays. The map is copied instead of
   * changed, so readers of the store get a new object.
   */
  async loadGrant(id: string): Promise<void> {
    const status = await this.#api.invoke('utilities:oauthStatus', id).catch(() => undefined);
    if (status) this.grants.update((grants) => new Map(grants).set(id, status));
  }

  /**
   * Sends a bundle of one. It does not go through the queue, as there is no id to queue under
   * before the registry has answered.
   */
  async add(definition: UtilityInput, credentials: UtilityCredentialInput[]): Promise<Utility | undefined> {
    const bundle = { name: definition.name, utilities: [{ definition, credentials }] };
    const [added] = await this.#api.invoke('utilities:installBundle', bundle);
    await this.load();
    return added;
  }

  change(id: string, patch: EditablePatch): Promise<void> {
    return this.#inOrder(id, () => this.#api.invoke('utilities:update', id, patch));
  }

  /** Lays the fields over the configuration as the change before has left it. */
  configure<Kind extends Utility>({ id }: Kind, fields: Partial<Kind['config']>): Promise<void> {
    // The configuration is read inside the queue, after earlier changes are stored. If headers and
    // transport are saved in quick succession, the second keeps the first. The merge is shallow: a
    // given field replaces the old one entirely. A utility that no longer exists is passed over
    // without an error.
    return this.#inOrder(id, async () => {
      const current = await this.#api.invoke('utilities:get', id);
      if (current) await this.#api.invoke('utilities:update', id, { config: { ...current.config, ...fields } });
    });
  }

  remove(id: string): Promise<void> {
    return this.#inOrder(id, () => this.#api.invoke('utilities:delete', id));
  }

  setCredential(id: string, credential: UtilityCredentialInput): Promise<void> {
    return this.#inOrder(id, () => this.#api.invoke('utilities:setCredential', id, credential));
  }

  /** In the place of the one that the variable had. */
  keepSecret({ id, credentials }: Utility, secret: VariableSecret): Promise<void> {
    // Reusing the known entry keeps its id and label, so a variable does not end up with two
    // credentials.
    const known = credentials.find(({ environmentVariable }) => environmentVariable === secret.variable);
    return this.setCredential(id, known ? { ...known, value: secret.value } : credentialFor(secret));
  }

  /** Variables or headers as somebody typed them, for the configuration. The secrets among them go to the vault. */
  async withoutSecrets(utility: Utility, typed: Readonly<Record<string, string>>): Promise<Record<string, string>> {
    const { values, secrets } = setSecretsApart(typed);
    // One after another, and the first refusal ends the method. The caller then gets no values and
    // does not go on to write the configuration.
    for (const secret of secrets) await this.keepSecret(utility, secret);
    return values;
  }

  removeCredential(id: string, credentialId: string): Promise<void> {
    return this.#inOrder(id, () => this.#api.invoke('utilities:removeCredential', id, credentialId));
  }

  /** Settles when the changes given so far are stored. */
  saved(id: string): Promise<void> {
    return this.#changes.settled(id);
  }

  async authorize(id: string, request?: McpOAuthAuthorizeRequest): Promise<void> {
    // The sign-in should see the settings just made, so it waits for them. The grant is read again
    // whether it succeeds or fails, and a failure still reaches the caller.
    await this.saved(id);
    await signInThroughBrowser(this.#api, id, request).finally(() => this.loadGrant(id));
  }

  /**
   * `how` is the channel itself: one gives up a sign-in under way, the other ends an existing
   * connection.
   */
  async endGrant(id: string, how: 'utilities:oauthCancel' | 'utilities:oauthDisconnect'): Promise<void> {
    await this.#api.invoke(how, id);
    await this.loadGrant(id);
  }

  /**
   * The reload is part of the queued work, so `saved` waits for it as well. If the change is
   * refused, there is no reload and the refusal goes to the caller.
   */
  #inOrder(id: string, change: () => Promise<unknown>): Promise<void> {
    return this.#changes.run(id, async () => {
      await change();
      await this.load();
    });
  }
}

/**
 * Callers should come through here instead of constructing their own object: the queue and the
 * load counter keep order only within one instance.
 */
export const utilitiesOf = perWorkspace(({ api }) => new Utilities(api));
