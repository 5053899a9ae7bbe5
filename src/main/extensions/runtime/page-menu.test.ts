/*
 * Checks the builder of extension menu items by handing it flat lists of records and comparing the
 * nested result. The callback that makes a choice returns just the record's id, so the expected
 * menus are plain data. One test covers the tree, labels and icons; the other covers which pages
 * and links an item is offered for.
 */
import { expect, test } from 'vitest';
import type { ExtensionMenuRecord } from '../../../lib/extensions/wire.ts';
import { buildExtensionMenuItems } from './page-menu.ts';

/**
 * The defaults fit every click: no contexts and no patterns mean no restriction. A test therefore
 * names only the fields it is about.
 */
const item = (id: string, fields: Partial<ExtensionMenuRecord> = {}): ExtensionMenuRecord => ({
  id,
  rawId: id,
  parentId: null,
  title: id,
  type: 'normal',
  contexts: [],
  enabled: true,
  checked: false,
  documentUrlPatterns: [],
  targetUrlPatterns: [],
  visible: true,
  ...fields,
});

test('the menu of a page holds what fits the click, and a muddled tree does no harm', () => {
  // `a` and `b` name each other, so neither is a root and both stay out. `below it` goes with its
  // hidden parent, while `orphan` moves to the top because `gone` is not in the list. `image` does
  // not fit a page click, which leaves `bare` without a submenu and so with a choice of its own.
  const items = [
    item('parent'),
    item('child', { parentId: 'parent', type: 'checkbox', checked: true }),
    item('only links', { contexts: ['link'] }),
    item('orphan', { parentId: 'gone', title: '' }),
    item('a', { parentId: 'b' }),
    item('b', { parentId: 'a' }),
    item('bare', { title: 'Look up “%s”' }),
    item('hidden', { visible: false }),
    item('below it', { parentId: 'hidden' }),
    item('image', { parentId: 'bare', contexts: ['image'] }),
  ];
  const section = { extensionId: 'x', iconDataUrl: 'data:,', items };
  expect(buildExtensionMenuItems([section], ['page'], (_, { id }) => id, { selectionText: ' red\nfox ' })).toEqual([
    {
      label: 'parent',
      enabled: true,
      icon: 'data:,',
      submenu: [{ label: 'child', enabled: true, checked: true, choice: 'child' }],
    },
    { label: ' ', enabled: true, icon: 'data:,', choice: 'orphan' },
    { label: 'Look up “red fox”', enabled: true, icon: 'data:,', choice: 'bare' },
  ]);
});

test('an extension offers an item only on the pages, and for the links, that it is meant for', () => {
  const items = [
    item('films', { documentUrlPatterns: ['*://*.films.example/watch*'] }),
    item('papers', { contexts: ['link'], targetUrlPatterns: ['https://*/*.pdf'] }),
    item('its files', { contexts: ['page', 'link'], documentUrlPatterns: ['http://localhost:8080/*', 'file:///*'] }),
  ];
  // A link address turns the click into one on a link; without it the click is on the page itself.
  // The result is the labels in menu order.
  const offered = (frameUrl: string, linkUrl = '') =>
    buildExtensionMenuItems(
      [{ extensionId: 'x', iconDataUrl: null, items }],
      [linkUrl ? 'link' : 'page'],
      (_, { id }) => id,
      { frameUrl, linkUrl },
    ).map((each) => typeof each === 'object' && each.label);
  expect(offered('https://www.films.example/watch?v=1')).toEqual(['films']);
  expect(offered('https://films.example/about', 'https://shop.example/a/b.pdf')).toEqual(['papers']);
  expect(offered('http://localhost:8080/', 'https://shop.example/')).toEqual(['its files']);
  expect(offered('file:///home/ann/a.html')).toEqual(['its files']);
});
