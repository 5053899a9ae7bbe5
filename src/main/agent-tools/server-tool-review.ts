/*
 * Decides whether a call of a server's tool may run at once or needs approval first. Returning
 * lets the call go ahead; a refusal reaches the caller as a rejected promise.
 */
import { isUnrestrictedLevel } from '../../lib/permission-level.ts';
import type { BrowserActionReview } from '../../lib/types/browser/browser-agent.ts';
import { SERVER_TOOL_PERMISSION } from '../../lib/types/permission.ts';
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
  reason: 'Its server does not say that this tool only reads.',
};

/** Asks before a server's tool may change something. */
export function serverToolReview(host: ChatEngine): GatewayExecutors['serverTool'] {
  return async ({ utility, operation, input, hints, isTrusted }, context) => {
    // A read-only hint is looked at first, so it wins over a destructive hint on the same tool.
    if (isUnrestrictedLevel(context.permissionLevel) || isTrusted || hints?.readOnlyHint) return;
    // Runs of characters other than letters and digits become one underscore: `Issue Tracker` with
    // `close` gives `mcp__Issue_Tracker__close`.
    const tool = `mcp__${utility.name.trim().replace(/[^\p{L}\p{N}]+/gu, '_')}__${operation}`;
    const metadata = { tool, input, serverId: utility.id };
    const review = hints?.destructiveHint ? DESTROYS : SAYS_NOTHING;
    await approveAppTool(host, context, { permission: SERVER_TOOL_PERMISSION, patterns: [], metadata }, review);
  };
}
