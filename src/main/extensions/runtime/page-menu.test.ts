import { expect, test } from 'vitest';
import type { ExtensionMenuRecord } from '../../../lib/extensions/wire.ts';
import { buildExtensionMenuItems } from './page-menu.ts';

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
  expect(buildExtensionMenuItems([section], ['page'], (_, { id }) => id, ' red\nfox ')).toEqual([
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
