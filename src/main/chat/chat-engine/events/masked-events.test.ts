import { afterEach, expect, test, vi } from 'vitest';
import { addSecretMask, forgetSecretMasks } from '../../../base/secret-masks.ts';
import { maskingListener } from './masked-events.ts';

afterEach(() => {
  forgetSecretMasks('t');
  vi.useRealTimers();
});

test('the last letter of an answer that pauses is shown, although a secret begins with it', () => {
  vi.useFakeTimers();
  addSecretMask('t', 'tok-4711');
  let shown = '';
  const listen = maskingListener(
    () => 't',
    (event) => {
      if (event.type === 'message.part.delta') shown += event.delta;
    },
  );
  const say = (...deltas: string[]): string => {
    for (const delta of deltas)
      listen({ type: 'message.part.delta', sessionId: 's', messageId: 'm', partId: 'p', field: 'text', delta });
    return shown;
  };
  expect(say('Still at it')).toBe('Still at i');
  vi.runAllTimers();
  expect(shown).toBe('Still at it');
  expect(say(', it', ' is t', 'ok-47')).toBe('Still at it, it is ');
  vi.runAllTimers();
  expect(say('11, t')).toBe('Still at it, it is [REDACTED], ');
  vi.runAllTimers();
  expect(say('ok-4711.')).toBe('Still at it, it is [REDACTED], t[REDACTED].');
});
