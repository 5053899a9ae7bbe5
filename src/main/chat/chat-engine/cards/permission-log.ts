/*
 * Turns an answered permission request into one JSON line and appends it to the daily log through
 * the host's storage. Patterns, the policy's reason and the scope's paths pass through `redact`
 * before the line is serialized, and a failed append goes to the host's log.
 */
import { redact } from '../../../../lib/secrets/redaction.ts';
import type { PendingPermission } from '../../../../lib/types/pending-permission.ts';
import type { PermissionReply } from '../../../../lib/types/permission.ts';
import { dailyLogRelativePath } from '../../../base/log-paths.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** The diagnostics report reads it back. */
export const PERMISSION_EVENTS_LOG_FILE = 'permission-events.jsonl';

/** One line of the day's decisions. Never rejects. */
export async function recordPermissionDecision(
  host: ChatEngine,
  { request, session, driverId, policy }: Pick<PendingPermission, 'request' | 'session' | 'driverId' | 'policy'>,
  reply: PermissionReply,
  decidedBy: string,
): Promise<void> {
  // `JSON.stringify` leaves out undefined values, so a decision whose policy required no approval
  // has no `expiresAt` key at all.
  const line = {
    requestId: request.id,
    sessionId: request.sessionId,
    projectId: session.projectId,
    threadId: session.threadId,
    turnId: session.activeTurnId,
    driverId,
    permission: request.permission,
    patterns: request.patterns.map(redact),
    risk: policy.risk,
    reason: redact(policy.reason),
    scope: { ...policy.scope, paths: policy.scope.paths.map(redact) },
    expiresAt: policy.approval.required ? policy.approval.expiresAt : undefined,
    reply,
    decidedBy,
    timestamp: Date.now(),
  };
  // The append is awaited inside the `try`, or its rejection would reach the caller.
  try {
    await host.storage.appendRaw(dailyLogRelativePath(PERMISSION_EVENTS_LOG_FILE), `${JSON.stringify(line)}\n`);
  } catch (error) {
    host.log.error('Permission audit write failed:', error);
  }
}
