/*
 * Checks Scopes against a fake page API that answers or fails as each test needs, without git or a
 * real board. The tests cover how a failed look at git is told apart, how kept texts follow the
 * scopes of a board, and what repair answers. Texts live in a TextKeeper, so the second test can
 * ask afterwards which keys are left.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { TextKeeper } from '../../../test/support/text-keeper.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import { Notices } from '../state/notices.ts';
import { Scopes } from './scopes.ts';

afterEach(() => vi.unstubAllGlobals());

test('a repository without a current branch is still one', async () => {
  // Keyed by project id. readSource looks for "detached HEAD" in the message: the first has it and
  // becomes a source, the second lacks it and becomes null.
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
  const scopes = new Scopes(api, new Notices(), new TextKeeper().nextPage());
  for (const id of ['loose', 'plain']) await scopes.readSource(id);
  expect(scopes.sources.get()).toEqual(
    new Map([
      ['loose', { currentBranch: 'detached HEAD', headCommit: '', dirtyFiles: [] }],
      ['plain', null],
    ]),
  );
});

test('what was typed in a scope goes with it, whoever deletes that', async () => {
  const keeper = new TextKeeper();
  const kept = keeper.nextPage();
  // The fake reads this variable at the time of the call, so assigning it anew changes what the
  // next load gets.
  let ids = ['default', 'pay', 'pay-2'];
  const api = {
    on: () => () => {},
    invoke: async () => ({ buckets: ids.map((id) => ({ id, root: { kind: 'project' } })) }),
  } as unknown as PageApi;
  const scopes = new Scopes(api, new Notices(), kept);
  await scopes.load('p');
  // One id is the beginning of another on purpose: forgetting "pay" must not take the texts of
  // "pay-2" along.
  for (const scope of ids) kept.keep(`unsaved-text/p ${scope} /a.txt`, () => 'Mine');
  ids = ['default', 'pay-2'];
  await scopes.load('p');
  expect(kept.keysFrom('')).toEqual(['unsaved-text/p default /a.txt', 'unsaved-text/p pay-2 /a.txt']);
});

test('what a work tree has stopped is tried again after its repair, also where nothing is left to repair', async () => {
  // Any answer counts as a repair that went through, even "not-managed"; the rejected second call
  // makes it false.
  const invoke = vi.fn().mockResolvedValueOnce({ category: 'not-managed' }).mockRejectedValueOnce(new Error('Locked'));
  const scopes = new Scopes(
    { on: () => () => {}, invoke } as unknown as PageApi,
    new Notices(),
    new TextKeeper().nextPage(),
  );
  const repair = () => scopes.repair({ projectId: 'p', scopeBucketId: 'pay' });
  expect([await repair(), await repair()]).toEqual([true, false]);
});
