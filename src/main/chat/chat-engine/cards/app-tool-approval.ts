import { randomUUID } from 'node:crypto';
import type { PermissionRequest } from '../../../../lib/types/agent-event.ts';
import type { BrowserActionReview } from '../../../../lib/types/browser/browser-agent.ts';
import type { TurnContext } from '../../../utilities/utility-orchestration-service/turn-state.ts';
import type { ChatEngine } from '../chat-engine.ts';

/**
 * Judges what one of the app's own tools is about to do, and shows it, like a harness's own request. What it throws is the
 * sentence that the agent reads.
 */
export async function approveAppTool(
  host: ChatEngine,
  { harnessId, sessionId }: Pick<TurnContext, 'harnessId' | 'sessionId'>,
  request: Pick<PermissionRequest, 'permission' | 'patterns' | 'metadata'>,
  review?: BrowserActionReview,
): Promise<void> {
  const answer = Promise.withResolvers<void>();
  await host.units.permissions.handlePermissionAsked(
    harnessId,
    {
      type: 'permission.asked',
      sessionId,
      permission: { id: `tdl-tool-${randomUUID()}`, sessionId, ...request },
    },
    undefined,
    (approved, instruction = 'Do not do it in another way.') => {
      if (approved) answer.resolve();
      else answer.reject(new Error(`The user rejected this action. ${instruction}`));
    },
    review,
  );
  return answer.promise;
}
