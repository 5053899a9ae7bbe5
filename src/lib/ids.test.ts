/*
 * Checks the order of message ids within and across clock readings, and the fixed digits of
 * time-based UUIDs, with times that the test sets itself.
 */
import { expect, test } from 'vitest';
import { MessageIdSource, messageId, uuidv7 } from './ids.ts';

test('message ids ascend within a millisecond and restart with each clock reading', () => {
  let now = 1_790_000_000_123;
  const source = new MessageIdSource(() => now);
  // Rebuilds the expected digits independently: milliseconds times 4096 plus the count, cut to 48
  // bits, as 12 hex digits. The slices from 4 to 16 skip "msg_" and stop before the random tail.
  const time = (at: number, count: number): string =>
    ((BigInt(at) * 4096n + BigInt(count)) % (1n << 48n)).toString(16).padStart(12, '0');

  const burst = Array.from({ length: 4096 }, () => source.next());
  expect(burst[0]!.slice(4, 16)).toBe(time(now, 1));
  // The 4096th count no longer fits in its 12 bits and carries, so it reads as count 0 of the next
  // millisecond and the order still holds.
  expect(burst[4095]!.slice(4, 16)).toBe(time(now + 1, 0));
  expect(burst.toSorted()).toEqual(burst);

  // A clock set back counts as a new reading: the count starts at 1 again, and the id sorts before
  // the burst.
  now -= 5;
  expect(source.next().slice(4, 16)).toBe(time(now, 1));
  expect(messageId()).toMatch(/^msg_[0-9a-f]{12}[0-9A-Za-z]{14}$/);
});

test('UUIDs carry their time, version and variant', () => {
  const id = uuidv7(0x0192_3456_789a);
  expect(id).toMatch(/^01923456-789a-7[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
  expect(uuidv7()).not.toBe(uuidv7());
});
