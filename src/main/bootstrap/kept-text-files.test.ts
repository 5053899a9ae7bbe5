import { mkdtempDisposableSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { KeptTextFiles } from './kept-text-files.ts';

test('texts outlive the app until they are needed no longer, also beside a damaged one', async () => {
  using root = mkdtempDisposableSync(join(tmpdir(), 'reroruv-kept-'));
  const [own = '', other = ''] = ['own', 'other'].map((name) => join(root.path, name));
  const files = new KeptTextFiles(own);
  expect(await files.read()).toEqual({});
  files.keep({ 'p/../a.txt': 'on', b: 'two' });
  files.keep({ 'p/../a.txt': 'one', c: 3 });
  await files.flush();
  const folder = join(own, 'kept-texts');
  writeFileSync(join(folder, 'damaged.json'), '{');
  const after = new KeptTextFiles(own, [own, other]);
  expect(await after.read()).toEqual({ 'p/../a.txt': 'one', b: 'two' });

  // What was typed in another instance goes with its thread, too.
  const elsewhere = new KeptTextFiles(other);
  elsewhere.keep({ 'plan t1': 'Theirs', 'plan t10': 'Theirs' });
  await elsewhere.flush();
  after.keep({ 'p/../a.txt': null, 'note t1': 'Mine' });
  after.forgetOf('t1');
  expect(await after.read()).toEqual({ b: 'two' });
  expect(await elsewhere.read()).toEqual({ 'plan t10': 'Theirs' });
  after.keep({ b: null });
  expect([await after.read(), readdirSync(folder)]).toEqual([{}, ['damaged.json']]);
});
