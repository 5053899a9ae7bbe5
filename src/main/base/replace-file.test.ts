import {
  chmodSync,
  chownSync,
  lstatSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { replaceFile, replaceFileWith } from './replace-file.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'replace-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test('keeps permissions and links, and leaves nothing beside the file', async () => {
  const script = join(folder, 'run.sh');
  const alias = join(folder, 'alias');
  writeFileSync(script, 'old');
  chmodSync(script, 0o775);
  symlinkSync('run.sh', alias);
  await replaceFile(alias, 'new');
  expect([readFileSync(script, 'utf8'), statSync(script).mode & 0o777, lstatSync(alias).isSymbolicLink()]).toEqual([
    'new',
    0o775,
    true,
  ]);
  await replaceFile(join(folder, 'secret'), 'x', { mode: 0o600 });
  expect(statSync(join(folder, 'secret')).mode & 0o777).toBe(0o600);
  expect(readdirSync(folder).toSorted()).toEqual(['alias', 'run.sh', 'secret']);
});

test.runIf(process.getuid?.() === 0)(
  'root, too, leaves a file to its owner and group, and keeps a secret',
  async () => {
    const path = join(folder, 'page.html');
    const ownerAfter = async (write: () => Promise<void>) => {
      writeFileSync(path, 'old');
      chownSync(path, 1234, 5678);
      await write();
      const { uid, gid } = statSync(path);
      return [readFileSync(path, 'utf8'), uid, gid];
    };
    expect(await ownerAfter(() => replaceFile(path, 'new'))).toEqual(['new', 1234, 5678]);
    const copy = () => replaceFileWith(path, async (temporary) => writeFileSync(temporary, 'copy'));
    expect(await ownerAfter(copy)).toEqual(['copy', 1234, 5678]);
    expect(await ownerAfter(() => replaceFile(path, 'key', { mode: 0o600 }))).toEqual(['key', 0, 0]);
  },
);

test('an exclusive write never replaces', async () => {
  const path = join(folder, 'note');
  await replaceFile(path, 'first', { exclusive: true });
  await expect(replaceFile(path, 'second', { exclusive: true })).rejects.toThrow('EEXIST');
  await expect(replaceFile(join(folder, 'missing', 'note'), 'x')).rejects.toThrow('ENOENT');
  expect(readFileSync(path, 'utf8')).toBe('first');
  expect(readdirSync(folder)).toEqual(['note']);
});

test('what another writer makes of a file stands there once it is whole', async () => {
  const path = join(folder, 'film.mp4');
  writeFileSync(path, 'old');
  chmodSync(path, 0o640);
  const half = replaceFileWith(path, async (temporary) => {
    writeFileSync(temporary, 'ne');
    throw new Error('disk is full');
  });
  await expect(half).rejects.toThrow('disk is full');
  expect([readFileSync(path, 'utf8'), readdirSync(folder)]).toEqual(['old', ['film.mp4']]);
  await replaceFileWith(path, async (temporary) => writeFileSync(temporary, 'new'));
  expect([readFileSync(path, 'utf8'), statSync(path).mode & 0o777]).toEqual(['new', 0o640]);
});
