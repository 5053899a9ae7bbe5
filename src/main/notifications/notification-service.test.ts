/*
 * Runs the notification service on a real database and real storage in a temporary folder that is
 * new for each test, with a fake shell in place of windows and desktop. The tests hand thread
 * snapshots to notify and then look at the recorded cards, the badge calls and the events that the
 * page received. Rows changed before app() are what the service finds at its start. The wording
 * functions and the permission class are tested directly, without app().
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { NotificationPayload } from '../../lib/types/notification.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { FakeShell } from '../../shell/fake.ts';
import type { NotificationOptions } from '../../shell/notifications.ts';
import { Database } from '../database/database.ts';
import { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { StorageEngine } from '../storage/storage-engine.ts';
import { NotificationPermission } from './notification-permission.ts';
import { NotificationService } from './notification-service.ts';
import { notificationPayload, temporaryChatPayload } from './notification-texts.ts';

const SILENT = { dev: () => {}, info: () => {}, error: () => {} };
let folder: string;
let database: Database;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'notifications-'));
  database = new Database(join(folder, 'app.db'), { logger: SILENT });
  await database.init();
  database.run(
    `INSERT INTO projects (id, name, path, source, provider_id, workflow_id, created_at, updated_at) VALUES ('p', 'Ledger', '/x', 'local', 'x', 'y', 1, 1)`,
  );
  // Two unread threads in one project that nobody waits for yet: with status 'created' they add
  // nothing to the badge.
  for (const id of ['a', 'b']) {
    database.run(
      `INSERT INTO threads (id, project_id, provider_id, title, status, read, created_at, updated_at, last_activity) VALUES (?, 'p', 'x', 'Totals', 'created', 0, 1, 1, 1)`,
      id,
    );
  }
});
afterEach(async () => {
  await database.close();
  await rm(folder, { recursive: true, force: true });
});

/**
 * A snapshot as notify takes it. Building one leaves the database row untouched, so row and
 * snapshot may differ on purpose. Unless overridden, updatedAt is 7 in each of them.
 */
const thread = (more: Partial<Thread>) =>
  ({
    id: 'a',
    projectId: 'p',
    title: 'Totals',
    status: 'executing',
    read: false,
    updatedAt: 7,
    independentAudit: false,
    ...more,
  }) as Thread;

/**
 * Starts a service with one open window. The desktop is a list of cards: push returns the new
 * length, so show reports true for each card. Call it after preparing the rows, since start
 * already counts who waits.
 */
async function app() {
  const shell = new FakeShell();
  await shell.app.start();
  const window = shell.windows.create({ url: 'file:///index.html', width: 800, height: 600 });
  await new Promise(setImmediate);
  const cards: NotificationOptions[] = [];
  const badge = vi.fn();
  const clicked = vi.fn();
  const service = new NotificationService({
    storage: new StorageEngine({ root: folder }),
    database,
    windows: shell.windows,
    log: SILENT,
    openLink: vi.fn(),
    setBadge: badge,
    onClick: clicked,
    native: { show: async (card) => cards.push(card) > 0 },
  });
  service.register(new TrustedIpcMain(shell.ipc, { assertTrustedSender: () => undefined }));
  await service.start();
  const { page } = window.contents;
  // Gives the argument list of each event, so a shown notice appears as the payload followed by a
  // flag.
  const received = (channel: string) =>
    window.contents.received.filter((event) => event.channel === channel).map(({ args }) => args);
  return {
    shell,
    window,
    service,
    cards,
    badge,
    clicked,
    page,
    received,
    // That nothing happens can't be polled for, so unwanted news gets 60 ms to turn up before a
    // test looks.
    settle: () => new Promise((resolve) => setTimeout(resolve, 60)),
  };
}

