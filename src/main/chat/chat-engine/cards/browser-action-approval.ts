/*
 * Puts a browser action through the permission flow and waits for the decision. The session must
 * belong to the project and thread that the request names, or the call throws before anything is
 * asked. The callback given to handlePermissionAsked then settles the promise that the caller
 * awaits.
 */
import { randomUUID } from 'node:crypto';
import {
  BROWSER_ACTION_PERMISSION,
  type BrowserActionDecision,
  type BrowserActionRequest,
} from '../../../../lib/types/browser/browser-agent.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** Judged and shown like a harness's own request, but the answer goes to the browser. */
export async function requestBrowserActionApproval(
  { sessionRegistry, state, units }: ChatEngine,
  { sessionId = '', projectId, threadId, operation, action, origin, pageUrl, review, control }: BrowserActionRequest,
): Promise<BrowserActionDecision> {
  const session = sessionRegistry.get(sessionId);
  if (session?.projectId !== projectId || session.threadId !== threadId)
    throw new Error('The browser action has no active conversation session');
  // A refusal is no error: it resolves with approved false and the alternative, if one was given.
  const decision = Promise.withResolvers<BrowserActionDecision>();
  const permission = {
    id: randomUUID(),
    sessionId,
    permission: BROWSER_ACTION_PERMISSION,
    patterns: [],
    metadata: { surface: `browser.${operation}`, description: action, origin, pageUrl, ...(control && { control }) },
  };
  try {
    await units.permissions.handlePermissionAsked(
      session.driverId,
      { type: 'permission.asked', sessionId, permission },
      undefined,
      (approved, alternative) => decision.resolve({ approved, alternative }),
      review,
    );
  } catch (error) {
    // A card may already be registered when asking fails. It is dropped, since the caller gets the
    // error and no longer waits for an answer.
    const card = state.pendingPermissions.get(permission.id);
    if (card) units.permissions.dropPendingPermission(card);
    throw error;
  }
  return decision.promise;
}
