/*
 * Keeps credential bundles of utilities in the backend of the current platform, with an index file
 * that says whether keeping is enabled and which numbered slot belongs to which utility. Changes
 * run one after another through a queue, and each reads the index from disk before it works on it.
 * `remember` and `stored` use the backend only while the store is enabled and its probe succeeds;
 * `forget` works on a disabled store as well. Values are written before the index names them and
 * removed before it drops them, so an interruption leaves something that a later `forget` can
 * still clear.
 */
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import { mapConcurrent } from '../../../../lib/async/work-queue.ts';
import { errorText } from '../../../../lib/error-text.ts';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { Logger } from '../../../base/logger.ts';
import { replaceFile } from '../../../base/replace-file.ts';
import { utilityHostFolder } from '../host-state.ts';
import { isUtilityId, type StoredSecret } from '../turn-input.ts';
import type { UtilitySecrets } from '../utility-host.ts';
import { LinuxSecretServiceBackend } from './linux-secret-service.ts';
import { MacosKeychainSecretBackend } from './macos-keychain.ts';
import {
  type ProbeResult,
  type RunSecretCommand,
  runSecretCommand,
  type SecretBackend,
  SecretFiles,
} from './secret-backend.ts';
import { WindowsDpapiSecretBackend } from './windows-dpapi.ts';

/**
 * Measured on the escaped JSON of the whole bundle, names and punctuation included, not on a
 * single credential.
 */
export const VANTLE_UTILITY_SECRET_MAX_VALUE_BYTES = 32_768;
const MAX_KEPT = 64;
/**
 * The places 0 to 63. The fixed range lets `forget` clear them all without relying on the index.
 */
const SLOTS = Array.from({ length: MAX_KEPT }, (_, slot) => slot);
const REMOVALS_AT_ONCE = 8;

/** What is kept, without a secret in it. */
interface SecretIndex {
  enabled: boolean;
  /** Utility id to the place of its value, in the order in which they were first kept. */
  slots: Map<string, number>;
}

export interface VantleSecretStatus {
  backend: string;
  available: boolean;
  enabled: boolean;
  reason?: string;
  stored: string[];
}

interface SecretsOptions {
  home: string;
  platform?: NodeJS.Platform;
  environment?: NodeJS.ProcessEnv;
  run?: RunSecretCommand;
}

/** Credentials of utilities that the machine keeps between turns, once the user has switched that on. */
export class VantleUtilitySecrets implements UtilitySecrets {
  readonly #folder: string;
  /**
   * Undefined on platforms other than the three below; the probe then reports the store as
   * unavailable.
   */
  readonly #backend: SecretBackend | undefined;
  /** Two turns that keep something at once must not each write back the index they had read. */
  readonly #changes = new KeyedQueue();
  /**
   * Holds a running or a successful probe; a failed one is taken out again.
   */
  #probe: Promise<ProbeResult> | undefined;

