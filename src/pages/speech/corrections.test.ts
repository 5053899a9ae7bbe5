/*
 * Checks how a dictated text is told apart from what was typed around it, and when a correction is
 * passed on. The first two tests call the pure functions; the last runs the whole path from note
 * to learn against a faked workspace.
 */
import { expect, test } from 'vitest';
import type { Thread } from '../../lib/types/thread.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { correctedText, correctionsOf, joinDictated } from './corrections.ts';

test('what a message made of a dictated text is told from what stood before it', () => {
  const dictated = joinDictated(undefined, 'Please ', 'by milk');
  // The leading “Please” is cut off before comparing; in the next case it is gone, so the whole
  // message counts as the correction.
  expect(correctedText(dictated, 'Please buy milk')).toBe('buy milk');
  expect(correctedText(dictated, 'Kindly buy milk')).toBe('Kindly buy milk');
  for (const untouched of ['Please by milk', 'Please by milk and bread', 'Please'])
    expect(correctedText(dictated, untouched)).toBeUndefined();
});

test('dictations of one message are compared together, and one that was deleted is forgotten', () => {
  const first = joinDictated(undefined, '', 'by milk');
  // The longer composer text continues the first dictation, while an empty one starts afresh.
  expect(joinDictated(first, 'buy milk ', 'and bred')).toEqual({ before: '', text: 'by milk and bred' });
  expect(joinDictated(first, '', 'nothing')).toEqual({ before: '', text: 'nothing' });
});

test('a correction is looked at only where a model will read what it teaches', async () => {
  const asked: string[] = [];
  const config = new Store({ sound: { localCleanupEnabled: true, remoteCleanupEnabled: false } });
  const invoke = async (channel: string) => {
    asked.push(channel);
    return { ok: true, value: [] };
  };
  const corrections = correctionsOf({ api: { on() {}, invoke }, settings: { config } } as unknown as Workspace);
  // Notes anew on each call, since learn forgets the dictation even when it asks nothing.
  const correct = () => {
    corrections.note('t', '', 'by milk');
    return corrections.learn({ id: 't', projectId: 'p' } as Thread, 'buy milk');
  };
  await correct();
  expect(asked).toEqual([]);
  config.set({ sound: { localCleanupEnabled: true, remoteCleanupEnabled: true } });
  await correct();
  expect(asked).toEqual(['speech:observeCorrection']);
});
