import { expect, test } from 'vitest';
import type { Workspace } from '../state/workspace.ts';
import { findOrigin } from './github-places.ts';

test('a project that cannot be asked for its origin is not taken for one without', async () => {
  const workspace = (failure: string) =>
    ({ api: { invoke: () => Promise.reject(new Error(failure)) } }) as unknown as Workspace;
  const none = 'fatal: not a git repository (or any of the parent directories): .git';
  expect(await findOrigin(workspace(none), 'p')).toBeNull();
  await expect(findOrigin(workspace('git command timed out: git remote'), 'p')).rejects.toThrow('timed out');
});
