/*
 * Runs the resolver against a real temporary folder, because links and their targets have to exist
 * on disk for the outcome to mean anything.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { resolveCitedEntries } from './cited-entries-service.ts';

test('each cited file or folder of the workspace has one card, and nothing else has', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'cited-'));
  const root = join(folder, 'work');
  mkdirSync(join(root, 'designs/poster'), { recursive: true });
  // This lies beside the workspace, so both links and `../outside.txt` lead out of it to something
  // that does exist.
  writeFileSync(join(folder, 'outside.txt'), '');
  symlinkSync(join(folder, 'outside.txt'), join(root, 'link'));
  symlinkSync(folder, join(root, 'linked'));
  const files = Array.from({ length: 70 }, (_, index) => `${index}.txt`);
  for (const file of files) writeFileSync(join(root, file), '');

  // The first two citations both come down to `0.txt` and share one entry. `link` is turned away
  // as a link itself, `linked/outside.txt` because its folder really lies elsewhere.
  const cited = await resolveCitedEntries(
    root,
    [
      '`0.txt`',
      join(root, '0.txt'),
      './designs/poster/',
      '../outside.txt',
      'link',
      'linked/outside.txt',
      'gone',
      ' ',
      '.',
    ],
    { design: 'designs' },
  );
  expect(cited).toEqual([
    { name: '0.txt', path: '0.txt', kind: 'file', modifiedAt: expect.any(Number) },
    { name: 'poster', path: 'designs/poster', kind: 'directory', modifiedAt: expect.any(Number), work: 'design' },
  ]);
  // With 70 files cited, the first 60 come back in the order of citing.
  expect((await resolveCitedEntries(root, files)).map(({ path }) => path)).toEqual(files.slice(0, 60));
  rmSync(folder, { recursive: true });
});
