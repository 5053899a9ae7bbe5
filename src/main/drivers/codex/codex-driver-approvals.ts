/*
 * Carries the user's decision on a pending Codex request back to the app server. A reply looks up
 * the request in the driver's shared `serverRequests` map, checks that it can still be answered,
 * and removes it. If a refusal comes with words, they are passed to the running turn first; then
 * the decision is written in the shape that the request's method expects.
 */
import { appRefusalIn } from '../../../lib/conversation/app-refusals.ts';
import { PermissionRequestGoneError } from '../../../lib/driver-errors.ts';
import type { PermissionAnswer } from '../../../lib/types/permission.ts';
import { recordOf, textOf } from '../../../lib/wire-readers.ts';
import type { CodexServerRequest } from './codex-app-server.ts';
import type { CodexBaseHost } from './codex-base-host.ts';
import type { CodexDriver } from './codex-driver.ts';
import { CODEX_MCP_APPROVAL_METHOD } from './codex-driver-questions.ts';

/** The user's answers to what Codex wants to do. */
export class CodexDriverApprovals {
  readonly #driver: CodexDriver;
  readonly #base: CodexBaseHost;

  constructor(driver: CodexDriver, base: CodexBaseHost) {
    this.#driver = driver;
    this.#base = base;
  }

  async replyPermission(
    _projectPath: string,
    requestId: string,
    reply: PermissionAnswer,
    message?: string,
    sessionId?: string,
  ): Promise<void> {
    const { activeTurns, serverRequests, units } = this.#driver;
    const request = serverRequests.get(requestId);
    // Requests that carry questions are not answered here. The session is compared just when the
    // caller names one, so leaving it out accepts the request of any session.
    const isOpen =
      request &&
      !request.questions &&
      !request.host.stopped &&
      (sessionId === undefined || sessionId === request.sessionId);
    if (!isOpen) {
      throw Object.assign(
        new PermissionRequestGoneError(sessionId ?? request?.sessionId ?? '', requestId, this.#base.name),
        {
          message: `Codex permission request is no longer pending: ${requestId}`,
        },
      );
    }
    // Removed before the first await: a second reply that arrives while `tellTurn` is pending
    // finds nothing and gets the error above, so one request can't be answered twice.
    serverRequests.delete(requestId);
    // Codex drops the words that come with a refusal.
    if (reply === 'reject' && message) {
      const active = activeTurns.get(request.sessionId);
      const itemId = textOf(request.params, 'itemId');
      // Refusals that `appRefusalIn` recognises are kept on the turn under the item's id. The map
      // is created at the first one.
      if (active && itemId && appRefusalIn(message)) (active.refusals ??= new Map()).set(itemId, message);
      // Awaited before the response goes out, so the words are handed over before Codex learns of
      // the refusal.
      await units.questions.tellTurn(request, message);
    }
    units.protocol.writeServerResponse(request, answerOf(request, reply, message));
  }
}

function answerOf({ method, params }: CodexServerRequest, reply: PermissionAnswer, message?: string): unknown {
  switch (method) {
    case 'item/permissions/requestApproval':
      // A refusal here is a grant of nothing: empty permissions. An acceptance hands back exactly
      // what was asked for, limited to the turn.
      return {
        permissions: reply === 'reject' ? {} : (recordOf(params, 'permissions') ?? {}),
        scope: 'turn',
      };
    case CODEX_MCP_APPROVAL_METHOD:
      return reply === 'reject'
        ? { action: 'decline', content: null, _meta: null }
        : { action: 'accept', content: {}, _meta: null };
    default:
      // Without an instruction the turn ends, and Codex must not go on until it hears of that.
      if (reply === 'reject' && message === undefined) return { decision: 'cancel' };
      // An empty message still counts as one: a rejection with `''` declines and doesn't cancel,
      // though `replyPermission` tells the turn nothing.
      return { decision: reply === 'reject' ? 'decline' : 'accept', ...(message !== undefined && { message }) };
  }
}
