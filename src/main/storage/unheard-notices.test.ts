/*
 * Checks that notices raised with no listener, or with one that cannot show them, are kept and
 * then delivered once, in order.
 */
import { expect, test } from 'vitest';
import { followNotices, noticeOnce, tellUnheardNotices } from './unheard-notices.ts';

test('what happened without a window is told once, as soon as somebody can hear it', () => {
  const told: string[] = [];
  let hasWindow = false;
  const happens = (id: string) => noticeOnce({ id, type: 'error', message: id });
  happens('early');
  // Without a window this answers false and records nothing, so the notice stays unheard; `push`
  // answers the new length, hence true.
  followNotices(({ id }) => hasWindow && told.push(id) > 0);
  happens('behind a closed window');
  expect(told).toEqual([]);
  hasWindow = true;
  tellUnheardNotices();
  happens('early');
  tellUnheardNotices();
  expect(told).toEqual(['early', 'behind a closed window']);
});
