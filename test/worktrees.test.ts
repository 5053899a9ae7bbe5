import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome } from './running-app.ts';

declare const api: PageApi;

/** Opens nothing but a repository with one commit, whose remote holds a pull request. */
function makeRepository(home: TestHome): string {
  const repo = home.makeFolder('ledger-api');
  const git = (...args: string[]) => execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@example.invalid', ...args], { cwd: repo, stdio: 'ignore' });
  git('init', '-qb', 'main');
  writeFileSync(join(repo, 'ledger.ts'), 'export {};\n');
  git('add', '.');
  git('commit', '-qm', 'Start');
  git('init', '-q', '--bare', join(home.folder, 'remote.git'));
  git('remote', 'add', 'origin', join(home.folder, 'remote.git'));
  git('push', '-q', 'origin', 'main', 'main:refs/pull/12/head');
  return repo;
}

function commandOf(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'latin1');
  } catch {
    return '';
  }
}

test('a thread works in the worktree of its scope, whose setup is finished after the app was killed', async () => {
  using home = new TestHome();
  const repo = makeRepository(home);
  const checkoutOf = (projectId: string) => join(home.configRoot, 'projects', projectId, 'scope/tdl-pr-review-12');
  const ids = await (async () => {
    await using app = await RunningApp.start(home);
    const made = await app.page.evaluate(async (path) => {
      const project = await api.invoke('project:create', { name: 'Ledger', path });
      const { bucket } = await api.invoke('scope:create', project.id, { name: 'Review' });
      const target = { projectId: project.id, scopeBucketId: bucket.id };
      const thread = await api.invoke('thread:create', { projectId: project.id, providerId: 'anthropic', title: 'Look at it', scopeBucketId: bucket.id });
      const setupCommands = [{ executable: 'sh', args: ['-c', 'echo started >> setup.log; test -e go || sleep 600'] }];
      void api.invoke('scope:worktree:create', target, {
        title: 'Review', runSetup: true, environmentMode: 'copy', setupCommands, pullRequest: { number: 12, remote: 'origin' },
      });
      return { target, threadId: thread.id };
    }, repo);
    await expect.poll(() => existsSync(join(checkoutOf(made.target.projectId), 'setup.log'))).toBe(true);
    // The list of what to end after a crash is written every half second.
    await expect.poll(() => readFileSync(join(home.profile, 'owned-processes.json'), 'utf8')).toContain(checkoutOf(made.target.projectId));
    await app.stop('SIGKILL');
    return made;
  })();
  const checkout = checkoutOf(ids.target.projectId);
  writeFileSync(join(checkout, 'go'), '');

  await using app = await RunningApp.start(home);
  const setupState = () => app.page.evaluate(async ({ projectId, scopeBucketId }) => {
    const root = (await api.invoke('scope:getBoard', projectId)).buckets.find(({ id }) => id === scopeBucketId)?.root;
    return root?.kind === 'worktree' ? root.setup.state : root?.kind;
  }, ids.target);
  const folderOfThread = () => app.page.evaluate(async ({ target, threadId }) => (
    (await api.invoke('thread:get', target.projectId, threadId))?.workingDirectory
  ), ids);
  await expect.poll(setupState).toBe('interrupted');
  // The command of then does not run beside the next try.
  await expect.poll(() => home.processes().filter((pid) => commandOf(pid).startsWith('sleep'))).toEqual([]);
  await app.page.evaluate((target) => api.invoke('scope:worktree:retrySetup', target), ids.target);
  expect(await setupState()).toBe('succeeded');
  await expect.poll(folderOfThread).toBe(checkout);

  await app.page.evaluate(async (target) => {
    const { confirmationId } = await api.invoke('scope:worktree:preflight', 'detach', target);
    await api.invoke('scope:worktree:confirmDetach', target, confirmationId, true);
  }, ids.target);
  expect([existsSync(checkout), await setupState()]).toEqual([false, 'project']);
  await expect.poll(folderOfThread).toBe(repo);
});
