import { readFile } from 'node:fs/promises';
import { isAbsolute, join, normalize, resolve } from 'node:path';
import { DEFAULT_AGENT_ID } from '../../../../lib/agents.ts';
import { featureArtifactDirectory, featureSlugFromTitle } from '../../../../lib/slug.ts';
import type { CompactionContext } from '../../../../lib/types/driver.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { validateEntityId } from '../../../../lib/validation.ts';
import { drivesPiOnVantle } from '../../../../lib/vantles/vantle.ts';
import { isPawnThread, usesThreadWorkspaceMount } from '../../../../lib/workspace/thread-roles.ts';
import { isUnderWay } from '../../../../lib/workspace/thread-status.ts';
import { OPENCODE_HARNESS_ID } from '../../../../lib/opencode-version.ts';
import { canonicalPath, formerPlace } from '../../../base/contained-path.ts';
import { isFile } from '../../../base/stored-files.ts';
import { threadWorkspaceDirectory } from '../../../threads/thread-workspaces.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { EndingThread } from './thread-teardown.ts';
import { ensureSession, threadAccountId } from './thread-session.ts';
import { resolveProjectPath } from '../changes/turn-paths.ts';
import { hasRoomToWait, startProcessAhead } from '../turns/process-ahead.ts';
import { isChat } from '../turns/turn-access.ts';
import { errorText } from '../../../../lib/error-text.ts';

/** The folder a thread's harness works in. */
export async function resolveThreadPath(host: ChatEngine, projectId: string, threadId: string): Promise<string> {
  const projectPath = await resolveProjectPath(host, projectId);
  const thread = await host.threadManager.getThread(projectId, threadId);
  if (!thread) throw new Error(`Thread not found: ${threadId}`);
  const { boundScope, scopeBucketId, workingDirectory, coordinatorThreadId } = thread;
  // Who spawned it looks at what it changed, and here no two threads share a scope.
  if (coordinatorThreadId && isPawnThread(thread) && usesThreadWorkspaceMount(projectId))
    return resolveThreadPath(host, projectId, coordinatorThreadId);
  if (boundScope) {
    const root = await host.scopeRoots.resolveCompatibilityRoot(boundScope.projectId, boundScope.scopeBucketId, true);
    if (!root)
      throw new Error(`Scope ${boundScope.scopeBucketId} of project ${boundScope.projectId} has no usable checkout`);
    return whereItLeads(root);
  }
  const workspace = threadWorkspaceDirectory(thread);
  if (workspace) {
    await host.storage.ensureDirectory(workspace);
    return host.storage.resolve(workspace);
  }
  const root = scopeBucketId ? await host.scopeRoots.resolveCompatibilityRoot(projectId, scopeBucketId) : null;
  return whereItLeads(root ?? resolve(projectPath, workingDirectory.trim()));
}

/** By that, agents name the files of a project that is a link. */
const whereItLeads = (folder: string): Promise<string> => canonicalPath(folder).catch(() => folder);

/** Where else agents may have kept sessions of a thread, newest first. */
export async function foldersLeft({ settings }: Partial<Thread>, projectPath: string): Promise<ReadonlySet<string>> {
  const left = (settings?.formerDirectories ?? []).map(({ path }) => formerPlace(path));
  return new Set((await Promise.all(left)).reverse()).difference(new Set([projectPath]));
}

/** Cleaning up after a thread must not fail because the folder of its scope is broken or gone. */
export async function resolveTeardownPath(host: ChatEngine, thread: EndingThread): Promise<string> {
  try {
    return await resolveThreadPath(host, thread.projectId, thread.id);
  } catch (error) {
    const reason = errorText(error);
    host.log.dev('Thread teardown fell back to the persisted directory', {
      threadId: thread.id,
      scopeBucketId: thread.scopeBucketId,
      reason,
    });
  }
  const directory = thread.workingDirectory?.trim() ?? '';
  if (isAbsolute(directory)) return normalize(directory);
  return resolve(await resolveProjectPath(host, thread.projectId), directory);
}

/** The plan a thread carries out, and how far it has come. */
export async function resolveThreadPlan(
  host: ChatEngine,
  projectPath: string,
  threadId: string,
): Promise<CompactionContext> {
  const row = host.database.get<{ project_id: string; feature_slug: string | null; title: string | null }>(
    'SELECT project_id, feature_slug, title FROM threads WHERE id=?',
    threadId,
  );
  const slug = row?.feature_slug;
  const folder =
    slug && featureSlugFromTitle(slug) === slug
      ? join(projectPath, featureArtifactDirectory(slug))
      : row &&
        (await threadWorkDirectory(host, projectPath, {
          projectId: row.project_id,
          id: threadId,
          title: row.title ?? '',
        }));
  const [plan, progress] = await Promise.all(
    ['plan.md', 'progress.md'].map((name) => readDocument(folder && join(folder, name))),
  );
  return {
    plan: plan?.text ?? null,
    progress: progress?.text ?? null,
    planPath: plan?.path ?? null,
    progressPath: progress?.path ?? null,
  };
}

