import { expect, test, vi } from 'vitest';
import type { PermissionReply } from '../../lib/types/permission.ts';
import type { McpUtility } from '../../lib/types/utility.ts';
import { registerSession } from '../chat/chat-engine/sessions/session-registry.ts';
import { TEST_PROJECT, testEngine } from '../chat/chat-engine/test-engine.ts';
import type { ToolContext } from '../utilities/utility-orchestration-service/gateway-executors.ts';
import { ServerToolReview } from './server-tool-review.ts';

test('a tool that was allowed for good is not asked for again in its thread, also after a restart', async () => {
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
  const context = { threadId, sessionId: 'session', harnessId: 'claude-code', permissionLevel: 'auto_review' };
  const utility = { id: 'tracker', name: 'Tracker' } as McpUtility;
  const review = async (review: ServerToolReview, reply?: PermissionReply) => {
    const call = { utility, operation: 'close', input: {}, hints: undefined, isTrusted: false };
    const settled = review.review(call, context as ToolContext);
    if (reply) {
      const [card] = await vi.waitUntil(async () => {
        const cards = await engine.units.permissions.listPermissions(TEST_PROJECT, threadId);
        return cards.length > 0 && cards;
      });
      await engine.units.permissions.replyPermission(TEST_PROJECT, card?.id ?? '', reply);
    }
    return settled;
  };
  await review(new ServerToolReview(engine), 'once');
  await review(new ServerToolReview(engine), 'always');
  const restarted = new ServerToolReview(engine);
  await review(restarted);
  await restarted.forgetThread(threadId);
  await expect(review(restarted, 'reject')).rejects.toThrow('The user rejected this action.');
});
