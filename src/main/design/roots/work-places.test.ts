/*
 * Runs `WorkPlaces` against real temporary folders and a test database, with the board and the
 * scope folders faked. One project has a checkout and a worktree, and one assistant thread is
 * bound to that project. The first half looks names up for the project, the second checks the
 * order of roots for the thread.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ASSISTANT_SPACE_ID } from '../../../lib/types/thread.ts';
import { testDatabase } from '../../database/test-database.ts';
import { WorkPlaces } from './work-places.ts';
import { WorkRootStore } from './work-roots.ts';

test('a folder is found by any name for it, in the checkout, a worktree or a conversation, and nowhere else', async () => {
  const home = mkdtempSync(join(tmpdir(), 'places-'));
  using database = await testDatabase();
  const [shop, worktree, workspace] = [join(home, 'shop'), join(home, 'tree'), join(home, 'assistant-cwd/ada')];
  for (const folder of [`${shop}/.tdl/designs/home`, `${worktree}/.tdl/designs/pay`])
    mkdirSync(folder, { recursive: true });
  // The assistant space gets an empty path, so its root has to come from the thread's workspace.
  for (const [id, path] of [
    ['shop', shop],
    [ASSISTANT_SPACE_ID, ''],
  ] as const)
    database.run(
      "INSERT INTO projects (id, name, path, change_tracking_mode, thread_limit, created_at, updated_at) VALUES (?, ?, ?, 'git', 9, 0, 0)",
      id,
      id,
      path,
    );
  database.run(
    `INSERT INTO threads (id, project_id, provider_id, title, status, assistant_id, bound_scope_project_id, bound_scope_scope_id,
       bound_scope_home_project_id, last_activity, created_at, updated_at)
     VALUES ('task', ?, 'x', 'Task', 'created', 'ada', 'shop', 'side', 'assistant', 0, 0, 0)`,
    ASSISTANT_SPACE_ID,
  );
  const places = new WorkPlaces({
    configRoot: home,
    database,
    workRoots: new WorkRootStore(database),
    // The first scope fails to resolve and the second gives the worktree, which shows that one
    // broken scope doesn't hide those after it.
    getBoard: async () => ({ buckets: ['gone', 'side'].map((id) => ({ id, root: { kind: 'worktree' } })) }) as never,
    resolveScopeFolder: async (_project, scope) => {
      if (scope === 'gone') throw new Error('The worktree is gone');
      return worktree;
    },
  });
  const owner = { projectId: 'shop' };
  const find = async (name: unknown) => (await places.find(owner, 'design', name)).display;

  await expect(find('.tdl/designs/home/')).resolves.toBe('.tdl/designs/home');
  await expect(find(` ${shop}/.tdl/designs/home `)).resolves.toBe('.tdl/designs/home');
  // Only the worktree holds `pay`, so the search moves past the first root and the name turns
  // absolute. `new` below exists in neither, so it stays relative to the checkout.
  await expect(find('.tdl/designs/pay')).resolves.toBe(`${worktree}/.tdl/designs/pay`);
  await expect(find('.tdl/designs/new')).resolves.toBe('.tdl/designs/new');
  await expect(find(undefined)).resolves.toBe('.tdl/designs');
  // The worktree does lie at `../tree`, yet a relative name may not climb out of the first root to
  // reach it.
  await expect(find('../tree')).rejects.toThrow('outside the project');
  await expect(find(`${home}/other`)).rejects.toThrow('outside every folder this project writes work into');
  await expect(places.findFile(owner, '../a.png')).rejects.toThrow('outside every folder this project owns');

  // The workspace leads because new work goes there; the bound project's checkout and worktree
  // follow, carrying the thread's assistant id.
  expect(await places.authoredWorkRoots({ projectId: ASSISTANT_SPACE_ID, threadId: 'task' })).toEqual([
    { path: workspace, appOwned: true, gitMode: false, assistantId: 'ada' },
    { path: shop, appOwned: false, gitMode: true, assistantId: 'ada' },
    { path: worktree, appOwned: false, gitMode: true, assistantId: 'ada' },
  ]);
  // Without a thread there is no workspace to fall back on.
  await expect(places.authoredWorkRoot({ projectId: ASSISTANT_SPACE_ID })).rejects.toThrow('no local filesystem root');
  rmSync(home, { recursive: true });
});
