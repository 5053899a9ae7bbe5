/*
 * Checks when a registered turn ends and when it merely changes its connection, with the callback
 * for retired turns as the witness. Times are passed in as plain numbers, so no clock has to be
 * faked.
 */
import { expect, test, vi } from 'vitest';
import { VantleUtilityTurns } from './vantle-utility-turns.ts';

const HOUR = 3_600_000;

test('a turn that nobody uses for an hour ends, and what it started ends with it', () => {
  const retired = vi.fn<(turnId: string) => void>();
  const turns = new VantleUtilityTurns(retired);
  const register = (turnId: string) =>
    turns.register({ turnId, token: turnId, grants: [], utilities: [], client: 'test' }, 0);
  register('used');
  register('kept');
  register('idle');
  expect(turns.byToken('used', HOUR)).toMatchObject({ turnId: 'used' });
  expect(turns.keep('kept', HOUR)).toBe(true);
  // Exactly an hour is still allowed, so 'used' and 'kept' passed at HOUR and count from there.
  // One millisecond later 'idle', last used at 0, is over the limit.
  expect(turns.byToken('idle', HOUR + 1)).toBeUndefined();
  expect(retired).toHaveBeenCalledExactlyOnceWith('idle');
  expect(turns.byToken('kept', 2 * HOUR)).toMatchObject({ turnId: 'kept' });
  expect(turns.byToken('used', 2 * HOUR + 1)).toBeUndefined();
});

test('a turn whose connection to the app is made anew keeps what it started', () => {
  const retired = vi.fn<(turnId: string) => void>();
  const turns = new VantleUtilityTurns(retired);
  const [first, second] = ['http://127.0.0.1:1/x', 'http://127.0.0.1:2/x'];
  const register = (token: string, relayUrl: string) =>
    turns.register({ turnId: 'turn', token, grants: [], utilities: [], client: 'test', relayUrl }, 0);
  const turn = register('token', first);
  turns.disconnect('turn', first);
  expect(turn.relayUrl).toBeUndefined();
  expect(register('token', second)).toBe(turn);
  // The first relay may notice late.
  turns.disconnect('turn', first);
  expect(turns.retire('turn', first)).toBe(false);
  expect(turn.relayUrl).toBe(second);
  expect(retired).not.toHaveBeenCalled();
  // The same id with another token is a new turn, so the earlier one is retired first.
  register('another', second);
  expect(retired).toHaveBeenCalledExactlyOnceWith('turn');
});
