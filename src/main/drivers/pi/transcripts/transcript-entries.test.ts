/*
 * Runs withLostResults over two messages against the tool results of a transcript. Just the
 * message with changed calls comes back, and its parts keep their order, so the expected states
 * line up with the calls.
 */
import { expect, test } from 'vitest';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import { withLostResults } from './transcript-entries.ts';

test('a call that ended without the app has its result, and one that was stopped stays so', () => {
  // Without an output the key itself is left off, which marks an aborted call as one that never
  // got its result.
  const call = (callID: string, output?: string, status: 'aborted' | 'running' = 'aborted') => ({
    id: callID,
    messageID: 'm',
    type: 'tool' as const,
    callID,
    tool: 'bash',
    state: { status, input: {}, time: { start: 1, end: 2 }, ...(output && { output }) },
  });
  const message = (id: string, ...parts: AgentMessage['parts']): AgentMessage => ({
    id,
    role: 'assistant',
    createdAt: 1,
    parts,
  });
  const result = (toolCallId: string, text: string, isError = false) => ({
    id: toolCallId,
    type: 'message',
    message: { role: 'toolResult', toolCallId, isError, timestamp: 9, content: [{ type: 'text', text }] },
  });
  // Its output and aborted status would normally keep this call as it is; leftRunning is what lets
  // the result replace "half".
  const begun = call('left', 'half');
  const left = { ...begun, state: { ...begun.state, error: 'Out of reach', metadata: { leftRunning: true } } };
  const told = withLostResults(
    [
      message('a', call('built'), call('tested', 'half', 'running'), call('stopped'), left),
      message('b', call('known', 'Command aborted')),
    ],
    [
      result('built', 'done'),
      result('tested', 'all green'),
      result('stopped', 'Command aborted', true),
      result('left', 'whole'),
      result('known', 'again'),
    ],
  );
  // Message b is absent because its aborted call already has an output and no leftRunning. The end
  // of 9 is the result's timestamp, in place of the call's own 2.
  expect(told).toMatchObject([
    {
      id: 'a',
      parts: [
        { state: { status: 'completed', output: 'done', time: { start: 1, end: 9 } } },
        { state: { status: 'completed', output: 'all green' } },
        { state: { status: 'aborted' } },
        { state: { status: 'completed', output: 'whole', metadata: {} } },
      ],
    },
  ]);
});
