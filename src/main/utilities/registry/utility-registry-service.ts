import { isDeepStrictEqual } from 'node:util';
import { canToggleUtilityEnabled } from '../../../lib/utilities/app-utility-ids.ts';
import { generateId } from '../../../lib/ids.ts';
import type {
  ResolvedUtility,
  Utility,
  UtilityCredential,
  UtilityDefinition,
  UtilityPatch,
  UtilityScope,
} from '../../../lib/types/utility.ts';
import { assertRecord, isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';
import { appOwnedConfigIsWritable, type AppUtilities, appUtilities, withAppUtilities } from './app-utilities.ts';
import { identifier } from './utility-fields.ts';
import { sameCredentialTarget, sameUtilityIdentity } from './utility-matching.ts';
import { normalizeInput, parseStoredUtility } from './utility-record.ts';
import {
  assertResolutionContext,
  parseSearchOptions,
  resolveUtilities,
  searchUtilities,
  type UtilityResolutionContext,
} from './utility-resolution.ts';

export const REGISTRY_PATH = 'utilities/registry.json';
export const REGISTRY_VERSION = 1;

const LOCKED_FIELDS = ['name', 'description', 'activation', 'scope', 'credentials', 'harnessBindings'];
const PATCHABLE_FIELDS = new Set([...LOCKED_FIELDS, 'enabled', 'config']);

interface RegistryDocument {
  version: typeof REGISTRY_VERSION;
  utilities: Utility[];
}

export interface UtilityInstallOutcome {
  utility: Utility;
  action: 'installed' | 'updated';
  /** The duplicates that the install dropped. */
  removed: Utility[];
  /** Those that the replaced and dropped entries held and the new one does not; their values are still in the vault. */
  releasedCredentials: UtilityCredential[];
}

/**
 * Every installed utility, in one document. Each call reads it afresh, so callers own what they are given. A document
 * that cannot be understood fails every call and is never written over.
 */
export class UtilityRegistryService {
  readonly #store: JsonStore<RegistryDocument>;
  readonly #appUtilities: () => AppUtilities;
  #seeding: Promise<void> | undefined;

  constructor(storage: JsonStoreStorage, shipped: () => AppUtilities = appUtilities) {
    this.#store = new JsonStore(storage, {
      path: REGISTRY_PATH,
      parse: parseDocument,
      empty: (): RegistryDocument => ({ version: REGISTRY_VERSION, utilities: [] }),
      damaged: 'fail',
    });
    this.#appUtilities = shipped;
  }

  /** In the order of their first installation. */
  async list(): Promise<Utility[]> {
    await this.#ensureAppDefaultsSeeded();
    return (await this.#store.read()).utilities;
  }

  async get(id: string): Promise<Utility | undefined> {
    return (await this.list()).find((utility) => utility.id === id);
  }

  async search(options: unknown = {}): Promise<Utility[]> {
    const filters = parseSearchOptions(options);
    return searchUtilities(await this.list(), filters);
  }

  /** What one turn may reach, the narrowest scope first. */
  async resolve(context: UtilityResolutionContext): Promise<ResolvedUtility[]> {
    assertResolutionContext(context);
    return resolveUtilities(await this.list(), context);
  }

  /** The definitions as an install would store them. */
  validateMany(inputs: unknown): UtilityDefinition[] {
    if (!Array.isArray(inputs) || inputs.length === 0)
      throw new TypeError('Utility bundle must contain at least one utility');
    return inputs.map(normalizeNew);
  }

  async create(input: unknown): Promise<Utility> {
    const utility = newUtility(normalizeNew(input));
    await this.#mutate((utilities) => utilities.push(utility));
    return utility;
  }

  /** Never merges into an entry that exists. */
  async createMany(inputs: unknown): Promise<Utility[]> {
    const created = this.validateMany(inputs).map(newUtility);
    await this.#mutate((utilities) => utilities.push(...created));
    return created;
  }

  /** Updates an entry of the same identity in place; `consolidate` drops further ones. */
  async installMany(inputs: unknown, { consolidate = false } = {}): Promise<UtilityInstallOutcome[]> {
    const definitions = this.validateMany(inputs);
    return this.#mutate((utilities) => {
      const written = new Set<string>();
      return definitions.map((definition) => {
        const [existing, ...others] = utilities.filter(
          (utility) => !utility.appOwned && !written.has(utility.id) && sameUtilityIdentity(utility, definition),
        );
        const duplicates = consolidate ? others : [];
        const utility = existing ? reinstalled(existing, definition) : newUtility(definition);
        if (existing) utilities[utilities.indexOf(existing)] = utility;
        else utilities.push(utility);
        for (const duplicate of duplicates) utilities.splice(utilities.indexOf(duplicate), 1);
        written.add(utility.id);
        const held = new Set(utilities.flatMap(({ credentials }) => credentials.map(({ secretRef }) => secretRef)));
        return {
          utility,
          action: existing ? 'updated' : 'installed',
          removed: duplicates,
          releasedCredentials: [existing, ...duplicates]
            .flatMap((gone) => gone?.credentials ?? [])
            .filter(({ secretRef }) => !held.has(secretRef)),
        };
      });
    });
  }

  async update(id: string, patch: unknown): Promise<Utility> {
    const fields = patchFields(patch);
    return this.#patch(id, () => fields);
  }

  /** An update that depends on the entry as it is stored at that moment, so that no other change is lost. */
  change(id: string, patchOf: (current: Utility) => UtilityPatch): Promise<Utility> {
    return this.#patch(id, (current) => patchFields(patchOf(current)));
  }

  /** False when there is no such entry. Its credentials stay in the vault. */
  delete(id: string): Promise<boolean> {
    return this.#mutate((utilities) => {
      const index = utilities.findIndex((utility) => utility.id === id);
      if (index < 0) return false;
      if (utilities[index]?.appOwned) throw new Error('App-owned utilities cannot be deleted');
      utilities.splice(index, 1);
      return true;
    });
  }

  /** Answers the removed entries, whose credentials stay in the vault. */
  deleteThreadScoped(threadId: string): Promise<Utility[]> {
    return this.#deleteScoped((scope) => scope.level === 'thread' && scope.threadId === threadId);
  }

  /** The same of those that no agent can reach without the project. */
  deleteProjectScoped(projectId: string): Promise<Utility[]> {
    return this.#deleteScoped((scope) => scope.level !== 'global' && scope.projectId === projectId);
  }

  async #deleteScoped(isGone: (scope: UtilityScope) => boolean): Promise<Utility[]> {
    const isLeft = ({ appOwned, scope }: Utility): boolean => !appOwned && isGone(scope);
    // Most threads have none, and a project's threads are deleted by the hundred.
    if (!(await this.list()).some(isLeft)) return [];
    return this.#mutate((utilities) => {
      const removed = utilities.filter(isLeft);
      for (const utility of removed) utilities.splice(utilities.indexOf(utility), 1);
      return removed;
    });
  }

  /** Once for each instance; a seed that failed is tried again by the next call. */
  #ensureAppDefaultsSeeded(): Promise<void> {
    this.#seeding ??= this.#seed().catch((error: unknown) => {
      this.#seeding = undefined;
      throw error;
    });
    return this.#seeding;
  }

  async #seed(): Promise<void> {
    const app = this.#appUtilities();
    const seeded = (document: RegistryDocument): RegistryDocument | undefined => {
      const utilities = withAppUtilities(document.utilities, app, Date.now());
      return isDeepStrictEqual(utilities, document.utilities) ? undefined : { ...document, utilities };
    };
    // Nearly always there is nothing to do, which is seen without the lock.
    if (seeded(await this.#store.read())) await this.#store.update(seeded);
  }

  #patch(id: string, fieldsFor: (current: Utility) => UnknownRecord): Promise<Utility> {
    identifier(id, 'Utility ID');
    return this.#mutate((utilities) => {
      const current = utilities.find((utility) => utility.id === id);
      if (!current) throw new Error(`Utility not found: ${id}`);
      const fields = fieldsFor(current);
      if (current.appOwned) assertAppOwnedPatch(current, fields);
      const updated = { ...current, ...normalizeInput({ ...current, ...fields }), updatedAt: Date.now() };
      utilities[utilities.indexOf(current)] = updated;
      return updated;
    });
  }

  /** The operation changes the list in place; when it throws, nothing is written. */
  async #mutate<T>(operation: (utilities: Utility[]) => T): Promise<T> {
    await this.#ensureAppDefaultsSeeded();
    const outcome = Promise.withResolvers<T>();
    await this.#store.update((document) => {
      outcome.resolve(operation(document.utilities));
      return document;
    });
    return outcome.promise;
  }
}

