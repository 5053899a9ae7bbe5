import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { OwnRuns } from './own-runs.ts';

test('a run that is to end is known to the next start of the app until its Vantle has ended it', async () => {
  const storage = new StorageEngine({ root: mkdtempSync(join(tmpdir(), 'client-')) });
  const runs = new OwnRuns(storage);
  await runs.add('attic', 'deleted');
  await runs.disown('attic', 'deleted');
  await runs.add('attic', 'next');
  expect([...(await runs.followed('attic'))]).toEqual(['next']);

  const later = new OwnRuns(storage);
  expect(await later.unwanted()).toMatchObject([{ vantleId: 'attic', runId: 'deleted' }]);
  await later.forget('attic', ['deleted']);
  expect(await later.unwanted()).toEqual([]);
});
