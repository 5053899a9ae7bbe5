import type { PermissionAskedEvent, PermissionRequest } from '../../../lib/types/agent-event.ts';
import type { ToolPart } from '../../../lib/types/agent-message.ts';
import type { AgentDriver } from '../../../lib/types/driver.ts';
import type { ChatPermissionScope, PendingPermission } from '../../../lib/types/pending-permission.ts';
import type { PermissionReply, PermissionRisk } from '../../../lib/types/permission.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';

export interface BrowserActionReview {
  approved: boolean;
  risk: PermissionRisk;
  reason: string;
}

/** Guarded actions of agents: judged by the policy, else put before the user. */
export class ChatEnginePermissions extends EngineUnit {
  /** Tells the pages itself. */
  async handlePermissionAsked(
    _driverId: string, _event: PermissionAskedEvent, _driver?: AgentDriver, _settleBrowserAction?: PendingPermission['settleBrowserAction'],
    _review?: BrowserActionReview,
  ): Promise<void> {
    throw notAvailable('Asking for permission');
  }

  async replyPermission(_projectId: string, _requestId: string, _reply: PermissionReply, _instruction?: string): Promise<void> {
    throw notAvailable('Answering a permission request');
  }

  /** For a thread or a side chat. */
  async listPermissions(_projectId: string, _threadId: string): Promise<PermissionRequest[]> {
    throw notAvailable('Listing permission requests');
  }

  /** After the protection of sensitive files was switched off. */
  async refreshSensitiveFilePermissions(): Promise<void> {
    throw notAvailable('Judging permission requests again');
  }

  schedulePermissionTimeout(_card: PendingPermission): void {
    throw notAvailable('Asking for permission');
  }

  /** Drops the card without an answer to its harness. */
  dropPendingPermission(card: PendingPermission): void {
    clearTimeout(card.timer);
    this.host.state.pendingPermissions.delete(card.request.id);
  }

  clearPendingPermissionsForSession(sessionId: string): void {
    for (const card of this.host.state.pendingPermissions.values()) {
      if (card.request.sessionId === sessionId) throw notAvailable('Clearing a permission request');
    }
  }

  async chatPermissionScope(_record: SessionRecord): Promise<ChatPermissionScope> {
    throw notAvailable('The files a chat may touch');
  }

  /** Notes the files a tool is about to create, while they do not exist yet. */
  trackToolCreations(_sessionId: string, _part: ToolPart, _projectPath: string): void {}

  dropSessionCreations(sessionId: string): void {
    this.host.state.agentCreatedFiles.delete(sessionId);
  }
}
