/*
 * Checks how a failing git call affects the search for a project's origin and the deployments tab,
 * using bare objects that offer only the invoke these paths call.
 */
import { expect, test } from 'vitest';
import type { Project } from '../../lib/types/project.ts';
import type { Workspace } from '../state/workspace.ts';
import { github } from './feature.tsx';
import { findOrigin } from './github-places.ts';

test('a project that cannot be asked for its origin is not taken for one without', async () => {
  const workspace = (failure: string) =>
    ({ api: { invoke: () => Promise.reject(new Error(failure)) } }) as unknown as Workspace;
  // Only this kind of failure means that there is no origin; a timeout has to reach the caller.
  const none = 'fatal: not a git repository (or any of the parent directories): .git';
  expect(await findOrigin(workspace(none), 'p')).toBeNull();
  await expect(findOrigin(workspace('git command timed out: git remote'), 'p')).rejects.toThrow('timed out');
});

test('known deployments stay within reach while git fails', async () => {
  const invoke = async (channel: string) => {
    if (channel === 'git:remotes') throw new Error('Git is not available on this machine');
    return { hasDeployments: true };
  };
  const workspace = { api: { invoke } } as unknown as Workspace;
  const deployments = github.projectTabs?.find(({ id }) => id === 'deployments');
  // The git error is caught as not on GitHub, and hasDeployments then decides.
  expect(await deployments?.when?.(workspace, { id: 'p' } as Project)).toBe(true);
});
