/*
 * Looks for the Verdane key in up to four places and says where it was found. `resolve` goes
 * through them in a fixed order and stops at the first usable key, and `#read` turns an empty,
 * overlong or unreadable place into null so that the search goes on. Only the device vault is
 * written to, by `store` and `clear`, so a key from another place survives both.
 */
import { VERDANE_KEY_REF } from '../../../lib/secrets/secret-refs.ts';
import type { UtilityCredential } from '../../../lib/types/utility.ts';
import type { VerdaneKeySource } from '../../../lib/types/verdane.ts';
import type { Log } from '../../base/logger.ts';
import type { SecretsService } from '../../secrets/secrets-service.ts';

/**
 * A longer value counts as no key.
 */
export const KEY_MAXIMUM_LENGTH = 4_096;
const KEY_VARIABLE = 'VERDANE_API_KEY';
const OWN_SKILL = 'verdane-ai';

export interface ResolvedVerdaneKey {
  value: string;
  source: VerdaneKeySource;
  /** Which one of its kind. */
  detail?: string;
}

interface KeyPlaces {
  vault: Pick<SecretsService, 'save' | 'resolve' | 'exists' | 'remove' | 'isAvailable'>;
  utilities?: { list(): Promise<{ name: string; credentials: UtilityCredential[] }[]> } | undefined;
  agentSecrets: { resolveThreadSecret(threadId: string, environmentVariable: string): Promise<string | null> };
  environment?: NodeJS.ProcessEnv;
  log: Log;
}

/** Finds the key wherever the user put it. */
export class VerdaneKeyResolver {
  readonly #places: KeyPlaces;

  constructor(places: KeyPlaces) {
    this.#places = places;
  }

  /** Never rejects. With a thread, what its agent was given counts as well. */
  async resolve(threadId?: string): Promise<ResolvedVerdaneKey | null> {
    // Taken anew at each call, so a variable that changes is noticed without a restart.
    const { vault, agentSecrets, environment = process.env } = this.#places;
    // Device, environment, utility, thread: the key given to a conversation counts only when the
    // other three have none.
    return (
      (await this.#read('device', async () =>
        (await vault.exists(VERDANE_KEY_REF)) ? vault.resolve(VERDANE_KEY_REF) : null,
      )) ??
      (await this.#read('environment', async () => environment[KEY_VARIABLE], KEY_VARIABLE)) ??
      (await this.#ofUtility()) ??
      (threadId === undefined
        ? null
        : this.#read('thread', () => agentSecrets.resolveThreadSecret(threadId, KEY_VARIABLE)))
    );
  }

  async store(value: string): Promise<void> {
    await this.#places.vault.save(value, VERDANE_KEY_REF, { scope: 'verdane', label: 'Verdane API key' });
  }

  async clear(): Promise<void> {
    await this.#places.vault.remove(VERDANE_KEY_REF);
  }

  isStorageAvailable(): boolean {
    return this.#places.vault.isAvailable();
  }

  async #ofUtility(): Promise<ResolvedVerdaneKey | null> {
    const { vault, utilities, log } = this.#places;
    // Without utilities, or when listing them fails, the search goes on with an empty list.
    const installed =
      (await utilities?.list().catch((error: unknown) => {
        log.dev('Utilities could not be searched for a Verdane key:', error);
        return [];
      })) ?? [];
    const holders = installed.flatMap(({ name, credentials }) =>
      credentials
        .filter(({ environmentVariable, secretRef }) => environmentVariable === KEY_VARIABLE && secretRef)
        .map(({ secretRef }) => ({ name, secretRef })),
    );
    // Puts the skill named by `OWN_SKILL` first. The sort is stable, so the others keep the order
    // of the list.
    for (const { name, secretRef } of holders.toSorted(
      (a, b) => Number(b.name === OWN_SKILL) - Number(a.name === OWN_SKILL),
    )) {
      // A credential that cannot be read gives null, and the next holder is tried.
      const key = await this.#read('utility', () => vault.resolve(secretRef), name);
      if (key) return key;
    }
    return null;
  }

  async #read(
    source: VerdaneKeySource,
    read: () => Promise<string | null | undefined>,
    detail?: string,
  ): Promise<ResolvedVerdaneKey | null> {
    try {
      // Spaces and line breaks around a pasted key are dropped, and a value of nothing else counts
      // as missing.
      const value = (await read())?.trim() ?? '';
      if (value === '' || value.length > KEY_MAXIMUM_LENGTH) return null;
      return { value, source, ...(detail && { detail }) };
    } catch (error) {
      this.#places.log.dev('A place of the Verdane key could not be read:', { source }, error);
      return null;
    }
  }
}
