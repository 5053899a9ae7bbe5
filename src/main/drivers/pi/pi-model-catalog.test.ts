import { mkdtempDisposableSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { Logger } from '../../base/logger.ts';
import { PiModelCatalog } from './pi-model-catalog.ts';
import type { PiUnitHost } from './pi-units.ts';

test("a small job goes to no provider but the thread's own, and those that Pi knows have its names", async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'pi-catalog-'));
  const models = [{ id: 'large' }, { id: 'small:free' }];
  writeFileSync(
    join(folder.path, 'models.json'),
    JSON.stringify({ providers: { mine: { models }, other: { models }, deepseek: { models } } }),
  );
  const host = {
    agentDirectory: folder.path,
    accountEnvironment: {},
    log: Logger,
    baseUrlProviders: { listEnabled: async () => [] },
    projectPrograms: { mayLoad: () => Promise.reject(new Error('Pi is not asked here')) },
    units: { tdlFiles: { removeSession: async () => {} } },
  } as unknown as PiUnitHost;
  const catalog = new PiModelCatalog(host);
  const candidates = await catalog.cheapCandidateModels(folder.path, 'mine');
  expect(candidates).toEqual([{ providerId: 'mine', modelId: 'small:free' }]);
  const listed = await catalog.listProviders(folder.path);
  expect(listed.map(({ name }) => name)).toEqual(['mine', 'other', 'DeepSeek']);
});
