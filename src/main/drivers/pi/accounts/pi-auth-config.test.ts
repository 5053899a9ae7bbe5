/*
 * Runs PiAuthConfigService against Pi's own AuthStorage, both working on one auth.json in a
 * temporary folder. The first test writes keys with the one and reads them with the other. The
 * second lets both change the file at the same time and checks that neither loses what the other
 * wrote.
 */
import { mkdir, mkdtemp, readFile, rm, utimes, writeFile } from 'node:fs/promises';
import { findPackageJSON } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { keyFromPiFile } from '../pi-agent-files.ts';
import { PiAuthConfigService } from './pi-auth-config.ts';

const library = join(dirname(findPackageJSON('@earendil-works/pi-coding-agent', import.meta.url) ?? ''), 'dist/core');
const { AuthStorage } = await import(pathToFileURL(join(library, 'auth-storage.js')).href);

test('a key is sent as it was typed, whatever its signs mean in a file of Pi', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'pi-auth-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const file = join(folder, 'auth.json');
  for (const key of ['Sommer$Wind!2026', '!echo', 'a$$b${c}$', '$!']) {
    await new PiAuthConfigService({ PI_CODING_AGENT_DIR: folder }).setApiKey('lab', key);
    expect(await AuthStorage.create(file).read('lab')).toMatchObject({ key });
    expect(keyFromPiFile(JSON.parse(await readFile(file, 'utf8')).lab.key)).toBe(key);
  }
  // Text that did not go through setApiKey keeps the meaning of its signs: `$HOME` yields the
  // variable, and a leading `!` yields no key.
  expect([keyFromPiFile('!pass lab'), keyFromPiFile('$HOME')]).toEqual([undefined, process.env['HOME']]);
});

test('a key that is added while Pi renews a sign-in is kept, and so is the sign-in', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'pi-auth-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const file = join(folder, 'auth.json');
  const signIn = { type: 'oauth', access: 'a', refresh: 'old', expires: 0 };
  await writeFile(file, JSON.stringify({ anthropic: signIn }));
  const config = new PiAuthConfigService({ PI_CODING_AGENT_DIR: folder });
  let added: Promise<void> | undefined;
  await AuthStorage.create(file).modify('anthropic', async () => {
    added = config.setApiKey('openrouter', 'key');
    // Waiting for `added` alone would never end, because setApiKey waits for the lock that
    // `modify` holds until this callback returns. The 300 ms are there for a setApiKey that
    // ignores the lock: it would finish within them, and its key would then be overwritten.
    await Promise.race([added, sleep(300)]);
    return { ...signIn, refresh: 'new' };
  });
  await added;
  expect(JSON.parse(await readFile(file, 'utf8'))).toEqual({
    anthropic: { ...signIn, refresh: 'new' },
    openrouter: { type: 'api_key', key: 'key' },
  });

  // As a Pi leaves it that was killed.
  await mkdir(`${file}.lock`);
  // A modification time of 0 makes the lock far older than the 30 seconds that whileLocked allows,
  // so it is removed and taken anew instead of being waited for.
  await utimes(`${file}.lock`, 0, 0);
  await config.removeCredential('openrouter');
  expect(JSON.parse(await readFile(file, 'utf8'))).not.toHaveProperty('openrouter');
});
