import { mkdtempSync, mkdirSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { canonicalPath } from './contained-path.ts';

vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  return { ...real, realpath: vi.fn(real.realpath) };
});

const root = realpathSync(mkdtempSync(join(tmpdir(), 'path-')));
afterEach(() => rmSync(root, { recursive: true, force: true }));

test('a folder that somebody makes meanwhile is there, and a broken link leads nowhere', async () => {
  const folder = join(root, 'made');
  vi.mocked(realpath).mockImplementationOnce(async () => {
    mkdirSync(folder);
    throw Object.assign(new Error('no such file or directory'), { code: 'ENOENT' });
  });
  expect(await canonicalPath(folder)).toBe(folder);
  expect(await canonicalPath(join(root, 'later/file'))).toBe(join(root, 'later/file'));
  symlinkSync(join(root, 'gone'), join(root, 'link'));
  await expect(canonicalPath(join(root, 'link/file'))).rejects.toThrow('ENOENT');
});
