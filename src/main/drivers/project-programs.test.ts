import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { TurnSendOptions } from '../../lib/types/driver.ts';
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
  await rm(root, { recursive: true });
});

test('a project that is deleted leaves nothing to another one in its folder', async () => {
  const root = await mkdtemp(join(tmpdir(), 'programs-'));
  const storage = new StorageEngine({ root: join(root, 'app') });
  await writeFile(join(root, '.mcp.json'), '{"mcpServers":{"own":{"command":"./own.sh"}}}');
  const programs = new ProjectPrograms(storage);
  const mayLook = () => programs.mayLoad('claude-code', root);
  await programs.allowAlways('pi', root, 'all');
  expect([await programs.isTrusted(root), await mayLook()]).toEqual([true, false]);
  await programs.mayLoad('claude-code', root, { settings: { permissionLevel: 'full_access' } } as TurnSendOptions);
  expect(await mayLook()).toBe(true);
  await new ProjectPrograms(storage).forgetProject(root);
  expect([await programs.isTrusted(root), await mayLook()]).toEqual([false, false]);
  await rm(root, { recursive: true });
});
