/*
 * Pins the ranks that rankOf gives and the order in which findCommands lists what matches. The
 * order cases share one list of commands and differ in the query and in what was used before.
 */
import { expect, test } from 'vitest';
import { versionOf } from '../state/unsaved.ts';
import { findCommands, rankOf } from './matching.tsx';

test.each([
  ['Fix the login page', 'fix the', 4],
  ['Fix the login page', 'fix page', 3],
  ['Fix the login page', 'log', 2],
  ['Fix the login page', 'ogin', 0],
  ['Fix the login page', '?', 0],
  ['İstanbul Übersicht', 'istanbul uber', 4],
  ['修复侧边栏闪烁', '侧边栏', 2],
  ['修复侧边栏闪烁', '边侧', 0],
  ['شراء الكتاب', 'كتاب', 2],
])('%s answers "%s" with %i', (title, query, rank) => expect(rankOf(title, query)).toBe(rank));

test('what can be done comes before settings, and what was used last before both', () => {
  const run = () => undefined;
  const commands = [
    { title: 'Terminals in the switcher', isSetting: true, run },
    { title: 'Attach files', run },
    { title: 'This thread: Stop its terminal', run },
    { title: 'Show the terminal', also: 'shell', run },
    { title: 'Show the files', run },
    { title: 'Shell', isSetting: true, run },
  ];
  // Titles used before pass through versionOf, because findCommands looks for versionOf(title) in
  // that list and not for the title.
  const found = (query: string, ...used: string[]) =>
    findCommands(commands, query, used.map(versionOf)).map(({ title }) => title);
  expect(found('terminal')).toEqual([
    'Show the terminal',
    'This thread: Stop its terminal',
    'Terminals in the switcher',
  ]);
  // Without its lead "Show the files" is just "files" and ranks 4, while "Attach files" ranks 2.
  expect(found('files')).toEqual(['Show the files', 'Attach files']);
  expect(found('shell')).toEqual(['Shell', 'Show the terminal']);
  // "Attach files" does not answer the query and drops out. "Show the terminal" stands at 1 among
  // the used and "Shell", never used, counts as 2, so use outweighs the better name.
  expect(found('shell', 'Attach files', 'Show the terminal')).toEqual(['Show the terminal', 'Shell']);
});
