/*
 * Keeps the secrets that users give to agents: values go to the vault, while a registry file per
 * thread or a utility's credentials hold references to them. `store` is the way in, and `reuse`
 * ends there once it has found a value among the utilities, the asking thread or other threads.
 * For a thread's commands the values are written out as plain files and an export script, which
 * stay until purged. `store` and `secretEnvironment` also register each value as a mask of the
 * thread. A vault that fails on reading yields null, so callers must expect missing values.
 */
import { appendFile, chmod, mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '../../lib/error-code.ts';
import { queryConcepts, queryWords } from '../../lib/search/query-evidence.ts';
import {
  SECRET_ENVIRONMENT_VARIABLE_PATTERN,
  validateTargetEnvironmentVariable,
} from '../../lib/secrets/secret-names.ts';
import { agentThreadSecretRef } from '../../lib/secrets/secret-refs.ts';
import type { ResolvedSecret } from '../../lib/types/pending-question.ts';
import type { UtilityCredential } from '../../lib/types/utility.ts';
import { isRecord, validateEntityId } from '../../lib/validation.ts';
import { exportLine } from '../drivers/command-variables.ts';
import type { SecretsService } from '../secrets/secrets-service.ts';
import { JsonStore } from '../storage/json-store.ts';
import type { JsonStoreStorage } from '../storage/json-store.ts';
import { noticeOnce } from '../storage/unheard-notices.ts';
import { Logger } from '../base/logger.ts';
import type { Log } from '../base/logger.ts';
import { addSecretMask, forgetSecretMasks } from '../base/secret-masks.ts';

const AGENT_SECRET_ROOT = 'secrets/agent';
/**
 * One JSON file per thread, with names, labels and vault references but no values.
 */
const SECRET_REGISTRY_DIRECTORY = `${AGENT_SECRET_ROOT}/threads`;
/**
 * One folder per thread, with the values in plain text.
 */
const SECRET_FILES_DIRECTORY = `${AGENT_SECRET_ROOT}/files`;
/** No variable has such a name. */
const SCRIPT_NAME = 'secrets.sh';
const SECRET_REGISTRY_VERSION = 1;
/** In the user's words. */
const VARIABLE = /\b(?=\w*_)[A-Za-z_]\w*/g;
const SECRET_FILE_MODE = 0o600;
const SECRET_DIRECTORY_MODE = 0o700;

/**
 * `secretRef` is what the vault needs to find the value; the value itself is not part of the
 * entry.
 */
interface SecretEntry {
  environmentVariable: string;
  secretRef: string;
  label: string;
  utilityId?: string;
}

interface ThreadSecretRegistry {
  version: number;
  secrets: SecretEntry[];
}

/** One answered entry of a secret card. */
export interface SecretStoreRequest {
  secretId: string;
  environmentVariable: string;
  value: string;
  label: string;
  threadId: string;
  /** Makes the value a credential of the utility. */
  utilityId?: string;
}

export interface SecretReuseRequest extends Omit<SecretStoreRequest, 'value'> {
  /** Where the value is, in the user's words. */
  instruction: string;
}

interface ReusableSecret {
  value: string;
  source: NonNullable<ResolvedSecret['reusedFrom']>;
}

interface SecretUtility {
  id: string;
  name: string;
  credentials: UtilityCredential[];
}

/**
 * The part of the utility registry that is needed here. `patchOf` gets the utility as it is at the
 * time of the change, which parallel bindings depend on.
 */
export interface SecretUtilities {
  get(id: string): Promise<SecretUtility | null | undefined>;
  list(): Promise<SecretUtility[]>;
  change(id: string, patchOf: (current: SecretUtility) => Pick<SecretUtility, 'credentials'>): Promise<unknown>;
}

type Vault = Pick<SecretsService, 'save' | 'resolve' | 'remove'>;

/** The secrets that agents asked for. Agents learn names and paths, never a value. */
export class AgentSecretService {
  readonly #storage: JsonStoreStorage;
  readonly #vault: Vault;
  #utilities: SecretUtilities | undefined;
  readonly #log: Log;
  /** By thread id. */
  readonly #maskLoads = new Map<string, Promise<unknown>>();
  /**
   * Settled from the start, so files can be written even when no purge was asked for.
   */
  #purged: Promise<unknown> = Promise.resolve();

  constructor(storage: JsonStoreStorage, vault: Vault, utilities?: SecretUtilities, log: Log = Logger) {
    this.#storage = storage;
    this.#vault = vault;
    this.#utilities = utilities;
    this.#log = log;
  }

  /** Their registry is made later than this service. */
  bindUtilities(utilities: SecretUtilities): void {
    this.#utilities = utilities;
  }

  /**
   * Ends in one of two places: with a `utilityId` the value becomes a credential and no file is
   * written, otherwise it belongs to the thread and the result carries the path of its file. An
   * invalid name or an empty value throws before anything is kept.
   */
  async store(request: SecretStoreRequest): Promise<ResolvedSecret> {
    const environmentVariable = validateTargetEnvironmentVariable(request.environmentVariable);
    if (request.value === '') throw new TypeError('Secret value must not be empty');
    const { secretId, label, value, utilityId } = request;
    // Comes before the vault and the disk are touched, so the value is already masked if one of
    // those steps fails and is logged.
    addSecretMask(request.threadId, value);
    if (utilityId) {
      await this.#bindUtilityCredential({ ...request, environmentVariable }, utilityId);
      return { secretId, label, environmentVariable, boundUtilityId: utilityId, value };
    }
    // Registered before the file is written: if the vault refuses the value, no plain copy is left
    // behind.
    await this.#registerThreadSecret({ ...request, environmentVariable });
    return {
      secretId,
      label,
      environmentVariable,
      secretPath: await this.#writeSecretFile(request.threadId, environmentVariable, value),
      value,
    };
  }

  /** A value the device holds already, stored under the name that was asked for; null when the user's words lead to none, or to several. */
  async reuse({ instruction, ...request }: SecretReuseRequest): Promise<ResolvedSecret | null> {
    // The first name that leads to a value wins. When `SHOP_URL` is asked for and the user says
    // “use OLD_URL”, the value of `OLD_URL` is looked up.
    for (const name of variablesMeant(instruction, request.environmentVariable)) {
      const found = await this.#findReusableSecret(request.threadId, name, instruction);
      // `request` still has the name that was asked for, so the copy is stored as `SHOP_URL` in
      // that example.
      if (found) return { ...(await this.store({ ...request, value: found.value })), reusedFrom: found.source };
    }
    return null;
  }

  /** What the thread's processes get. */
  async secretEnvironment(threadId: string): Promise<Record<string, string>> {
    const environment: Record<string, string> = {};
    for (const { environmentVariable, secretRef } of await this.#loadThreadSecrets(threadId)) {
      const value = await this.#resolve(secretRef);
      // Left out instead of failing the whole environment; `materializeSecretFiles` finds the gap
      // by comparing names.
      if (value === null) continue;
      environment[environmentVariable] = value;
      addSecretMask(threadId, value);
    }
    return environment;
  }

  /**
   * Before a harness's own transcript is read: it may hold what the thread's commands got in an earlier run of the app. That is
   * read once, since a closed keychain asks the person each time. Until it can be, only what the thread collected is known.
   */
  async loadSecretMasks(threadId: string, readEnvironment?: () => Promise<unknown>): Promise<void> {
    // The empty `then` drops the environment, so the map does not hold on to secret values.
    const load =
      this.#maskLoads.get(threadId) ?? (readEnvironment?.() ?? this.secretEnvironment(threadId)).then(() => {});
    // Set before the await, so callers at the same time share one read. The fallback to the
    // thread's own secrets is not remembered, and a later call with `readEnvironment` still gets
    // its turn.
    if (readEnvironment) this.#maskLoads.set(threadId, load);
    try {
      await load;
    } catch (error) {
      // A failed load must not stay, or each later call would fail with the same old error.
      this.#maskLoads.delete(threadId);
      throw error;
    }
  }

  /**
   * Null both for a name that was never registered and for a value the vault does not give out.
   */
  async resolveThreadSecret(threadId: string, environmentVariable: string): Promise<string | null> {
    const entry = (await this.#loadThreadSecrets(threadId)).find(
      (secret) => secret.environmentVariable === environmentVariable,
    );
    return entry ? this.#resolve(entry.secretRef) : null;
  }

  /** What other work collected under exactly this name. */
  async #threadSecrets(environmentVariable: string): Promise<ReusableSecret[]> {
    const names = await readdir(this.#storage.resolve(SECRET_REGISTRY_DIRECTORY)).catch((error: unknown) => {
      // A missing folder just means that no thread has a registry yet. Other errors are logged,
      // and the search goes on with no names.
      if (errorCode(error) !== 'ENOENT') this.#log.dev('Agent secret registry could not be listed:', error);
      return [];
    });
    const found: ReusableSecret[] = [];
    for (const name of names) {
      // The file name without `.json` is the thread id; other files are passed over.
      const threadId = /^(.+)\.json$/.exec(name)?.[1];
      const value = threadId && (await this.resolveThreadSecret(threadId, environmentVariable));
      if (value) found.push({ value, source: 'another-thread' });
    }
    return found;
  }

  /** Of the utilities that the user names, or else of all. */
  async #utilityCredentials(
    environmentVariable: string,
    instruction: string,
  ): Promise<{ areNamed: boolean; credentials: ReusableSecret[] }> {
    const utilities =
      (await this.#utilities?.list().catch((error: unknown) => {
        this.#log.dev('Utility registry could not be read for a stored credential:', error);
        return [];
      })) ?? [];
    // Variable names are cut out first, so that writing `SHOP_URL` does not count as naming a
    // utility called Shop.
    const said = new Set(queryWords(instruction.replaceAll(VARIABLE, '')));
    const namesOf = ({ name }: SecretUtility) => queryConcepts(name).filter((word) => said.has(word)).length;
    // A utility without credentials can't answer, so it must not outrank one that can.
    const holders = utilities.filter(({ credentials }) => credentials.length > 0);
    // The 0 covers an empty list, for which `Math.max` would give `-Infinity`.
    const most = Math.max(0, ...holders.map(namesOf));
    const credentials: ReusableSecret[] = [];
    // Ties all stay in. If no name was mentioned, `most` is 0 and each holder passes, which is the
    // search of all utilities.
    for (const utility of holders.filter((each) => namesOf(each) === most)) {
      const held = utility.credentials.find((each) => each.environmentVariable === environmentVariable);
      const value = held && (await this.#resolve(held.secretRef, 'Utility credential could not be resolved:'));
      if (value) credentials.push({ value, source: 'utility' });
    }
    return { areNamed: most > 0, credentials };
  }

  /** A guess between different values could hand the key of a live system to a test. */
  async #findReusableSecret(
    threadId: string,
    environmentVariable: string,
    instruction: string,
  ): Promise<ReusableSecret | undefined> {
    const { areNamed, credentials } = await this.#utilityCredentials(environmentVariable, instruction);
    // When the user points to a utility, the thread's own value is not what they mean, even under
    // the same name.
    const own = areNamed ? null : await this.resolveThreadSecret(threadId, environmentVariable);
    if (own) return { value: own, source: 'this-thread' };
    // Other threads are the last resort. A named utility that lacks the variable gives an empty
    // list here and does not fall back to them.
    const found = areNamed || credentials.length > 0 ? credentials : await this.#threadSecrets(environmentVariable);
    // Several holders of one equal value are no conflict. An empty list passes `every`, and
    // `found[0]` is then undefined.
    return found.every(({ value }) => value === found[0]?.value) ? found[0] : undefined;
  }

  /** For the commands of a turn that begins. An agent that lacks one may try for long to do without, so its user hears of that. */
  async materializeSecretFiles(threadId: string): Promise<void> {
    const environment = await this.secretEnvironment(threadId);
    // The registry knows which names there should be, the environment which ones the vault gave
    // out; the difference is missing.
    const names = (await this.#loadThreadSecrets(threadId)).map((secret) => secret.environmentVariable);
    const missing = names.filter((name) => !Object.hasOwn(environment, name)).join(', ');
    // The id contains the missing names, so the same gap is told once and a different one is told
    // anew.
    if (missing)
      noticeOnce({
        id: `secrets:${threadId}:${missing}`,
        type: 'error',
        message: `An agent works without ${missing}, because your keychain does not give it out. Open the keychain, or give the value again when the agent asks.`,
      });
    for (const [name, value] of Object.entries(environment)) await this.#writeSecretFile(threadId, name, value);
  }

  /** While a turn runs, this script exports the secrets of its thread, one that the user gives meanwhile included. */
  scriptPath(threadId: string): string {
    return join(this.#filesFolder(threadId), SCRIPT_NAME);
  }

  async purgeSecretFiles(threadId: string): Promise<void> {
    // `force` makes a folder that does not exist a success.
    await rm(this.#filesFolder(threadId), { recursive: true, force: true });
  }

  /** What a process that ended in the middle of a turn left readable. New ones wait until that is gone. */
  purgeAllSecretFiles(): Promise<void> {
    const purged = rm(this.#storage.resolve(SECRET_FILES_DIRECTORY), { recursive: true, force: true });
    // Writers wait for this promise but do not fail with it; the caller gets the original,
    // rejection included.
    this.#purged = purged.catch(() => undefined);
    return purged;
  }

  async deleteThreadSecrets(threadId: string): Promise<void> {
    // Read first, because the references are needed for the vault and are gone once the registry
    // file is removed.
    const secrets = await this.#loadThreadSecrets(threadId);
    await this.purgeSecretFiles(threadId);
    await rm(this.#storage.resolve(registryPath(threadId)), { force: true }).catch(() => {});
    // One secret that can't be removed does not keep the others.
    await Promise.allSettled(secrets.map(({ secretRef }) => this.#vault.remove(secretRef)));
    forgetSecretMasks(threadId);
    this.#maskLoads.delete(threadId);
  }

  async #registerThreadSecret({ threadId, environmentVariable, value, label }: SecretStoreRequest): Promise<void> {
    await this.#registry(threadId).update(async ({ secrets }) => {
      const known = secrets.find((secret) => secret.environmentVariable === environmentVariable);
      // A known reference is passed on, so a new value for the same variable takes the place of
      // the old one in the vault.
      const secretRef = await this.#vault.save(
        value,
        known?.secretRef ?? agentThreadSecretRef(threadId, environmentVariable),
        { scope: 'agent', ownerId: threadId, label },
      );
      // The old entry is filtered out before the new one is added, which keeps one entry per
      // variable.
      return {
        version: SECRET_REGISTRY_VERSION,
        secrets: [...secrets.filter((secret) => secret !== known), { environmentVariable, secretRef, label }],
      };
    });
  }

  async #bindUtilityCredential(
    { environmentVariable, value, label }: SecretStoreRequest,
    utilityId: string,
  ): Promise<void> {
    const utility = await this.#utilities?.get(utilityId);
    // Checked before the vault is used, so an unknown utility leaves no secret without an owner.
    if (!this.#utilities || !utility) throw new Error(`Utility not found: ${utilityId}`);
    const id = credentialIdFor(environmentVariable);
    // Either match counts, since different names can share an id: `API_KEY` and `API__KEY` both
    // become `api-key`.
    const isSame = (credential: UtilityCredential) =>
      credential.id === id || credential.environmentVariable === environmentVariable;
    // `||` also turns an empty reference into undefined, as if there were none.
    const secretRef = await this.#vault.save(value, utility.credentials.find(isSame)?.secretRef || undefined, {
      scope: 'utility',
      ownerId: utilityId,
      label: `${utility.name} · ${label}`,
    });
    const credential = { id, label, secretRef, required: false, environmentVariable };
    // Filters the list that `change` hands over, not the one read above, which may be outdated
    // after the vault's await. That is how credentials bound in parallel survive.
    await this.#utilities.change(utilityId, ({ credentials }) => ({
      credentials: [...credentials.filter((each) => !isSame(each)), credential],
    }));
  }

  async #writeSecretFile(threadId: string, environmentVariable: string, value: string): Promise<string> {
    const folder = this.#filesFolder(threadId);
    // A purge still running could otherwise delete the file just after it was written.
    await this.#purged;
    await mkdir(folder, { recursive: true, mode: SECRET_DIRECTORY_MODE });
    const path = join(folder, environmentVariable);
    await writeFile(path, value, { mode: SECRET_FILE_MODE });
    // An earlier file keeps its mode while it is written.
    await chmod(path, SECRET_FILE_MODE);
    // A later line holds over an earlier one.
    await appendFile(this.scriptPath(threadId), exportLine(environmentVariable, value), { mode: SECRET_FILE_MODE });
    return path;
  }

  /**
   * An unreadable registry counts as an empty one after a log line, so a turn can begin without
   * its secrets.
   */
  async #loadThreadSecrets(threadId: string): Promise<SecretEntry[]> {
    try {
      return (await this.#registry(threadId).read()).secrets;
    } catch (error) {
      this.#log.dev('Agent secret registry could not be read:', error);
      return [];
    }
  }

  /**
   * Turns a failure into null, with `complaint` telling in the log which kind of secret it was.
   */
  async #resolve(secretRef: string, complaint = 'Agent secret could not be resolved:'): Promise<string | null> {
    try {
      return await this.#vault.resolve(secretRef);
    } catch (error) {
      this.#log.dev(complaint, error);
      return null;
    }
  }

  #registry(threadId: string): JsonStore<ThreadSecretRegistry> {
    return new JsonStore(this.#storage, {
      path: registryPath(threadId),
      parse: parseRegistry,
      empty: () => ({ version: SECRET_REGISTRY_VERSION, secrets: [] }),
      damaged: 'aside',
      log: this.#log,
    });
  }

  #filesFolder(threadId: string): string {
    // The id becomes a folder name that is later removed recursively, so it is validated before it
    // enters the path.
    return this.#storage.resolve(`${SECRET_FILES_DIRECTORY}/${validateEntityId(threadId, 'Thread ID')}`);
  }
}

