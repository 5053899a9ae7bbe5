/*
 * Checks, one table row at a time, which prompts make the design tag open a session and which
 * merely mention it in quotation marks, a path or a longer name.
 */
import { expect, test } from 'vitest';
import { DESIGN_TAG, opensSession } from './message-tags.ts';

// String.raw keeps the backslash before the mark, so that row covers the escaped pair, which the
// quote scan consumes whole without opening a quotation.
test.each([
  ['@tdl-design Screens for a shop', true],
  ['Now @TDL-Design, please', true],
  ['He said "go on", so @tdl-design it is', true],
  ['What does "@tdl-design" do?', false],
  ['What does “@tdl-design” do?', false],
  ['Was macht „@tdl-design“?', false],
  ['Ein Shop „Zum Anker“: @tdl-design', true],
  ['A 13" screen @tdl-design', true],
  [String.raw`A 13\" screen @tdl-design`, true],
  ['See docs/@tdl-design and @tdl-designer', false],
])('a tag opens a session unless it is quoted or part of a name: %s', (text, opens) => {
  expect(opensSession(text, DESIGN_TAG)).toBe(opens);
});