it('tells of news once: in the window, and on the desktop when the app is not in front', async () => {
  const { shell, service, cards, badge, clicked, page, received, settle } = await app();
  // With no window in front, news has to reach the desktop; the focus call further down turns this
  // round.
  shell.windows.setFocused(null);
  // Of these three only the first 'completed' is news: work in progress is not told, and the
  // repeat is dropped. With the question of thread b that makes two cards from four calls.
  for (const status of ['executing', 'completed', 'completed'] as const) service.notify(thread({ status }));
  service.notify(thread({ id: 'b', status: 'awaiting_approval' }));
  await vi.waitFor(() =>
    expect(cards.map(({ title, body }) => [title, body])).toEqual([
      ['Ledger Done', 'Totals finished in Ledger.'],
      ['Ledger needs attention', 'Totals is waiting for your input in Ledger.'],
    ]),
  );
  // One sound for the burst, which the page plays.
  expect(received('notification:playSound')).toEqual([['success']]);
  // The page has played the sound, so the desktop card must not add its own.
  expect(cards[0]?.silent).toBe(true);
  expect(badge).toHaveBeenLastCalledWith(2);
  cards[0]?.onAction?.('default');
  expect(clicked).toHaveBeenCalledWith({ projectId: 'p', threadId: 'a' });
  await vi.waitFor(async () =>
    expect(await page.invoke('notification:listInbox')).toMatchObject({
      notifications: [{ threadId: 'a' }, { threadId: 'b' }],
    }),
  );

  // Read elsewhere, the card stays; in front of the user it goes.
  service.dismissForThread('p', 'a');
  // The last call is a list of arguments, so [1] means a badge of one: thread b still waits.
  expect([badge.mock.lastCall, cards[0]?.signal?.aborted]).toEqual([[1], false]);
  shell.windows.all()[0]?.focus();
  service.dismissForThread('p', 'b');
  expect([badge.mock.lastCall, cards[1]?.signal?.aborted]).toEqual([[0], true]);
  await vi.waitFor(async () =>
    expect(await page.invoke('notification:listInbox')).toMatchObject({
      notifications: [],
      dismissed: [expect.any(String), expect.any(String)],
    }),
  );

  // Thread a was already told of as completed; the new status with a later updatedAt is news
  // again. The body takes only the first line of the error, and the detail keeps both.
  service.notify(thread({ status: 'failed', lastError: 'Boom\nat x', updatedAt: 8 }));
  await settle();
  expect(received('notification:show').at(-1)).toMatchObject([
    { kind: 'error', body: 'Boom', errorDetail: 'Boom\nat x' },
    true,
  ]);
  // The window is in front by now, so the failure was shown in the page and added no third card.
  expect(cards).toHaveLength(2);
  // An unknown family has to be rejected, not taken as a request to clear everything, which is
  // what the store does when it gets none.
  await expect(page.invoke('notification:clearInbox', 'browser')).rejects.toThrow('Notification family is invalid');
});

it('tells of the end of a thread once its work is done', async () => {
  const { shell, service, cards, settle } = await app();
  shell.windows.setFocused(null);
  service.notify(thread({ status: 'completed', waitsFor: 'agents' }));
  await settle();
  expect(cards).toEqual([]);
  // Same thread, status and updatedAt as before, only without waitsFor. It passes only if the
  // held-back end was not recorded as told.
  service.notify(thread({ status: 'completed' }));
  await vi.waitFor(() => expect(cards).toHaveLength(1));
});

it('promises a report only where an audit has written one', async () => {
  const { shell, service, cards } = await app();
  shell.windows.setFocused(null);
  // Both threads have the status 'spec'; auditState alone decides whether the text speaks of an
  // artifact or of a question.
  service.notify(thread({ status: 'spec', auditState: 'report_ready' }));
  service.notify(thread({ id: 'b', status: 'spec', auditState: 'offered' }));
  await vi.waitFor(() =>
    expect(cards.map(({ body }) => body)).toEqual([
      'Totals has a reviewable engineering artifact ready in Ledger.',
      'Totals is waiting for your input in Ledger.',
    ]),
  );
});

it('reminds of a question when the window goes in which it was seen', async () => {
  // Both rows wait and are read before the service starts, so neither the status nor the read mark
  // tells them apart. What differs is that only thread a is passed to notify below.
  database.run(`UPDATE threads SET status = 'awaiting_approval', read = 1`);
  const { service, cards, settle } = await app();
  // The other one was asked by another instance.
  service.notify(thread({ status: 'awaiting_approval' }));
  await settle();
  expect(cards).toEqual([]);
  // The second call must add nothing: one question gets one reminder, and the array match also
  // fails on an extra card.
  await service.remindOfQuestions();
  await service.remindOfQuestions();
  expect(cards).toMatchObject([{ body: 'Totals is waiting for your input in Ledger.', silent: false }]);
});