  constructor({
    home,
    platform = process.platform,
    environment = process.env,
    run = runSecretCommand,
  }: SecretsOptions) {
    this.#folder = utilityHostFolder(home);
    const files = (suffix: string) => new SecretFiles(join(this.#folder, 'secrets'), suffix);
    if (platform === 'linux') this.#backend = new LinuxSecretServiceBackend(run, environment);
    if (platform === 'darwin') this.#backend = new MacosKeychainSecretBackend(run, files('.keychain'));
    if (platform === 'win32') this.#backend = new WindowsDpapiSecretBackend(run, files('.dpapi'));
  }

  async status(): Promise<VantleSecretStatus> {
    const [{ enabled, slots }, probe] = await Promise.all([this.#index(), this.#probeOnce()]);
    const stored = [...slots.keys()];
    // The stored ids are listed even when the backend cannot be used, since they come from the
    // index alone.
    return probe.available
      ? { backend: this.#backend?.id ?? 'unavailable', available: true, enabled, stored }
      : { backend: 'unavailable', available: false, enabled, reason: probe.reason, stored };
  }

  /** Answers the state that took effect. What is kept stays, and is used again when this is switched on again. */
  setEnabled(asked: boolean): Promise<{ enabled: boolean }> {
    return this.#change(async (index) => {
      // Switching off needs no probe. Switching on without a working backend takes effect as off,
      // even if the index said on before.
      const enabled = asked && (await this.#probeOnce()).available;
      if (enabled !== index.enabled) {
        await this.#save({ ...index, enabled });
        Logger.info(
          enabled
            ? `Vantle secret store enabled: this machine keeps credentials with ${this.#backend?.id}.`
            : 'Vantle secret store disabled: this machine keeps no credential at rest.',
        );
      }
      return { enabled };
    });
  }

  /** Answers whether it was kept. */
  async remember({ utilityId, env, headers }: StoredSecret): Promise<{ enabled: boolean }> {
    const value = asciiJson({ env, ...(headers && { headers }) });
    // The text is pure ASCII by now, so its length equals its bytes. An `é` counts as the six
    // characters of its escape.
    if (value.length > VANTLE_UTILITY_SECRET_MAX_VALUE_BYTES)
      throw new Error(
        `One utility's credential bundle may carry at most ${VANTLE_UTILITY_SECRET_MAX_VALUE_BYTES} bytes.`,
      );
    return this.#change(async (index) => {
      const backend = await this.#usableBackend(index);
      if (!backend) return { enabled: false };
      const { slots } = index;
      const known = slots.get(utilityId);
      // A known utility keeps its slot and its value is overwritten there; only a new one can meet
      // the limit.
      const slot = known ?? freeSlot(slots);
      if (slot === undefined)
        throw new Error(`This Vantle keeps at most ${MAX_KEPT} utility credentials; forget one before adding another.`);
      // The value goes first: if saving the index fails, an unnamed value remains, not an entry
      // without a value. For a known utility the index already holds the right slot and is not
      // written.
      await backend.write(slotKey(slot), value);
      if (known === undefined) await this.#save({ ...index, slots: new Map(slots).set(utilityId, slot) });
      Logger.dev(`Vantle secret store kept a credential bundle for \`${utilityId}\`.`);
      return { enabled: true };
    });
  }

  async stored(utilityId: string): Promise<StoredSecret | undefined> {
    const index = await this.#index();
    const slot = index.slots.get(utilityId);
    // With the store switched off or unavailable there is no backend, and the answer is undefined
    // although the entry exists.
    const backend = slot === undefined ? undefined : await this.#usableBackend(index);
    const value = slot === undefined ? undefined : await backend?.read(slotKey(slot));
    if (value === undefined) return undefined;
    // A value that cannot be read as a bundle is logged and treated as absent; an error of the
    // backend itself reaches the caller.
    const secret = secretFrom(utilityId, value);
    if (!secret)
      Logger.error(
        `A Vantle's stored credential for \`${utilityId}\` is unreadable and was ignored; the turn's own credentials are used instead.`,
      );
    return secret;
  }

  /**
   * Answers how many index entries were dropped. Without an id it clears everything, and the
   * enabled state stays as it was.
   */
  forget(utilityId?: string): Promise<number> {
    return this.#change(async (index) => {
      const backend = this.#backend;
      const slots = new Map(index.slots);
      if (!backend) return 0;
      if (utilityId !== undefined) {
        const slot = slots.get(utilityId);
        if (slot === undefined) return 0;
        // If the removal fails, the entry is still in the index and the same call can be repeated.
        await backend.remove(slotKey(slot));
        slots.delete(utilityId);
        await this.#save({ ...index, slots });
        Logger.info(`Vantle secret store forgot the credential for \`${utilityId}\`.`);
        return 1;
      }
      // With an empty index an unusable backend is no error. With entries the removal is tried
      // regardless, so a failure shows instead of passing for success.
      if (slots.size === 0 && !(await this.#probeOnce()).available) return 0;
      // Every place, since a value may have been written whose entry in the index was not.
      await mapConcurrent(SLOTS, REMOVALS_AT_ONCE, (slot) => backend.remove(slotKey(slot)));
      if (slots.size > 0) {
        await this.#save({ ...index, slots: new Map() });
        Logger.info(`Vantle secret store forgot ${slots.size} credentials.`);
      }
      // Values found in slots that the index did not name are removed but not counted.
      return slots.size;
    });
  }

  async #usableBackend({ enabled }: SecretIndex): Promise<SecretBackend | undefined> {
    return enabled && (await this.#probeOnce()).available ? this.#backend : undefined;
  }

  /** A store that works is asked once; one that does not may be unlocked later. */
  #probeOnce(): Promise<ProbeResult> {
    if (!this.#backend)
      return Promise.resolve({ available: false, reason: 'This system has no credential store that Reroruv can use.' });
    // Callers that come while a probe runs share it. A probe that throws becomes an unavailable
    // result, so the callers see a reason and not a rejection.
    this.#probe ??= this.#backend
      .probe()
      .catch((error: unknown): ProbeResult => ({ available: false, reason: errorText(error) }))
      .then((result) => {
        if (!result.available) this.#probe = undefined;
        return result;
      });
    return this.#probe;
  }

  #change<T>(job: (index: SecretIndex) => Promise<T>): Promise<T> {
    // The index is read inside the queued job; read earlier, it could lack the change that ran
    // just before.
    return this.#changes.run('index', async () => job(await this.#index()));
  }

  /** An unreadable index is a store that is switched off and empty. */
  async #index(): Promise<SecretIndex> {
    const value = parseJson(await readFile(this.#indexPath(), 'utf8').catch(() => ''));
    const { enabled, slots } = isRecord(value) ? value : {};
    // Entries with an invalid id or slot are dropped one by one, and the others remain usable.
    const entries = Object.entries(isRecord(slots) ? slots : {}).filter(
      (entry): entry is [string, number] => isUtilityId(entry[0]) && isSlot(entry[1]),
    );
    // Anything but a literal `true` leaves the store off, so a damaged index cannot switch it on.
    return { enabled: enabled === true, slots: new Map(entries) };
  }

  async #save({ enabled, slots }: SecretIndex): Promise<void> {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    // A Map would turn into `{}` in JSON, hence the plain object.
    await replaceFile(this.#indexPath(), JSON.stringify({ enabled, slots: Object.fromEntries(slots) }), {
      mode: 0o600,
    });
  }

