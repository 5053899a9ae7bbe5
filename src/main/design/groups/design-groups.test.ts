/*
 * Drives the group operations as an agent would, against a real `WorkGroupRepo` on a test
 * database, and reads the board back between changes. The steps build on one another, so a change
 * early in the test shifts what the later ones expect.
 */
import { expect, test, vi } from 'vitest';
import { testDatabase } from '../../database/test-database.ts';
import { designGroupBriefing, executeDesignGroupOperation } from './design-groups.ts';
import { WorkGroupRepo } from './work-group-repo.ts';

test('an agent arranges the board as the user does, and refusals change nothing', async () => {
  using database = await testDatabase();
  const repo = new WorkGroupRepo(database);
  const announce = vi.fn<() => void>();
  const organize = (input: object) =>
    executeDesignGroupOperation(repo, 'shop', 'organize-designs', { ...input }, announce);
  const board = () =>
    organize({ action: 'view', view: 'cards' }).groups.map(({ name, designs }) => [
      name,
      designs.map((design) => design.name).join(),
    ]);

  expect(designGroupBriefing(repo, 'shop')).toBe('');
  for (const name of ['Public', 'Inside', 'Old']) organize({ action: 'create', name });
  organize({ action: 'assign', group: 'public', designs: ['./designs/a', 'designs/b'] });
  expect(organize({ action: 'assign', group: 'Inside', designs: ['designs/a'] }).note).toBe(
    'Moved 1 design into "Inside". No folder moved.',
  );
  // `b` is already in the group and still moves behind `c`, as the order of the list says.
  organize({ action: 'assign', group: 'Public', designs: ['designs/c', 'designs/b'] });
  // Only one group is named; the others follow it in the order they had.
  organize({ action: 'reorder', order: ['old'] });
  expect(board()).toEqual([
    ['Old', ''],
    ['Public', 'c,b'],
    ['Inside', 'a'],
  ]);
  expect(designGroupBriefing(repo, 'shop')).toMatch(/- "Old": empty\n- "Public": c, b\n- "Inside": a\n/);

  // Refused operations must not be announced, so the count has to stay as it is here.
  const calls = announce.mock.calls.length;
  for (const [input, message] of [
    [{ action: 'create', name: 'PUBLIC' }, 'A group named "PUBLIC" already exists'],
    [{ action: 'delete', group: 'New' }, 'There is no group named "New". The board holds: Old, Public, Inside.'],
    [{ action: 'assign', designs: ['../out'] }, '"../out" is not a project-relative folder'],
    [{ action: 'fold' }, '"fold" is not an arrangement action this capability offers'],
  ] as const)
    expect(() => organize(input)).toThrow(message);
  expect(announce).toHaveBeenCalledTimes(calls);

  organize({ action: 'delete', group: 'Old' });
  expect(repo.state('shop', 'design').groups.map(({ position }) => position)).toEqual([0, 1]);
  // `_` and `%` are wildcards in an SQL `LIKE` and must come through as plain characters.
  repo.relocate({ projectId: 'shop', kind: 'design', from: 'designs/b', to: 'designs/B_%' });
  expect(board()).toEqual([
    ['Public', 'c,B_%'],
    ['Inside', 'a'],
  ]);
  // Films of the same project have a board of their own, untouched by the changes to its designs.
  expect(repo.state('shop', 'video')).toMatchObject({ groups: [], members: [], view: 'cards', updatedAt: 0 });
});
