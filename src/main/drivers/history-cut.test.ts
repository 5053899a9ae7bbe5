import { expect, test } from 'vitest';
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import { cutEntries, type NativeEntry } from './history-cut.ts';

const said = (ids: string): AgentMessage[] =>
  Array.from(ids, (id) => ({
    id,
    role: /[A-Z]/.test(id) ? 'user' : 'assistant',
    createdAt: 0,
    parts: [{ type: 'text', id, messageID: id, text: id }],
  }));

/** `+` has no message, `?` is a prompt without one, `>` leads to the next entry, `#` is a summary. */
const record = (entries: string): (NativeEntry & { sign: string })[] =>
  Array.from(entries, (sign) => ({
    sign,
    isPrompt: sign === '?' || /[A-Z]/.test(sign),
    leads: sign === '>',
    isSummary: sign === '#',
    messageId: /\w/.test(sign) ? sign : undefined,
  }));

test.each([
  ['A>a+B>b+', 'AaBb', 'Aa', 'A>a+'],
  ['A>a+B>b+C', 'AaBbC', 'AaC', 'A>a+C'],
  // What was thought before a call that goes, goes with it.
  ['A>a+>b+', 'Aab', 'Aa', 'A>a+'],
  ['Aa#+BbCc', 'AaBbCc', 'AaBb', 'Aa#+Bb'],
  ['Aa#+Bb', 'AaBb', 'Aa', 'Aa#+'],
  // A summary that has taken in what goes is no more, and the words themselves are read again.
  ['Aa#+BbCc', 'AaBbCc', 'aBbCc', 'aBbCc'],
  ['AaBb#+Cc', 'AaBbCc', 'Aa', 'Aa'],
  // Another agent had answered Xx, and B was sent with a retelling of it.
  ['BbCc', 'XxBbCc', 'XxBb', 'Bb'],
  ['BbCc', 'XxBbCc', 'BbCc', undefined],
  ['BbCc', 'XxBbCc', 'XxCc', undefined],
  ['Aa', 'AaB', 'AaB', undefined],
  ['Aa', 'Aa', '', undefined],
  // Codex may keep nothing of an answer that was stopped.
  ['AaB', 'AaBb', 'Aa', 'Aa', 'AaBb'],
  ['AaB', 'AaBb', 'AaBb', 'AaB', 'AaBb'],
  ['ABb', 'AaBb', 'Bb', undefined, 'AaBb'],
  // Whose words are in an entry without a name can't be told.
  ['Aa?+', 'AaBb', 'Aa', undefined, 'AaBb'],
  // B came to nothing, and C was sent with it.
  ['AaCc', 'AaBCc', 'AaCc', undefined, 'AaBCc'],
  ['AaCc', 'AaBCc', 'Aa', 'Aa', 'AaBCc'],
])('%s of the thread %s, with %s kept, becomes %s', (entries, messages, kept, left, heard = '') => {
  const cut = cutEntries(record(entries), { messages: said(messages), kept: new Set(kept) }, said(heard));
  expect(cut?.map(({ sign }) => sign).join('')).toBe(left);
});
