import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { EnvironmentMode, ScopeTarget, SetupCommandSpec, WorktreeScopeRoot } from '../../../lib/types/scope.ts';
import type { WorktreeProgress } from '../../../lib/types/scope-worktree.ts';
import { getScopeRootPath } from '../../base/config-root.ts';
import { runGitChecked } from './worktree-git.ts';
import type { WorktreeHost } from './worktree-host.ts';
import { propagateEnvironment, runEnvironmentAndSetup } from './worktree-setup.ts';

interface WorktreePlacement extends Pick<WorktreeScopeRoot, 'directoryName' | 'branch' | 'baseBranch' | 'baseCommit'> {
  target: ScopeTarget;
  projectPath: string;
  /** The git command that puts the checkout at a path. */
  command: (path: string) => string[];
  /** Whether it may run the repository's hooks and filters. */
  runsPrograms: boolean;
  environmentMode: EnvironmentMode;
  /** Absent when no setup is wanted. */
  setupCommands?: SetupCommandSpec[] | undefined;
}

/** Puts a checkout into the folder of its scope and gives it to the scope, with its environment files and setup. */
export async function placeWorktree(
  host: WorktreeHost,
  placement: WorktreePlacement,
  progress?: WorktreeProgress,
): Promise<WorktreeScopeRoot> {
  const { target, projectPath, command, runsPrograms, setupCommands, ...facts } = placement;
  const { projectId, scopeBucketId } = target;
  const path = getScopeRootPath(projectId, facts.directoryName);
  progress?.({ stage: 'creating-worktree', detail: facts.branch });
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  await runGitChecked(command(path), { cwd: projectPath, runsPrograms });

  const descriptor: WorktreeScopeRoot = {
    kind: 'worktree',
    ...facts,
    createdAt: Date.now(),
    setup: { state: 'not_run', commands: [] },
  };
  progress?.({ stage: 'persisting-association' });
  host.scopes.attachManagedRoot(projectId, scopeBucketId, descriptor);
  if (setupCommands) await runEnvironmentAndSetup(host, projectId, path, descriptor, setupCommands, progress);
  else await propagateEnvironment(host.projects, projectId, path, facts.environmentMode, progress);
  progress?.({ stage: 'done' });
  return descriptor;
}
