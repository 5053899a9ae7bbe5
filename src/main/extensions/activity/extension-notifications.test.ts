/*
 * Checks that a partial update is laid over what the create gave. Two requests go through the
 * mailbox parser and the handler of an in-memory set of extensions, and a list records what the
 * notification service is told.
 */
import { expect, test } from 'vitest';
import { startTestExtensions } from '../../../../test/support/extensions-in-memory.ts';
import type { ExternalNotification } from '../../notifications/notification-service.ts';
import { toMailbox } from '../wire/mailbox.ts';

test('an update of a notification changes what it names, and leaves the rest', async () => {
  const { extensions } = await startTestExtensions();
  const shown: ExternalNotification[] = [];
  const notifications = { notifyExternal: (each: ExternalNotification) => shown.push(each), dismissExternal() {} };
  // The handler reads the service from the environment at each request, so a recorder put there
  // before the mail is handled sees both.
  Object.assign(extensions.environment, { notifications });
  const requests = [
    { seq: 1, id: 'n', kind: 'create', options: { title: 'Export', message: '0 %', silent: true } },
    { seq: 2, id: 'n', kind: 'update', options: { message: '50 %' } },
  ];
  const mail = toMailbox({ generation: 'g', seq: 1, notifications: requests });
  if (mail) extensions.notifications.handle({ projectId: 'browser-global', boxId: null }, 'x', mail);
  expect(shown).toMatchObject([{ message: '0 %' }, { title: 'Export', message: '50 %', silent: true }]);
});
