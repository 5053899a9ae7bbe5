import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { isUnrestrictedLevel } from '../../lib/permission-level.ts';
import type { BrowserActionReview } from '../../lib/types/browser/browser-agent.ts';
import { approveAppTool } from '../chat/chat-engine/cards/app-tool-approval.ts';
import type { ChatEngine } from '../chat/chat-engine/chat-engine.ts';
import type { GatewayExecutors } from '../utilities/utility-orchestration-service/gateway-executors.ts';

const DESTROYS: BrowserActionReview = {
  approved: false,
  risk: 'critical',
  reason: 'Its server says that this tool can delete or overwrite.',
};
const SAYS_NOTHING: BrowserActionReview = {
  approved: false,
  risk: 'high',
  reason: 'Its server does not say that this tool only reads. “Allow always” holds for it in this conversation.',
};

/** Asks before a server's tool may change something. */
export function serverToolReview(host: ChatEngine): GatewayExecutors['serverTool'] {
  const allowed = new Set<string>();
  const cards = new KeyedQueue();
  return async ({ utility, operation, input, hints, isTrusted }, context) => {
    if (isUnrestrictedLevel(context.permissionLevel) || isTrusted || hints?.readOnlyHint) return;
    const destroys = hints?.destructiveHint === true;
    const key = JSON.stringify([context.threadId, utility.id, operation]);
    // Calls that come together would otherwise ask again for what the first answer has allowed.
    await cards.run(key, async () => {
      if (!destroys && allowed.has(key)) return;
      const tool = `mcp__${utility.name.trim().replace(/[^\p{L}\p{N}]+/gu, '_')}__${operation}`;
      const request = { permission: 'server_tool', patterns: [], metadata: { tool, input } };
      const { always } = await approveAppTool(host, context, request, destroys ? DESTROYS : SAYS_NOTHING);
      if (always) allowed.add(key);
    });
  };
}
