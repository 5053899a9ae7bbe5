/*
 * Feeds hand-made records to the hook under a fake clock and collects the request ids it answers,
 * in order.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ClaudeCommandHook } from './claude-command-hook.ts';

afterEach(() => vi.useRealTimers());

test('a command waits for what others make of it, and only once for a hook that goes on in the background', () => {
  vi.useFakeTimers();
  const answered: string[] = [];
  const hook = new ClaudeCommandHook((line) => answered.push(JSON.parse(line).response.request_id));
  const runs = (subtype: string, id: string) =>
    hook.follow({ type: 'system', subtype, hook_event: 'PreToolUse', hook_id: id });
  const asks = (id: string, subtype = 'hook_callback') =>
    hook.follow({ type: 'control_request', request_id: id, request: { subtype, tool_name: 'Bash' } });

  runs('hook_started', 'watcher');
  asks('first');
  vi.advanceTimersByTime(9_000);
  expect(answered).toEqual([]);
  vi.advanceTimersByTime(1_000);
  expect(answered).toEqual(['first']);
  // This permission request makes the hook count the one still running, `watcher`, as background
  // and clear its set, so from here one running hook delays nothing.
  asks('card', 'can_use_tool');

  runs('hook_started', 'next watcher');
  runs('hook_started', 'rewriter');
  asks('second');
  expect(answered).toEqual(['first']);
  // Two were running against one in the background, so `second` waited; this end leaves one, and
  // it is answered without the clock moving.
  runs('hook_response', 'rewriter');
  expect(answered).toEqual(['first', 'second']);
});
