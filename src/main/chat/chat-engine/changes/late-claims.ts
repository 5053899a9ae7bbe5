import { normalizedToolName } from '../../../../lib/conversation/tool-names.ts';
import type { ToolPart } from '../../../../lib/types/agent-message.ts';
import type { ToolSource, TurnCheckpoint } from '../../../../lib/types/checkpoint.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { changedPathsFromTool } from '../../../checkpoints/write-targets.ts';
import { UNBOUNDED_MUTATING_TOOLS } from '../../../../lib/conversation/tool-names.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { clearTurnFields, registerStoredSession, sessionRuntime } from '../sessions/session-registry.ts';
import { resolveThreadPath } from '../threads/thread-paths.ts';
import { hasForeignTurn } from '../turns/foreign-turns.ts';
import { selfFamilyThreadIds } from './turn-claims.ts';
import { LATE_CLAIM_WINDOW_MS, watchTurn, workForResting } from './turn-watch.ts';
import { sessionAwaitsUserInput } from '../sessions/session-activity.ts';

interface LateClaim {
  unbounded?: boolean;
  maxAgeMs?: number;
  /** The turn, where it was watched since its end, too. */
  followed?: SessionRecord | undefined;
  /** Those that somebody else may have written. */
  doubtful?: ReadonlySet<string>;
}

/** A call may end after its turn was settled. A turn that is about to begin would lose its checkpoint to the earlier one. */
export function claimLateWrites(host: ChatEngine, record: SessionRecord, part: ToolPart): void {
  const unbounded = UNBOUNDED_MUTATING_TOOLS.has(normalizedToolName(part.tool));
  // An edit that failed or was refused has most often written nothing.
  if (part.state.status === 'error' && !unbounded) return;
  claimLatePaths(host, record, changedPathsFromTool(record.projectPath, part), unbounded);
}

export function claimLatePaths(
  host: ChatEngine,
  record: SessionRecord,
  paths: readonly string[],
  unbounded = false,
): void {
  const { projectId, threadId } = record;
  if (paths.length === 0 || host.units['turns-send-prompt'].isStarting(threadId)) return;
  // What a sub-agent in the background changes belongs to its turn, however long it was silent.
  const maxAgeMs = host.units.subagents.atWork(projectId, threadId).length > 0 ? Date.now() : LATE_CLAIM_WINDOW_MS;
  void reopenSettledTurnForLateClaim(host, record, paths, { unbounded, maxAgeMs });
}

/**
 * What others have written for a thread while it rested belongs on the card of its last turn: before it goes on, and before the end
 * of their turns is forgotten (`isTheirEnd`), of which it is told only later.
 */
export async function claimHelpersWork(host: ChatEngine, thread: Thread, isTheirEnd = false): Promise<void> {
  const { projectId, id: threadId, sessionId } = thread;
  const { sessionRegistry, units } = host;
  const isAtWork = () => sessionRegistry.get(sessionId ?? '')?.activeTurnId !== undefined;
  if (!sessionId || isAtWork()) return;
  const family = await selfFamilyThreadIds(host, projectId, threadId);
  if (family.size === 1) return;
  const projectPath =
    sessionRegistry.get(sessionId)?.projectPath ??
    (await resolveThreadPath(host, projectId, threadId).catch(() => undefined));
  if (projectPath === undefined || isAtWork() || (isTheirEnd && units['turns-send-prompt'].isStarting(threadId)))
    return;
  const { paths, doubtful } = workForResting(host, { threadId, projectPath }, family);
  if (paths.size === 0) return;
  // Since a restart nobody may have looked at the thread.
  if (!sessionRegistry.has(sessionId)) {
    const { harnessId: driverId, accountId } = sessionRuntime(host, thread, sessionId);
    registerStoredSession(host, thread, { sessionId, driverId, projectPath, accountId });
  }
  const record = sessionRegistry.get(sessionId);
  if (record) await reopenSettledTurnForLateClaim(host, record, [...paths], { maxAgeMs: Date.now(), doubtful });
}

