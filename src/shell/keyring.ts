/*
 * Encrypts texts with AES-256-GCM under a key that the desktop's secret service stores. The first
 * encrypt or decrypt fetches the key through KeyringClient, which opens a session, searches for
 * the item, unlocks what is locked and makes a new key only when none is found. Later calls share
 * the promise of that key, and a failed fetch is forgotten so that the next use tries again.
 * Whatever needs the person's consent goes through #ask, which waits for the prompt's signal.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { succeeds } from '../lib/async/succeeds.ts';
import { errorText } from '../lib/error-text.ts';
import { KeychainClosedError } from '../lib/keychain-closed-error.ts';
import type { BusConnection, SessionBus } from './session-bus.ts';

const KEYRING = {
  destination: 'org.freedesktop.secrets',
  path: '/org/freedesktop/secrets',
  interface: 'org.freedesktop.Secret.Service',
};
const ITEM = 'org.freedesktop.Secret.Item';
const COLLECTION = 'org.freedesktop.Secret.Collection';
const PROMPT = 'org.freedesktop.Secret.Prompt';
/** The keyring's way to say that there is no such object. */
const NONE = '/';

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
/**
 * The nonce and tag sizes also fix the layout of sealed bytes, so changing either makes earlier
 * data unreadable.
 */
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** Encryption for what must not lie readable on the disk. */
export interface Keyring {
  /** False without a keyring. One that is locked counts: it opens when it is needed, after the person agreed. */
  isAvailable(): Promise<boolean>;
  encrypt(text: string): Promise<Uint8Array>;
  /** Rejects what another key has encrypted. */
  decrypt(bytes: Uint8Array): Promise<{ text: string; reencrypt: boolean }>;
}

interface KeyringUse {
  readonly application: string;
  readonly label: string;
  /** The desktop asks the person for the keyring's password, and says not what for; called again once that is over. */
  readonly onAsks?: (isAsking: boolean) => void;
}

