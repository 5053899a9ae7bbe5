/*
 * Runs the tab code against an in-memory browser, one fresh instance for each test case. `show`
 * brings a tab to the front at an address, `invoke` makes a call as the window does, and `sent`
 * lists what the window was told on a channel. Much of the work behind an event is not awaited by
 * the event itself, so such results are polled for. A test about a restart or a crash starts a
 * second browser on the folder of the first, and what the second one finds there is what was kept.
 */
import { expect, test, vi } from 'vitest';
import { BOUNDS, startTestBrowser } from '../../../../test/support/browser-in-memory.ts';
import { browserContextKey } from '../../../lib/browser/partitions.ts';

const A = 'browser:a';
const B = 'browser:b';
/**
 * Each name is an origin of its own, and the trailing slash is the form a URL parser gives, so the
 * string can be compared with what a page reports.
 */
const url = (name: string): string => `https://${name}.example/`;

// Each row has the server's response, what the page answers about being empty, and the load error
// that must come of both. An error status counts as a load error only when the page has nothing to
// show: the 404 brings its own content and gives null. The 503 comes without a status text, so
// `noteCommit` falls back to "HTTP 503".
test.each([
  ['an error page with content', { status: 404 }, false, null],
  ['an error status without content', { status: 503 }, true, { kind: 'http', code: 503, description: 'HTTP 503' }],
  [
    'a refused connection',
    { error: 'ERR_CONNECTION_REFUSED' },
    false,
    { kind: 'network', code: -102, description: 'ERR_CONNECTION_REFUSED' },
  ],
])('%s settles the load error, and the next page clears it', async (_, response, isEmpty, loadError) => {
  const { browser, web, show, sent } = await startTestBrowser();
  const view = await show(A, url('good'));
  view.answer = () => isEmpty;
  web.serve = (address) => (address === url('bad') ? response : {});
  const tab = browser.tabs.requireTab(A);
  await browser.navigation.navigateTo(tab, url('bad'));
  // Polled because `onLoaded` starts `resolveLoadOutcome` without waiting for it. `canGoBack`
  // shows that the failed address has become an entry of its own after the good one.
  await expect
    .poll(() => sent('browser:state').at(-1))
    .toMatchObject([{ url: url('bad'), loadError, canGoBack: true }]);
  // The handler of `onGone` does its work at once, so the record can be read on the next line
  // without a poll.
  view.crash();
  expect([tab.loadError?.kind, tab.consoleEntries.at(-1)?.message]).toEqual([
    'crashed',
    'Browser renderer stopped: crashed (exit 139)',
  ]);
  // The start of this load wipes the recorded failure. Without that, the row with the refused
  // connection would keep its error when the good page commits.
  await browser.navigation.navigateTo(tab, url('good'));
  expect(tab.loadError).toBeNull();
});

