/*
 * Exercises the model catalog on account files written to a temporary folder, behind a host that
 * has just the parts these paths reach. Whether Pi answers is steered through `mayLoad`, which the
 * catalog awaits before it starts a process: a rejection there makes discovery fail and sends the
 * catalog to its fallback.
 */
import { mkdtempDisposableSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Logger } from '../../base/logger.ts';
import { AGENT_DIR_VARIABLE } from './pi-agent-files.ts';
import { PiModelCatalog } from './pi-model-catalog.ts';
import type { PiUnitHost } from './pi-units.ts';

function catalogIn(agentDirectory: string, mayLoad: () => Promise<boolean>): PiModelCatalog {
  // With no enabled base URL providers, the connections come from `auth.json` and `models.json`
  // alone.
  return new PiModelCatalog({
    agentDirectory,
    accountEnvironment: { [AGENT_DIR_VARIABLE]: agentDirectory },
    log: Logger,
    baseUrlProviders: { listEnabled: async () => [] },
    projectPrograms: { mayLoad },
    units: { tdlFiles: { removeSession: async () => {} } },
  } as unknown as PiUnitHost);
}

test("a small job goes to no provider but the thread's own, and those that Pi knows have its names", async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'pi-catalog-'));
  const models = [{ id: 'large' }, { id: 'small:free' }];
  writeFileSync(
    join(folder.path, 'models.json'),
    JSON.stringify({ providers: { mine: { models }, other: { models }, deepseek: { models } } }),
  );
  const catalog = catalogIn(folder.path, () => Promise.reject(new Error('Pi is not asked here')));
  // All three providers list the same free model, so the filter by provider alone decides this
  // result.
  const candidates = await catalog.cheapCandidateModels(folder.path, 'mine');
  expect(candidates).toEqual([{ providerId: 'mine', modelId: 'small:free' }]);
  const listed = await catalog.listProviders(folder.path);
  expect(listed.map(({ name }) => name)).toEqual(['mine', 'other', 'DeepSeek']);
});

test('a provider that only Pi can describe stays on offer when Pi cannot be asked once', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'pi-catalog-'));
  // Pi may still be writing there.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 }));
  writeFileSync(join(folder, 'auth.json'), JSON.stringify({ deepseek: { type: 'api_key', key: 'key' } }));
  let isUp = true;
  const catalog = catalogIn(folder, async () => {
    if (!isUp) throw new Error('Pi is not there');
    return false;
  });
  const listed = await catalog.listProviders(folder);
  // An entry in `auth.json` brings no models, so the fallback would be empty: this match shows
  // that Pi itself answered.
  expect(listed).toMatchObject([{ id: 'deepseek' }]);
  isUp = false;
  // The files are unchanged, so the fingerprint still matches and the catalogs kept from the first
  // call come back.
  expect(await catalog.listProviders(folder)).toEqual(listed);
});
