import { expect, test } from 'vitest';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { reviewBrowserAction, type BrowserActionTarget } from './action-policy.ts';

const BLANK = { tag: '', type: '', role: '', label: '', name: '', href: '', formMethod: '', formAction: '' };
const link = (path: string) => ({ tag: 'a', href: `https://shop.example${path}` });
const submit = { tag: 'button', type: 'submit', label: 'Search', formAction: 'https://shop.example/find' };

test.each<[string, UnknownRecord, Partial<BrowserActionTarget> | null, string]>([
  ['press', { key: ' Tab ' }, null, 'low'],
  ['press', { key: 'Enter' }, { name: 'Search_Query' }, 'low'],
  ['press', { key: 'Enter' }, null, 'high'],
  ['click', {}, link('/help'), 'low'],
  ['click', {}, { ...link('/help'), download: true }, 'medium'],
  ['click', {}, link('/delete-account'), 'medium'],
  ['click', {}, link('/cart?action=%63heckout'), 'medium'],
  ['click', {}, { ...submit, formMethod: 'get' }, 'low'],
  ['click', {}, { ...submit, formMethod: 'post' }, 'high'],
  ['click', {}, { tag: 'button', type: 'button', label: 'Show more' }, 'low'],
  ['click', {}, { role: 'tab', label: 'Sign-out' }, 'high'],
  ['click', {}, null, 'medium'],
  ['type', {}, { tag: 'input', type: 'password' }, 'high'],
  ['type', {}, { tag: 'input', type: 'text', name: 'email' }, 'medium'],
  ['check', {}, { label: 'Weekly digest' }, 'low'],
  ['check', {}, { label: 'Remember my card' }, 'high'],
  ['navigate', { url: 'https://shop.example/' }, null, 'low'],
  ['navigate', { url: 'https://ada@shop.example/' }, null, 'high'],
  ['navigate', { url: 'https://shop.example/%E0' }, null, 'high'],
  ['mouse', { action: 'hover' }, { label: 'Delete' }, 'low'],
  ['mouse', { action: 'up' }, { label: 'Delete' }, 'high'],
  ['evaluate', {}, link('/help'), 'high'],
  ['run', {}, null, 'high'],
  ['upload', {}, { tag: 'input', type: 'file' }, 'medium'],
])('%s %j on %j is of %s risk', (operation, input, control, risk) => {
  const target = control && { ...BLANK, download: false, expanded: false, ...control };
  expect(reviewBrowserAction(operation, input, target)).toMatchObject({ risk, approved: risk === 'low' });
});
