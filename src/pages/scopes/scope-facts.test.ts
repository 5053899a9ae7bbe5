/*
 * Pins down the wording and parsing of the scope facts: which command a set-up is said to be at,
 * what is said of commits when a branch goes, and that command lines survive being read, shown and
 * read again. The two helpers build a command whose argument needs quotes and a scope with a
 * managed work tree.
 */
import { expect, test } from 'vitest';
import type { ScopeBucket, ScopeSetupStatus } from '../../lib/types/scope.ts';
import { commandLine, lossesOf, readCommands, scopeFacts } from './scope-facts.ts';

const command = (executable: string) => ({ executable, args: ['a b'] });
const scope = (setup: ScopeSetupStatus): ScopeBucket => ({
  id: 's',
  name: 'S',
  sortOrder: 1,
  collapsed: false,
  collapsedSlices: [],
  root: {
    kind: 'worktree',
    directoryName: 's',
    branch: 'tdl/s',
    baseBranch: 'main',
    baseCommit: 'c0ffee',
    createdAt: 1,
    environmentMode: 'copy',
    setup,
  },
});

test('a set-up names the command it is at, or stopped at', () => {
  const ran = { ...command('one'), index: 0, state: 'succeeded' } as const;
  const pending = [command('two'), command('three')];
  const state = (setup: ScopeSetupStatus, step?: string) =>
    scopeFacts(scope(setup), undefined, step === undefined ? undefined : { stage: 'setup', detail: step }).state;
  // Steps count from 1 across commands that ran and those pending, so 3 means index 2 of one, two,
  // three.
  expect(state({ state: 'running', commands: [ran], pending }, '3')).toBe('Setting it up: three "a b"');
  // Step 0 gives index -1, which holds no command, so only the stage is named.
  expect(state({ state: 'running', commands: [], pending }, '0')).toBe('Setting it up');
  expect(state({ state: 'running', commands: [ran], pending })).toBe('Setting it up');
  // Each command that ran succeeded, so the first pending one is where it stopped.
  expect(state({ state: 'interrupted', commands: [ran], pending })).toBe('two "a b" was interrupted');
  expect(
    state({
      state: 'failed',
      commands: [ran, { ...command('two'), index: 1, state: 'failed' }],
      pending: [command('three')],
    }),
  ).toBe('two "a b" failed');
});

test.each([
  [false, 1, 1, '1 commit is on no remote; the branch keeps it.'],
  [true, 4, 0, '4 commits are on no remote; another branch has them, too.'],
  [true, 4, 1, '1 commit is on no other branch and will be lost.'],
])('what becomes of commits when their branch goes (%s)', (branchGoes, unpushedCommits, soleCommits, line) => {
  const found = { dirtyFiles: [], hasActiveProcesses: false, unpushedCommits, soleCommits };
  expect(lossesOf(found, branchGoes)).toEqual([line]);
});

test('set-up commands are read as they were typed, and stay so when they are shown and saved again', () => {
  const typed = ['npm  ci', `bash -c 'echo "A=1" >> .env'`, 'make --name="a b" ""', `say "it's" it's`].join('\n');
  const commands = readCommands(typed);
  expect(commands.map(({ executable, args }) => [executable, ...args])).toEqual([
    ['npm', 'ci'],
    ['bash', '-c', 'echo "A=1" >> .env'],
    ['make', '--name=a b', ''],
    ['say', "it's", "it's"],
  ]);
  // A word with both kinds of quotes cannot be wrapped in either kind alone, so it exercises the
  // spliced form.
  const both = { executable: 'echo', args: [`"it's"`] };
  expect(readCommands([...commands, both].map(commandLine).join('\n'))).toEqual([...commands, both]);
});
