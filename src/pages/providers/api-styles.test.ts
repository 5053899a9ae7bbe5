/*
 * Runs typed addresses through checkedAddress: trimming, cutting the route, keeping a query and
 * raising known providers to https.
 */
import { expect, test } from 'vitest';
import { checkedAddress } from './api-styles.ts';

test.each([
  [' https://llm.example/v1/chat/completions ', 'https://llm.example/v1'],
  ['http://192.168.0.7:11434/v1', 'http://192.168.0.7:11434/v1'],
  ['https://llm.example/v1/chat/completions?api-version=7', 'https://llm.example/v1?api-version=7'],
  // Otherwise the key would travel in the clear.
  ['http://api.openai.com/v1', 'https://api.openai.com/v1'],
])('a provider at %s is asked at %s', (typed, asked) => {
  expect(checkedAddress(typed, 'pi')).toBe(asked);
  // The same query that one agent accepts is refused for another.
  if (typed.includes('?')) expect(() => checkedAddress(typed, 'claude-code')).toThrow('Claude Code adds to the end');
});