test('only addresses of the web load, and those of other programs wait for the user', async () => {
  const { browser, show, invoke, sent, openedWithSystem } = await startTestBrowser();
  for (const address of [
    'file:///etc/passwd',
    'https://ada:pw@a.example/',
    'about:blank',
    'view-source:file:///etc/passwd',
  ])
    await expect(show(A, address)).rejects.toThrow('Browser URL must use http or https');
  // What counts is the address inside `view-source:`, so a web page passes here while the file in
  // the list above does not.
  expect((await show(B, `view-source:${url('b')}`)).navigation.url).toBe(`view-source:${url('b')}`);
  // B has to go, because the count of tabs further down expects A alone.
  await invoke('browser:destroy', B, 'closed');
  const view = await show(A, url('a'));
  // Of these three links only the `mailto:` one leads to a question. The address with a password
  // and the `smb:` one are dropped without any.
  view.navigation.follow('https://ada:pw@b.example/');
  view.navigation.follow('smb://host/share');
  view.navigation.follow('mailto:ada@example.com');
  expect(view.askForWindow('editor://open')).toBeUndefined();
  // A blob belongs to the origin in its address. One of b's gets no window from a page of a, while
  // a's own blob does.
  expect(view.askForWindow(`blob:${url('b')}`)).toBeUndefined();
  const preview = view.askForWindow(`blob:${url('a')}`);
  expect(preview).toBeDefined();
  preview?.close();
  // The two that wait are `mailto:` and `editor:`, in the order in which the page asked.
  await expect
    .poll(() => sent('browser:permissionRequest').at(-1))
    .toMatchObject([{ queueSize: 2, projectLabel: 'shop - checkout' }]);
  // Takes the id from the newest request sent, so each call answers the question that is in front
  // at that moment: the first blocks `mailto:`, the second allows `editor:`.
  const answer = async (decision: string): Promise<void> => {
    const [prompt] = sent('browser:permissionRequest').at(-1) as [{ request: { id: string } }];
    await invoke('browser:answerPermission', prompt.request.id, decision);
  };
  await answer('block');
  await answer('allow');
  expect([openedWithSystem, view.navigation.url, browser.tabs.all().length]).toEqual([['editor://open'], url('a'), 1]);

  const message = 'No program on this computer opens editor://open.';
  // Fails a single time, and the text of the error must reach the person unchanged as a toast.
  vi.spyOn(browser.environment, 'openWithSystem').mockRejectedValueOnce(new Error(message));
  view.askForWindow('editor://open');
  await expect.poll(() => sent('browser:permissionRequest').at(-1)).toMatchObject([{ queueSize: 1 }]);
  await answer('allow');
  await expect.poll(() => sent('app:toast')).toEqual([[{ message, type: 'error' }]]);
});

test('the newest show wins, at most six tabs go on off the screen, and a window that reloads is left free', async () => {
  const { browser, show, invoke, viewOf, window } = await startTestBrowser();
  const ready = Promise.withResolvers<void>();
  // Holds up the preparation of the jar, so that the first show is still waiting when the second
  // one comes. Awaiting the first before `ready` resolves would block the test for good.
  browser.hooks.preparingJar.add(() => ready.promise);
  const overtaken = invoke('browser:show', A, 'shop', 'checkout', url('a'), BOUNDS);
  const winning = show(B, url('b'));
  ready.resolve();
  await winning;
  expect([await overtaken, browser.tabs.get(A)]).toEqual([null, undefined]);

  // With B that makes eight tabs: the last is shown, the six before it are parked, and B, the
  // oldest, is placed nowhere.
  for (let count = 0; count < 7; count += 1) await show(`browser:${count}`, url('more'));
  expect(
    browser.tabs
      .all()
      .map(({ view }) => view.surface.state)
      .join(' '),
  ).toBe(`nowhere ${'parked '.repeat(6)}shown`);
  expect(viewOf('browser:6').surface.bounds).toEqual(BOUNDS);
  // After a reload the window has no tab in front, so the shown page is parked and no id stays
  // active.
  window.contents.reload();
  expect([viewOf('browser:6').surface.state, browser.views.activeTabId]).toEqual(['parked', null]);
});

test('the windows of a page become at most twelve tabs, which end with it or by themselves', async () => {
  const { browser, show, invoke, sent } = await startTestBrowser();
  const view = await show(A, url('a'), { boxId: 'box:work' });
  // The thirteenth request finds twelve windows open already and gets none.
  const children = Array.from({ length: 13 }, () => view.askForWindow(''));
  expect([children.filter(Boolean).length, view.askForWindow('data:text/html,x')]).toEqual([12, undefined]);
  children[0]?.close();
  const emptied = vi.fn();
  // Must run once only. The children end while their page still lives in the same jar, so the jar
  // is empty only when A itself has closed.
  browser.hooks.jarEmptied.add(emptied);
  await invoke('browser:destroy', A, 'closed');
  // There is exactly one refusal, the one for the thirteenth window. Its empty address is reported
  // as `about:blank`, and it names the tab and the box it came from.
  expect(sent('browser:linkRefused')).toMatchObject([['about:blank', { tabId: A, boxId: 'box:work' }]]);
  expect(sent('browser:openRequested')[0]).toMatchObject([
    'about:blank',
    { sourceTabId: A, boxId: 'box:work', reveal: true },
  ]);
  // One row is dropped for the child that closed itself and eleven for those that end with A,
  // which makes twelve. A gets no message, since the window asked for its end.
  expect([browser.tabs.all(), sent('browser:panelShortcut').length, emptied.mock.calls.length]).toEqual([[], 12, 1]);
});

