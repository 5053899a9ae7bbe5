import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { persistStreamedTurnWork } from '../events/streamed-work.ts';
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

/** A path that a turn wrote with a tool made for it is claimed; one that it only saw move is in its window. */
export function liveForeignClaimedPaths(
  { sessionRegistry }: ChatEngine,
  own: Pick<SessionRecord, 'projectPath' | 'threadId'>,
  familyThreadIds?: ReadonlySet<string>,
  runningThreadIds?: ReadonlySet<string>,
): LiveForeignClaims {
  const now = Date.now();
  const claimed = new Map<string, number>();
  const window = new Map<string, number>();
  const claimants = new Map<string, string>();
  for (const record of sessionRegistry.values()) {
    const { projectPath, threadId, activeTurnId, preciseChangedPaths, changedPaths } = record;
    if (projectPath !== own.projectPath || threadId === own.threadId || activeTurnId === undefined) continue;
    // The record of a turn that ended in another instance may still name it.
    if (familyThreadIds?.has(threadId) || (runningThreadIds && !runningThreadIds.has(threadId))) continue;
    for (const [path, claimedAt] of preciseChangedPaths ?? []) {
      if (claimedAt <= (claimed.get(path) ?? 0)) continue;
      claimed.set(path, claimedAt);
      claimants.set(path, threadId);
    }
    for (const path of changedPaths ?? []) {
      if (claimed.has(path) || window.has(path)) continue;
      window.set(path, now);
      claimants.set(path, threadId);
    }
  }
  return { claimed, window, claimants };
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
