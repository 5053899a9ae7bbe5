/*
 * Plays the desktop's secret service on a test's session bus, with one collection, one item and
 * one prompt at fixed paths. The handlers read the fields of the returned object at each call, so
 * a test can change them between calls and steer the next answer. A program searches, asks to
 * unlock, calls the prompt if it was given one, waits for its signal and then reads the secret.
 */
import dbus from 'dbus-native';
import type { TestSessionBus } from './test-session-bus.ts';

const SECRET = 'org.freedesktop.Secret';
const PATHS = {
  login: '/org/freedesktop/secrets/login',
  item: '/org/freedesktop/secrets/login/1',
  prompt: '/org/freedesktop/secrets/prompt/1',
};

/** A keyring for one secret, whose person may decline to open it. */
export class TestKeyring {
  isLocked = false;
  declines = false;
  /** It tells of nothing that it holds before it is open. */
  isSecretive = false;
  /** Its program ends while it asks. */
  closes = false;
  /**
   * Undefined means that nothing is stored, and a search then finds no item. `CreateItem` fills
   * it, and a test may set it beforehand.
   */
  secret: Buffer | undefined;
  /**
   * Counts calls of the prompt, not of `Unlock`.
   */
  asked = 0;

  /**
   * Wait for it before a program connects: the service's name is taken before the collection, the
   * item and the prompt are exported.
   */
  static async start(desktop: TestSessionBus): Promise<TestKeyring> {
    const keyring = new TestKeyring();
    const { bus } = await desktop.serve('org.freedesktop.secrets', '/org/freedesktop/secrets', {
      name: `${SECRET}.Service`,
      methods: {
        ReadAlias: { in: { name: 's' }, out: { collection: 'o' }, handler: () => PATHS.login },
        OpenSession: {
          in: { algorithm: 's', input: 'v' },
          out: { output: 'v', session: 'o' },
          handler: () => ({ output: new dbus.Variant('s', ''), session: '/session' }),
        },
        SearchItems: {
          in: { attributes: 'a{ss}' },
          out: { unlocked: 'ao', locked: 'ao' },
          // The attributes asked for play no part. A stored secret is listed under `locked` or
          // `unlocked` according to `isLocked`. When it is both locked and secretive, both lists
          // are empty, just as if nothing were stored.
          handler: () => {
            const isHidden = keyring.isLocked && keyring.isSecretive;
            const found = keyring.secret && !isHidden ? [PATHS.item] : [];
            return keyring.isLocked ? { unlocked: [], locked: found } : { unlocked: found, locked: [] };
          },
        },
        Unlock: {
          in: { objects: 'ao' },
          out: { unlocked: 'ao', prompt: 'o' },
          // This opens nothing by itself. A locked keyring hands out the prompt's path, and "/"
          // means that no prompt is needed.
          handler: () => ({ unlocked: [], prompt: keyring.isLocked ? PATHS.prompt : '/' }),
        },
      },
    });
    await bus.export(
      PATHS.login,
      dbus.defineInterface({
        name: `${SECRET}.Collection`,
        methods: {
          CreateItem: {
            in: { properties: 'a{sv}', secret: '(oayays)', replace: 'b' },
            out: { item: 'o', prompt: 'o' },
            // The secret's third part is its value. Whatever was stored before is replaced,
            // whether or not `replace` was set.
            handler: ({ secret: [, , value] }: { secret: [string, Buffer, Buffer] }) => {
              keyring.secret = Buffer.from(value);
              return { item: PATHS.item, prompt: '/' };
            },
          },
        },
      }),
    );
    await bus.export(
      PATHS.item,
      dbus.defineInterface({
        name: `${SECRET}.Item`,
        methods: {
          GetSecret: {
            in: { session: 'o' },
            out: { secret: '(oayays)' },
            handler: () => ['/session', Buffer.alloc(0), keyring.secret, 'text/plain'],
          },
        },
      }),
    );
    const prompt = dbus.defineInterface({
      name: `${SECRET}.Prompt`,
      signals: { Completed: { args: { dismissed: 'b', result: 'v' } } },
      methods: {
        Prompt: {
          in: { window: 's' },
          handler: () => {
            keyring.asked += 1;
            // The connection closes in a later turn, after the handler has returned. `isLocked`
            // stays as it was and `Completed` is never sent.
            if (keyring.closes) return void setImmediate(() => void bus.close());
            keyring.isLocked = keyring.declines;
            // The signal follows in a later turn, when the handler has returned. If the person
            // declines, the keyring stays locked and `dismissed` is true; otherwise it is open and
            // `dismissed` is false.
            setImmediate(() => prompt.emit['Completed']?.(keyring.declines, new dbus.Variant('ao', [])));
          },
        },
      },
    });
    await bus.export(PATHS.prompt, prompt);
    return keyring;
  }
}