test('tabs that a link has opened rest with its page, unless they are in front, and no other tab depends on one', async () => {
  const { browser, show, viewOf, invoke, sent } = await startTestBrowser();
  const view = await show(A, url('a'));
  const [resting, front] = [view.askForWindow(url('resting')), view.askForWindow(url('front'))];
  const owner = browser.tabs.requireTab(A);
  // Has an owner but no `openerTabId`, so it does not count as opened by a link and outlives the
  // hibernation of A.
  const { view: byExtension } = browser.tabs.openNewTabFor(owner, url('extension'), {
    adopt: view.session.createView(),
  });
  // The `?? view` and `?? ''` only satisfy the type checker. Showing with a null address brings
  // the tab to the front without naming a page to load.
  await show(browser.tabs.tabForView(front ?? view)?.tabId ?? '', null);
  await invoke('browser:destroy', A, 'hibernated');
  const isGone = () => [view, resting, front, byExtension].map((each) => each?.isDestroyed());
  // Hibernation keeps the rows, so the window hears of no closed tab, not even of the one that
  // went to rest with A.
  expect([isGone(), sent('browser:panelShortcut')]).toEqual([[true, true, false, false], []]);

  const again = await show(A, null);
  const opened = again.askForWindow(url('opened'));
  await invoke('browser:destroy', A, 'boxed');
  await show(A, null, { boxId: 'box:work' });
  // No address was given when A came back in the box, so its page can only come from the history.
  // The tab it had opened stays alive.
  expect([viewOf(A).navigation.url, opened?.isDestroyed()]).toEqual([url('a'), false]);
});

test('a history comes back after closing, hibernation and a restart, and ends with its thread', async () => {
  const first = await startTestBrowser();
  const stackOf = async ({ show }: typeof first, at: string): Promise<string[]> =>
    (await show(A, url(at))).navigation.history.entries.map((entry) => entry.url);
  await (await first.show(A, url('a'))).navigation.load(url('b'));
  // Showing A at b again adds no second entry, because b is the entry it had stopped at.
  for (const reason of ['closed', 'hibernated']) {
    await first.invoke('browser:destroy', A, reason);
    expect(await stackOf(first, 'b')).toEqual([url('a'), url('b')]);
  }
  await first.viewOf(A).navigation.load(url('c'));
  // Two browsers use one folder at the same time. The one that closes last must not wipe out what
  // the other has stored.
  const other = await startTestBrowser(first.root);
  await other.show(B, url('other'));
  await first.browser.lifecycle.close();
  await other.browser.lifecycle.close();

  const second = await startTestBrowser(first.root);
  expect(second.browser.history.store.recordFor(B)).toBeDefined();
  // Here the address differs from the current entry c, so it is added behind it.
  expect(await stackOf(second, 'later')).toEqual(['a', 'b', 'c', 'later'].map(url));
  // Hibernated first, so that the tab is in no table when its thread goes and its history has to
  // be found by its owner.
  await second.invoke('browser:destroy', A, 'hibernated');
  await second.invoke('browser:destroyThread', 'shop', 'checkout');
  expect(await stackOf(second, 'b')).toEqual([url('b')]);
});

