import { mkdtempDisposableSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { KeptTextFiles } from './kept-text-files.ts';

test('texts outlive the app until they are needed no longer, also beside a damaged one', async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'reroruv-kept-'));
  const files = new KeptTextFiles(folder.path);
  expect(await files.read()).toEqual({});
  files.keep({ 'p/../a.txt': 'on', b: 'two' });
  files.keep({ 'p/../a.txt': 'one', c: 3 });
  await files.flush();
  writeFileSync(join(folder.path, 'damaged.json'), '{');
  const after = new KeptTextFiles(folder.path);
  expect(await after.read()).toEqual({ 'p/../a.txt': 'one', b: 'two' });
  after.keep({ 'p/../a.txt': null, 'note t1': 'Mine' });
  after.forgetOf('t1');
  expect(await after.read()).toEqual({ b: 'two' });
  after.keep({ b: null });
  expect([await after.read(), readdirSync(folder.path)]).toEqual([{}, ['damaged.json']]);
});
