import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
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

const open = () =>
  new JarProcess(
    { program: findBrowser(undefined, undefined, process.env['PATH']), userAgent: 'Test' },
    join(home, 'profile'),
  );

test('a browser finds its files in any home, whichever languages are installed', async () => {
  vi.stubEnv('LC_ALL', 'tlh_QO.UTF-8');
  const jar = open();
  await expect(jar.start()).resolves.not.toThrow();
  await jar.close();
});

test('a new profile needs room on the disk', () => {
  disk.free = 900_000;
  expect(() => open()).toThrow(expect.objectContaining({ code: 'ENOSPC' }));
});