test('a deleted conversation takes the tabs of its agent alone', async () => {
  const { browser, show, viewOf, invoke } = await startTestBrowser();
  const agents = 'browser:agent:one';
  for (const tabId of [A, B, agents]) await show(tabId, url('form'));
  const opened = viewOf(agents).askForWindow(url('link'));
  // Leaves B with nothing but its history, so both an open tab and a resting one of the user are
  // covered.
  await invoke('browser:destroy', B, 'hibernated');
  browser.agentTabs.releaseThread('shop', 'checkout');
  // The opened tab got a generated id, so it is recognised by its view.
  expect(browser.tabs.all().map(({ tabId, view }) => (view === opened ? 'opened' : tabId))).toEqual([A, 'opened']);
  await invoke('browser:destroy', A, 'hibernated');
  // The histories of the user's tabs stay but belong to no thread any more, shown by the empty
  // `threadId`.
  expect([A, B].map((tabId) => browser.history.store.recordFor(tabId)?.threadId)).toEqual(['', '']);
});

test('a page that was asked about unsaved work answers its later questions itself', async () => {
  const { browser, show } = await startTestBrowser();
  const view = await show(A, url('form'));
  // A parked page cannot be seen, the very case in which `mayLeavePage` would accept for the user
  // after five seconds.
  view.surface.park(BOUNDS);
  const answered = vi.fn();
  vi.useFakeTimers();
  try {
    view.navigation.mayLeave = async () => {
      const asked = view.dialogs.raise({ type: 'beforeunload', host: '', message: '', defaultText: '' });
      view.dialogs.answer({ accept: false });
      return (await asked).accept;
    };
    expect(await browser.tabs.mayLeave(A)).toBe(false);
    void view.dialogs.raise({ type: 'confirm', host: '', message: 'Delete it?', defaultText: '' }).then(answered);
    // Twice the five seconds. A timer left over from the first question would have answered the
    // second by now.
    await vi.advanceTimersByTimeAsync(10_000);
    expect(answered).not.toHaveBeenCalled();
  } finally {
    vi.useRealTimers();
  }
});

test('a crash takes no history, also of a tab that was left right before it changed', async () => {
  // Only intervals are faked, as `keepHistory` uses one and everything else needs real time. It
  // comes before the first show, since the interval starts with the tab.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const first = await startTestBrowser();
  await first.show(A, url('a'));
  await first.show(B, url('other'));
  // A is behind B by now, so these changes are caught by the interval alone and not by leaving the
  // tab.
  for (const at of ['b', 'c']) await first.viewOf(A).navigation.load(url(at));
  vi.advanceTimersByTime(5_000);
  vi.useRealTimers();
  // The first browser is never closed, which is what makes this a crash: only what the interval
  // captured can be on disk.
  await first.browser.history.store.flush();
  const second = await startTestBrowser(first.root);
  const { entries } = (await second.show(A, url('c'))).navigation.history;
  expect(entries.map((entry) => entry.url)).toEqual(['a', 'b', 'c'].map(url));
});

test('of too many agent tabs the idle, parked, least recently used go, and pages left at once start a pause', async () => {
  const { browser, show } = await startTestBrowser();
  const ids = [0, 1, 2, 3, 4].map((number) => `browser:agent:${number}`);
  for (const [number, id] of ids.entries()) {
    if (number < 2) browser.reveals.rememberReveal(id, 'checkout');
    await show(id, url('a'));
    // Turns true when tab 2 is shown, as by then both revealed tabs have been left at once for
    // another.
    expect(browser.reveals.isRelaxed('checkout')).toBe(number >= 2);
    // Tab 1 was used just now, the others ages ago with 4 as the oldest. Five tabs against a
    // budget of 3 means two must go: 1 is not idle, 3 is to be kept and 4 is on screen, which
    // leaves 0 and 2. A second call finds the budget met and closes none.
    browser.agentTabs.lastUsed.set(id, number === 1 ? Date.now() : 100 - number);
  }
  const limits = { projectId: 'shop', budget: 3, idleMs: 60_000, maxClose: 5, keepTabId: ids[3] };
  expect([browser.agentTabs.releaseStaleAgentTabs(limits), browser.agentTabs.releaseStaleAgentTabs(limits)]).toEqual([
    2, 0,
  ]);
  expect(browser.tabs.all().map(({ tabId }) => tabId)).toEqual([ids[1], ids[3], ids[4]]);
});