export async function claimForLead(host: ChatEngine, { threadId }: SessionRecord): Promise<void> {
  const { threadManager } = host;
  // A side chat of the lead belongs to its thread, too.
  const lead = threadManager.findThread(threadManager.findThread(threadId)?.coordinatorThreadId ?? '');
  if (lead) await claimHelpersWork(host, lead, true);
}

/** An agent may tell which files it changed after its turn was settled; they still belong on that turn's card. */
export function reopenSettledTurnForLateClaim(
  host: ChatEngine,
  record: SessionRecord,
  paths: readonly string[],
  claim: LateClaim = {},
): Promise<void> {
  const chain: Promise<void> = (record.pendingReopen ?? Promise.resolve())
    .then(() => reopen(host, record, paths, claim))
    // A claim that came meanwhile needs the checkpoint too.
    .then(() => (record.pendingReopen === chain ? closeUnlessTurnGoesOn(host, record) : undefined))
    .catch((error: unknown) => host.log.dev('late-claim turn reopen failed:', error))
    .finally(() => {
      if (record.pendingReopen === chain) delete record.pendingReopen;
    });
  record.pendingReopen = chain;
  return chain;
}

async function reopen(
  host: ChatEngine,
  record: SessionRecord,
  paths: readonly string[],
  {
    unbounded = false,
    maxAgeMs = LATE_CLAIM_WINDOW_MS,
    followed = host.state.leftWork.get(record.threadId),
    doubtful = new Set(),
  }: LateClaim,
): Promise<void> {
  if (!record.activeTurnId) {
    // It would take the place of the turn that another window runs there, and a third could begin.
    if (await hasForeignTurn(host, record.projectId, record.threadId)) return;
    const checkpoint = await host.checkpointManager
      .reopenTurn(record.projectId, record.threadId, maxAgeMs, paths, followed?.activeTurnId)
      .catch((error: unknown) => {
        host.log.dev('late-claim checkpoint reopen failed:', error);
        return null;
      });
    if (!checkpoint || record.activeTurnId) return;
    continueCheckpoint(record, checkpoint, unbounded);
    if (followed) record.watch = followed.watch;
    else watchTurn(host, record);
    for (const path of doubtful) record.watch?.unnamed.add(path);
  }
  const claimedAt = Date.now();
  for (const path of paths) {
    (record.changedPaths ??= new Set()).add(path);
    (record.namedPaths ??= new Set()).add(path);
    if (!unbounded && !doubtful.has(path)) (record.preciseChangedPaths ??= new Map()).set(path, claimedAt);
  }
}

/** No idle follows an idle session's late claim, and the thread would seem to work for good. */
async function closeUnlessTurnGoesOn(host: ChatEngine, record: SessionRecord): Promise<void> {
  const { sessionStatuses, units } = host;
  const { sessionId, driverId } = record;
  const { state, issue } = sessionStatuses.get(sessionId) ?? {};
  if (
    state === 'working' ||
    units.turns.driverHoldsTurn(sessionId, driverId) ||
    sessionAwaitsUserInput(host, sessionId)
  )
    return;
  await units.transcripts.finishCheckpoint(sessionId, record, issue ? 'failed' : 'completed', issue?.message);
}

function continueCheckpoint(record: SessionRecord, checkpoint: TurnCheckpoint, unbounded: boolean): void {
  clearTurnFields(record);
  record.activeTurnId = checkpoint.id;
  record.activeTurnUserMessageId = checkpoint.sourceMessageId;
  record.changedPaths = new Set(checkpoint.changes.map(({ path }) => path));
  record.preciseChangedPaths = new Map();
  record.changeSources = sourcesOf(checkpoint);
  record.unboundedToolObserved = unbounded;
}

function sourcesOf({ changeSourceRefs = {}, toolSources = {} }: TurnCheckpoint): Map<string, ToolSource[]> {
  return new Map(
    Object.entries(changeSourceRefs).map(([path, references]) => [
      path,
      references.flatMap(({ toolPartId, verification, window }) => {
        const source = toolSources[toolPartId];
        return source ? [{ ...source, verification, ...(window && { window }) }] : [];
      }),
    ]),
  );
}