it('calls the user back for each question of a thread that works for another one, and for a lead that stalls', async () => {
  const { shell, service, cards, received, settle } = await app();
  shell.windows.setFocused(null);
  const dispatched = { dispatchOrigin: { initiatorProjectId: 'p', initiatorThreadId: 'o', at: 1 } as never };
  // The return to 'executing' between the two questions makes the second one new. This thread
  // gives two cards, and its read end gives none.
  for (const status of ['awaiting_approval', 'executing', 'awaiting_approval', 'completed'] as const) {
    // Whoever set it to work tells of its end.
    service.notify(thread({ status, read: status === 'completed', ...dispatched }));
    // Lets the service deal with one status before the next arrives.
    await settle();
  }
  service.notify(thread({ id: 'b', status: 'awaiting_approval', coordinatorThreadId: 'c' }));
  // A lead that has stalled, and one that the user has stopped.
  const lead = { status: 'interrupted', assignmentRole: 'coordinator' } as const;
  service.notify(thread({ id: 'lead', ...lead }));
  service.notify(thread({ id: 'left', ...lead, status: 'completed', waitsFor: 'user' }));
  service.notify(thread({ id: 'stopped', ...lead, settings: { stoppedByUserAt: 1 } as never }));
  // Five cards: two questions from the dispatched thread, one from thread b, one for the stalled
  // lead and one for the lead that waits for the user. The stopped lead gives none.
  await vi.waitFor(() => expect(cards).toHaveLength(5));
  // A sixth card would come late, so the count alone is not enough; the list of titles is compared
  // after this wait.
  await settle();
  expect(cards.map(({ title }) => title)).toEqual(Array(5).fill('Ledger needs attention'));
  expect(received('notification:show')).toEqual([]);
});

it('keeps quiet about what is no news', async () => {
  const { service, received, settle } = await app();
  const quiet: Partial<Thread>[] = [
    { read: true },
    { archived: true },
    { coordinatorThreadId: 'c' },
    { assignmentRole: 'coordinator', waitsFor: 'workflow' },
    { independentAudit: true, auditState: 'report_ready' },
    { status: 'interrupted' },
  ];
  // The overrides are spread last, so the 'interrupted' entry replaces 'completed' while the
  // others keep it. Each gets its own id, so none is silent merely because another was told
  // before.
  for (const [index, more] of quiet.entries())
    service.notify(thread({ id: `quiet-${index}`, status: 'completed', ...more }));
  await settle();
  service.notify(thread({ id: 'f', status: 'failed' }));
  await settle();
  // The end of f was told as a failure, and updatedAt is still 7, so this second end stays quiet.
  service.notify(thread({ id: 'f', status: 'completed' }));
  await service.notifyTemporaryChat(thread({}), 'side', 'completed');
  await settle();
  // Six quiet threads and the second end of f leave no trace: only the failure and the temporary
  // chat remain, in that order.
  expect(received('notification:show').map(([payload]) => (payload as NotificationPayload).title)).toEqual([
    'Ledger hit an error',
    'Chat response available',
  ]);
});

it('still knows after a restart who waits, and tells of no end that was told before or elsewhere', async () => {
  database.run(`UPDATE threads SET status = 'failed' WHERE id = 'b'`);
  const { badge, service, received, settle } = await app();
  // Thread b counts because its row says it failed and is unread; thread a is still 'created' and
  // does not.
  expect(badge).toHaveBeenLastCalledWith(1);
  // The false marks this end as not to be shown here, yet it has to be remembered: the same end
  // comes again below without the flag and must stay quiet.
  service.notify(thread({ status: 'completed' }), false);
  // The end of b was already in the database at the start, and that of a has just been passed in.
  // A changed title makes neither of them news.
  for (const end of [{ id: 'b', status: 'failed' }, { status: 'completed' }] as const)
    service.notify(thread({ ...end, title: 'A new name' }));
  await settle();
  expect(received('notification:show')).toEqual([]);

  // Only the project is archived and the thread rows stay as they are, so the recount has to leave
  // out threads by their project as well.
  database.run("INSERT INTO archives (kind, entity_id, archived_at) VALUES ('project', 'p', 1)");
  await service.archiveChanged();
  expect(badge).toHaveBeenLastCalledWith(0);
});