test('an agent that opens another page takes none from the user who works or reads there', async () => {
  const { browser, show, viewOf } = await startTestBrowser();
  const [used, idle, read] = ['used', 'idle', 'read'].map((name) => `browser:agent:${name}`) as [
    string,
    string,
    string,
  ];
  for (const tabId of [used, idle, read]) await show(tabId, url('form'));
  // A key press marks the tab as one the user works in. `read` was shown last and is in front, so
  // only `idle` is free to go.
  viewOf(used).input.press('a');
  const opened = viewOf(used).askForWindow(url('link'));
  const { agentTabs, tabs } = browser;
  // The strictest limits there are, and still neither of the two remaining tabs may be taken.
  const limits = { projectId: 'shop', budget: 0, idleMs: 0, maxClose: 5 };
  expect([agentTabs.closeUnreferencedAgentTabs(browserContextKey('shop', 'checkout')), opened?.isDestroyed()]).toEqual([
    1,
    false,
  ]);
  expect(agentTabs.releaseStaleAgentTabs(limits)).toBe(0);
  expect([used, idle, read].map((tabId) => tabs.get(tabId) !== undefined)).toEqual([true, false, true]);
});

test('an agent has the same tab after a restart, and another while the user works in that', async () => {
  const conversation = { projectId: 'shop', threadId: 'checkout' };
  const { browser, show } = await startTestBrowser();
  const own = browser.agentTabs.freeTabId(conversation);
  const { input } = await show(own, url('form'));
  const restarted = await startTestBrowser(browser.environment.profilesFolder);
  expect([browser, restarted.browser].map(({ agentTabs }) => agentTabs.freeTabId(conversation))).toEqual([own, own]);
  input.press('a');
  expect(browser.agentTabs.freeTabId(conversation)).toMatch(/^browser:agent:.{36}$/);
});

test('a mark holds on its origin and follows its folder, and a late answer about a page that was left is dropped', async () => {
  const { browser, show } = await startTestBrowser();
  const design = { directory: 'designs/a', origin: 'https://a.example' };
  const { navigation } = await show(A, url('a'));
  const tab = browser.tabs.requireTab(A);
  browser.marks.markDesignTab(A, design);
  // Another page of the same origin, so the mark must survive this load.
  await navigation.load(`${url('a')}next`);
  browser.marks.relocateWorkFolder('shop', 'designs/a', 'designs/b');
  expect(tab.design).toEqual({ ...design, directory: 'designs/b' });
  tab.view.setZoomFactor(1.5);
  // The zoom scales the rectangle before the place of the tab is added: 10 × 1.5 = 15 and 20 × 1.5
  // = 30, which with the tab at 200, 80 gives 215 and 110. The size becomes 150 by 75.
  expect(browser.marks.anchorInWindow(A, { x: 10, y: 20, width: 100, height: 50 })).toEqual({
    x: 215,
    y: 110,
    width: 150,
    height: 75,
  });

  const late = Promise.withResolvers<void>();
  // The answer for a waits until `late` resolves, by which time b has committed and raised
  // `navigationGeneration`.
  browser.marks.recogniser = async (_project, _thread, address) =>
    address === url('a')
      ? late.promise.then(() => ({ design, composition: null }))
      : { design: null, composition: null };
  await navigation.load(url('a'));
  await navigation.load(url('b'));
  late.resolve();
  // Lets the pending promise callbacks run first; otherwise the check could pass merely because
  // the late answer had not arrived yet.
  await new Promise(setImmediate);
  expect(tab.design).toBeNull();
});
