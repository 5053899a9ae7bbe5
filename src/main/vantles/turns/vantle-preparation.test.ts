/*
 * Tests turn preparation at two depths. The first test drives it with hand-made parts and checks
 * which installs, statuses and bindings result. The second runs attachment uploads through the
 * real workspace code on a temporary git repository, then probes the count and size limits at
 * their edges.
 */
import { mkdtempSync, readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { Thread } from '../../../lib/types/thread.ts';
import type { VantleProbe } from '../../../lib/vantles/service-protocol.ts';
import { TestRepository } from '../../../../test/support/git-repository.ts';
import { VantleService } from '../client/vantle-service.ts';
import { WorkspaceService } from '../service/workspace/workspace-operations.ts';
import { VantlePreparation, type VantlePreparationParts } from './vantle-preparation.ts';

const THREAD = { id: 't', projectId: 'p', title: '', settings: {} } as Thread;
const SETTINGS = { vantleId: 'attic', harnessId: 'codex', vantlePath: '/srv/roof' };

/** A machine on which somebody may have installed Codex since it last looked around. */
function prepare(isThere: boolean) {
  // Only a refreshed probe can report a path, so the first look misses Codex in both cases and the
  // result depends on preparation asking a second time.
  const probe = async (_vantleId: string, { refresh = false } = {}) => {
    const path = refresh && isThere ? '/usr/bin/codex' : null;
    return { home: '/home/ada', harnesses: [{ command: 'codex', path }] } as VantleProbe;
  };
  const installHarness = vi.fn(async () => {
    throw new Error('npm is gone.');
  });
  const published: unknown[] = [];
  const bindVantleCheckout = vi.fn();
  const parts = {
    service: { probe, workspace: async () => ({ text: 'main' }) },
    accounts: { sync: async () => ({}) },
    installer: { installHarness, collectPreflight: async () => ({ git: { installed: true } }) },
    threads: {
      // The stored thread has a `modelId` that the settings given to `prepareForTurn` lack, which
      // shows later which of the two was bound.
      getThread: async () => ({ ...THREAD, settings: { ...SETTINGS, modelId: 'next' } }),
      setBranch: async () => undefined,
      bindVantleCheckout,
    },
    projects: { getProject: async () => ({ name: 'roof', path: '/roof' }) },
    publish: (_sessionId: string, status: unknown) => published.push(status),
  } as unknown as VantlePreparationParts;
  const turn = { sessionId: 's', startedAt: 1, account: undefined, vantleLabel: 'Attic' };
  return {
    prepared: new VantlePreparation(parts).prepareForTurn(THREAD, SETTINGS, turn),
    installHarness,
    published,
    bindVantleCheckout,
  };
}

test('only a harness that is really missing is installed', async () => {
  const there = prepare(true);
  expect(await there.prepared).toMatchObject({ root: '/srv/roof', environment: {} });
  expect([there.installHarness.mock.calls, there.published]).toEqual([[], []]);
  // The model comes from the stored settings, so a choice made while the turn was being prepared
  // survives the binding.
  expect(there.bindVantleCheckout).toHaveBeenCalledWith('p', 't', { ...SETTINGS, modelId: 'next' });

  const missing = prepare(false);
  await expect(missing.prepared).rejects.toThrow('Installing Codex CLI on Attic failed: npm is gone.');
  // `toMatchObject` compares array lengths too, so this also proves that neither a git nor a
  // checkout step was planned.
  expect(missing.published.at(-1)).toMatchObject({
    note: 'Preparing the project on Attic…',
    steps: [{ id: 'harness', label: 'Install Codex CLI on Attic', status: 'failed', detail: 'npm is gone.' }],
  });
});

test('what goes with a message lies in the checkout, and in no commit', async () => {
  const repository = TestRepository.create(mkdtempSync(join(tmpdir(), 'checkout-')));
  const workspace = new WorkspaceService();
  // The object is made from the prototype without running the constructor: inherited methods such
  // as `putFile` keep their real code, while `workspace` calls go to the local service.
  const service = Object.assign(Object.create(VantleService.prototype), {
    workspace: (_vantleId: string, input: unknown) => workspace.run(input),
  });
  const preparation = new VantlePreparation({ service } as VantlePreparationParts);
  const attachment = { mime: 'text/plain', url: 'data:text/plain;base64,U2xhdGU=', filename: 'tiles.txt' };
  // The second round meets the folder and ignore file left by the first, and must still upload.
  for (const _ of ['new', 'known']) {
    const [path = ''] = await preparation.attachments('attic', repository.path, [attachment]);
    expect(readFileSync(path, 'utf8')).toBe('Slate');
  }
  // Porcelain status lists untracked files as well, so empty output means git ignores both the
  // uploads and the ignore file.
  expect(repository.git('status', '--porcelain')).toBe('');

  // What is too much is refused before anything is sent.
  const large = join(repository.path, 'large');
  writeFileSync(large, '');
  // Extends the empty file to 8,388,609 bytes, one more than allowed, without writing that much
  // content.
  truncateSync(large, 8 * 1024 * 1024 + 1);
  await expect(preparation.assertTakes(SETTINGS, [{ mime: 'text/plain', url: large }])).rejects.toThrow('8 MiB');
  await expect(preparation.assertTakes(SETTINGS, Array(21).fill(attachment))).rejects.toThrow('at most 20 files');
  await preparation.assertTakes(SETTINGS, Array(20).fill(attachment));
});