it('names the assistant whose run ended, and its task', async () => {
  database.run("INSERT INTO assistants (id, name, created_at, updated_at) VALUES ('kim', 'Kim', 0, 0)");
  const { service, received } = await app();
  // The snapshot carries only the assistant's id; the name in the title has to come from the row
  // inserted above.
  service.notify(thread({ id: 'run', status: 'completed', assistantId: 'kim', assistantTaskId: 'b' }));
  await expect.poll(() => received('notification:show')).toMatchObject([[{ title: 'Kim: Totals' }, true]]);
});

it('words what happened', () => {
  // An empty project name brings out the fallback name in the texts below.
  const project = { name: '' };
  const word = (more: Partial<Thread>, subject?: string) => {
    const { title, body } = notificationPayload(thread({ status: 'completed', ...more }), project, subject);
    return [title, body];
  };
  expect(word({ title: ' ' })).toEqual(['Reroruv Done', 'Finished in Reroruv.']);
  expect(word({ projectId: 'inbox' })).toEqual(['Chat Done', 'Totals finished in Reroruv.']);
  expect(word({ assistantId: 'x' }, 'Weekly')).toEqual(['Weekly', 'Totals']);
  expect(word({ assistantId: 'orvo', title: 'Orvo' }, 'Orvo')).toEqual(['Orvo', 'Has answered you.']);
  expect(word({ assistantId: 'x', assistantTaskId: 't', lastError: 'Not delivered to Slack' }, 'Weekly')).toEqual([
    'Weekly',
    'Not delivered to Slack',
  ]);
  // Differs from the case above only in lastError: a failed delivery replaces the body of a
  // completed run, while another error leaves the title there.
  expect(word({ assistantId: 'x', assistantTaskId: 't', lastError: 'The model was busy' }, 'Weekly')).toEqual([
    'Weekly',
    'Totals',
  ]);
  expect(word({ assistantId: 'x', status: 'failed' })).toEqual([
    'Assistant hit an error',
    'Totals stopped with an error.',
  ]);
  // 300 characters are cut to 240 and an ellipsis is added, which makes 241.
  expect(word({ status: 'failed', lastError: 'x'.repeat(300) })[1]).toBe(`${'x'.repeat(240)}…`);
  expect(
    notificationPayload(thread({ status: 'failed', lastError: 'Harness process exited with code 143' }), project),
  ).toMatchObject({
    body: 'The agent was ended from outside before it had finished. Try again to let it go on.',
    errorDetail: 'Harness process exited with code 143',
  });
  expect(temporaryChatPayload(thread({}), 's', 'completed', project).body).toBe(
    'Totals   your chat response is ready in Reroruv.',
  );
});

it('learns from its deliveries whether macOS lets notices through', async () => {
  // Stands in for the stored files. A missing one reads as null, which is no record, so the status
  // begins as 'prompt' and start sends a verification.
  const files = new Map<string, unknown>();
  let refusal: Error | undefined = new Error('UNErrorDomain error 1');
  const changed = vi.fn();
  const permission = new NotificationPermission({
    platform: 'darwin',
    openLink: vi.fn(),
    changed,
    log: SILENT,
    readIdentity: async () => ({ bundleIdentifier: 'a', signatureIdentifier: 'b' }),
    storage: {
      read: async (path) => files.get(path) ?? null,
      write: async (path, value) => void files.set(path, value),
    },
    native: {
      show: async () => {
        // Looked up at each delivery, so clearing the variable later is like the user allowing
        // notices.
        if (refusal) throw refusal;
        return true;
      },
    },
  });
  await permission.start();
  // start returns before its verification has ended, so the denial has to be waited for.
  await vi.waitFor(() =>
    expect(changed).toHaveBeenCalledWith({ platform: 'darwin', status: 'denied', reason: 'signing-identity-mismatch' }),
  );
  expect(await permission.test(false)).toMatchObject({
    status: 'failed',
    message: expect.stringContaining('signed as "b"'),
  });
  // Not a refusal by the system, so it returns before touching the status or reading the identity.
  await permission.recordFailure(new Error('No space left'));
  refusal = undefined;
  expect(await permission.test(false)).toMatchObject({ status: 'shown' });
  // The grant replaces the denial in the one stored file, which holds the status alone and never
  // the reason.
  expect([permission.answer(), [...files.values()]]).toEqual([
    { platform: 'darwin', status: 'granted' },
    [{ status: 'granted' }],
  ]);
});
