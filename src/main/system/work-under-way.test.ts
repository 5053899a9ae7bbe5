/*
 * Checks how sources that answer at once, later or with a failure show up in the waiting list and
 * in the immediate one.
 */
import { expect, test, vi } from 'vitest';
import type { Work } from '../../lib/types/work.ts';
import { WorkUnderWay } from './work-under-way.ts';

const named = (name: string): Work => ({ kind: 'server', name, endsWith: 'app' });
const names = (work: readonly Work[]): string[] => work.map(({ name }) => name);

// The first `now` has only the empty start value for the slow source, but sets off the look that
// fills it in.
test('what takes a look is listed after it, and without waiting as it was found last', async () => {
  const work = new WorkUnderWay();
  let running = [named('vite')];
  work.add(() => [named('agent')]);
  work.add(async () => running);
  work.add(() => Promise.reject(new Error('no ps')));
  expect(names(work.now())).toEqual(['agent']);
  await vi.waitFor(() => expect(names(work.now())).toEqual(['agent', 'vite']));
  running = [];
  expect(names(await work.list())).toEqual(['agent']);
  expect(names(work.now())).toEqual(['agent']);
});

// `list` turns the throw into a rejection, which counts as no work; `now` calls the source
// directly, so the throw gets through.
test('who can’t tell at once fails whoever asks at once, and nobody else', async () => {
  const work = new WorkUnderWay();
  work.add(() => {
    throw new Error('closed');
  });
  work.add(() => [named('vite')]);
  expect(() => work.now()).toThrow('closed');
  expect(names(await work.list())).toEqual(['vite']);
});
