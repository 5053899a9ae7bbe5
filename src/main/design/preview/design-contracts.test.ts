/*
 * Tests reading and replacing design contracts on real temporary folders, with the file system
 * module wrapped so that a disk without hard links can be played. Each test starts from a project
 * with two contracts and checks what is published, what is kept as a backup and what a refusal
 * leaves untouched.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { disk } from '../../../../test/support/disk-without-links.ts';
import { readDesignContracts, writeDesignContract } from './design-contracts.ts';

// Vitest lifts this call above the imports, so the factory loads its helper itself instead of
// using the imported name.
vi.mock('node:fs/promises', async (load) =>
  (await import('../../../../test/support/disk-without-links.ts')).playedDisk(load),
);

function makeProject(): string {
  const root = mkdtempSync(join(tmpdir(), 'contract-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  mkdirSync(join(root, 'src'));
  // This link leads out of the project, so whatever lies in the temporary folder must not be read
  // as a contract.
  symlinkSync(tmpdir(), join(root, 'apps'));
  writeFileSync(join(root, 'design.md'), 'one');
  writeFileSync(join(root, 'src/DESIGN.md'), 'two');
  return root;
}

test('a new contract takes the place of all, which are kept', async () => {
  const root = makeProject();
  expect(await readDesignContracts(root)).toEqual([
    { path: 'design.md', content: 'one' },
    { path: 'src/DESIGN.md', content: 'two' },
  ]);
  // Either of two at once may come first.
  const outcomes = await Promise.allSettled([1, 2].map(() => writeDesignContract(root, '# New  \n\n')));
  const backups = outcomes.flatMap((each) => (each.status === 'fulfilled' ? each.value.backups : []));
  const refusals = outcomes.flatMap((each) => (each.status === 'rejected' ? String(each.reason) : []));
  // Both calls share one root, so whichever takes it second is refused while the first is still
  // publishing.
  expect(refusals).toEqual(['Error: Design contract generation is already publishing']);
  expect(backups.map((path) => readFileSync(join(root, path), 'utf8'))).toEqual(['one', 'two']);
  expect(await readDesignContracts(root)).toEqual([{ path: 'DESIGN.md', content: '# New\n' }]);
  expect(readdirSync(join(root, '.tdl/tmp'))).toEqual([]);
});

test('what is refused leaves the former contracts as they were', async () => {
  const root = makeProject();
  const limit = 128 * 1024;
  // The last text has exactly 131072 bytes, and the line break added at its end takes it one over
  // the limit.
  for (const markdown of [undefined, ' \n', 'a'.repeat(limit)])
    await expect(writeDesignContract(root, markdown)).rejects.toThrow('markdown must be nonempty');
  mkdirSync(join(root, 'DESIGNS.md'));
  await expect(writeDesignContract(root, 'New')).rejects.toThrow('Design contract DESIGNS.md must be a regular file');
  rmSync(join(root, 'DESIGNS.md'), { recursive: true });
  expect(await readDesignContracts(root)).toHaveLength(2);
  rmSync(join(root, 'apps'));
  // Now apps and src are one folder. Its contract must be found once, since a second rename of the
  // same file would fail. The text of 131071 bytes plus its line break just fits.
  symlinkSync('src', join(root, 'apps'));
  await writeDesignContract(root, 'a'.repeat(limit - 1));
});

test('a project on a disk without hard links gets its new contract, too', async () => {
  const root = makeProject();
  disk.hasHardLinks = false;
  // The switch is shared by the whole module, so it is set back for whatever runs next.
  onTestFinished(() => void (disk.hasHardLinks = true));
  await writeDesignContract(root, 'New');
  expect(await readDesignContracts(root)).toEqual([{ path: 'DESIGN.md', content: 'New\n' }]);
});
