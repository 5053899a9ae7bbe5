/*
 * Checks how words typed below a question are matched with its options, and how the composer hands
 * them to a card and gets them back when the card closes without taking them. The matching tests
 * are plain calls of optionsMeant. The last test builds just the stores and functions that
 * answerByComposer reads, and moves them on step by step, so the order of its statements matters.
 */
import { expect, test, vi } from 'vitest';
import type { Thread } from '../../lib/types/thread.ts';
import { EMPTY_DRAFT, type Draft } from '../state/drafts.ts';
import type { ElementComment } from '../state/element-comments.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { answerByComposer, optionsMeant, wordTakers } from './words-for-cards.ts';

/**
 * The last label is itself a number. "10" finds it by its label, before numbers are taken as
 * places, and there is no tenth option; "4" names neither a label nor a place, so it means
 * nothing.
 */
const file = [{ label: 'Yes, create it (recommended)' }, { label: 'No' }, { label: '10' }];

test.for([
  ['1', false, ['Yes, create it (recommended)']],
  ['yes create it', false, ['Yes, create it (recommended)']],
  ['2.', false, ['No']],
  ['10', false, ['10']],
  ['1, 2', true, ['Yes, create it (recommended)', 'No']],
  ['1, 2', false, []],
  ['4', false, []],
  ['No, only a small one', false, []],
  ['?', false, []],
  ['２', false, ['No']],
  ['١، ٢', true, ['Yes, create it (recommended)', 'No']],
] as const)('“%s” below a question (several: %s) means %s', ([words, isMultiple, meant]) => {
  expect(optionsMeant(words, file, isMultiple)).toEqual(meant);
});

test('where the options are amounts, a number is one, too', () => {
  // "2" is a label as it stands. "3" would be the third place, but "8 workers" begins with the
  // amount 8, so nothing is meant.
  const options = ['2', '4', '8 workers'].map((label) => ({ label }));
  expect(['2', '3'].map((words) => optionsMeant(words, options, false))).toEqual([['2'], []]);
});

test('of options that differ in signs or accents alone, the one that was written is meant', () => {
  const options = ['C', 'C++', 'C#', 'की', 'का', 'الأول'].map((label) => ({ label }));
  for (const { label } of options) expect(optionsMeant(label, options, false)).toEqual([label]);
  // Without its signs this is the same as "C", "C++" and "C#", and three matches are as good as
  // none.
  expect(optionsMeant('c!', options, false)).toEqual([]);
  expect(optionsMeant('الاول', options, false)).toEqual(['الأول']);
});

test('words for a question that closes at that moment are back in the composer, and those begun before it came are a message', async () => {
  const comment = { id: 'c', words: 'Too sm' } as ElementComment;
  const draft = new Store<Draft>({ ...EMPTY_DRAFT, text: 'Weekly', comment });
  const asked = (createdAt: number) => new Map([['t', [{ kind: 'question', id: 'q', request: { createdAt } }]]]);
  const cards = new Store(asked(Date.now()));
  let begunAt = Date.now();
  const drafts = { of: () => draft, begunAt: () => begunAt, change: (_thread: Thread, next: Draft) => draft.set(next) };
  const outbox = { awaits: vi.fn(() => false) };
  const workspace = { drafts, outbox, waiting: { cards } } as unknown as Workspace;
  const thread = { id: 't' } as Thread;
  // The card goes before the answer is false. Were it still there when the promise settles, the
  // words would not be put back into the draft.
  wordTakers(workspace).set('q', async () => {
    cards.set(new Map());
    return false;
  });
  // Here the draft was begun at the moment the question came, so the words stay in the composer as
  // a message.
  expect([answerByComposer(workspace, thread), draft.get().text]).toEqual([false, 'Weekly']);
  // The question now comes one second after the old beginning and the draft two seconds after it,
  // so the draft was begun a second after the question.
  cards.set(asked(begunAt + 1_000));
  begunAt += 2_000;
  // A picture that is still on its way belongs to them, and no card takes one.
  outbox.awaits.mockReturnValueOnce(true);
  // The first call meets the picture that is awaited and takes nothing; the second finds the
  // outbox free and hands the words over.
  expect([1, 2].map(() => answerByComposer(workspace, thread))).toEqual([false, true]);
  // One that is being written on a page is no part of them.
  expect(draft.get()).toEqual({ ...EMPTY_DRAFT, comment });
  // This is typed before the card's promise has settled, so the words that come back must go in
  // front of it and not replace it.
  draft.set({ ...draft.get(), text: 'And then' });
  await expect.poll(() => draft.get().text).toBe('Weekly\n\nAnd then');
});