/** The variables that may hold what the user means. One that they write out is meant in place of the one that was asked for. */
function variablesMeant(instruction: string, asked: string): Set<string> {
  const written = instruction.match(VARIABLE);
  // “use OLD_URL” gives `OLD_URL` alone. “the TOKEN from before” has no underscore name, so
  // `TOKEN` is tried first and then the name asked for. Capitalised words need three characters or
  // more.
  return new Set(written ?? [...(instruction.match(/\b[A-Z][A-Z0-9]{2,}\b/g) ?? []), asked]);
}

/**
 * `SHOP_URL` becomes `shop-url` and `_KEY_` becomes `key`. A name of underscores alone leaves
 * nothing, hence the fallback.
 */
export function credentialIdFor(environmentVariable: string): string {
  return (
    environmentVariable
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, '-')
      .replace(/^-|-$/g, '') || 'agent-secret'
  );
}

function registryPath(threadId: string): string {
  return `${SECRET_REGISTRY_DIRECTORY}/${validateEntityId(threadId, 'Thread ID')}.json`;
}

/**
 * A file without a list of secrets throws, while a malformed entry is dropped by itself and the
 * rest stay usable.
 */
function parseRegistry(value: unknown): ThreadSecretRegistry {
  if (!isRecord(value) || !Array.isArray(value['secrets']))
    throw new TypeError('The secrets of a thread must be a list');
  const secrets = value['secrets'].flatMap((entry: unknown): SecretEntry[] => {
    if (!isRecord(entry)) return [];
    const { environmentVariable, secretRef, label, utilityId } = entry;
    // These names become file names and shell variables, so they are checked again on the way in
    // from disk.
    if (typeof environmentVariable !== 'string' || !SECRET_ENVIRONMENT_VARIABLE_PATTERN.test(environmentVariable))
      return [];
    if (typeof secretRef !== 'string' || secretRef === '' || typeof label !== 'string') return [];
    return [
      {
        environmentVariable,
        secretRef,
        label,
        ...(typeof utilityId === 'string' && utilityId !== '' && { utilityId }),
      },
    ];
  });
  // The stored version is not looked at; the current one is put in its place.
  return { version: SECRET_REGISTRY_VERSION, secrets };
}
