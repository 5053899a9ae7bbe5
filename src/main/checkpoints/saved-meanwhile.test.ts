/*
 * Runs `withSaved` once over six saved files, each a case of its own, with a blob store that
 * refuses one of them. Three come back in the `found` snapshot with the saved text and mode; the
 * other three end up in `lost`.
 */
import { expect, test } from 'vitest';
import type { CheckpointFile, CheckpointSnapshot } from '../../lib/types/checkpoint.ts';
import { describeContent } from '../git/file-capture.ts';
import { withSaved } from './saved-meanwhile.ts';

const fileOf = (path: string, text: string): CheckpointFile => ({ path, ...describeContent(Buffer.from(text)) });

function snapshot(texts: Record<string, string>): CheckpointSnapshot {
  const files = Object.fromEntries(Object.entries(texts).map(([path, text]) => [path, fileOf(path, text)]));
  return { id: 'snapshot', projectRoot: '/project', createdAt: 0, files };
}

test('an undo goes back to what others saved, unless that hides work of the turn or cannot be kept', async () => {
  const before = snapshot({ 'essay.md': 'old', 'deleted.md': 'old', 'again.md': 'old', 'full.md': 'old' });
  const after = snapshot({ 'essay.md': 'agent', 'made.md': 'agent', 'again.md': 'agent', 'full.md': 'agent' });
  // `made.md` is only in `after` and `deleted.md` only in `before`, which is enough to count as
  // followed; `node_modules/a.js` is in neither.
  const names = ['essay.md', 'made.md', 'deleted.md', 'again.md', 'full.md', 'node_modules/a.js'];
  // It comes from another thread.
  const saved = structuredClone(
    new Map(names.map((path) => [path, { content: Buffer.from(`my ${path}`), at: 0, mode: 0o644 }])),
  );
  // The hash is taken from the text alone, so an empty path gives the same one that `put`
  // receives.
  const full = fileOf('', 'my full.md').hash;
  const put = async (hash: string) => {
    if (hash === full) throw new Error('No space left');
  };
  // An earlier attempt of the turn had written it.
  const changes = [{ path: 'again.md', kind: 'modified' as const }];
  const { found, lost } = await withSaved({ put }, { changes }, before, after, { saved });
  const mine = (path: string) => ({ ...fileOf(path, `my ${path}`), mode: 0o644 });
  expect(found.files).toEqual({
    ...before.files,
    'essay.md': mine('essay.md'),
    'made.md': mine('made.md'),
    'deleted.md': mine('deleted.md'),
  });
  // A set keeps the order of insertion, here that of `names`.
  expect([...lost]).toEqual(['again.md', 'full.md', 'node_modules/a.js']);
});
