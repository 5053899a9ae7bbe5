import { homedir } from 'node:os';
import { join, posix, resolve } from 'node:path';
import { harnessGlobalSkillPath, SHARED_GLOBAL_SKILL_PATH } from '../../../../lib/skills/native-skill-paths.ts';
import type { ChatPermissionScope } from '../../../../lib/types/pending-permission.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import { ASSISTANT_SPACE_ID, GLOBAL_BROWSER_PROJECT_ID, INBOX_PROJECT_ID } from '../../../../lib/types/thread.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { isRemoteVantleId } from '../../../../lib/vantles/vantle.ts';
import { isPawnThread } from '../../../../lib/workspace/thread-roles.ts';
import { canonicalPath, isInside } from '../../../base/contained-path.ts';
import { collectSuppliedPaths } from '../../user-supplied-paths.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { conversationFile } from '../prompts/conversation-file.ts';
import { resolveThreadPath } from '../threads/thread-paths.ts';
import { resolveProjectPath } from '../changes/turn-paths.ts';

/** What the turns of a conversation may touch without asking. */
export async function chatPermissionScope(host: ChatEngine, record: SessionRecord): Promise<ChatPermissionScope> {
  const { projectId, threadId, driverId } = record;
  const thread = await host.threadManager.getThread(projectId, threadId);
  const isRemote = isRemoteVantleId(thread?.settings?.vantleId);
  // Another machine's paths mean nothing here and stay as they are.
  const place = (...parts: string[]) =>
    isRemote ? posix.join(...parts.map((part) => part.replaceAll('\\', '/'))) : resolve(...parts);
  const projectPath = place(record.projectPath);
  const isChat = projectId === INBOX_PROJECT_ID || projectId === GLOBAL_BROWSER_PROJECT_ID;
  const workspace = host.storage.resolve(`chats-cwd/${threadId}`);
  const supplied = await suppliedPaths(host, record);
  const isSideChat = host.units['temporary-chats'].temporaryChatForSession(record.sessionId) !== undefined;
  const allowedPaths = [
    ...supplied,
    ...(isChat || isSideChat ? chatSkillPaths(driverId) : []),
    // Its agent is told to search there.
    ...(isChat ? [conversationFile(host.storage, { projectId, id: threadId })] : []),
  ];

  if (projectId === ASSISTANT_SPACE_ID)
    return { allowedPaths, scratchPaths: [], workspaceRoots: [projectPath], restrictToAllowed: false };
  if (isChat) {
    const wholeSystem = thread?.settings?.fileSystemMode === true;
    // A pawn works in the folder of who spawned it.
    const ownFolder = thread && isPawnThread(thread) ? await resolveThreadPath(host, projectId, threadId) : workspace;
    return {
      allowedPaths,
      scratchPaths: [isRemote || projectId === GLOBAL_BROWSER_PROJECT_ID ? projectPath : ownFolder],
      workspaceRoots: wholeSystem ? [projectPath] : [],
      restrictToAllowed: !wholeSystem,
    };
  }
  return {
    allowedPaths,
    scratchPaths: [workspace, place(projectPath, '.tdl')],
    workspaceRoots: thread?.workingDirectory && !isRemote ? await ownRoot(host, thread, projectPath) : [],
    restrictToAllowed: false,
  };
}

/**
 * A folder the thread has to itself. The project's own folder is the user's, also when a link or another spelling leads
 * there: whatever counts as the thread's may be deleted without asking.
 */
async function ownRoot(host: ChatEngine, thread: Thread, projectPath: string): Promise<string[]> {
  try {
    const root = resolve(projectPath, thread.workingDirectory);
    const usersFolder = await resolveProjectPath(host, thread.projectId);
    const [own, ...others] = await Promise.all([root, projectPath, usersFolder].map(canonicalPath));
    return own === undefined || others.some((path) => isInside(own, path)) ? [] : [root];
  } catch {
    return [];
  }
}

/** A chat may read what its agent is told to follow. */
function chatSkillPaths(harnessId: string): string[] {
  const folders = new Set([SHARED_GLOBAL_SKILL_PATH, harnessGlobalSkillPath(harnessId) ?? SHARED_GLOBAL_SKILL_PATH]);
  return [...folders].map((folder) => join(homedir(), folder.slice('~/'.length)));
}

async function suppliedPaths(
  { state, threadManager }: ChatEngine,
  { projectId, threadId, projectPath }: SessionRecord,
): Promise<string[]> {
  const known = state.chatAttachmentAllowlists.get(threadId);
  if (known) return known;
  const paths = await collectSuppliedPaths(await threadManager.loadMessageRecords(projectId, threadId), projectPath);
  state.chatAttachmentAllowlists.set(threadId, paths);
  return paths;
}