/** A thread's own folder of notes, once it holds a plan. */
async function threadWorkDirectory(
  { state }: ChatEngine,
  projectPath: string,
  thread: Pick<Thread, 'projectId' | 'id' | 'title'>,
): Promise<string | undefined> {
  const root = join(projectPath, await state.generatedArtifactService.projectArtifactDirectory(thread));
  for (const folder of [root, join(root, thread.id)]) if (await isFile(join(folder, 'plan.md'))) return folder;
  return undefined;
}

/** Whoever waits for the first turn in a large project waits for its files. Never rejects: the turn reads what is missing. */
export async function readFilesAhead(host: ChatEngine, thread: Thread): Promise<void> {
  const { projectId, id } = thread;
  try {
    // What lies on another machine is not followed.
    if (host.state.vantleChat?.remote(thread) || drivesPiOnVantle(thread.settings)) return;
    const projectPath = await resolveThreadPath(host, projectId, id);
    await host.checkpointManager.prepareTurn({ projectId, projectPath, includeGitMetadata: !isChat(projectId) });
  } catch (error) {
    host.log.dev('The files of a project were not read ahead:', error);
  }
}

/**
 * Brings a thread's harness up before its next prompt, which may be a guess: that is worth nothing but memory that is free.
 * False when there was nothing to warm.
 */
export async function warmThreadSession(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  isGuess = false,
): Promise<boolean> {
  validateEntityId(projectId, 'Project ID');
  validateEntityId(threadId, 'Thread ID');
  try {
    const thread = await host.threadManager.getThread(projectId, threadId);
    // Another agent may be chosen already while one works, or waits for the user or its provider. The thread stays with that
    // one until a message goes to the other.
    if (!thread || isUnderWay(thread.status) || host.sessionRegistry.get(thread.sessionId ?? '')?.activeTurnId)
      return false;
    if (host.units['turns-send-prompt'].isStarting(threadId)) return false;
    if (isGuess && !(await hasRoomToWait(host))) return false;
    if (host.state.vantleChat?.remote(thread)) {
      await ensureSession(host, projectId, threadId);
      return true;
    }
    const { harnessId = DEFAULT_AGENT_ID } = thread.settings ?? {};
    // Before a guess, the turn that has just ended has read them.
    if (!isGuess) void readFilesAhead(host, thread);
    if (harnessId === OPENCODE_HARNESS_ID && host.state.openCodeDriverIsV2) return false;
    const accountId = await threadAccountId(host, thread, thread.settings ?? {});
    const { driver, projectPath } = await host.units.turns.resolve(projectId, harnessId, threadId, accountId);
    if (!driver.warmSession || (isGuess && !driver.capabilities.waitsAlone)) return false;
    const sessionId = await ensureSession(host, projectId, threadId, harnessId);
    await driver.warmSession(projectPath, sessionId);
    await startProcessAhead(host, thread, { driver, driverId: harnessId, accountId, projectPath }, sessionId);
    return true;
  } catch (error) {
    host.log.dev('Harness warm-up was skipped:', error);
    return false;
  }
}

/** Closes the cards of a thread that has no session to stop. */
export function releaseParkedThreadGates(host: ChatEngine, projectId: string, threadId: string): void {
  for (const { request, answers } of host.pendingQuestions.values()) {
    if (request.projectId !== projectId || request.threadId !== threadId) continue;
    host.units.questions.finalizePendingQuestion(request.requestId, 'dismissed', answers ?? request.answers);
  }
  for (const card of host.state.pendingPermissions.values()) {
    if (card.session.projectId !== projectId || card.session.threadId !== threadId) continue;
    host.units.permissions.dropPendingPermission(card);
    card.settleBrowserAction?.(false);
    host.broadcast({
      type: 'permission.replied',
      sessionId: card.request.sessionId,
      requestId: card.request.id,
      reply: 'reject',
    });
  }
}

async function readDocument(path: string | undefined): Promise<{ path: string; text: string } | undefined> {
  const text = path ? await readFile(path, 'utf8').catch(() => '') : '';
  return path && text.trim() ? { path, text } : undefined;
}
