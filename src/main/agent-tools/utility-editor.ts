/*
 * Keeps the vault, the registry, the footprint and the OAuth state in step when a utility is
 * installed, changed or removed. The vault holds the secret values, and the registry holds only
 * references to them, so a secret is saved before the entry that names it, and a failed registry
 * write takes new secrets back. Deletion and credential changes share one queue keyed by utility
 * id, and each reads the utility afresh inside it. Changes to a single utility end in #landed,
 * which also reaches the running turns.
 */
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import type { Utility, UtilityCredential, UtilityCredentialInput } from '../../lib/types/utility.ts';
import { isRecord } from '../../lib/validation.ts';
import { type Log, Logger } from '../base/logger.ts';
import type { SecretsService } from '../secrets/secrets-service.ts';
import type { McpOAuthService } from '../utilities/mcp-oauth/mcp-oauth-service.ts';
import {
  assertAppOwnedPatch,
  type UtilityInstallOutcome,
  type UtilityRegistryService,
} from '../utilities/registry/utility-registry-service.ts';
import type { UtilityScopeFootprintService } from '../utilities/registry/utility-scope-footprint-service.ts';
import { type BundleEntry, MAX_CREDENTIALS } from './utility-input.ts';

/**
 * The Pick types limit the editor to the few methods it calls: it can save and remove secrets, but
 * has no way to read one back.
 */
export interface UtilityEditorDependencies {
  registry: UtilityRegistryService;
  vault: Pick<SecretsService, 'save' | 'remove'>;
  oauth: Pick<McpOAuthService, 'forget'>;
  footprint: Pick<UtilityScopeFootprintService, 'reconcile'>;
  /** Lands a change in the turns that run. */
  changed(utilityId: string): Promise<void>;
  /**
   * Falls back to the app's Logger; only delete writes to it.
   */
  log?: Log;
}

/** The user's changes to utilities, each carried through the vault, the registry, the disk and the running turns. */
export class UtilityEditor {
  readonly #deps: UtilityEditorDependencies;
  /** By utility, so that a secret is never saved for one that is being deleted. */
  readonly #changes = new KeyedQueue();

  constructor(deps: UtilityEditorDependencies) {
    this.#deps = deps;
  }

  /** A failed install leaves neither entries nor secrets. */
  async installBundle(entries: readonly BundleEntry[]): Promise<Utility[]> {
    const { registry, vault, footprint } = this.#deps;
    // Runs before the first secret is saved, so a refused definition leaves nothing to undo. The
    // result has to keep the order of the entries, because credentials are matched to definitions
    // by index below.
    const definitions = registry.validateMany(entries.map(({ definition }) => definition));
    const saved: string[] = [];
    try {
      for (const [index, definition] of definitions.entries()) {
        const metadata = { scope: 'utility', label: `${definition.name} credential` };
        // Takes the value out of the credential, so that only its other fields and the reference
        // reach the definition.
        for (const { value, ...credential } of entries[index]?.credentials ?? []) {
          const secretRef = await vault.save(value, undefined, metadata);
          // Noted right after each save: if the third save fails, the catch block still knows the
          // first two.
          saved.push(secretRef);
          definition.credentials.push({ ...credential, secretRef });
        }
      }
      const created = await registry.createMany(definitions);
      await footprint.reconcile();
      return created;
    } catch (error) {
      // Newest first. A removal that fails is passed over, so the others still go and the caller
      // gets the error that stopped the install.
      for (const ref of saved.toReversed()) await vault.remove(ref).catch(() => undefined);
      throw error;
    }
  }

  async update(id: string, patch: unknown): Promise<Utility> {
    // A reference to any secret of the vault would hand that secret to the utility's server.
    if (isRecord(patch) && 'credentials' in patch) throw new TypeError('Unsupported utility update field: credentials');
    return this.#landed(await this.#deps.registry.update(id, patch));
  }

