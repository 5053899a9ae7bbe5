/*
 * Turns raw scope data into what the pages show: the state of a scope with its remedy, the steps
 * of its set-up, the losses of a removal, and set-up commands as text. State and steps both join
 * finished and pending commands in one order, so that a position means the same command in each.
 * `commandLine` and `readCommands` are counterparts, and a change to the quoting in one must be
 * matched in the other. The functions keep no state and work only from their arguments.
 */
import { failureInWords } from '../../lib/failure-words.ts';
import { scopeWorktreeHealthGuidance } from '../../lib/workspace/scope-worktree-health.ts';
import {
  isManagedScopeRoot,
  type ScopeBoard,
  type ScopeBucket,
  type ScopeSetupStatus,
  type ScopeWorktreeHealth,
  type SetupCommandSpec,
} from '../../lib/types/scope.ts';
import type {
  ScopeLifecycleSnapshot,
  WorktreeProgressEvent,
  WorktreeSourceInfo,
} from '../../lib/types/scope-worktree.ts';
import { type FilePlace, keyOfPlace } from '../state/file-place.ts';
import { count } from '../ui/count.ts';
import type { MarkName } from '../ui/mark.tsx';
import type { OperationStep } from '../ui/patterns/operation.tsx';

/**
 * Two stages share one wording, so passing from one to the other does not change the text. A stage
 * without an entry adds no words.
 */
const STAGES: Partial<Record<WorktreeProgressEvent['stage'], string>> = {
  'discovering-repository': 'Looking at the repository',
  naming: 'Choosing its branch',
  'creating-worktree': 'Checking its files out',
  'persisting-association': 'Checking its files out',
  environment: 'Bringing over the environment files',
  setup: 'Setting it up',
};

export interface ScopeFacts {
  mark: MarkName;
  /** What is going on or the matter; empty when all is well. */
  state: string;
  remedy?: 'repair' | 'setup';
  /** What helps, in whole sentences. */
  advice?: string;
}

/**
 * The first matter that applies wins: progress, then a scope without a managed work tree, then
 * poor health, then the set-up. A broken work tree therefore hides a failed set-up until it is
 * healthy. Health that is still undefined falls through to the set-up.
 */
export function scopeFacts(
  { root }: ScopeBucket,
  health: ScopeWorktreeHealth | undefined,
  progress: WorktreeProgressEvent | undefined,
): ScopeFacts {
  if (progress)
    return { mark: 'run', state: [STAGES[progress.stage], commandAt(root, progress)].filter(Boolean).join(': ') };
  if (!isManagedScopeRoot(root)) return { mark: 'done', state: '' };
  if (health && health.category !== 'healthy' && health.category !== 'not-managed') {
    const { cause, fix, repairable } = scopeWorktreeHealthGuidance(health);
    return {
      mark: 'fail',
      state: failureInWords(cause) ?? cause,
      advice: fix,
      ...(repairable && { remedy: 'repair' }),
    };
  }
  const { setup } = root;
  if (setup.state === 'running') return { mark: 'run', state: 'Setting it up' };
  if (setup.state === 'failed' || setup.state === 'interrupted') {
    // When each recorded command succeeded, the stop lies at the first pending one, whose index is
    // the number of recorded ones. With one done and two, three pending, that is index 1, "two".
    // With nothing pending either, the text falls back to "Its set-up".
    const stopped = setup.commands.findIndex(({ state }) => state !== 'succeeded');
    const command = commandLine(commandsOf(setup)[stopped === -1 ? setup.commands.length : stopped]);
    return {
      mark: 'fail',
      state: `${command || 'Its set-up'} ${setup.state === 'failed' ? 'failed' : 'was interrupted'}`,
      remedy: 'setup',
    };
  }
  return { mark: 'done', state: '' };
}

/** A step of the set-up names its command by its number, from 1 on. */
function commandAt(root: ScopeBucket['root'], { stage, detail }: WorktreeProgressEvent): string {
  // A missing or non-numeric detail gives NaN and "0" gives -1; both find no command, and
  // `commandLine` turns that into an empty string, which the caller filters out.
  return stage === 'setup' && isManagedScopeRoot(root) ? commandLine(commandsOf(root.setup)[Number(detail) - 1]) : '';
}

/** Those that ran, and those still to come. */
function commandsOf({ commands, pending = [] }: ScopeSetupStatus): readonly SetupCommandSpec[] {
  return [...commands, ...pending];
}

/**
 * An interrupted command looks like a failed one here; the sentence beside it tells them apart.
 */
const STEP_STATES = { running: 'running', succeeded: 'done', failed: 'failed', interrupted: 'failed' } as const;

