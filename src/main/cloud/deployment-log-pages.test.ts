import { afterEach, expect, test, vi } from 'vitest';
import { DeploymentLogPageCache, prepareDeploymentLog, readPreparedDeploymentLogPage } from './deployment-log-pages.ts';

afterEach(() => void vi.useRealTimers());

test.each([
  ['', ['']],
  ['[]', ['']],
  ['[1] a\r\nb\nc\nlonger than a page\nd\n', ['d', 'longer than a page', 'b\nc', '[1] a']],
  ['[{"a":"}\\"]"}, 7, {"b":[{}]},{},{"cut":"of', ['[{}]', '[{"b":[{}]}]', '[{"a":"}\\"]"}]']],
])('%j is paged backward, each item once and whole', (payload, expected) => {
  const prepared = prepareDeploymentLog(payload);
  const pages = [readPreparedDeploymentLogPage(prepared, '999', 8)];
  for (let cursor; (cursor = pages.at(-1)?.cursor);) pages.push(readPreparedDeploymentLogPage(prepared, cursor, 8));
  expect(pages.map(({ log }) => log)).toEqual(expected);
});

test('the cache is bounded by age, count and size, and forgets the earliest fetched', () => {
  vi.useFakeTimers();
  const cache = new DeploymentLogPageCache(100, 2, 10);
  const keptAfter = (key: string, length: number) => {
    cache.set(key, 'x'.repeat(length));
    return ['a', 'b', 'c'].filter((each) => cache.get(each)).join('');
  };
  const rounds = [
    keptAfter('a', 5),
    keptAfter('b', 5),
    keptAfter('a', 5),
    keptAfter('c', 0),
    keptAfter('b', 11),
    keptAfter('c', 6),
  ];
  expect(rounds).toEqual(['a', 'ab', 'ab', 'ac', 'ac', 'c']);
  vi.advanceTimersByTime(100);
  expect(cache.get('c')).not.toBeNull();
  vi.advanceTimersByTime(1);
  expect(cache.get('c')).toBeNull();
});