  /** False when there is no such utility. */
  delete(id: string): Promise<boolean> {
    const { registry, vault, oauth, log = Logger } = this.#deps;
    return this.#changes.run(id, async () => {
      // Read inside the queue, so a second deletion waiting behind the first finds nothing and
      // answers false.
      const utility = await registry.get(id);
      if (!utility) return false;
      await oauth
        .forget(id)
        .catch((error: unknown) => log.dev('MCP OAuth state could not be cleared for a deleted utility:', error));
      // Secrets go before the entry. If a removal fails, the deletion stops here and the entry
      // still lists the references.
      for (const { secretRef } of utility.credentials) await vault.remove(secretRef);
      if (!(await registry.delete(id))) return false;
      // The copy read before the deletion will do, since #landed needs only its id.
      await this.#landed(utility);
      return true;
    });
  }

  async forgetThread(threadId: string): Promise<void> {
    await this.#forget(await this.#deps.registry.deleteThreadScoped(threadId));
  }

  async forgetProject(projectId: string): Promise<void> {
    await this.#forget(await this.#deps.registry.deleteProjectScoped(projectId));
  }

  async #forget(removed: readonly Utility[]): Promise<void> {
    // Nothing was scoped to the thread or project, so the footprint can stay as it is.
    if (removed.length === 0) return;
    await this.#forgetSecrets(removed);
    await this.#deps.footprint.reconcile();
  }

  /** What an install has taken out of the registry leaves no secret either. */
  async forgetReplaced(outcomes: readonly UtilityInstallOutcome[]): Promise<void> {
    // The released credentials are passed explicitly, because the default would take every
    // credential of the removed utilities.
    await this.#forgetSecrets(
      outcomes.flatMap(({ removed }) => removed),
      outcomes.flatMap(({ releasedCredentials }) => releasedCredentials),
    );
  }

  /** Of utilities that the registry no longer has. A secret that can't be removed keeps no other from it. */
  async #forgetSecrets(
    removed: readonly Utility[],
    credentials = removed.flatMap((utility) => utility.credentials),
  ): Promise<void> {
    const { vault, oauth } = this.#deps;
    // Waits for all removals and does not reject, so #forget goes on to reconcile even after a
    // failure.
    await Promise.allSettled([
      ...removed.map((utility) => oauth.forget(utility.id, utility)),
      ...credentials.map(({ secretRef }) => vault.remove(secretRef)),
    ]);
  }

  /** A credential with a known id gets the new value under its old reference. */
  setCredential(id: string, { value, ...credential }: UtilityCredentialInput): Promise<Utility> {
    const { registry, vault } = this.#deps;
    // Applied twice: to the utility just read, for the limit, and to the current one inside
    // registry.change, for the list that is stored.
    const others = ({ credentials }: Utility): UtilityCredential[] =>
      credentials.filter((other) => other.id !== credential.id);
    return this.#changes.run(id, async () => {
      const utility = await this.#require(id);
      // Asked before the vault is touched, so a refusal leaves no secret behind. The list is empty
      // because the new credential has no reference yet.
      if (utility.appOwned) assertAppOwnedPatch(utility, { credentials: [] });
      // The credential being set does not count. With 20 stored, replacing one leaves 19 others
      // and passes, while adding another finds 20 and is refused.
      if (others(utility).length >= MAX_CREDENTIALS)
        throw new Error(`A utility holds at most ${MAX_CREDENTIALS} credentials`);
      // Undefined for a new credential id, which makes the vault give out a new reference and lets
      // the rollback below remove it.
      const oldRef = utility.credentials.find((known) => known.id === credential.id)?.secretRef;
      const metadata = { scope: 'utility', ownerId: id, label: `${utility.name} · ${credential.label}` };
      const secretRef = await vault.save(value, oldRef, metadata);
      const updated = await registry
        .change(id, (current) => ({ credentials: [...others(current), { ...credential, secretRef }] }))
        .catch(async (error: unknown) => {
          // Only a new secret is taken back. An old reference is still named by the stored entry,
          // which would otherwise point at nothing.
          if (oldRef === undefined) await vault.remove(secretRef).catch(() => undefined);
          throw error;
        });
      return this.#landed(updated);
    });
  }

  removeCredential(id: string, credentialId: string): Promise<Utility> {
    const { registry, vault } = this.#deps;
    return this.#changes.run(id, async () => {
      const utility = await this.#require(id);
      const credential = utility.credentials.find((known) => known.id === credentialId);
      // An unknown credential id is no error: the utility comes back unchanged and nothing is
      // landed.
      if (!credential) return utility;
      // Goes first, so that a failure leaves the reference in the registry and the removal can be
      // tried again.
      await vault.remove(credential.secretRef);
      const updated = await registry.change(id, ({ credentials }) => ({
        credentials: credentials.filter((other) => other.id !== credentialId),
      }));
      return this.#landed(updated);
    });
  }

  async #require(id: string): Promise<Utility> {
    const utility = await this.#deps.registry.get(id);
    if (!utility) throw new Error(`Utility not found: ${id}`);
    return utility;
  }

  async #landed(utility: Utility): Promise<Utility> {
    // Both run at once. If either rejects, the caller gets an error although the registry has
    // already stored the change.
    await Promise.all([this.#deps.footprint.reconcile(), this.#deps.changed(utility.id)]);
    return utility;
  }
}
