/*
 * Covers the way from a typed sentence to a search: which words count, the full-text query built
 * from them, how much of the query a passage must carry, and the snippet and title score of a
 * match.
 */
import { expect, test } from 'vitest';
import {
  FILLER_WORDS,
  evidenceAnyFtsQuery,
  matchesWord,
  queryConceptCoverage,
  queryConcepts,
  queryWords,
  requiredEvidenceConcepts,
  toFtsQuery,
} from './query-evidence.ts';
import { buildSnippet, threadSearchMessageLimit, titleMatchScore } from './snippet.ts';

test('a sentence is searched by what it is about', () => {
  expect(FILLER_WORDS.size).toBe(74);
  expect(queryConcepts('the and of')).toEqual(['the', 'and', 'of']);
  expect(queryWords('w '.repeat(40))).toHaveLength(32);
  // Filler drops out, and words of five or more characters shrink to three, so that a later typo
  // or another ending is still found. Shorter ones, as below, stay whole.
  expect(evidenceAnyFtsQuery('Why does the sidebar flicker after resizing?')).toBe('"sid"* OR "fli"* OR "res"*');
  expect(evidenceAnyFtsQuery('env abcd')).toBe('"env"* OR "abcd"*');
  expect(toFtsQuery('"quoted" -not*')).toBe('"quoted"* "not"*');
  expect(toFtsQuery('?!')).toBe('');
});

// One edit is forgiven from five characters on: "abcd" is too short, swapped letters count as two
// edits, and "storages2" is two characters longer than "storage".
test.each([
  ['pipeline', 'pipelines', true],
  ['pipelines', 'pipeline', true],
  ['storage', 'storge', true],
  ['deploy', 'deplay', true],
  ['abcd', 'abed', false],
  ['recieve', 'receive', false],
  ['storages2', 'storage', false],
])('%s against %s: %s', (query, word, matches) => {
  expect(matchesWord(query, word)).toBe(matches);
});

test('evidence carries a majority of the concepts, exact words ahead of typos', () => {
  const query = 'why does the sidebar flicker after resizing';
  // Three concepts need (1 + 1) * 0.99 = 1.98. One typo and one exact word give 1.99, a single
  // exact word only 1.
  const needed = requiredEvidenceConcepts(queryConcepts(query).length);
  expect(queryConceptCoverage(query, 'The sidbar flickers')).toBeGreaterThanOrEqual(needed);
  expect(queryConceptCoverage(query, 'The sidebar is wide')).toBeLessThan(needed);
  expect(queryConceptCoverage(query, 'sidebar flicker')).toBeGreaterThan(queryConceptCoverage(query, 'sidbar flicker'));
  // Repeats count on both sides: four concepts need 2.97, and the text carries all four.
  const repeated = 'login, login, login page';
  expect(queryConceptCoverage(repeated, 'the login page')).toBeGreaterThanOrEqual(
    requiredEvidenceConcepts(queryConcepts(repeated).length),
  );
});

test('a match shows the text around it', () => {
  expect(buildSnippet(' \n ', 'x')).toBe('');
  expect(buildSnippet('short text', '')).toBe('short text');
  const text = `${'before '.repeat(30)}needle ${'after '.repeat(40)}`;
  expect(buildSnippet(text, 'NEEDLE')).toMatch(/^….*needle.*…$/);
  // The earliest hit decides, here at 0, so nothing is cut in front.
  expect(buildSnippet(`needle ${text}`, 'needle')).toMatch(/^needle.*…$/);
  expect([
    titleMatchScore('Fix Login', 'fix login'),
    titleMatchScore('Fix login flow', 'fix'),
    titleMatchScore('Quick fix', 'fix'),
  ]).toEqual([3, 2, 1]);
  // Four rows per result, capped at 200.
  expect([1, 20, 50, 100].map(threadSearchMessageLimit)).toEqual([4, 80, 200, 200]);
});
