/*
 * Exercises referencesOf with two threads of one title and with two paths of which one begins the
 * other.
 */
import { expect, test } from 'vitest';
import type { DraftReference } from './drafts.ts';
import { referencesOf } from './prompt-references.ts';

const thread = (threadId: string): DraftReference => ({
  kind: 'thread',
  word: 'Fix-the-tests',
  threadId,
  projectId: 'p',
  title: 'Fix the tests',
});
const path = (word: string): DraftReference => ({ kind: 'file', word, path: word });

test('a message names what was chosen last behind each @, though other things have the same name', () => {
  const references = [thread('june'), path('src'), thread('july'), path('src/a.ts')];
  const named = (text: string) => {
    const { promptReferences, projectReferences } = referencesOf({ text, files: [], references });
    return [...promptReferences.map(({ threadId }) => threadId), ...projectReferences.map((each) => each.path)];
  };
  // One mention for two threads: june has two candidates from its place on and falls out, july has
  // one and stays.
  expect(named('Go on as in @Fix-the-tests, in @src/a.ts.')).toEqual(['july', 'src/a.ts']);
  // Two mentions keep both threads; results follow the order of choosing, not that of the text.
  expect(named('Compare @Fix-the-tests and @Fix-the-tests, and look into @src and @src/a.ts')).toEqual([
    'june',
    'july',
    'src',
    'src/a.ts',
  ]);
  expect(named('Nothing')).toEqual([]);
});
