import { mkdirSync, mkdtempSync, readlinkSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { findBrowser } from './browser-program.ts';
import { JarProcess } from './web/jar-process.ts';

const disk = vi.hoisted(() => ({ free: Infinity }));
vi.mock('node:fs', async (load) => ({
  ...(await load<typeof import('node:fs')>()),
  statfsSync: () => ({ bavail: disk.free, bsize: 1 }),
}));

let home: string;
beforeEach(() => {
  home = join(mkdtempSync(join(tmpdir(), 'browser-')), 'Jörg Müller');
  mkdirSync(home);
});
afterEach(() => {
  rmSync(join(home, '..'), { recursive: true, force: true, maxRetries: 3 });
  vi.unstubAllEnvs();
});

const open = (profile = join(home, 'profile')) =>
  new JarProcess({ program: findBrowser(undefined, undefined, process.env['PATH']), userAgent: 'Test' }, profile);

test('a browser finds its files in any home, whichever languages are installed', async () => {
  vi.stubEnv('LC_ALL', 'tlh_QO.UTF-8');
  const jar = open();
  await expect(jar.start()).resolves.not.toThrow();
  await jar.close();
});

test('a copied profile opens, whose lock names a browser at work or another machine', async () => {
  const profile = join(home, 'profile');
  const original = open(join(home, 'original'));
  await original.start();
  mkdirSync(profile);
  for (const owner of [`${hostname()}-${original.browser.pid}`, 'old-laptop-4321']) {
    for (const name of ['SingletonCookie', 'SingletonSocket'])
      symlinkSync(readlinkSync(join(home, 'original', name)), join(profile, name));
    symlinkSync(owner, join(profile, 'SingletonLock'));
    const jar = open(profile);
    await expect(jar.start()).resolves.not.toThrow();
    await jar.close();
  }
  await original.close();
});

test('a new profile needs room on the disk, and one in use a little', async () => {
  const full = expect.objectContaining({ code: 'ENOSPC' });
  disk.free = 100_000;
  expect(() => open()).toThrow(full);
  mkdirSync(join(home, 'profile/Default'), { recursive: true });
  writeFileSync(join(home, 'profile/Default/Preferences'), '{}');
  const jar = open();
  await jar.start();
  await jar.close();
  disk.free = 4_096;
  expect(() => open()).toThrow(full);
});
