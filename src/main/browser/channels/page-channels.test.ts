/*
 * Tests the page channels from end to end against an in-memory browser: calls go in through
 * `invoke`, fake views play the web page, and `sent` lists what reached the window's page. Each
 * test that needs a browser gets a new one from `start`, with the keymap already set. `sent`
 * accumulates over a test, so its counts cover all that came before. The last two tables test pure
 * functions and need no browser.
 */
import { basename, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { BOUNDS, startTestBrowser } from '../../../../test/support/browser-in-memory.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../../lib/types/thread.ts';
import type { ContextMenuFacts } from '../../../shell/index.ts';
import type { FakeView } from '../../../shell/web/fake-view.ts';
import { classifyHistoryGesture } from '../keys/history-swipe.ts';
import { resolvePeekOrigin } from '../peek/peek-origin.ts';
import { servePageChannels } from './page-channels.ts';

const SITE = 'https://shop.test/';
const GLOBAL = { projectId: GLOBAL_BROWSER_PROJECT_ID };
const POPUP = { disposition: 'new-window', features: 'width=400,height=300' } as const;
const control = (key: string) => ({ key, control: true, meta: false, shift: false, alt: false });
/**
 * `W` and `tab` are written in another case than the keys pressed below, which must match all the
 * same. `designUndo` and `fly` are bound too, yet their keys are expected to reach the page.
 */
const KEYMAP = {
  shortcuts: { zoomIn: [control('=')], closeTab: [control('W')], designUndo: [control('z')], fly: [control('y')] },
  switcher: [control('tab')],
  appChords: [control('k')],
  compositionChords: [],
};

async function start() {
  const started = await startTestBrowser();
  const { ipc, browser, invoke, web, sent } = started;
  servePageChannels(ipc, browser, () => {});
  await invoke('browser:setKeymap', KEYMAP);

  /** Answers the menu's labels, with a dash for each line, after choosing one of them. */
  async function rightClick(view: FakeView, facts: Partial<ContextMenuFacts>, choose?: string): Promise<string> {
    // The defaults describe a click on plain page background; `facts` overrides what a test cares
    // about.
    const nothing = { x: 5, y: 5, frameUrl: SITE, linkUrl: '', linkText: '', srcUrl: '', selectionText: '' };
    const can = { canUndo: true, canRedo: true, canCut: true, canCopy: true, canPaste: true, canDelete: true };
    const editFlags = { ...can, canSelectAll: true };
    view.contextMenu.emit({ ...nothing, mediaType: 'none', isEditable: false, writing: null, editFlags, ...facts });
    // The menu is put together after the event, so it can be read one turn later at the earliest.
    await nextTurn();
    const items = web.menu?.items ?? [];
    for (const item of items) if (item !== 'separator' && item.label === choose) item.click?.();
    // The menu is closed even after a choice, and the turn that follows lets the chosen action
    // start. Slower results, such as a saved file, have to be polled for.
    web.menu?.close();
    await nextTurn();
    return items.map((item) => (item === 'separator' ? '-' : item.label)).join('|');
  }
  const toasts = () => sent('app:toast').map(([toast]) => toast);
  return { ...started, rightClick, toasts };
}

test('a key is the browser’s, the app’s or the page’s, and a refused keymap changes nothing', async () => {
  const { show, invoke, sent } = await start();
  const view = await show('browser:one', SITE);
  // The string `'true'` spoils one chord, and the whole keymap is refused. The presses that follow
  // therefore still run against the one from `start`.
  await expect(
    invoke('browser:setKeymap', { ...KEYMAP, switcher: [{ ...control('a'), shift: 'true' }] }),
  ).rejects.toThrow('modifiers must be booleans');
  const reachesPage = (key: string, more = {}) => view.input.press(key, { control: true, ...more });
  // `+` is bound nowhere, yet it is kept from the page like `=`, the key for zooming in.
  expect(['w', 'k', 'Tab', '=', '+', 'z', 'y'].filter((key) => reachesPage(key))).toEqual(['z', 'y']);
  // A held or released `w` goes to the page, so that holding the key down closes one tab and not
  // several. That is why a single `close-tab` is expected below.
  expect([reachesPage('w', { repeat: true }), reachesPage('w', { type: 'keyUp' })]).toEqual([true, true]);
  await nextTurn();
  expect(sent('browser:panelShortcut')).toEqual([['browser:one', 'close-tab']]);
  // Zooming, unlike closing, does repeat. Two steps were taken above and twenty follow, but the
  // factor ends at 1.2 to the fifth, about 2.49, which shows the upper limit.
  for (let times = 0; times < 20; times += 1) reachesPage('+', { shift: true, repeat: true });
  expect(view.zoomFactor).toBeCloseTo(1.2 ** 5);

  await invoke('browser:setKeymap', { ...KEYMAP, allowSiteOverride: true });
  // Once sites may override, the app's chord and zooming go to the page first, while closing a tab
  // and switching tabs stay with the browser.
  expect(['w', 'k', 'Tab', '='].filter((key) => reachesPage(key))).toEqual(['k', '=']);
  // This counts the whole test: `k` was pressed under both keymaps, but one page key was sent.
  expect(sent('browser:pageKey')).toHaveLength(1);
});

test('a chord that a page left alone counts once, and only when the person pressed it', async () => {
  const { show, invoke, sent } = await start();
  await invoke('browser:setKeymap', { ...KEYMAP, allowSiteOverride: true });
  // Shown without an address, so that `answer` is in place before the first page loads.
  const view = await show('browser:one', null);
  let report: (message: unknown) => void = () => {};
  // Scripts that end in `.wait()` stay pending, and the one about the keyboard hands its `resolve`
  // to `report`; other scripts get true at once. Calling `report` thus plays the page telling what
  // became of a key.
  view.answer = (source) =>
    !source.endsWith('.wait()') || new Promise((resolve) => source.includes('keyboard') && (report = resolve));
  await view.navigation.load(SITE);
  const replayedAfter = async (taken: boolean): Promise<number> => {
    // Gives the browser time to wait again, which renews `report`; a promise that is already
    // resolved would swallow the next message.
    await nextTurn();
    report({ key: 'k', taken });
    await nextTurn();
    return sent('browser:pageKey').length;
  };
  // Without a real press, a report by the page counts for nothing.
  expect(await replayedAfter(false)).toBe(0);
  view.input.press('k', { control: true });
  // The first report uses up the press, so the second one, though not taken, has no press left to
  // match.
  expect([await replayedAfter(true), await replayedAfter(false)]).toEqual([0, 0]);
  view.input.press('k', { control: true });
  // The total stays at 1: the second report for the same press is not replayed.
  expect([await replayedAfter(false), await replayedAfter(false)]).toEqual([1, 1]);
});

test('the find bar hears only news of the search that it shows', async () => {
  const { show, invoke, sent } = await start();
  const view = await show('browser:one', SITE);
  const report = (requestId: number, matches: number) =>
    view.finder.report.emit({ requestId, matches, activeMatchOrdinal: 1 });
  // The searches get the request ids 1 and 2, and the second replaces the first.
  for (const text of ['a', 'ap']) await invoke('browser:find', 'browser:one', { text });
  // Reports 9 matches for the old search, then 8 twice for the current one. Just one of the three
  // gets through: the first is outdated and the last repeats what is known.
  for (const requestId of [1, 2, 2]) report(requestId, 10 - requestId);
  // Leaving the page resets the count to 0, and the late report of 3 matches must not bring it
  // back.
  await view.navigation.load(`${SITE}other`);
  report(2, 3);
  expect(sent('browser:findResult').flat()).toMatchObject([
    { text: 'ap', matches: 8 },
    { text: 'ap', matches: 0, activeMatchOrdinal: 0 },
  ]);
  await invoke('browser:find', 'browser:one', { text: '' });
  expect(view.finder.text).toBeUndefined();
});

test('the menu offers what fits the click, and says whether a page was saved', async () => {
  const { show, rightClick, sent, shell, root, toasts } = await start();
  const view = await show('browser:one', SITE);
  const cases: [Partial<ContextMenuFacts>, RegExp][] = [
    [
      { isEditable: true, selectionText: 'a' },
      /^Undo\|.*\|Select All\|-\|Back\|.*Copy Page Address\|-\|Inspect Element$/,
    ],
    [{ linkUrl: 'file:///etc/passwd', linkText: '  ' }, /^Copy Link Address\|-\|Back\|/],
    [{ linkUrl: SITE, linkText: 'Shop' }, /^Open Link in New Tab\|Copy Link Text\|Copy Link Address\|Save Link As…\|-/],
    [{ mediaType: 'image', srcUrl: 'data:,' }, /^Copy Image\|Copy Image Address\|-\|Back/],
    [{ selectionText: ' red\npears ' }, /^Copy\|Search DuckDuckGo for "red pears"\|-\|Back/],
  ];
  // A `file:` link can be copied but not opened, a link text of mere spaces is not offered, and
  // the line break in the selection becomes a single space in the label.
  for (const [facts, labels] of cases) expect(await rightClick(view, facts)).toMatch(labels);

  // The page already shows its source, so the prefix must not be put before the address a second
  // time.
  await view.navigation.load(`view-source:${SITE}`);
  await rightClick(view, {}, 'View Page Source');
  expect(sent('browser:openRequested').map(([url]) => url)).toEqual([`view-source:${SITE}`]);

  // A name that the disk would refuse as too long.
  view.navigation.title = 'ж'.repeat(200);
  // 200 Cyrillic letters take 400 bytes in UTF-8, beyond the 255 that common file systems allow
  // for a name, so saving works only if the suggested name was shortened.
  let path = '';
  shell.dialogs.showSave = async ({ defaultPath = '' }) => (path = join(root, basename(defaultPath)));
  await rightClick(view, {}, 'Save Page As…');
  await expect.poll(toasts).toEqual([{ message: `The page is saved as ${path}`, type: 'info' }]);
  // The folder does not exist, so writing fails and the toast has to name what is missing.
  shell.dialogs.showSave = async () => join(root, 'missing', 'page.mhtml');
  await rightClick(view, {}, 'Save Page As…');
  await expect
    .poll(() => toasts().slice(1))
    .toEqual([
      { message: `This page could not be saved to that file. ${join(root, 'missing')} is not there.`, type: 'error' },
    ]);
});

test('the menu of a misspelled word begins with others, and puts the chosen one in its place', async () => {
  const { show, rightClick } = await start();
  const view = await show('browser:one', SITE);
  // `at` is an offset into the text: 1 lies in "the", which is spelled correctly, and 5 lies in
  // "tets", which covers 4 to 8.
  const menuAt = (at: number, choose?: string) =>
    rightClick(view, { isEditable: true, writing: { text: 'the tets', at } }, choose);
  expect(await menuAt(1)).toMatch(/^Undo/);
  expect(await menuAt(5, 'tests')).toMatch(/^tests\|-\|Undo/);
  expect(view.input.received).toEqual(['tets → tests']);
});

test('a pop-up stands beside a global tab and ends with it; a side window stays', async () => {
  const { show, invoke, browser, web, sent } = await start();
  const listed = () => invoke('browser:listPopupWindows') as Promise<{ id: string }[]>;
  // A tab of a project gets no pop-up window; its request is sent on as an address to open.
  (await show('browser:project', SITE)).askForWindow(SITE, POPUP);
  const view = await show('browser:one', SITE, GLOBAL);
  expect(view.askForWindow('file:///etc/passwd', POPUP)).toBeUndefined();
  // Thirteen requests meet a limit of twelve windows: two plus the ten in `rest`. The thirteenth
  // becomes the second `openRequested`, after the one from the project's tab, and the refused
  // `file:` address adds none.
  const [first, second] = Array.from({ length: 13 }, () => view.askForWindow(SITE, POPUP));
  const [one, two, ...rest] = await listed();
  expect([rest.length, sent('browser:openRequested').length]).toEqual([10, 2]);
  expect(first?.surface.bounds).toMatchObject({ width: 400, height: 300 });
  expect(first && browser.tabs.tabForView(first)?.tabId).toBe('browser:one');

  // One pop-up is on the screen at a time: showing the second parks the first.
  for (const popup of [one, two]) await invoke('browser:showPopupWindow', popup?.id, BOUNDS);
  expect([first?.surface.state, second?.surface.state]).toEqual(['parked', 'shown']);
  if (!second) throw new Error('The pop-up is open');
  // With unsaved work the pop-up refuses to leave and survives Ctrl+W; without it, both go
  // through. The tab that opened it stays open either way.
  for (const hasUnsavedWork of [true, false]) {
    second.navigation.hasUnsavedWork = hasUnsavedWork;
    expect(await invoke('browser:mayLeave', ['browser:one', one?.id, two?.id])).toBe(!hasUnsavedWork);
    second.input.press('w', { control: true });
    await nextTurn();
    expect([second.isDestroyed(), view.isDestroyed()]).toEqual([!hasUnsavedWork, false]);
  }

  web.serve = (url) => (url.includes('gone') ? { error: 'ERR_NAME_NOT_RESOLVED' } : {});
  // Null has two causes here: the address fails to load, and in the next line the tab is not a
  // global one.
  expect(await invoke('browser:moveTabToSidePanel', 'browser:one', 'https://gone.test/')).toBeNull();
  expect(await invoke('browser:moveTabToSidePanel', 'browser:project', SITE)).toBeNull();
  const id = await invoke('browser:moveTabToSidePanel', 'browser:one', SITE);
  // Closing the tab takes its remaining pop-ups along, while the side window stays until the
  // browser is released.
  await invoke('browser:destroy', 'browser:one', 'closed');
  expect(await listed()).toMatchObject([{ id, side: true }]);
  await browser.lifecycle.release();
  expect(await listed()).toEqual([]);
});

test('a side window whose tab has closed asks under its own name, beside the tab that was shown last', async () => {
  const { show, invoke, browser, web, sent } = await start();
  await show('browser:moved', SITE, GLOBAL);
  await invoke('browser:moveTabToSidePanel', 'browser:moved', SITE);
  // The side window's view is the newest one in the global session.
  const side = web.sessions.get('project-browser-global')?.views.at(-1);
  await invoke('browser:destroy', 'browser:moved', 'closed');
  await show('browser:front', 'https://other.test/', GLOBAL);
  // The tab is hidden but still the one shown last, so the pop-up is listed under it.
  await invoke('browser:hide', 'browser:front');

  side?.askForWindow(SITE, POPUP);
  expect(await invoke('browser:listPopupWindows')).toMatchObject([{ side: true }, { tabId: 'browser:front' }]);
  side?.askForWindow('mailto:ada@example.com');
  await show('browser:front', 'https://other.test/', GLOBAL);
  // The request carries the origin of the side window's own page, not that of the tab in front,
  // which is on other.test.
  await expect
    .poll(() => sent('browser:permissionRequest').at(-1))
    .toMatchObject([{ request: { origin: 'https://shop.test' } }]);
  side?.askForWindow(SITE);
  await invoke('browser:destroy', 'browser:front', 'closed');
  // Both tabs shown by name are closed by now, so the one left is neither of them.
  expect(browser.tabs.all()).toHaveLength(1);
});

test.each([
  [{}, 'linux', 'back'],
  [{ horizontal: 300 }, 'linux', 'forward'],
  [{ pageOwns: true }, 'linux', null],
  [{ vertical: 200 }, 'linux', null],
  [{ wheelDetents: 3 }, 'linux', null],
  [{ events: 2 }, 'linux', null],
  [{}, 'darwin', null],
  [{ momentum: true }, 'darwin', 'back'],
])('a swipe with %o on %s goes %s', (facts, platform, direction) => {
  // The base is a clear swipe of 300 to the left, which goes back on Linux. The table changes one
  // fact at a time, and on macOS the swipe counts once it has momentum.
  const swipe = { gesture: 1, startedAt: 0, horizontal: -300, vertical: 9, wheelDetents: 0, events: 20 };
  expect(classifyHistoryGesture({ ...swipe, momentum: false, pageOwns: false, ...facts }, platform)).toBe(direction);
});

test.each([
  ['the seen part of a zoomed link', { x: -10, y: 0, width: 50, height: 10 }, [200, 80, 80, 20]],
  ['a part of a huge link', { x: 0, y: 0, width: 900, height: 900 }, [200, 80, 320, 240]],
  ['the corner of a square', null, [200, 80, 12, 12]],
  ['the square, when the link is out of sight', { x: 0, y: -50, width: 9, height: 9 }, [200, 80, 12, 12]],
])('a Peek grows out of %s', (_, link, origin) => {
  // The result reads x, y, width, height. In the first row the link runs from -10 to 40, so 40 are
  // visible, and zoom 2 makes them 80 by 20. The huge link would be 1800 wide but comes out at 320
  // by 240. In the last row the link ends at -41, out of sight, and the square of 12 takes over.
  expect(Object.values(resolvePeekOrigin({ point: BOUNDS, frame: BOUNDS, link, zoomFactor: 2 }))).toEqual(origin);
});
