/*
 * Runs the keyring against a test bus and a test keyring service, whose flags make it locked,
 * declining, secretive or closing. The main test keeps one sealed text and reads it back under
 * each condition.
 */
import { expect, test } from 'vitest';
import { createKeyring } from './keyring.ts';
import { SessionBus } from './session-bus.ts';
import { TestKeyring } from './test-keyring.ts';
import { TestSessionBus } from './test-session-bus.ts';

test('what one run encrypts the next one reads, once its person has opened the keyring', async () => {
  await using desktop = await TestSessionBus.start();
  const keyring = await TestKeyring.start(desktop);
  const told: boolean[] = [];
  // The key is remembered by each keyring object, so a new one stands for a new run and has to
  // fetch the key again.
  const open = () =>
    createKeyring(desktop.client(), { application: 'app', label: 'App', onAsks: (isAsking) => told.push(isAsking) });
  const sealed = await open().encrypt('sésame');
  // Latin-1 turns each byte into one character, so readable ASCII letters would show up here.
  expect(Buffer.from(sealed).toString('latin1')).not.toContain('same');
  expect(await open().decrypt(sealed)).toEqual({ text: 'sésame', reencrypt: false });
  expect(keyring.asked).toBe(0);

  Object.assign(keyring, { isLocked: true, declines: true });
  const next = open();
  expect(await next.isAvailable()).toBe(true);
  await expect(next.decrypt(sealed)).rejects.toThrow('The keyring stays locked');
  keyring.declines = false;
  // The same object succeeds now, which shows that a declined attempt is not remembered.
  expect(await next.decrypt(sealed)).toMatchObject({ text: 'sésame' });
  // One prompt was declined and one accepted, and each reported true, then false.
  expect(keyring.asked).toBe(2);
  expect(told).toEqual([true, false, true, false]);

  Object.assign(keyring, { isLocked: true, isSecretive: true });
  expect(await open().decrypt(sealed), 'a keyring that hides the key').toMatchObject({ text: 'sésame' });

  Object.assign(keyring, { isLocked: true, closes: true });
  const waiting = open();
  await expect(waiting.decrypt(sealed)).rejects.toThrow('The keyring was closed while it asked');
  const restarted = Object.assign(await TestKeyring.start(desktop), { secret: keyring.secret });
  expect(await waiting.decrypt(sealed)).toMatchObject({ text: 'sésame' });

  // The authentication tag does not match under a different key, so decryption rejects instead of
  // returning garbage.
  restarted.secret = Buffer.alloc(32);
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
