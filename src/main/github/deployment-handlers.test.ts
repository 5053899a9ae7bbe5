/*
 * Checks in which order a run listing tells its failures, by registering the handlers on a map and
 * calling one of them directly with a fake sign-in.
 */
import { expect, test } from 'vitest';
import { registerDeploymentHandlers } from './deployment-handlers.ts';
import { GitHubContext } from './github-context.ts';
import { GITHUB_TRANSIENT_MESSAGE } from './github-failures.ts';

function listRuns(resolveToken: () => Promise<undefined>, page: number): unknown {
  const handlers = new Map<string, Function>();
  const github = new GitHubContext({
    ipc: { handle: (channel, handler) => handlers.set(channel, handler) },
    auth: { resolveToken },
    resolveGitToken: async () => undefined,
  });
  registerDeploymentHandlers(github, { setHasDeployments: () => Promise.reject(new Error('Not asked')) });
  // After the event come project, owner, repository, filter and page, so the handler finds the
  // page at args[4].
  return Reflect.apply(handlers.get('deployment:runs')!, undefined, [{}, 'shop', 'acme', 'api', 'all', page]);
}

test('a listing answers a renewal that fails offline as an outage, and tells a missing sign-in first', async () => {
  expect(await listRuns(() => Promise.reject(new TypeError('fetch failed')), 2)).toEqual({
    items: [],
    page: 2,
    hasMore: false,
    transientError: GITHUB_TRANSIENT_MESSAGE,
  });
  // The page is 0 here, yet the missing sign-in is what the call must complain of.
  await expect(listRuns(async () => undefined, 0)).rejects.toThrow('Sign in to GitHub to monitor deployments');
});
