import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { persistStreamedTurnWork } from '../events/streamed-work.ts';
import { pathIn } from '../../../checkpoints/nested-folders.ts';
import type { LiveForeignClaims } from '../../../checkpoints/turn-checkpoints.ts';
import { mayPass } from '../../../database/sqlite-errors.ts';
import { clearTurnFields } from '../sessions/session-registry.ts';

const RETRY_MS = 1_000;

/** The thread and all that work for it: what they change counts as its own. */
export async function selfFamilyThreadIds(
  host: ChatEngine,
  projectId: string,
  threadId: string,
): Promise<ReadonlySet<string>> {
  try {
    return new Set([threadId, ...(await host.threadManager.listDescendantThreadIds(projectId, threadId))]);
  } catch (error) {
    host.log.dev('Sub-agent thread lookup failed:', error);
    return new Set([threadId]);
  }
}

/**
 * A path that a turn wrote with a tool made for it is claimed; one that it only saw move is in its window. Of a turn in a part of the
 * folder, or in one that this is a part of, only what its tools have named counts: the others may both have done.
 */
export function liveForeignClaimedPaths(
  { sessionRegistry }: ChatEngine,
  own: Pick<SessionRecord, 'projectPath' | 'threadId'>,
  familyThreadIds?: ReadonlySet<string>,
  runningThreadIds?: ReadonlySet<string>,
): LiveForeignClaims {
  const now = Date.now();
  const claimed = new Map<string, number>();
  const window = new Map<string, number>();
  for (const record of sessionRegistry.values()) {
    const { projectPath, threadId, activeTurnId, watch, namedPaths, preciseChangedPaths, changedPaths } = record;
    if (threadId === own.threadId || activeTurnId === undefined || familyThreadIds?.has(threadId)) continue;
    const isBeside = projectPath === own.projectPath;
    // The record of a turn that ended in another instance may still name it. Of one on another machine, the folder isn't here.
    if (isBeside ? runningThreadIds && !runningThreadIds.has(threadId) : !watch) continue;
    for (const [each, claimedAt] of preciseChangedPaths ?? []) {
      const path = pathIn(own.projectPath, projectPath, each);
      if (path !== undefined && claimedAt > (claimed.get(path) ?? 0)) claimed.set(path, claimedAt);
    }
    for (const each of changedPaths ?? []) {
      const path = isBeside || namedPaths?.has(each) ? pathIn(own.projectPath, projectPath, each) : undefined;
      if (path !== undefined && !claimed.has(path)) window.set(path, now);
    }
  }
  return { claimed, window };
}

/** Before a thread is deleted: the turns that run beside it, here or in another instance, must not take what it wrote for their own work. */
export async function keepForeignClaims(
  host: ChatEngine,
  { projectId, id: deletedId, sessionId }: Pick<Thread, 'projectId' | 'id'> & Partial<Thread>,
): Promise<void> {
  const { checkpointManager } = host;
  const running = await checkpointManager.activeTurnThreadIds(projectId);
  const own = running.size > 1 ? await checkpointManager.getActive(projectId, deletedId, []) : null;
  const written = new Map<string, number>();
  if (own) {
    // Of a turn that another instance runs, or whose app has ended, only its conversation tells.
    await persistStreamedTurnWork(host, projectId, deletedId, sessionId ?? null);
    const { projectRoot } = own.before;
    const evidence = await checkpointManager.transcriptWriteEvidence(projectId, deletedId, projectRoot);
    for (const path of evidence.keys()) written.set(path, Date.now());
  }
  for (const threadId of running) {
    const family = await selfFamilyThreadIds(host, projectId, threadId);
    const checkpoint = family.has(deletedId) ? null : await checkpointManager.getActive(projectId, threadId, []);
    if (!checkpoint) continue;
    const { projectRoot } = checkpoint.before;
    const record = [...host.sessionRegistry.values()].find((each) => each.threadId === threadId && each.activeTurnId);
    const live = liveForeignClaimedPaths(host, record ?? { projectPath: projectRoot, threadId }, family);
    const { claimed } = await checkpointManager.foreignClaimedPathsForLive(checkpoint, live, family);
    const isBeside = own?.before.projectRoot === projectRoot;
    await keepClaims(host, checkpoint.id, new Map([...(isBeside ? written : []), ...claimed]));
  }
}

/** Nobody else knows of them any more, so a full disk is waited for. */
async function keepClaims(host: ChatEngine, turnId: string, claims: ReadonlyMap<string, number>): Promise<void> {
  try {
    await host.checkpointManager.keepForeignClaims(turnId, claims);
  } catch (error) {
    if (!mayPass(error)) throw error;
    const again = () => void keepClaims(host, turnId, claims).catch(() => undefined);
    setTimeout(again, RETRY_MS).unref();
  }
}

/** For a thread that another instance goes on with: no late event may touch its turn from here. */
export function detachThreadTurnBookkeeping(
  { sessionRegistry }: ChatEngine,
  projectId: string,
  threadId: string,
): void {
  for (const record of sessionRegistry.values()) {
    if (record.projectId === projectId && record.threadId === threadId) clearTurnFields(record);
  }
}