/** The desktop's keyring holds one key of this application, which is read once. */
export function createKeyring(sessionBus: SessionBus, { application, label, onAsks }: KeyringUse): Keyring {
  let key: Promise<Buffer> | undefined;

  async function open(): Promise<Buffer> {
    const connection = await sessionBus.connect();
    if (!connection) throw new Error('This desktop has no keyring.');
    return await new KeyringClient(connection, onAsks).readOrMakeKey({ application }, label);
  }

  function readKey(): Promise<Buffer> {
    // The promise is stored before it settles, so calls made at the same time share one fetch and
    // one prompt.
    const opening = (key ??= open().catch((cause: unknown) => {
      throw new KeychainClosedError(errorText(cause), { cause });
    }));
    // Whoever declined may agree the next time.
    opening.catch(() => {
      // Each caller adds this step, so a new attempt may already be under way when a later one
      // runs; the comparison keeps that attempt.
      if (key === opening) key = undefined;
    });
    return opening;
  }

  return {
    async isAvailable() {
      // A key that is held or being fetched answers the question. Otherwise only the default
      // collection's alias is read, which shows no prompt.
      if (key) return await succeeds(key);
      const connection = await sessionBus.connect();
      return connection !== null && (await succeeds(new KeyringClient(connection).defaultCollection()));
    },
    async encrypt(text) {
      // GCM loses its protection when a nonce repeats under one key, so each text gets a fresh
      // one.
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(CIPHER, await readKey(), nonce);
      const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      // The tag exists only after final() has run. For "sésame", 7 bytes in UTF-8, the result is
      // 12 + 16 + 7 = 35 bytes long.
      return Buffer.concat([nonce, cipher.getAuthTag(), encrypted]);
    },
    async decrypt(bytes) {
      const sealed = Buffer.from(bytes);
      const decipher = createDecipheriv(CIPHER, await readKey(), sealed.subarray(0, NONCE_BYTES), {
        authTagLength: TAG_BYTES,
      });
      // With the tag length fixed above, input cut off within its first 28 bytes is refused here
      // at the latest.
      decipher.setAuthTag(sealed.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
      // final() throws when the tag does not match, so no unverified text leaves this method.
      const text = Buffer.concat([
        decipher.update(sealed.subarray(NONCE_BYTES + TAG_BYTES)),
        decipher.final(),
      ]).toString('utf8');
      return { text, reencrypt: false };
    },
  };
}

/** The desktop's service for secrets. */
class KeyringClient {
  readonly #bus: BusConnection['bus'];
  readonly #dbus: BusConnection['dbus'];
  readonly #onAsks: KeyringUse['onAsks'];

  constructor({ bus, dbus }: BusConnection, onAsks?: KeyringUse['onAsks']) {
    this.#bus = bus;
    this.#dbus = dbus;
    this.#onAsks = onAsks;
  }

  /** `NONE` when the person has none yet. */
  defaultCollection(): Promise<string> {
    return this.#call<string>({ member: 'ReadAlias', signature: 's', body: ['default'] });
  }

  async readOrMakeKey(attributes: Record<string, string>, label: string): Promise<Buffer> {
    const { Variant } = this.#dbus;
    // The session comes first because reading and creating items both refer to it. Under "plain"
    // the secret's bytes are the key itself and need no decoding.
    const [, session] = await this.#call<[unknown, string]>({
      member: 'OpenSession',
      signature: 'sv',
      body: ['plain', new Variant('s', '')],
    });
    const known = await this.#findItem(attributes);
    if (known) return await this.#readSecret(known, session);
    const collection = await this.#openCollection();
    // Some keyrings tell of nothing that they hold before they are open, and a second key would read none of what is kept.
    const hidden = await this.#findItem(attributes);
    if (hidden) return await this.#readSecret(hidden, session);
    const key = randomBytes(KEY_BYTES);
    const properties = {
      [`${ITEM}.Label`]: new Variant('s', label),
      [`${ITEM}.Attributes`]: new Variant('a{ss}', attributes),
    };
    // The secret is a structure of session, parameters, value and content type. The closing false
    // asks the service not to replace an item with the same attributes.
    const [item, prompt] = await this.#call<[string, string]>({
      path: collection,
      interface: COLLECTION,
      member: 'CreateItem',
      signature: 'a{sv}(oayays)b',
      body: [properties, [session, Buffer.alloc(0), key, 'application/octet-stream'], false],
    });
    // No item yet means that the person has to agree first; a refusal throws, so a key that was
    // not stored is not returned.
    if (item === NONE) await this.#ask(prompt);
    return key;
  }

  async #readSecret(item: string, session: string): Promise<Buffer> {
    const [, , secret] = await this.#call<[string, Buffer, Buffer]>({
      path: item,
      interface: ITEM,
      member: 'GetSecret',
      signature: 'o',
      body: [session],
    });
    return Buffer.from(secret);
  }

  async #findItem(attributes: Record<string, string>): Promise<string | undefined> {
    // The service answers with two lists, unlocked items and locked ones, and the first of each is
    // taken.
    const [[open], [locked]] = await this.#call<[string[], string[]]>({
      member: 'SearchItems',
      signature: 'a{ss}',
      body: [attributes],
    });
    // A locked item is opened only when no unlocked one matches, which spares the person a
    // needless prompt.
    if (open === undefined && locked !== undefined) await this.#unlock(locked);
    return open ?? locked;
  }

  async #openCollection(): Promise<string> {
    const collection = await this.defaultCollection();
    if (collection !== NONE) {
      await this.#unlock(collection);
      return collection;
    }
    const label = { [`${COLLECTION}.Label`]: new this.#dbus.Variant('s', 'Login') };
    // Creating it under the alias "default" lets defaultCollection find it the next time.
    const [created, prompt] = await this.#call<[string, string]>({
      member: 'CreateCollection',
      signature: 'a{sv}s',
      body: [label, 'default'],
    });
    // When a prompt was needed, its result carries the path of the new collection.
    return created === NONE ? String(await this.#ask(prompt)) : created;
  }

  async #unlock(object: string): Promise<void> {
    const [, prompt] = await this.#call<[string[], string]>({ member: 'Unlock', signature: 'ao', body: [[object]] });
    // An object that is already open, or opens without a password, comes back with no prompt.
    if (prompt !== NONE) await this.#ask(prompt);
  }

  /** Waits until the person has answered, however long that takes, or the keyring's program has ended. */
  async #ask(prompt: string): Promise<unknown> {
    const { connection } = this.#bus;
    const answer = Promise.withResolvers<unknown>();
    const listen = ({
      type,
      path,
      member,
      body: [first, result] = [],
    }: {
      type?: number;
      path?: string;
      member?: string;
      body?: unknown[];
    }): void => {
      if (type !== this.#dbus.messageType.signal) return;
      if (member === 'NameOwnerChanged' && first === KEYRING.destination)
        answer.reject(new Error('The keyring was closed while it asked for its password.'));
      // Other prompts send the same signal, so the path has to match as well.
      if (path !== prompt || member !== 'Completed') return;
      // The first value of Completed says whether the prompt was dismissed; the second is its
      // result.
      if (first === true)
        answer.reject(new Error('The keyring stays locked, so secrets can be neither read nor kept.'));
      else answer.resolve(this.#dbus.variantValue(result));
    };
    // Listening starts before the prompt is shown, so a quick answer is not missed.
    connection.on('message', listen);
    this.#onAsks?.(true);
    try {
      await using _end = await this.#bus.watch(
        `type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',arg0='${KEYRING.destination}'`,
      );
      await using _answer = await this.#bus.watch(`type='signal',interface='${PROMPT}',path='${prompt}'`);
      const shown = this.#call({ path: prompt, interface: PROMPT, member: 'Prompt', signature: 's', body: [''] });
      // Waiting for both lets a failed Prompt call reject at once, rather than wait for an answer
      // that will not come.
      const [result] = await Promise.all([answer.promise, shown]);
      return result;
    } finally {
      // The connection stays open after the prompt, so a listener left here would pile up with
      // each one.
      connection.off('message', listen);
      this.#onAsks?.(false);
    }
  }

  async #call<T>(message: {
    path?: string;
    interface?: string;
    member: string;
    signature: string;
    body: unknown[];
  }): Promise<T> {
    // The service's own path and interface are defaults; calls on items, collections and prompts
    // override them.
    return await this.#bus.invoke<T>({ ...KEYRING, ...message });
  }
}
