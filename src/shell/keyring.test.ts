import dbus from 'dbus-native';
import { expect, test } from 'vitest';
import { createKeyring } from './keyring.ts';
import { SessionBus } from './session-bus.ts';
import { TestSessionBus } from './test-session-bus.ts';

const SECRET = 'org.freedesktop.Secret';
const PATHS = {
  login: '/org/freedesktop/secrets/login',
  item: '/org/freedesktop/secrets/login/1',
  prompt: '/org/freedesktop/secrets/prompt/1',
};

/** A keyring for one secret, whose person may decline to open it. */
class TestKeyring {
  isLocked = false;
  declines = false;
  secret: Buffer | undefined;
  asked = 0;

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
          handler: () => {
            const found = keyring.secret ? [PATHS.item] : [];
            return keyring.isLocked ? { unlocked: [], locked: found } : { unlocked: found, locked: [] };
          },
        },
        Unlock: {
          in: { objects: 'ao' },
          out: { unlocked: 'ao', prompt: 'o' },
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
            keyring.isLocked = keyring.declines;
            setImmediate(() => prompt.emit['Completed']?.(keyring.declines, new dbus.Variant('ao', [])));
          },
        },
      },
    });
    await bus.export(PATHS.prompt, prompt);
    return keyring;
  }
}

test('what one run encrypts the next one reads, once its person has opened the keyring', async () => {
  await using desktop = await TestSessionBus.start();
  const keyring = await TestKeyring.start(desktop);
  const open = () => createKeyring(desktop.client(), { application: 'app', label: 'App' });
  const sealed = await open().encrypt('sésame');
  expect(Buffer.from(sealed).toString('latin1')).not.toContain('same');
  expect(await open().decrypt(sealed)).toEqual({ text: 'sésame', reencrypt: false });
  expect(keyring.asked).toBe(0);

  Object.assign(keyring, { isLocked: true, declines: true });
  const next = open();
  expect(await next.isAvailable()).toBe(true);
  await expect(next.decrypt(sealed)).rejects.toThrow('The keyring stays locked');
  keyring.declines = false;
  expect(await next.decrypt(sealed)).toMatchObject({ text: 'sésame' });
  expect(keyring.asked).toBe(2);

  keyring.secret = Buffer.alloc(32);
  await expect(open().decrypt(sealed), 'another key').rejects.toThrow();
});

test('a desktop without a keyring keeps no secret', async () => {
  await using desktop = await TestSessionBus.start();
  for (const bus of [desktop.client(), new SessionBus({})]) {
    const keyring = createKeyring(bus, { application: 'app', label: 'App' });
    expect(await keyring.isAvailable()).toBe(false);
    await expect(keyring.encrypt('x')).rejects.toThrow();
  }
});
