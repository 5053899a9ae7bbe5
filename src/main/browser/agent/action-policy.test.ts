/*
 * Pins down how browser actions of an agent are rated and how they are worded for the person who
 * approves them. A table feeds single actions with their target control to the review and compares
 * the risk. The other tests cover the wording of several steps, the comparison of a control with
 * its approved state, and the length limit on expressions.
 */
import { expect, test } from 'vitest';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { describeAgentAction, describeAgentSteps } from './action-sentence.ts';
import { reviewBrowserAction, type BrowserActionTarget } from './action-policy.ts';
import { agentTargetChange } from './action-target.ts';

/**
 * Empty strings stand for attributes that a control lacks, so each case names just the fields that
 * decide it. An empty formMethod means that a click submits no form.
 */
const BLANK = { tag: '', type: '', role: '', label: '', name: '', href: '', formMethod: '', formAction: '' };
const link = (path: string) => ({ tag: 'a', href: `https://shop.example${path}` });
const submit = { tag: 'button', type: 'submit', label: 'Search', formAction: 'https://shop.example/find' };

// Addresses are decoded before words are looked for: %63heckout reads as checkout, while a lone
// %E0 cannot be decoded and makes the address high risk. The two submit buttons without a form
// method differ by label alone: "Next month" opens with a browsing word, "Go" does not and must be
// asked about.
test.each<[string, UnknownRecord, Partial<BrowserActionTarget> | null, string]>([
  ['press', { key: ' Tab ' }, null, 'low'],
  ['press', { key: 'Enter' }, { name: 'Search_Query' }, 'low'],
  ['press', { key: 'Enter' }, null, 'high'],
  ['click', {}, link('/help'), 'low'],
  ['click', {}, { ...link('/help'), download: true }, 'medium'],
  ['click', {}, link('/delete-account'), 'medium'],
  ['click', {}, link('/cart?action=%63heckout'), 'medium'],
  ['click', {}, { ...link('/issue/5#'), label: 'Merge' }, 'medium'],
  ['click', {}, { ...link('/issue/5#'), label: 'Show details' }, 'low'],
  ['click', {}, { ...submit, formMethod: 'get' }, 'low'],
  ['click', {}, { ...submit, formMethod: 'post' }, 'high'],
  ['click', {}, { tag: 'button', type: 'button', label: 'Show more' }, 'low'],
  ['click', {}, { tag: 'button', type: 'submit', label: 'Next month' }, 'low'],
  ['click', {}, { tag: 'button', type: 'submit', label: 'Go' }, 'medium'],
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
  // Approval goes with low risk alone; medium and high both wait for the user.
  expect(reviewBrowserAction(operation, input, target)).toMatchObject({ risk, approved: risk === 'low' });
});

test('several steps are told one by one, in words and without passwords', () => {
  const on = (control: Partial<BrowserActionTarget>) => ({ ...BLANK, download: false, expanded: false, ...control });
  // The second step is known as a password by its target's type, the third has no target and is
  // known by its selector. The last lacks its address and must still get a line.
  const steps = [
    {
      operation: 'type',
      input: { ref: 'r9', text: 'I agree to pay' },
      target: on({ tag: 'textarea', label: 'Answer' }),
    },
    {
      operation: 'type',
      input: { ref: 'r10', text: 'quince-7' },
      target: on({ tag: 'input', type: 'password', name: 'pw' }),
    },
    { operation: 'type', input: { selector: '#password', text: 'quince-7' }, target: null },
    { operation: 'press', input: { key: 'Enter', modifiers: ['Control'] }, target: null },
    { operation: 'click', input: { ref: 'r15' }, target: on({ tag: 'button', label: 'Send' }) },
    { operation: 'evaluate', input: { expression: 'pay()' }, target: null },
    { operation: 'navigate', input: {}, target: null },
  ];
  expect(describeAgentSteps(steps).split('\n')).toEqual([
    '1. Type “I agree to pay” into the field “Answer”',
    '2. Type a password (hidden) into the field “pw”',
    '3. Type a password (hidden) into the element #password',
    '4. Press Control+Enter in the page',
    '5. Click the button “Send”',
    '6. Run this expression in the page:',
    'pay()',
    '7. navigate, with something missing',
  ]);
});

test('a control may say more than when it was approved, but no other amount', () => {
  const pay = (label: string) => ({ ...BLANK, download: false, expanded: false, tag: 'button', label });
  // "Pay €100" also begins with the approved "Pay €10", so a plain prefix comparison would let it
  // through. "Pay €10 now" merely adds words and counts as unchanged.
  const changes = ['Pay €10', 'Pay €10 now', 'Pay €100', 'Delete'].map((label) =>
    agentTargetChange(pay('Pay €10'), pay(label)),
  );
  const changed = expect.stringContaining('(label)');
  expect(changes).toEqual([null, null, changed, changed]);
});

test('whoever allows an expression reads all of it, and one that is too long says so', () => {
  const asked = (expression: string) => describeAgentAction('evaluate', { expression }, null);
  // The expression is 3211 characters long, below the limit, and its last call must still be
  // visible.
  expect(asked(`${'count();'.repeat(400)}sendMoney()`)).toMatch(/sendMoney\(\)$/);
  expect(() => asked('x'.repeat(9_000))).toThrow('expression may have at most 8192 characters, and has 9000');
});
