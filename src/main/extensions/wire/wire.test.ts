/*
 * Feeds the readers of mailboxes and requests a mix of good and broken values and checks what
 * survives. The mailbox test goes through the whole envelope first and then through single
 * records; the request test does the same with a queue and its entries. Most cases differ from a
 * valid value in one field, which shows whether that costs the field or the entire entry.
 */
import { expect, test } from 'vitest';
import { toActionPopupRequest, toMailbox, toMenuRecord, toNotificationRecord } from './mailbox.ts';
import { readRequests, toCookieRequest, toDownloadCommand, toNativeRequest } from './requests.ts';

test('a mailbox keeps what the app can act on', () => {
  // Twenty popups are four more than are kept, so the expected list starts at sequence 5. The tab
  // id of -1 is valid for popups.
  const popups = Array.from({ length: 20 }, (_, index) => ({ seq: index + 1, kind: 'action', tabId: -1 }));
  // 'yes' is not true, the option with only a tab has nothing to say, and 'peek' is no known
  // request. The -1 tabs are removed from entries that otherwise stay.
  const sidePanel = {
    behavior: { openPanelOnActionClick: 'yes' },
    options: [{ tabId: 3 }, { path: 'p.html', tabId: -1 }],
    requests: [
      { seq: 1, kind: 'open', tabId: -1 },
      { seq: 2, kind: 'peek' },
    ],
  };
  // There is no `at`, so the 99 passed as the current time has to appear in the result.
  const mail = { generation: 'g', seq: 1, actions: { tabs: { 7: 'x' } }, actionPopups: popups, sidePanel };
  const read = toMailbox(mail, 99);
  expect(read).toMatchObject({ at: 99, actions: { global: {}, tabs: { 7: {} } }, menus: [] });
  expect(read?.actionPopups.map(({ seq }) => seq)).toEqual(popups.slice(4).map(({ seq }) => seq));
  expect(read?.sidePanel).toEqual({
    behavior: { openPanelOnActionClick: false },
    options: [{ path: 'p.html' }],
    requests: [{ seq: 1, kind: 'open' }],
  });
  expect(toMailbox({ generation: 'g', seq: 0 })).toBeUndefined();
  expect(toMailbox(null)).toBeUndefined();

  // A numeric id is refused, not converted to text.
  expect([toMenuRecord({ id: 5 }), toMenuRecord([])]).toEqual([undefined, undefined]);
  expect(toMenuRecord({ id: '5', rawId: 5, checked: 1 })).toMatchObject({ rawId: 5, enabled: true, checked: false });
  expect(toNotificationRecord({ seq: 1, kind: 'remove' })).toBeUndefined();
  // The title is the only option and has the wrong type, so `options` itself must be absent.
  expect(toNotificationRecord({ seq: 1, kind: 'create', options: { title: 5 } })).toEqual({
    seq: 1,
    id: '',
    kind: 'create',
  });
  expect(toNotificationRecord({ seq: 1, kind: 'update', options: { buttons: [5] } })?.options).toEqual({
    buttons: [{ title: '' }],
  });
  const popup = { seq: 1, kind: 'focus-window', tabId: 1 };
  // Each object overrides one field of the valid popup; the empty one proves that the base passes.
  expect([{}, { kind: 'open-tab' }, { tabId: -2 }].map((each) => toActionPopupRequest({ ...popup, ...each }))).toEqual([
    popup,
    undefined,
    undefined,
  ]);
});

test('requests of an extension are read one by one', () => {
  const filter = { secure: 'true', domain: 'a.example', partitionKey: {} };
  // Only the first entry passes: the others fail on an id of 0, a filter that is no record, and
  // null.
  const cookies = [{ requestId: 1, filter }, { requestId: 0, filter }, { requestId: 2, filter: [] }, null];
  expect(readRequests(cookies, toCookieRequest)).toEqual([{ requestId: 1, filter: { domain: 'a.example' } }]);
  expect(readRequests({}, toCookieRequest)).toEqual([]);
  expect(
    [
      { id: 1.5, method: 'pause' },
      { id: 1, method: 'open' },
    ].map(toDownloadCommand),
  ).toEqual([undefined, undefined]);
  // Lacks a message, so it fails until null is added. The third case fails on its empty
  // application name.
  const post = { requestId: 1, op: 'post', portId: 'p' };
  expect([post, { ...post, message: null }, { ...post, op: 'connect', application: '' }].map(toNativeRequest)).toEqual([
    undefined,
    { ...post, message: null },
    undefined,
  ]);
});
