/*
 * Follows one Questions store through replacing, queueing, updating and answering, with a list
 * that records whose decline has run.
 */
import { expect, test } from 'vitest';
import { Questions, type Asked } from './questions.ts';

test('a question that comes late waits until the open one is answered, and the same one is asked once', () => {
  const questions = new Questions();
  const declined: string[] = [];
  const ask = (title: string, text = ''): Asked => ({
    title,
    text,
    confirm: 'Yes',
    run: () => undefined,
    decline: () => declined.push(title),
  });
  questions.set(ask('Stop?'));
  const again = ask('Stop?');
  // Same title and text, so it replaces the open question, and the replaced one is declined.
  questions.set(again);
  expect(declined).toEqual(['Stop?']);
  questions.set(ask('Delete?'));
  expect(questions.get()).toBe(again);
  questions.update((now) => now && { ...now, text: 'It works.' });
  expect(questions.get()).toMatchObject({ title: 'Stop?', text: 'It works.' });
  // Null answers the open question and brings up the waiting one.
  questions.set(null);
  expect(questions.get()?.title).toBe('Delete?');
  questions.update(() => null);
  expect(questions.get()).toBeNull();
  // Answering with null runs no decline.
  expect(declined).toHaveLength(1);
});
