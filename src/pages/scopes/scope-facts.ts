import { isManagedScopeRoot, type ScopeBucket, type ScopeWorktreeHealth } from '../../lib/types/scope.ts';
import type { ScopeLifecycleSnapshot, WorktreeProgressEvent } from '../../lib/types/scope-worktree.ts';
import { count } from '../ui/count.ts';
import type { MarkName } from '../ui/mark.tsx';

const AILMENTS: Partial<Record<ScopeWorktreeHealth['category'], string>> = {
  missing: 'Its folder is gone', unregistered: 'Git does not know its folder any more', locked: 'Git holds its folder locked', prunable: 'Git takes its folder for gone',
  'branch-mismatch': 'Another branch is checked out in it', 'path-mismatch': 'Its folder was moved', 'repository-unavailable': 'The project’s repository can’t be reached',
};

const STAGES: Partial<Record<WorktreeProgressEvent['stage'], string>> = {
  'discovering-repository': 'Looking at the repository', naming: 'Choosing its branch', 'creating-worktree': 'Checking its files out', 'persisting-association': 'Checking its files out',
  environment: 'Bringing over the environment files', setup: 'Setting it up',
};

export interface ScopeFacts {
  mark: MarkName;
  /** What is going on or the matter; empty when all is well. */
  state: string;
  remedy?: 'repair' | 'setup';
}

export function scopeFacts({ root }: ScopeBucket, health: ScopeWorktreeHealth | undefined, progress: WorktreeProgressEvent | undefined): ScopeFacts {
  if (progress) return { mark: 'run', state: [STAGES[progress.stage], commandAt(root, progress)].filter(Boolean).join(': ') };
  if (!isManagedScopeRoot(root)) return { mark: 'done', state: '' };
  const ailment = health && AILMENTS[health.category];
  if (ailment) return { mark: 'fail', state: ailment, ...(health.category !== 'repository-unavailable' && { remedy: 'repair' }) };
  const { state, commands } = root.setup;
  if (state === 'running') return { mark: 'run', state: `Setting it up: ${commandLine(commands.at(-1))}` };
  if (state === 'failed' || state === 'interrupted') return { mark: 'fail', state: `${commandLine(commands.at(-1)) || 'Its set-up'} ${state === 'failed' ? 'failed' : 'was interrupted'}`, remedy: 'setup' };
  return { mark: 'done', state: '' };
}

function commandAt(root: ScopeBucket['root'], { stage, detail }: WorktreeProgressEvent): string {
  return stage === 'setup' && isManagedScopeRoot(root) ? commandLine(root.setup.commands[Number(detail)]) : '';
}

export function commandLine(command: { executable: string; args: readonly string[] } | undefined): string {
  return command ? [command.executable, ...command.args].map(word => (/\s/.test(word) ? `"${word}"` : word)).join(' ') : '';
}

const MOST_FILES = 5;

/** What somebody should know before a checkout goes. */
export function lossesOf({ dirtyFiles, unpushedCommits, hasActiveProcesses }: Omit<ScopeLifecycleSnapshot, 'branchOwnedByWorktree'>, branchGoes: boolean): string[] {
  const more = dirtyFiles.length - MOST_FILES;
  return [
    ...(dirtyFiles.length ? [`${count(dirtyFiles.length, 'file is', 'files are')} not committed and will be lost: ${dirtyFiles.slice(0, MOST_FILES).join(', ')}${more > 0 ? ` and ${more} more` : ''}.`] : []),
    ...(unpushedCommits ? [`${count(unpushedCommits, 'commit is', 'commits are')} on no remote${branchGoes ? ' and will be lost' : '; the branch keeps them'}.`] : []),
    ...(hasActiveProcesses ? ['Somebody is at work in it.'] : []),
  ];
}
