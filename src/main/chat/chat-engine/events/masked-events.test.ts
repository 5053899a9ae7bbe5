/*
 * Checks that streamed text and failure reports leave the masking listener without the secrets in
 * them. The first test moves the hold-back timers with fake time; the second sends one failure in
 * three event shapes and as a stored message.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { harnessFailureIssue } from '../../../../lib/providers/provider-issue.ts';
import type { AgentEvent } from '../../../../lib/types/agent-event.ts';
import { addSecretMask, forgetSecretMasks, maskMessages } from '../../../base/secret-masks.ts';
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
  // A single held letter is short enough to get a pause timer, so letting time run shows it.
  vi.runAllTimers();
  expect(shown).toBe('Still at it');
  expect(say(', it', ' is t', 'ok-47')).toBe('Still at it, it is ');
  // Six letters of the secret are held now, too many for a timer, so nothing more appears.
  vi.runAllTimers();
  expect(say('11, t')).toBe('Still at it, it is [REDACTED], ');
  vi.runAllTimers();
  // The pause had already shown the t, which cannot be taken back and so stands before the mask.
  expect(say('ok-4711.')).toBe('Still at it, it is [REDACTED], t[REDACTED].');
});

test('a refusal that repeats the key is told and kept without it', () => {
  const key = 'sk-corp-4711471147114711';
  const rawError = `401 {"message":"No such key","param":"${key}"}`;
  const issue = harnessFailureIssue(rawError, 'pi', 'Pi', { providerId: 'tdl-corp' });
  const told: AgentEvent[] = [];
  // No thread is known here, so no mask registered for one can do the work.
  const listen = maskingListener(
    () => undefined,
    (event) => told.push(event),
  );
  listen({ type: 'message.completed', sessionId: 's', messageId: 'm', error: rawError, rawError, issue });
  listen({ type: 'session.status', sessionId: 's', status: { state: 'error', issue } });
  listen({ type: 'session.error', sessionId: 's', error: rawError, issue });
  const kept = maskMessages(undefined, [{ id: 'm', role: 'assistant', parts: [], createdAt: 1, error: rawError }]);
  expect(told).toHaveLength(3);
  for (const each of [...told, ...kept]) {
    // The readable reason must survive, so blanking the whole error would fail too.
    expect(JSON.stringify(each)).toContain('No such key');
    expect(JSON.stringify(each)).not.toContain(key);
  }
});
