/*
 * Runs the harness catalog and the manifest service against a temporary folder. The second test is
 * one sequence: a broken file is read, two confirmations are stored, and a second service on the
 * same folder must find them again.
 */
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { AcpAgent } from '../../lib/types/harness.ts';
import { writeJson } from '../base/stored-files.ts';
import { findHarness, harnessDeclares, listHarnesses } from './harness-catalog.ts';
import { HarnessManifestService } from './harness-manifest-service.ts';

test('the catalog keeps the ids under which accounts and threads are stored', () => {
  // Extra harnesses may join the catalog freely; losing or renaming one of these pairs fails.
  expect(listHarnesses().map(({ id, command }) => `${id} ${command}`)).toEqual(
    expect.arrayContaining([
      'pi pi',
      'opencode opencode',
      'codex codex',
      'claude-code claude',
      'cline cline',
      'antigravity agy',
      'muse muse',
    ]),
  );
  // Lookup wants the exact id, so a command name and a differently cased id both miss, and an
  // unknown id declares nothing.
  expect([findHarness('claude'), findHarness('Codex'), harnessDeclares('acp-x', 'loadsAgentsMd')]).toEqual([
    undefined,
    undefined,
    false,
  ]);
});

test('what a harness was seen to do counts more than what the catalog declares, also after a restart', async () => {
  const root = await mkdtemp(join(tmpdir(), 'manifest-'));
  await mkdir(join(root, 'locks'));
  const storage = {
    root,
    resolve: (path: string) => join(root, path),
    write: (path: string, value: unknown) => writeJson(join(root, path), value),
  };
  // A lone brace is not valid JSON, so the first read has to move the file aside and start empty;
  // the last check looks for the moved file.
  await writeFile(join(root, 'harness-manifest.json'), '{');
  const manifest = new HarnessManifestService(storage);
  expect((await manifest.view())['cline']).toEqual({
    loadsAgentsMd: true,
    manualCompaction: false,
    multipleAccounts: false,
  });
  await manifest.confirm('cline', 'manualCompaction', true);
  await manifest.confirm('acp-x', 'loadsAgentsMd', true);

  const agent = (id: string): AcpAgent => ({
    id,
    name: id,
    command: id,
    args: [],
    env: {},
    enabled: true,
    createdAt: 1,
    updatedAt: 1,
  });
  // The new instance shares no memory with the first, so its answers come from disk.
  const view = await new HarnessManifestService(storage, () => [agent('acp-x'), agent('acp-y')]).view();
  expect([view['cline']?.manualCompaction, view['acp-x']?.loadsAgentsMd, view['acp-y']?.loadsAgentsMd]).toEqual([
    true,
    true,
    false,
  ]);
  expect((await readdir(root)).some((name) => name.includes('damaged'))).toBe(true);
  await rm(root, { recursive: true });
});
