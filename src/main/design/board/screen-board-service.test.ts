import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { ScreenBoardService } from './screen-board-service.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'screen-boards-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const DESIGN = ['project', 'designs/home'] as const;
const open = (onChanged = vi.fn()) => new ScreenBoardService(new StorageEngine({ root }), onChanged);

test('screens move between groups, and the arrangement outlives the service', async () => {
  const onChanged = vi.fn();
  const service = open(onChanged);
  await service.createGroup(...DESIGN, ' Paying ');
  const { groups } = await service.createGroup('project', 'designs\\home//', 'Account');
  const [paying = '', account = ''] = groups.map(({ id }) => id);
  await service.place(...DESIGN, paying, ['a.html', 'c.html']);
  await service.place(...DESIGN, account, ['d.html']);
  await service.place(...DESIGN, paying, ['b.html', 'd.html', 'a.html']);

  const arranged = await open().state(...DESIGN);
  expect(arranged).toMatchObject({ order: 'custom', view: 'cards', directory: 'designs/home' });
  expect(arranged.placements).toEqual(
    ['b.html', 'd.html', 'a.html', 'c.html'].map((entry, position) => ({ entry, groupId: paying, position })),
  );
  expect(onChanged).toHaveBeenCalledTimes(5);

  const reordered = await service.reorderGroups(...DESIGN, [account]);
  expect(reordered.groups.map(({ name, position }) => [name, position])).toEqual([
    ['Account', 0],
    ['Paying', 1],
  ]);
  const ungrouped = await service.removeGroup(...DESIGN, paying);
  expect(ungrouped.placements.map(({ groupId }) => groupId)).toEqual([null, null, null, null]);

  await service.createGroup('project-2', 'designs/home', 'Kept');
  await service.forgetProject('project');
  expect((await open().state(...DESIGN)).groups).toEqual([]);
  expect((await open().state('project-2', 'designs/home')).groups).toHaveLength(1);
});

test('what names no place, screen or group is refused', async () => {
  const service = open();
  for (const folder of ['a/../b', '', 7])
    await expect(service.state('project', folder)).rejects.toThrow('Invalid design directory');
  await expect(service.place(...DESIGN, null, ['../a.html'])).rejects.toThrow('Invalid screen entry');
  await expect(service.place(...DESIGN, null, ['/a.html'])).rejects.toThrow('Invalid screen entry');
  await expect(service.place(...DESIGN, 'gone', ['a.html'])).rejects.toThrow('That group is gone');
  await expect(service.createGroup(...DESIGN, ' ')).rejects.toThrow('A group name must be 1 to 80 characters');
  await expect(service.setOrder(...DESIGN, 'size')).rejects.toThrow('Unknown screen order');
});

test('a damaged file reads as empty boards, and is kept when the next change is written', async () => {
  writeFileSync(join(root, 'design-screen-boards.json'), '{"boards": ');
  const service = open();
  expect(await service.state(...DESIGN)).toMatchObject({ groups: [], placements: [], view: 'cards', updatedAt: 0 });
  await service.setView('list');
  expect(readdirSync(root).filter((name) => name.startsWith('design-screen-boards.json'))).toHaveLength(2);
});
