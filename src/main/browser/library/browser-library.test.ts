import { globSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startTestBrowser } from '../../../../test/support/browser-in-memory.ts';
import type { GlobalBrowserTabsSnapshot } from '../../../lib/types/browser/browser-library.ts';
import { WebSite } from '../../../../test/support/web-site.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { BrowserLibrary } from './browser-library.ts';
import { extractIconHref, Favicons } from './favicons.ts';
import { parseBrowserBookmarksSnapshot, parseBrowserHistorySnapshot } from './history-and-bookmarks.ts';
import { parseGlobalBrowserTabsSnapshot } from './tab-list.ts';

const url = 'https://shop.example/';

test('a tab list is repaired field by field, and no tab is lost over it', () => {
  // What was written there stands in its address alone.
  const playground = `${url}#${'code'.repeat(1_500)}`;
  const { tabs, boxes, defaultBoxId, activeTabId } = parseGlobalBrowserTabsSnapshot({
    boxes: [{ id: 'box:work', name: ' ' }, { id: 'box:work', name: 'Twin' }, { id: '../up' }],
    tabs: [
      {
        id: 'browser:a',
        url: 'javascript:alert(1)',
        boxId: 'box:gone',
        groupId: 'group:gone',
        pinned: true,
        createdAt: 5,
      },
      { id: 'browser:a', url, boxId: 'box:work', pinnedAt: 7, favicon: 'https://spy.example/', color: 'url(x)' },
      { id: 'browser:c', url: playground },
    ],
    defaultBoxId: 'box:gone',
    activeTabId: 'browser:gone',
  });
  expect(boxes).toMatchObject([{ id: 'box:work', name: 'Box' }]);
  expect(tabs).toMatchObject([
    { id: 'browser:a', url: '', boxId: null, groupId: null, pinnedAt: 5, lastUsedAt: 5 },
    {
      id: expect.stringMatching(/^browser:.{36}$/),
      url,
      boxId: 'box:work',
      pinnedAt: null,
      favicon: null,
      color: null,
    },
    { id: 'browser:c', url: playground },
  ]);
  expect([defaultBoxId, activeTabId]).toEqual([null, null]);
});

test('history holds an address once, and bookmarks once for each box', () => {
  const entries = [
    { url, title: 'Old', visitedAt: 1, visitCount: -3 },
    { url: 'https://ada:secret@shop.example/', visitedAt: 9 },
    { url: 'https://blog.example', title: ' ', visitedAt: 2 },
    { url, title: 'New', visitedAt: 3, visitCount: 2 },
  ];
  expect(parseBrowserHistorySnapshot({ entries, boxEntries: { 'box:default': entries, other: entries } })).toEqual({
    entries: [
      { url, title: 'New', visitedAt: 3, visitCount: 3 },
      { url: 'https://blog.example/', title: 'blog.example', visitedAt: 2, visitCount: 1 },
    ],
  });
  const { bookmarks } = parseBrowserBookmarksSnapshot({
    bookmarks: [
      { id: 'a', url, title: 'First', groupId: 'gone' },
      { url, title: 'Twin' },
      { id: 'a', url, boxId: 'box:work' },
    ],
  });
  expect(bookmarks).toMatchObject([
    { id: 'a', title: 'First', groupId: null },
    { id: expect.stringMatching(/^bookmark:/), boxId: 'box:work' },
  ]);
});

test('a damaged file reads as empty and is kept aside by the next save', async () => {
  const { root, invoke } = await startTestBrowser();
  await invoke('browser:clearBookmarks');
  const [file = ''] = globSync(join(root, 'browser/bookmarks*.json'));
  writeFileSync(file, '{"bookmarks": [');
  expect(await invoke('browser:loadBookmarks')).toEqual({ bookmarks: [], groups: [] });
  await invoke('browser:saveBookmarks', { bookmarks: [{ url }] });
  expect(globSync(`${file}.damaged-*`).map((kept) => readFileSync(kept, 'utf8'))).toEqual(['{"bookmarks": [']);
});

test('a damaged tab list never tells which boxes there are, not even once it is replaced', async () => {
  const { root } = await startTestBrowser();
  const library = new BrowserLibrary(new StorageEngine({ root }));
  await library.saveTabs({ boxes: [{ id: 'box:work', name: 'Work' }] });
  expect(await library.boxIds()).toEqual(new Set(['box:work']));
  const [file = ''] = globSync(join(root, 'browser/tabs*.json'));
  writeFileSync(file, '{');
  expect(await library.boxIds()).toBeNull();
  await library.saveTabs({ boxes: [] });
  expect(await library.boxIds()).toBeNull();
});

test('instances that change the same lists lose nothing of each other, and bring nothing back', async () => {
  const first = await startTestBrowser();
  const tab = (id: string, title = '') => ({ id: `browser:${id}`, title, url, createdAt: 1, lastUsedAt: 1 });
  const save = ({ invoke }: typeof first, ...tabs: object[]) => invoke('browser:saveTabs', { tabs });
  await save(first, tab('a'), tab('b'), tab('c'));
  const second = await startTestBrowser(first.root);
  await second.invoke('browser:loadTabs');
  await first.invoke('browser:saveTabs', {
    tabs: [tab('a'), tab('new'), tab('b'), tab('c')],
    boxes: [{ id: 'box:work', name: 'Work' }],
  });
  for (const title of ['Used', 'Used again']) await save(second, tab('a'), tab('b', title), tab('other'));
  const { tabs, boxes } = (await first.invoke('browser:loadTabs')) as GlobalBrowserTabsSnapshot;
  expect(tabs.map(({ id, title }) => `${id.slice(8)} ${title}`.trim())).toEqual(['a', 'new', 'b Used again', 'other']);
  expect(boxes).toMatchObject([{ id: 'box:work' }]);

  const visit = { url, title: 'Shop', visitedAt: 1, visitCount: 1 };
  await first.invoke('browser:saveHistory', { entries: [visit] });
  await second.invoke('browser:loadHistory');
  await first.invoke('browser:clearHistory');
  const later = { ...visit, url: `${url}later` };
  await second.invoke('browser:saveHistory', { entries: [later, visit] });
  expect(await first.invoke('browser:loadHistory')).toEqual({ entries: [later] });

  // A file that was damaged meanwhile says nothing of what others have removed.
  const [file = ''] = globSync(join(first.root, 'browser', 'history*.json'));
  writeFileSync(file, '{"entries": [');
  const last = { ...visit, url: `${url}last` };
  await first.invoke('browser:saveHistory', { entries: [later, last] });
  expect(await first.invoke('browser:loadHistory')).toEqual({ entries: [later, last] });
});

test('the icon that a site declares is found, and asked for once', async () => {
  expect(
    extractIconHref('<link rel="apple-touch-icon" href="a"><link rel="preload icon" href="b"><link rel=icon href=c>'),
  ).toBe('a');
  using site = await WebSite.serve({
    '/': `<link rel="apple-touch-icon" href="/large.png"><LINK HREF='/small' REL='Icon'>`,
    '/small': (_, response) => response.end(' <svg/>'),
  });
  const { host } = new URL(site.origin);
  expect(await new Favicons().resolveFavicons([host, host])).toEqual({
    [host]: `data:image/svg+xml;base64,${btoa(' <svg/>')}`,
  });
  expect(site.requests).toEqual(['/favicon.ico', '/', '/small']);
});