function parseDocument(value: unknown): RegistryDocument {
  if (!isRecord(value) || value.version !== REGISTRY_VERSION || !Array.isArray(value.utilities))
    throw new Error('Utility registry is corrupt or uses an unsupported version');
  const utilities = value.utilities.map(parseStoredUtility);
  const ids = new Set<string>();
  for (const { id } of utilities) {
    if (ids.has(id)) throw new Error(`Utility registry contains duplicate ID: ${id}`);
    ids.add(id);
  }
  return { version: REGISTRY_VERSION, utilities };
}

function normalizeNew(input: unknown): UtilityDefinition {
  return normalizeInput(input, { acceptMissingScope: true, acceptMissingBindings: true });
}

function newUtility(definition: UtilityDefinition): Utility {
  const now = Date.now();
  return { ...definition, id: generateId(), appOwned: false, createdAt: now, updatedAt: now };
}

/** A reinstall keeps the credentials it does not bring, unless they would now go to another program or host. */
function reinstalled(existing: Utility, definition: UtilityDefinition): Utility {
  const keepsCredentials = definition.credentials.length === 0 && sameCredentialTarget(existing, definition);
  return {
    ...newUtility(definition),
    ...(keepsCredentials && { credentials: existing.credentials }),
    id: existing.id,
    createdAt: existing.createdAt,
  };
}

/** A field that is null counts as not given. */
function patchFields(patch: unknown): UnknownRecord {
  const fields = Object.entries(assertRecord(patch, 'Utility update'));
  const unsupported = fields.find(([key]) => !PATCHABLE_FIELDS.has(key));
  if (unsupported) throw new TypeError(`Unsupported utility update field: ${unsupported[0]}`);
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined && value !== null));
}

export function assertAppOwnedPatch(utility: Utility, fields: UnknownRecord): void {
  if ('enabled' in fields && !canToggleUtilityEnabled(utility))
    throw new Error('This app-owned utility cannot be disabled: the app supplies the wiring behind it');
  if (LOCKED_FIELDS.some((field) => field in fields))
    throw new Error('App-owned utility identity, activation, scope, credentials, and bindings are locked');
  if ('config' in fields && !appOwnedConfigIsWritable(utility, fields.config))
    throw new Error('This app-owned utility is managed by the app: its configuration cannot be changed');
}
