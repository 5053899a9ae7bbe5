/*
 * Drives the notification channels from handler to disk: calls pass through the real handlers,
 * service and snapshot store, with a GitHub test server and a temporary folder beneath them. Each
 * test sets up its own server and storage. Inboxes made over the same storage act as separate
 * instances, because each has its own service and store and they share only the file.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { GitHubStandIn, TOKEN } from '../../../../test/support/github/github-stand-in.ts';
import type { NotificationFilter, NotificationTab } from '../../../lib/github/github-lists.ts';
import type { PageApi } from '../../../lib/ipc/page-api.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { GitHubNotificationsService } from './github-notifications-service.ts';
import { registerGitHubNotificationHandlers } from './notification-handlers.ts';
import { NotificationSnapshotStore, SNAPSHOTS_FILE } from './notification-snapshot-store.ts';

/**
 * Works only inside a running test, since the folder's removal is tied to that test's end.
 */
function freshStorage(): StorageEngine {
  const root = mkdtempSync(join(tmpdir(), 'inbox-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  return new StorageEngine({ root });
}

/**
 * Without an account the token is undefined too, so the inbox behaves as signed out.
 */
function inboxAt(github: GitHubStandIn, storage: StorageEngine, account: string | undefined) {
  const signIn = { activeAccountId: async () => account, resolveToken: async () => account && TOKEN };
  const handlers = new Map<string, Function>();
  registerGitHubNotificationHandlers(
    { handle: (channel, handler) => handlers.set(channel, handler) },
    new GitHubNotificationsService(signIn, new NotificationSnapshotStore(storage), github.url),
  );
  // The empty object takes the place of the event, which the handlers ignore. Being async, this
  // turns an error thrown during validation into a rejection, as a page would see it.
  const invoke: PageApi['invoke'] = async (channel, ...args) =>
    Reflect.apply(handlers.get(channel)!, undefined, [{}, ...args]);
  const list = (tab: NotificationTab, filter: NotificationFilter = 'default') =>
    invoke('githubNotification:page', { tab, filter, page: 1, perPage: 2 });
  return { invoke, list };
}

/**
 * The reason also serves as the title, so the expectations can tell rows apart by it.
 */
const notify = ({ issues, items }: GitHubStandIn, reasons: string[]) =>
  reasons.map((reason) => issues.notify(items.add('PullRequest', 'bob', reason), reason).id);

test('the inbox is filtered after paging, and tells a missing right from a rate limit', async () => {
  await using github = await new GitHubStandIn().listen();
  notify(github, ['mention', 'team_mention', 'assign']);
  const { list, invoke } = inboxAt(github, freshStorage(), 'ada');
  // Three notifications at two per page leave 'mention' for the second page. The first holds
  // 'team_mention' and 'assign', and the filter drops the latter, hence one item with more to
  // come.
  expect(await list('inbox', 'mentioned')).toMatchObject({
    items: [{ title: 'team_mention', url: 'https://github.com/acme/ledger-api/pull/2' }],
    hasMore: true,
    counts: { inbox: 1 },
  });
  // No list knows this id, so the service asks GitHub for the thread and fails there, before
  // anything is deleted.
  await expect(invoke('githubNotification:setDone', '404', true)).rejects.toThrow('no longer exists');
  expect(await inboxAt(github, freshStorage(), undefined).list('inbox')).toMatchObject({ status: 'sign_in_required' });
  github.trouble = { kind: 'no right' };
  expect(await list('inbox')).toMatchObject({ status: 'access_refused' });
  github.trouble = { kind: 'rate limit' };
  await expect(list('inbox')).rejects.toThrow('rate limit');
});

test('what came after the list was read stays unread', async () => {
  await using github = await new GitHubStandIn().listen();
  notify(github, ['assign', 'author']);
  const { list, invoke } = inboxAt(github, freshStorage(), 'ada');
  // Read before the third notification exists, so the time covers just the first two.
  const newest = github.issues.notifications[0]!.at;
  notify(github, ['review_requested']);
  await invoke('githubNotification:markAllRead', newest);
  expect(await list('inbox')).toMatchObject({ items: [{ title: 'review_requested' }] });
  await invoke('githubNotification:markAllRead');
  expect(await list('inbox')).toMatchObject({ items: [] });
});

test('nothing saved is lost to another instance, an older layout, a failed write or a damaged file', async () => {
  await using github = await new GitHubStandIn().listen();
  const [a = '', b = '', c = ''] = notify(github, ['assign', 'author', 'comment']);
  const storage = freshStorage();
  // Has no version and no accounts, so its row goes to the first account that loads it, here
  // 'ada'.
  await storage.write(SNAPSHOTS_FILE, { saved: { 7: { id: '7', title: 'Old' } } });
  const [first, second] = [inboxAt(github, storage, 'ada'), inboxAt(github, storage, 'ada')];
  await Promise.all([
    first.invoke('githubNotification:setSaved', a, true),
    second.invoke('githubNotification:setSaved', b, true),
  ]);
  // The store logs this failure and keeps the change in memory, so saving still resolves; the next
  // write has to carry it.
  vi.spyOn(storage, 'write').mockRejectedValueOnce(new Error('Disk full'));
  await first.invoke('githubNotification:setSaved', c, true);
  await first.invoke('githubNotification:setDone', a, true);
  // Read through the other instance, so the rows must have reached the file. The four saved are
  // 'Old', a, b and c: marking a as done doesn't take it off the saved list.
  expect(await second.list('done')).toMatchObject({
    items: [{ id: a, unread: false, saved: false, done: true }],
    counts: { saved: 4 },
  });
  expect(await inboxAt(github, storage, 'bob').list('saved')).toMatchObject({ items: [] });

  // JSON cut off midway: the damaged file has to be kept under another name when the next save
  // writes a new one.
  await storage.writeRaw(SNAPSHOTS_FILE, '{"accounts":');
  await first.invoke('githubNotification:setSaved', a, true);
  expect(readdirSync(storage.root)).toContainEqual(expect.stringContaining('.damaged-'));
});
