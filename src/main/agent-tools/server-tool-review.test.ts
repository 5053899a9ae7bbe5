/*
 * Drives the reviewer against a test engine and answers its permission cards as a user would. It
 * shows that a lasting approval covers one tool in one thread: waiting and later calls of that
 * tool go through, while another operation still asks.
 */
import { expect, test, vi } from 'vitest';
import type { PermissionReply } from '../../lib/types/permission.ts';
import type { McpUtility } from '../../lib/types/utility.ts';
import { registerSession } from '../chat/chat-engine/sessions/session-registry.ts';
import { TEST_PROJECT, testEngine } from '../chat/chat-engine/test-engine.ts';
import type { ToolContext } from '../utilities/utility-orchestration-service/gateway-executors.ts';
import { serverToolReview } from './server-tool-review.ts';

test('a tool that was allowed for good is not asked for again in its thread', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  const { id: threadId } = await running.createThread('thread');
  registerSession(engine, {
    sessionId: 'session',
    projectId: TEST_PROJECT,
    threadId,
    projectPath: '/barn',
    permissionLevel: 'auto_review',
    driverId: 'claude-code',
  });
  // `auto_review` is chosen so that calls do reach the approval step; an unrestricted level would
  // return before it.
  const context = { threadId, sessionId: 'session', harnessId: 'claude-code', permissionLevel: 'auto_review' };
  const utility = { id: 'tracker', name: 'Tracker' } as McpUtility;
  const { permissions } = engine.units;
  const review = async (operation: string, reply?: PermissionReply) => {
    // Without hints or trust no early exit applies, so each call counts as one whose server says
    // nothing.
    const call = { utility, operation, input: {}, hints: undefined, isTrusted: false };
    // Not awaited yet: the promise may settle only once a card is answered below.
    const settled = serverToolReview(engine)(call, context as ToolContext);
    // Without a `reply` no card is answered, so such a call has to be settled by an earlier or
    // parallel approval, or the test times out.
    if (reply) {
      const [card] = await vi.waitUntil(async () => {
        const cards = await permissions.listPermissions(TEST_PROJECT, threadId);
        return cards.length > 0 && cards;
      });
      expect(card?.policy?.always).toBe('for this tool, in this conversation');
      await permissions.replyPermission(TEST_PROJECT, card?.id ?? '', reply);
    }
    return settled;
  };
  await review('close', 'once');
  // One answer holds for all that waits.
  const meanwhile = review('close');
  await review('close', 'always');
  await meanwhile;
  // Passes with no reply, because the lasting approval is already in place.
  await review('close');
  // `open` gives the tool name `mcp__Tracker__open`, which the approval of `close` does not cover.
  await expect(review('open', 'reject')).rejects.toThrow('The user rejected this action.');
});
