/*
 * Drives one BootGate per test through its public methods, with a reader parked before the outcome
 * is known and another that asks afterwards.
 */
import { expect, test } from 'vitest';
import { BootGate, BootUnavailableError } from './boot-gate.ts';

test('a published value answers waiting and later readers, and stays the first one', async () => {
  const gate = new BootGate<string>('test');
  const waiting = gate.read();
  expect(gate.peek()).toBeNull();
  gate.publish('first');
  // Both later calls find the published value and return early, so neither replaces it.
  gate.publish('second');
  gate.close('too late');
  expect(await Promise.all([waiting, gate.read()])).toEqual(['first', 'first']);
  expect(gate.peek()).toBe('first');
});

test('a closed gate fails its readers until something is published after all', async () => {
  const gate = new BootGate<string>('test');
  const waiting = gate.read();
  gate.close('The database did not open.');
  gate.close('another reason');
  await expect(waiting).rejects.toThrow(BootUnavailableError);
  await expect(gate.read()).rejects.toThrow('The database did not open.');
  // Publishing ignores the closed state, and a read looks for a value before it looks for a
  // reason.
  gate.publish('late');
  expect(await gate.read()).toBe('late');
});
