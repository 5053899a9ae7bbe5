import { expect, test } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import { Notices } from '../state/notices.ts';
import { Scopes } from './scopes.ts';

test('a repository without a current branch is still one', async () => {
  const failures: Record<string, string> = {
    loose: 'Managed worktrees require a named current branch (detached HEAD)',
    plain: '/plain is not a Git repository',
  };
  const api = {
    on: () => () => {},
    invoke: async (_channel: string, id: string) => {
      throw new Error(failures[id]);
    },
  } as unknown as PageApi;
  const scopes = new Scopes(api, new Notices());
  for (const id of ['loose', 'plain']) await scopes.readSource(id);
  expect(scopes.sources.get()).toEqual(
    new Map([
      ['loose', { currentBranch: 'detached HEAD', headCommit: '', dirtyFiles: [] }],
      ['plain', null],
    ]),
  );
});