  #indexPath(): string {
    return join(this.#folder, 'secrets.json');
  }
}

function isSlot(value: unknown): boolean {
  return typeof value === 'number' && Number.isInteger(value) && value >= 0 && value < MAX_KEPT;
}

function freeSlot(slots: ReadonlyMap<string, number>): number | undefined {
  const taken = new Set(slots.values());
  // The lowest free place: with 0 and 2 taken it is 1. Undefined when all 64 are in use.
  return SLOTS.find((slot) => !taken.has(slot));
}

function slotKey(slot: number): string {
  return `slot-${slot}`;
}

/** The programs that carry the value do not agree on an encoding. */
function asciiJson(value: object): string {
  return JSON.stringify(value).replace(
    /[\u0080-\uffff]/g,
    (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
}

function secretFrom(utilityId: string, text: string): StoredSecret | undefined {
  const value = parseJson(text);
  if (!isRecord(value)) return undefined;
  // A bundle kept without headers comes back with an empty map. One value that is not text makes
  // the whole bundle unreadable.
  const { env = {}, headers = {} } = value;
  return isTextMap(env) && isTextMap(headers) ? { utilityId, env, headers } : undefined;
}

function isTextMap(value: unknown): value is Record<string, string> {
  return isRecord(value) && Object.values(value).every((text) => typeof text === 'string');
}
