import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { StorageEngine } from '../storage/storage-engine.ts';
import { ProjectPrograms } from './project-programs.ts';

test('what is allowed for good holds in all checkouts of a project, but not where a pull request is looked at', async () => {
  const root = await mkdtemp(join(tmpdir(), 'programs-'));
  const [review, tree, removed] = [join(root, 'review'), root, join(root, 'removed')];
  const storage = new StorageEngine({ root });
  // As an earlier version of the app kept it.
  await storage.write('allowed-project-programs.json', { 'pi:/project': 'old' });
  const programs = new ProjectPrograms(storage);
  await programs.joinCheckout(removed, '/project');
  await programs.joinCheckout(tree, '/project');
  await programs.joinCheckout(review, '/project');
  await programs.joinCheckout(review, undefined);
  await programs.forgetRemovedCheckouts();

  await programs.allowAlways('pi', tree, 'new');
  const isAllowed = (folder: string, fingerprint: string) => programs.isAllowed('pi', folder, fingerprint);
  for (const folder of ['/project', tree]) {
    expect(await isAllowed(folder, 'old')).toBe(true);
    expect(await isAllowed(folder, 'new')).toBe(true);
    expect(await programs.isTrusted(folder)).toBe(true);
  }
  for (const folder of [review, removed]) expect(await isAllowed(folder, 'new')).toBe(false);
  expect(await programs.isAllowed('codex', tree, 'new')).toBe(false);
  await programs.forgetProject('/project');
  expect(await programs.isTrusted('/project')).toBe(false);
  await rm(root, { recursive: true });
});
