/*
 * Tests `TabList` on an in-memory store with a stubbed workspace: which tabs give way when the
 * browser is full, and which arriving tab may come to the front while an address is being typed.
 * Each list comes from `listOf`, so the tests share no rows.
 */
import { expect, test, vi } from 'vitest';
import { MAX_GLOBAL_BROWSER_TABS } from '../../lib/browser/library.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { NO_TABS, type BrowserRows } from './kept-list.ts';
import { TabList } from './tab-list.ts';
import { NEW_TAB } from './tab-row.ts';

const HOME = { projectId: 'shop', threadId: 'checkout' };

/**
 * The index serves as `createdAt`, so ids given first are the oldest, and those are the first that
 * `#hasRoom` removes.
 */
function listOf(...tabIds: string[]) {
  const tabs = tabIds.map((tabId, createdAt) => ({ ...NEW_TAB, ...HOME, tabId, createdAt, url: 'https://shop.test/' }));
  const store = new Store<BrowserRows | null>({ ...NO_TABS, tabs });
  const fail = vi.fn();
  // Holds just what these paths touch. The null sheet keeps `activate` from navigating, and
  // `attempt` runs the work without catching anything.
  const workspace = {
    api: { on: () => () => {}, invoke: async () => true },
    notices: { fail, attempt: (work: () => unknown) => work() },
    navigation: { place: new Store({ sheet: null }) },
  } as unknown as Workspace;
  // Merges a partial change as the list expects of its shelf; spreading undefined adds nothing, so
  // the rows keep their values.
  const change = (change: (now: BrowserRows) => object | undefined): void =>
    store.update((now) => now && { ...now, ...change(now) });
  return { list: new TabList(workspace, { store, change }), fail };
}

test('a browser that agents have filled over the days has room for a new tab, and one that its user filled has none', () => {
  // One fewer than the limit, because `browser:own` takes the last place and fills the browser
  // exactly.
  const ids = (kind: string) => Array.from({ length: MAX_GLOBAL_BROWSER_TABS - 1 }, (_, at) => `browser:${kind}${at}`);
  const left = listOf('browser:own', ...ids('agent:'));
  // The address matters: for a blank tab `open` would also call `wantAddress`, which reads
  // `document`.
  const opened = left.list.open({ ...HOME, url: 'https://new.test/' });
  expect(left.list.tabsOf('shop').map(({ tabId }) => tabId)).toEqual([
    'browser:own',
    ...ids('agent:').slice(1),
    opened?.tabId,
  ]);
  // These ids lack the agent prefix, so none of the tabs may be removed, and `open` reports one
  // failure instead.
  const own = listOf('browser:own', ...ids('tab'));
  expect([own.list.open({ ...HOME, url: 'https://new.test/' }), own.fail.mock.calls.length]).toEqual([undefined, 1]);
});

test('a page that an agent shows waits behind the tab for which an address is being typed', () => {
  const { list } = listOf('browser:own');
  list.activate('browser:own');
  let isTyping = true;
  // The fake focused element matches the address selector only while `isTyping` is true, which the
  // loop below sets before each adoption.
  vi.stubGlobal('document', { activeElement: { matches: (what: string) => isTyping && what.includes('.address') } });
  // What was typed stays there while the reader goes on in the page, and opens a link of it.
  const tabs = [
    ['browser:agent:0', true],
    ['browser:link', true],
    ['browser:agent:1', false],
  ] as const;
  // The agent's first tab waits, so `browser:own` stays in front. The link's tab comes forward
  // despite the typing, as its id has no agent prefix, and the agent's second one does because
  // nobody types any more.
  const shown = tabs.map(([requestedTabId, typing]) => {
    isTyping = typing;
    list.adopt('https://new.test/', { ...HOME, requestedTabId, reveal: true, boxId: null });
    return list.front('shop')?.tabId;
  });
  // Comes before the assertion, so a failing one does not leave the fake document to later tests.
  vi.unstubAllGlobals();
  expect(shown).toEqual(['browser:own', 'browser:link', 'browser:agent:1']);
});
