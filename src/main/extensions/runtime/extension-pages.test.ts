/*
 * Checks where windows of extensions appear and when a button press really reaches the extension.
 * The setup wires real pop-up windows and `ExtensionPages` to a session and a bridge that answer
 * from a small state object, which the tests change midway. Mail is handed over directly, and the
 * outcome is read from the window lists that the app has sent.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { startTestExtensions } from '../../../../test/support/extensions-in-memory.ts';
import type { BrowserPopupWindow } from '../../../lib/types/browser/browser-windows.ts';
import type { View } from '../../../shell/index.ts';
import type { FakeView } from '../../../shell/web/fake-view.ts';
import { servePageChannels } from '../../browser/channels/page-channels.ts';
import { readExtensionRecord } from '../registry/extension-record.ts';
import { toMailbox } from '../wire/mailbox.ts';
import { ExtensionPages } from './extension-pages.ts';

const ID = 'cjpalhdlnbpafiamejdnhcphjbkeiagm';
const JAR = { projectId: 'browser-global', boxId: null };

async function setUp() {
  const started = await startTestExtensions();
  const { browser, extensions, ipc, show, sent } = started;
  browser.popups = servePageChannels(ipc, browser, () => {});
  const record = readExtensionRecord({ id: ID, source: 'folder', boxes: [''], popupPath: 'popup.html' }, 0);
  if (!record) throw new Error('That is no record');
  await extensions.registry.upsert(record);
  const pages = new ExtensionPages(extensions);
  await show('browser:one', 'https://shop.example/', JAR);
  const one = browser.tabs.requireTab('browser:one');

  const state = { popup: 'popup.html', presses: 0 };
  const { session } = one.view;
  // Counts the presses that get through, and gives a view only while there is a pop-up to show.
  const pressButton = async (): Promise<View | null> => {
    state.presses += 1;
    return state.popup ? session.createView() : null;
  };
  Object.assign(session.extensions, { pressButton });
  // Answers the pop-up's path whatever the source says, since `press` asks for nothing else.
  const ask = async (): Promise<string> => state.popup;
  const bridge = { ask, push: async () => {}, request: async () => true, wake: () => {} };
  const loaded = { ...JAR, session, ids: new Set([ID]), bridges: new Map([[ID, bridge]]), mail: new Map() };
  // Entered by hand, so that `press` finds the bridge and switching tabs finds the jar loaded.
  extensions.loaded.set(one.partition, loaded);

  let seq = 0;
  async function hear(mail: object): Promise<void> {
    // No earlier mailbox is passed on, so each request counts as new even when the tests reuse a
    // sequence number.
    const mailbox = toMailbox({ generation: 'g', seq: (seq += 1), ...mail });
    if (mailbox) pages.handleRequests(JAR, ID, mailbox);
    // Handling mail returns before its work is done, and these turns let the chained promises
    // finish.
    for (let turn = 0; turn < 10; turn += 1) await nextTurn();
  }
  // The last list sent is the present state, as each message carries all the windows.
  const windows = () => sent('browser:popupWindows').at(-1)?.[0] as BrowserPopupWindow[];
  return { ...started, pages, one, state, hear, windows };
}

test('an extension’s button is pressed for the user alone', async () => {
  const { browser, pages, one, state, hear, show, windows } = await setUp();
  await pages.press(one, ID);
  expect(windows()).toMatchObject([{ tabId: 'browser:one', extension: { id: ID, kind: 'popup' } }]);
  // Closes the window, so the next press has to open a new one and does not just raise it.
  (browser.popups?.windows.all()[0]?.view as FakeView).input.press('Escape');
  await nextTurn();
  expect(windows()).toEqual([]);
  await pages.press(one, ID);
  // It is open already, perhaps behind another window.
  await hear({ actionPopups: [{ seq: 1, kind: 'action', tabId: -1 }] });
  // The new window starts at activation 0, the second press of the button is not counted here, and
  // the mail raises it. Nothing was pressed again for windows already open.
  expect([state.presses, windows()]).toMatchObject([1, [{ activation: 2 }]]);

  // On this tab it has no pop-up, and pressing it would do its work there.
  state.popup = '';
  await show('browser:two', 'https://bank.example/', JAR);
  await hear({ actionPopups: [{ seq: 1, kind: 'action', tabId: -1 }] });
  // The open pop-up went when the tab changed, and neither the change nor the mail pressed the
  // button, as neither comes from the user.
  expect([state.presses, windows()]).toEqual([1, []]);
  await pages.press(one, ID);
  expect(state.presses).toBe(2);
});

test('an extension has one panel however often it asks, and its window comes to the tab on the screen', async () => {
  const { browser, one, hear, show, windows } = await setUp();
  const open = { kind: 'open' };
  // Both requests arrive in one mailbox and are handled side by side, which is the case that could
  // give two panels.
  const requests = [1, 2].map((seq) => ({ ...open, seq }));
  await hear({ sidePanel: { options: [{ path: 'panel.html' }], requests } });
  expect(windows()).toMatchObject([{ extension: { kind: 'panel' } }]);

  const view = one.view.session.createView();
  browser.popups?.hostExtension(
    one,
    view,
    { id: ID, name: 'Keys', kind: 'window' },
    `chrome-extension://${ID}/ask.html`,
  );
  await show('browser:two', 'https://bank.example/', JAR);
  // A window of this kind stays with its tab when another comes to the screen, unlike a panel.
  expect(windows().at(-1)).toMatchObject({ tabId: 'browser:one', activation: 0 });
  // The request names the window's own view by its tab number, not a tab in the strip.
  const focus = { seq: 3, kind: 'focus-window', tabId: await view.extensionTabId() };
  await hear({ actionPopups: [focus] });
  expect(windows().at(-1)).toMatchObject({ tabId: 'browser:two', activation: 1 });
});
