/*
 * Derives from a thread's project and settings the rights its agent gets for a turn. A chat
 * without a file system mode is held to a fixed list of tools and, unless its permission level is
 * a Vantle mode, to 'auto_review'.
 */
import { isVantleMode } from '../../../../lib/permission-level.ts';
import type { TurnRights } from '../../../../lib/types/driver.ts';
import { ASSISTANT_SPACE_ID, GLOBAL_BROWSER_PROJECT_ID, INBOX_PROJECT_ID } from '../../../../lib/types/thread.ts';
import type { ThreadSettings } from '../../../../lib/types/thread.ts';

/** What a chat without access to the file system may use. */
const CHAT_WORKSPACE_TOOLS = ['read', 'write', 'edit', 'glob', 'grep', 'webfetch', 'websearch'];

export function isChat(projectId: string): boolean {
  return projectId === INBOX_PROJECT_ID || projectId === GLOBAL_BROWSER_PROJECT_ID;
}

/** The settings with which a conversation runs, and its agent's rights. */
export function turnAccess(projectId: string, settings: ThreadSettings): TurnRights & { settings: ThreadSettings } {
  const restricted = isChat(projectId) && !settings.fileSystemMode;
  const reviewed = restricted && !isVantleMode(settings.permissionLevel ?? 'auto_review');
  const agent = agentOf(projectId, settings);
  // The caller's settings are never changed: a new level goes into a copy.
  return {
    settings: reviewed ? { ...settings, permissionLevel: 'auto_review' } : settings,
    ...(restricted && { allowedTools: CHAT_WORKSPACE_TOOLS }),
    ...(agent && { agent }),
  };
}

function agentOf(projectId: string, { fileSystemMode }: ThreadSettings): string | undefined {
  if (projectId === ASSISTANT_SPACE_ID) return 'tdl-assistant';
  // For an ordinary project turnAccess then leaves the agent key out, instead of setting it to
  // undefined.
  if (!isChat(projectId)) return undefined;
  return fileSystemMode ? 'tdl-chat-fs' : 'tdl-chat';
}