/** The commands of a set-up that runs or has stopped halfway. */
export function setupSteps({ root }: ScopeBucket): OperationStep[] {
  if (!isManagedScopeRoot(root) || root.setup.state === 'succeeded' || root.setup.state === 'not_run') return [];
  const { commands, pending = [] } = root.setup;
  const begun = commands.map(({ state, exitCode, startedAt, finishedAt, ...command }) => ({
    name: commandLine(command),
    state: STEP_STATES[state],
    sentence: state === 'interrupted' ? 'It was interrupted.' : state === 'failed' ? failureOf(exitCode) : '',
    startedAt,
    endedAt: finishedAt,
  }));
  const toCome = pending.map((command) => ({ name: commandLine(command), state: 'waiting' as const }));
  // Numbering comes after the joining, so a command keeps its id when it passes from pending to
  // begun in the same order, and two equal commands still differ.
  return [...begun, ...toCome].map((step, index) => ({ ...step, id: String(index) }));
}

const failureOf = (exitCode: number | undefined): string =>
  exitCode === undefined ? 'It did not run to its end.' : `It ended with code ${exitCode}.`;

/** As `readCommands` reads it. */
export function commandLine(command: SetupCommandSpec | undefined): string {
  return command ? [command.executable, ...command.args].map(quoted).join(' ') : '';
}

function quoted(word: string): string {
  // An empty word fails this test because of the `+`, and so is written as a pair of quotes
  // instead of vanishing from the line.
  if (/^[^\s"']+$/.test(word)) return word;
  // Where double quotes must stay inside double quotes, each one closes the quoted part, stands in
  // single quotes, and opens a new part. The word a"b'c becomes "a"'"'"b'c", which reads back as
  // one word.
  return word.includes('"') && !word.includes("'") ? `'${word}'` : `"${word.replaceAll('"', `"'"'"`)}"`;
}

/** One on each line. Quotes hold together what stands between them, also as a part of a word. */
export function readCommands(text: string): SetupCommandSpec[] {
  return text.split('\n').flatMap((line) => {
    // Quoted parts are tried before single characters, so a space within a pair does not end the
    // word. A quote without a partner counts as an ordinary character, which is why it's stays
    // whole.
    const words = line.match(/(?:"[^"]*"|'[^']*'|\S)+/g) ?? [];
    const [executable, ...args] = words.map((word) =>
      word.replace(/"([^"]*)"|'([^']*)'/g, (_quoted, double: string = '', single: string = '') => double + single),
    );
    // A blank line has no words and yields no command. A line whose first word is an empty pair of
    // quotes is dropped as well.
    return executable ? [{ executable, args }] : [];
  });
}

const MOST_FILES = 5;

/**
 * Seven files give five names and "and 2 more"; exactly five give no ending.
 */
export function someOf(files: readonly string[]): string {
  const more = files.length - MOST_FILES;
  return `${files.slice(0, MOST_FILES).join(', ')}${more > 0 ? ` and ${more} more` : ''}`;
}

/** The files whose newest state a work tree lacks that starts there. */
export const notCommittedIn = (source: WorktreeSourceInfo | null | undefined): string[] =>
  (source?.dirtyFiles ?? [])
    .map((file) => file.replace(/^untracked: /, ''))
    // The app itself adds a line to the list of ignored files, and makes it where there is none.
    .filter((file) => file !== '.gitignore');

/** Scopes without a work tree share the project's folder. */
export function isSameFolder(boards: ReadonlyMap<string, ScopeBoard>, one: FilePlace, other: FilePlace): boolean {
  const [first, second] = [one, other].map((place) => {
    const { projectId, scopeBucketId } = place;
    const bucket = boards.get(projectId)?.buckets.find(({ id }) => id === scopeBucketId);
    // A known scope without a managed work tree is reduced to its project, so two such scopes
    // compare equal. A scope that is not on a loaded board keeps its own place.
    return keyOfPlace(bucket && !isManagedScopeRoot(bucket.root) ? { projectId } : place);
  });
  return first === second;
}

/** What somebody should know before a checkout goes. */
export function lossesOf(
  {
    dirtyFiles,
    unpushedCommits,
    soleCommits,
    hasActiveProcesses,
  }: Pick<ScopeLifecycleSnapshot, 'dirtyFiles' | 'unpushedCommits' | 'soleCommits' | 'hasActiveProcesses'>,
  branchGoes: boolean,
): string[] {
  const them = unpushedCommits === 1 ? 'it' : 'them';
  // Only one line speaks of commits. If the branch goes and 1 of 4 unpushed commits is on no other
  // branch, the line names that 1 and is silent about the other 3. Counts of zero add no line.
  return [
    ...(dirtyFiles.length
      ? [`${count(dirtyFiles.length, 'file is', 'files are')} not committed and will be lost: ${someOf(dirtyFiles)}.`]
      : []),
    ...(branchGoes && soleCommits
      ? [`${count(soleCommits, 'commit is', 'commits are')} on no other branch and will be lost.`]
      : unpushedCommits
        ? [
            `${count(unpushedCommits, 'commit is', 'commits are')} on no remote; ${branchGoes ? `another branch has ${them}, too` : `the branch keeps ${them}`}.`,
          ]
        : []),
    ...(hasActiveProcesses ? ['Somebody is at work in it.'] : []),
  ];
}
