/*
 * Runs the secret store against fake system programs and a temporary home folder, once for each of
 * three platforms. The fake keeps its items in memory and rejects a command whose arguments hold a
 * secret, so the tests check where a value travels as well as whether it returns. The first test
 * follows a store from switched off to enabled, filled and emptied; the second checks how
 * credentials of a turn merge with kept ones. Every secret in the first round contains `hush`,
 * which is what the searches look for.
 */
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { resolveVantleUtilityServerCredentials } from '../local/local-credentials.ts';
import type { RunSecretCommand } from './secret-backend.ts';
import { VANTLE_UTILITY_SECRET_MAX_VALUE_BYTES, VantleUtilitySecrets } from './vantle-utility-secrets.ts';

let home: string;
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'vantle-secrets-'));
});
afterEach(() => rm(home, { recursive: true }));

/** The programs of the three systems, as far as their documented options go. No secret may be among the arguments. */
function fakeCommands(): { run: RunSecretCommand; items: Map<string, string>; isLocked: boolean } {
  const items = new Map<string, string>();
  const answer = (code: number, stdout = '', stderr = '') => ({ code, stdout, stderr });
  const fake = {
    items,
    isLocked: false,
    run: async ([program, verb = '', ...args]: readonly string[], input = '') => {
      // Checked on each run, before the lock, so a secret in an argument fails the test whatever
      // the command does.
      expect([verb, ...args].join(' ')).not.toContain('hush');
      if (fake.isLocked) return answer(1, '', 'locked');
      // `secret-tool` commands end with the item's key and PowerShell commands with their script,
      // so the last argument serves both.
      const name = args.at(-1) ?? '';
      const found = items.get(name);
      // Base64 plays the part of the encryption here: a script with `Unprotect` turns it back into
      // text, another one produces it.
      if (program === 'powershell.exe')
        return answer(0, name.includes('Unprotect') ? Buffer.from(input, 'base64').toString() : btoa(input));
      if (verb === '-i') {
        // The key is the last word of the command given as input; trimming takes the line break
        // off it.
        items.set('file-key', input.trim().split(' ').at(-1) ?? '');
        return answer(0);
      }
      // Exit 44 is what the keychain backend takes for a missing item, which leads it to create
      // its key.
      if (verb === 'find-generic-password')
        return items.has('file-key') ? answer(0, items.get('file-key')) : answer(44);
      if (verb === 'store') items.set(name, input);
      // Exit 1 without error output is how the Linux backend recognises a missing item.
      if (verb === 'clear') return answer(items.delete(name) ? 0 : 1);
      if (verb === 'lookup') return found === undefined ? answer(1) : answer(0, found);
      return answer(0);
    },
  };
  return fake;
}

test.each(['linux', 'darwin', 'win32'] as const)(
  'credentials are kept on %s once that is switched on',
  async (platform) => {
    const commands = fakeCommands();
    const { run } = commands;
    const open = () =>
      new VantleUtilitySecrets({ home, platform, run, environment: { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/x' } });
    const secrets = open();
    const mail = { utilityId: 'mail', env: { KEY: 'hush é' }, headers: { Authorization: 'hush' } };
    expect(await secrets.remember(mail)).toEqual({ enabled: false });
    // A locked store refuses to be enabled. The same instance succeeds after the unlock, which
    // shows that a failed probe is not remembered.
    commands.isLocked = true;
    expect(await secrets.setEnabled(true)).toEqual({ enabled: false });
    commands.isLocked = false;
    expect(await secrets.setEnabled(true)).toEqual({ enabled: true });

    // Started together on purpose: both ids must be in the index afterwards, so neither change may
    // overwrite the other.
    await Promise.all([secrets.remember(mail), secrets.remember({ utilityId: 'other', env: {} })]);
    // A new instance has nothing in memory, so this reads what was really kept. The `é` must
    // survive the way through the programs.
    expect(await open().stored('mail')).toEqual(mail);
    expect(await secrets.status()).toMatchObject({ available: true, enabled: true, stored: ['mail', 'other'] });
    const files = (await readdir(home, { recursive: true, withFileTypes: true })).filter((entry) => entry.isFile());
    for (const { parentPath, name } of files)
      expect(await readFile(join(parentPath, name), 'utf8')).not.toContain('hush');

    // The empty bundle is 16 characters long, so 32,752 more reach the limit of 32,768 exactly,
    // and one more is refused.
    const padding = VANTLE_UTILITY_SECRET_MAX_VALUE_BYTES - '{"env":{"K":""}}'.length;
    await secrets.remember({ utilityId: 'large', env: { K: 'x'.repeat(padding) } });
    await expect(secrets.remember({ utilityId: 'large', env: { K: 'x'.repeat(padding + 1) } })).rejects.toThrow(
      'at most',
    );

    expect(await secrets.forget('mail')).toBe(1);
    expect(await secrets.stored('mail')).toBeUndefined();
    // `other` and `large` are left; the refused second bundle did not disturb the first one kept
    // for `large`.
    expect(await secrets.forget()).toBe(2);
    expect(await secrets.status()).toMatchObject({ enabled: true, stored: [] });
  },
);

// `A` is replaced and `B` stays. The header names differ only in case and must end as one entry,
// with the spelling the turn used. The last call brings no credentials and gets the merged ones
// back.
test('what a turn brings wins over what is kept, and is kept', async () => {
  const { run } = fakeCommands();
  const secrets = new VantleUtilitySecrets({ home, platform: 'win32', run });
  await secrets.setEnabled(true);
  await secrets.remember({ utilityId: 'mail', env: { A: 'old', B: 'kept' }, headers: { authorization: 'old' } });
  const server = { utilityId: 'mail', name: 'Mail', transport: 'http', url: 'http://127.0.0.1/' } as const;
  const carried = { ...server, env: { A: 'new' }, headers: { Authorization: 'new' } };
  const resolved = { env: { A: 'new', B: 'kept' }, headers: { Authorization: 'new' } };
  expect(await resolveVantleUtilityServerCredentials(carried, secrets)).toMatchObject(resolved);
  expect(await secrets.stored('mail')).toEqual({ utilityId: 'mail', ...resolved });
  expect(await resolveVantleUtilityServerCredentials(server, secrets)).toMatchObject(resolved);
});
