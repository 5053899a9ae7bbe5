/*
 * Bundles a small program that registers the git channels on a plain Map, runs it with Node.js in
 * a separate folder and compares what it prints with a table of calls. The repository's path and
 * the calls go in as command line arguments, and one JSON object comes back. The calls run in
 * order on the same repository, so a later one sees what an earlier one changed.
 */
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import { repositories } from '../../../test/support/git-repository.ts';
import { invokeGitContract } from '../../lib/ipc/invoke-git.ts';

/**
 * Each call gets no event and the project id 'p'. A rejection is recorded as its bare message, so
 * in the table a string stands for a thrown error and an object for an answered one. A handler has
 * to return a promise, as `.catch` is called on its result.
 */
const PROGRAM = `
  import { GitService } from '../git/engine/git-service.ts';
  import { registerGitChangeHandlers } from './git-change-handlers.ts';
  import { registerGitOperations } from './git-operation-handlers.ts';
  import { registerGitCredentialHandlers, registerGitRemoteOperations } from './git-remote-handlers.ts';

  const table = new Map();
  const secrets = new Map();
  const ipc = { handle: (channel, handler) => table.set(channel, handler) };
  const context = { ipc, gitService: new GitService(), resolveProjectPath: async () => process.argv[2] };
  for (const register of [registerGitChangeHandlers, registerGitOperations, registerGitRemoteOperations]) register(context);
  registerGitCredentialHandlers(ipc, {
    exists: async (ref) => secrets.has(ref),
    save: async (value, ref) => secrets.set(ref, value),
    isAvailable: () => true,
  });
  const answers = [];
  for (const [channel, ...args] of JSON.parse(process.argv[3])) {
    answers.push(await table.get(channel)(undefined, 'p', ...args).catch((error) => error.message));
  }
  console.log(JSON.stringify({ channels: [...table.keys()], answers, secrets: [...secrets] }));
`;

test(
  'the git channels work as one file in plain Node.js, and check what they are sent',
  { timeout: 90_000 },
  async () => {
    using place = repositories();
    const { repo, at } = place;
    repo.commit('Start', { a: '' });
    repo.write({ a: 'stashed' });
    repo.git('stash', '-q');
    repo.write({ 'line\nbreak': '', new: '' });
    repo.git('remote', 'add', 'origin', at('nowhere'));
    const { metafile } = await build({
      stdin: { contents: PROGRAM, resolveDir: import.meta.dirname },
      outfile: join(at('alone'), 'git.mjs'),
      bundle: true,
      format: 'esm',
      platform: 'node',
      mainFields: ['module', 'main'],
      metafile: true,
    });
    // Type imports are dropped before bundling, so only modules whose code would be loaded count
    // here.
    expect(
      Object.keys(metafile.inputs).filter((file) => /src\/(shell|main\/(core|database|chat))\//.test(file)),
    ).toEqual([]);
    // A name that begins with dashes has to be refused before git can read it as an option. The
    // checkout answers that refusal as a value because its check runs inside `gitInvocation`,
    // while the reset checks outside it and rejects. Staging refuses the name with the line break
    // but still stages 'new', hence one staged and one untracked file in the status after it.
    const calls: [call: unknown[], answer: unknown][] = [
      [['git:log'], [{ message: 'Start' }]],
      [['git:log', 201], 'Log limit must be an integer between 1 and 200'],
      [['git:fetch'], { ok: false, kind: 'not-found' }],
      [['git:checkout', '--orphan'], { ok: false, error: 'Branch name is not a valid git name' }],
      [['git:reset', 'hard', '--merge'], 'Reset target is not a valid id'],
      [['git:restoreFiles', '--patch', ['a'], 'staged'], 'That is not the name of a commit'],
      [['git:stashDiff', repo.git('rev-parse', 'stash')], [{ path: 'a' }]],
      [['git:stashDiff', 'main'], 'Stash id must look like stash@{0}'],
      [['git:saveConflictDraft', 'a/../b', '', '[]'], 'Git file path must not escape the repository root'],
      [['git:stage', ['line\nbreak', 'new']], expect.stringMatching(/^Only a terminal can stage "line\\nbreak",/)],
      [['git:status'], { stagedChanges: 1, untrackedChanges: 1 }],
      [['git:setCredential', ''], 'Provider token must be a string of at most 16384 characters'],
      [['git:setCredential', 's3cret'], { configured: true, secureStorageAvailable: true }],
    ];
    const output = execFileSync(process.execPath, ['git.mjs', repo.path, JSON.stringify(calls.map(([call]) => call))], {
      cwd: at('alone'),
    });
    // `git:openInEditor` is registered by `startSourceControl`, which the program doesn't load.
    const served = Object.keys(invokeGitContract).filter(
      (name) => name.startsWith('git:') && !['git:cloneHandoff', 'git:openInEditor'].includes(name),
    );
    // Extra fields in an answer are allowed, but the arrays of answers and secrets must match in
    // length. The single secret shows that the empty token was not saved.
    expect(JSON.parse(output.toString())).toMatchObject({
      channels: expect.arrayContaining(served),
      answers: calls.map(([, answer]) => answer),
      secrets: [['git_pat_p', 's3cret']],
    });
  },
);
